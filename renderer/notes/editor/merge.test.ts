// The source editor and the live editor have to merge changes by the same rules.

import { EditorState, TextSelection } from "prosemirror-state";
import { closeHistory, history, redo, undo } from "./own-history.ts";
import { describe, expect, test } from "vitest";
import { changeToText, externalChange } from "./external-change.ts";
import { mdToDoc } from "./from-markdown.ts";
import { NoteText } from "./note-text.ts";
import { textSpan } from "../../../shared/text-diff.ts";
import { mergeText } from "../../../shared/text-merge.ts";
import { docToMarkdown } from "./to-markdown.ts";

// kept tells whether the result holds something written here that the incoming text lacks. Two
// insertions at the same place both stay, theirs first. When both sides replace the same letter,
// the line is doubled. An incoming text equal to the base brings nothing new, so there is no
// result. Without a base the incoming text simply wins.
test.each([
  { base: "abc", current: "abXc", incoming: "Zabc", merged: "ZabXc", kept: true },
  { base: "abc", current: "Zabc", incoming: "abXc", merged: "ZabXc", kept: true },
  { base: "abc", current: "abXc", incoming: "abYc", merged: "abYXc", kept: true },
  { base: "abc", current: "aXc", incoming: "aYc", merged: "aYc\naXc", kept: true },
  { base: "abc", current: "abc", incoming: "abYc", merged: "abYc", kept: false },
  { base: "abc", current: "abXc", incoming: "abc", merged: undefined, kept: undefined },
  { base: undefined, current: "abXc", incoming: "abc", merged: "abc", kept: false },
])("$base, here $current, elsewhere $incoming", ({ base, current, incoming, merged, kept }) => {
  const result = mergeText(base, current, incoming);
  expect(result?.text).toBe(merged);
  expect(result?.kept).toBe(kept);
});

// Emoji take two code units. The first pair shares its first unit and the second pair shares its
// second, so comparing unit by unit would cut a character in half. The span has to widen to the
// whole character, here from 1 to 3.
test("a changed emoji is replaced whole", () => {
  expect(textSpan("a😀b", "a😁b")).toEqual({ start: 1, endA: 3, endB: 3 });
  expect(textSpan("😀", "🨀")).toEqual({ start: 0, endA: 2, endB: 2 });
});

/** An editor with a cursor. The tests use it for both editors. */
interface Editor {
  text(): string;
  typeAtCaret(text: string): void;
  takeIn(incoming: string, base: string): void;
  beforeCaret(): string;
}

/**
 * A plain string and an offset stand for the source editor. The caret starts behind the first
 * place where caretAfter occurs.
 */
function sourceEditor(start: string, caretAfter: string): Editor {
  let text = start;
  let caret = start.indexOf(caretAfter) + caretAfter.length;
  return {
    text: () => text,
    typeAtCaret(typed) {
      text = text.slice(0, caret) + typed + text.slice(caret);
      caret += typed.length;
    },
    takeIn(incoming, base) {
      const merged = mergeText(base, text, incoming);
      if (!merged) return;
      // True if a line break stands right before the caret. At offset 0 of a text that begins with
      // a letter both sides are -1, so that counts as a line start too.
      const isAtStart = text.lastIndexOf("\n", caret - 1) === caret - 1;
      // The changes are positions in the old text. Going from the last to the first, a shifted
      // caret can still be compared with the changes before it. A caret at 5 moves to 7 when the
      // letter from 1 to 2 becomes three letters.
      for (const { from, to, insert } of merged.changes.toReversed()) {
        // Text inserted exactly at the caret goes behind it, so that typing continues where it
        // was. At the start of a line the caret moves along with the line's own text instead.
        if (to < caret || (to === caret && (from < to || isAtStart))) {
          caret += insert.length - (to - from);
        }
      }
      text = merged.text;
    },
    // Returns the current line up to the caret, including the list marker, which the live editor's
    // version doesn't have. In the first line lastIndexOf gives -1, and the slice starts at 0.
    beforeCaret: () => text.slice(text.lastIndexOf("\n", caret - 1) + 1, caret),
  };
}

function liveEditor(start: string, caretAfter: string): Editor {
  let state = EditorState.create({ doc: mdToDoc(start) });
  // A text node's position plus the offset within it gives the caret. Replacing state during the
  // walk is harmless because only the selection changes, not the document.
  state.doc.descendants((node, pos) => {
    const at = node.text?.indexOf(caretAfter) ?? -1;
    if (at < 0) return;
    const caret = TextSelection.create(state.doc, pos + at + caretAfter.length);
    state = state.apply(state.tr.setSelection(caret));
  });
  return {
    text: () => docToMarkdown(state.doc),
    typeAtCaret: (typed) => (state = state.apply(state.tr.insertText(typed))),
    takeIn(incoming, base) {
      // The live editor merges documents and not strings. There may be no transaction, and then
      // the state stays as it is. Otherwise applying it moves the caret as well.
      const tr = externalChange(state, mdToDoc(incoming), mdToDoc(base));
      if (tr) state = state.apply(tr);
    },
    beforeCaret() {
      const { $from } = state.selection;
      return $from.parent.textBetween(0, $from.parentOffset);
    },
  };
}

describe.each([
  { name: "source", open: sourceEditor },
  { name: "live", open: liveEditor },
])("the $name editor", ({ open }) => {
  test("keeps every letter in its place while others write all around it", () => {
    for (let seed = 1; seed <= 300; seed++) {
      const random = randomFrom(seed);
      const upTo = (limit: number) => Math.floor(random() * limit);
      const lines = Array.from({ length: 8 }, (_, line) => `- [ ] 😀w${line} 😀x${line} end`);
      const home = upTo(8);
      const isHome = (line: string) => line.includes(`w${home} `);
      let stored = `Things to do\n\n${lines.join("\n")}\n`;
      const editor = open(stored, `x${home}`);
      // What should stand before the caret at any time: the start of the home line and then every
      // letter typed here.
      let typed = `😀w${home} 😀x${home}`;
      const expected: string[] = [];

      for (let step = 0; step < 12; step++) {
        if (random() < 0.5) {
          const letters = pick(random, [`l${step}😁`, " ", " and", "."]);
          editor.typeAtCaret(letters);
          typed += letters;
        } else {
          // The note keeps its shape of one heading line and one list through all the steps, so
          // the first empty line separates the two.
          const [head, list] = stored.trimEnd().split("\n\n");
          const lines = list!.split("\n");
          for (let change = upTo(4); change >= 0; change--) {
            const at = upTo(lines.length);
            const word = `r${step}_${change}😂`;
            const line = lines[at]!;
            if (random() < 0.4) lines[at] = line.replace("[ ]", "[x]");
            else {
              // Others may add to the end of the home line but not write at its start. Words there
              // would stand before the caret, and the comparison with typed would fail although
              // nothing was lost.
              if (random() < 0.3) lines.splice(at, 0, `- [ ] ${word} new`);
              else if (isHome(line) || random() < 0.5) lines[at] = `${line} ${word}`;
              else lines[at] = line.replace("] ", `] ${word} `);
              expected.push(word);
            }
          }
          const incoming = `${head}\n\n${lines.join("\n")}\n`;
          editor.takeIn(incoming, stored);
          // The text that others stored is the base for the next merge. It lacks what was typed
          // here, so those letters have to survive as a local change again.
          stored = incoming;
          // After a save, both sides start again from the text that was written here.
          if (random() < 0.5) stored = editor.text();
        }
        const text = editor.text();
        // Half an emoji left behind by a merge makes the string ill-formed.
        expect(text.isWellFormed(), `seed ${seed}`).toBe(true);
        // Only the source editor's line has a marker to strip. The seed in the message is enough
        // to repeat a failing run.
        expect(editor.beforeCaret().replace(/^- \[.\] /, ""), `seed ${seed}\n${text}`).toBe(typed);
        // Splitting at a word that occurs once gives two parts. One part means that the word was
        // lost, three that it was doubled.
        expect(
          expected.filter((word) => text.split(word).length !== 2),
          `seed ${seed}\n${text}`,
        ).toEqual([]);
      }
    }
  });
});

test.each(["one two three four", "- one two three four", "- [ ] one two three four"])(
  "a block broken in two takes in what is written into either half: %s",
  (line) => {
    const base = `x\n\n${line}\n\ny\n`;
    let state = EditorState.create({ doc: mdToDoc(base) });
    state.doc.descendants((node, pos) => {
      if (!node.text?.includes("three")) return;
      // In a list the paragraph and its item both have to be split, or the second half would stay
      // in the same item. A plain paragraph has depth 1 and is split alone.
      const depth = state.doc.resolve(pos).depth > 1 ? 2 : 1;
      const at = pos + "one two ".length;
      const tr = state.tr.split(at, depth);
      // A split adds one closing and one opening token per level, so the second half's text starts
      // 2 positions further on for a paragraph and 4 for an item.
      state = state.apply(tr.setSelection(TextSelection.create(tr.doc, at + 2 * depth)));
    });
    state = state.apply(state.tr.insertText("my "));
    // In the base the line is still one block. Their words at its two ends have to land in
    // different halves here.
    const incoming = base.replace("one", "0 one").replace("four", "four five");
    state = state.apply(externalChange(state, mdToDoc(incoming), mdToDoc(base))!);
    state = state.apply(state.tr.insertText("own "));
    expect(docToMarkdown(state.doc).replace(/\n+(- (\[ \] )?)?/g, "/")).toBe(
      "x/0 one two/my own three four five/y/",
    );
  },
);

describe.each([
  { name: "indented", base: "- bread\n- oat milk\n", incoming: "- bread\n  - oat milk\n" },
  { name: "made an item", base: "oat milk\n\nend\n", incoming: "- oat milk\n\nend\n" },
  { name: "drawn up", base: "bread\nand eggs\n\nmilk\n", incoming: "bread\nand eggs\nmilk\n" },
  {
    name: "broken in two",
    base: "We need these things: oat milk\n",
    incoming: "We need these things:\n\noat milk\n",
  },
])("a line that somebody else has $name", ({ base, incoming }) => {
  test.each(["", " ", " for Ann"])("takes along the caret, and %j typed there", (typed) => {
    const editor = liveEditor(base, "milk");
    editor.typeAtCaret(typed);
    editor.takeIn(incoming, base);
    // This last letter shows where the caret went. It has to follow "milk" and whatever was typed
    // there, wherever the line is now.
    editor.typeAtCaret("e");
    expect(editor.text()).toBe(incoming.replace("milk", `milk${typed}e`));
  });
});

test.each(["", "plu"])(
  "an item just begun goes along with its list, and %j typed there",
  (typed) => {
    const base = "- fruit\n  - pears\n  -\n";
    const doc = mdToDoc(base);
    // The end of the note is inside the empty nested item. The incoming text puts "greens" above
    // that nested list, so the item gets a new parent while the caret is in it.
    let state = EditorState.create({ doc, selection: TextSelection.atEnd(doc) });
    state = state.apply(state.tr.insertText(typed));
    const incoming = mdToDoc("- fruit\n- greens\n  - pears\n  -\n");
    state = state.apply(externalChange(state, incoming, doc)!);
    expect(docToMarkdown(state.tr.insertText("ms").doc)).toBe(
      `- fruit\n- greens\n  - pears\n  - ${typed}ms\n`,
    );
  },
);

test("a caret whose line others delete goes behind the line before it", () => {
  const editor = liveEditor("- bread\n- milk\n- eggs\n", "milk");
  editor.takeIn("- bread\n- eggs\n", "- bread\n- milk\n- eggs\n");
  editor.typeAtCaret(" rolls");
  expect(editor.text()).toBe("- bread rolls\n- eggs\n");
});

test("what two people write in one empty item is an item each", () => {
  const state = EditorState.create({ doc: mdToDoc("- [ ] Milk\n- [ ] Butter\n") });
  // The base has an empty second item. "Butter" was written into it here and "Tea" elsewhere, and
  // the incoming one is expected first.
  const [incoming, base] = ["- [ ] Milk\n- [ ] Tea\n", "- [ ] Milk\n- [ ]\n"].map(mdToDoc);
  const { doc } = externalChange(state, incoming!, base)!;
  expect(docToMarkdown(doc)).toBe("- [ ] Milk\n- [ ] Tea\n- [ ] Butter\n");
});

test.each([
  {
    name: "adds a row",
    mine: "| Day | Who |\n| - | - |\n| Mon | Ada |\n| Tue | Ben |",
    merged: "| Day | Hotel | Who |\n| Mon | | Ada |\n| Tue | | Ben |",
  },
  {
    name: "puts a column there as well",
    mine: "| Day | Price | Who |\n| - | - | - |\n| Mon | | Ada |",
    merged: "| Day | Hotel | Price | Who |\n| Mon | | | Ada |",
  },
])("a table keeps its shape when one puts in a column and the other $name", ({ mine, merged }) => {
  const state = EditorState.create({ doc: mdToDoc(mine) });
  const incoming = mdToDoc("| Day | Hotel | Who |\n| - | - | - |\n| Mon | | Ada |");
  const base = mdToDoc("| Day | Who |\n| - | - |\n| Mon | Ada |");
  const { doc } = externalChange(state, incoming, base)!;
  // Removes the separator row and squeezes the padding, so that only the cells are compared. Rows
  // written here get an empty cell in the new column.
  const rows = docToMarkdown(doc)
    .replace(/^.*---.*\n/m, "")
    .replace(/ +/g, " ");
  expect(rows.trim()).toBe(merged);
});

test.each([
  ["**a**\n", "**a\nb**\n"],
  ["**a\nb**\n", "**a**\n**b**\n"],
  ["a `b\nc` d\n", "a `b\nc` d e\n"],
])("a line ending has the marks that others have given it: %j becomes %j", (base, incoming) => {
  const editor = liveEditor(base, "a");
  editor.takeIn(incoming, base);
  // Nothing was typed here, so the result has to be exactly their text, with the marks on the line
  // break too.
  expect(editor.text()).toBe(incoming);
});

test.each([
  { name: "keeps no line that others delete", incoming: "- eggs\n", page: "eggs" },
  { name: "stays beside their changes", incoming: "- milk\n- 6 eggs\n", page: "milk 6 eggs" },
  { name: "is not added to theirs", incoming: "- milk 2l\n- eggs\n", page: "milk 2leggs" },
])("a blank typed at the end of a line $name", ({ incoming, page }) => {
  const base = "- milk\n- eggs\n";
  const text = new NoteText();
  const start = text.read(base);
  let state = EditorState.create({ doc: start, selection: TextSelection.atEnd(start) });
  // The list, its item and the paragraph open at 0, 1 and 2, so "milk" runs from 3 to 7 and the
  // blank goes right behind it. The caret is elsewhere, at the end of "eggs".
  state = state.apply(state.tr.insert(7, start.type.schema.text(" ")));
  const { doc } = changeToText(state, text, incoming, base)!;
  // textContent puts the lines together without a separator, as in "milk 2leggs". The blank may
  // show on the page, but the written text below has to equal the incoming one.
  expect(doc.textContent).toBe(page);
  expect(text.write(doc)).toBe(incoming);
});

test.each([
  { name: "stays when others write below", incoming: "oat\n\neggs\n", line: "oat " },
  { name: "can be deleted by others", incoming: "oat\n", line: "oat" },
])("the blank before the caret at a note's end $name", ({ incoming, line }) => {
  const text = new NoteText();
  const doc = text.read("oat \n");
  const state = EditorState.create({ doc, selection: TextSelection.atEnd(doc) });
  const { $head } = changeToText(state, text, incoming, "oat \n")!.selection;
  // The text node before the caret shows both that the caret is still in its line and whether the
  // blank is left.
  expect($head.nodeBefore?.text).toBe(line);
});

test("a word typed behind a stored blank leaves the empty line that somebody else has begun", () => {
  const text = new NoteText();
  text.read("one\n\n\nlast \n");
  // The document comes from a text without the second empty line, so write can only know that line
  // from the earlier read.
  expect(text.write(mdToDoc("one\n\nlast word\n"))).toBe("one\n\n\nlast word\n");
});

test("what others write in front of selected words, or behind them, is not selected", () => {
  const doc = mdToDoc("Buy milk");
  // The selection runs backwards over "milk", from 9 to 5. Ten characters now come before the
  // word, so it lies between 11 and 15, and the direction has to stay.
  const state = EditorState.create({ doc, selection: TextSelection.create(doc, 9, 5) });
  const { selection } = externalChange(state, mdToDoc("Buy fresh milk today"))!;
  expect(selection).toMatchObject({ anchor: 15, head: 11 });
});

const pick = <Item>(random: () => number, items: readonly Item[]): Item =>
  items[Math.floor(random() * items.length)]!;

test("undo takes back a change of the assistant, and then the words typed before it", () => {
  const base = mdToDoc("one\n\ntwo\n");
  let state = EditorState.create({ doc: base, plugins: [history()] });
  const dispatch = (tr: EditorState["tr"]) => (state = state.apply(tr));
  const now = () => docToMarkdown(state.doc);
  dispatch(state.tr.insertText("my ", 1));
  // The base lacks "my ", so the merge has to keep it. closeHistory separates the merge from the
  // typing, and the two undo calls below each take back one of them.
  dispatch(closeHistory(externalChange(state, mdToDoc("one\n\ntwo three\n"), base)!));
  expect(now()).toBe("my one\n\ntwo three\n");
  undo(state, dispatch);
  expect(now()).toBe("my one\n\ntwo\n");
  undo(state, dispatch);
  expect(now()).toBe("one\n\ntwo\n");
  redo(state, dispatch);
  redo(state, dispatch);
  expect(now()).toBe("my one\n\ntwo three\n");
});

test("where both sides wrote the same anew, both versions stay", () => {
  const base = mdToDoc("# a\n\n- b\n- c\n\n| d |\n| - |\n");
  const state = EditorState.create({ doc: mdToDoc("# a\n\n- red\n- c1\n\n| deep |\n| - |\n") });
  const incoming = mdToDoc("| new |\n| - |\n\n- blue\n- c\n\n| dark |\n| - |\n");
  const merged = state.apply(externalChange(state, incoming, base)!).doc;
  // Their table replaces the heading, which wasn't changed here. Where both sides rewrote an item
  // or a cell, their words come first and a line break separates the two. "c1" was changed only
  // here and stays alone.
  expect(docToMarkdown(merged)).toBe(
    "| new |\n| --- |\n\n- blue\n  red\n- c1\n\n| dark<br>deep |\n| ------------ |\n",
  );
});

/**
 * The same seed gives the same sequence, so one more call to the generator in a test changes all
 * the choices after it.
 */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    // Math.imul keeps the product within 32 bits, where a normal multiplication would lose its low
    // digits. The mask then makes the state non-negative.
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    // The lowest bits of such a generator repeat after a few steps, so they are dropped.
    return (state >> 8) / 0x7fffff;
  };
}
