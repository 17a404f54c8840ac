// Tests undo and redo while others write in the same note. They must only affect what was typed
// here.

import { Transaction } from "@codemirror/state";
import { forceParsing } from "@codemirror/language";
import { insertNewlineContinueMarkup, markdown } from "@codemirror/lang-markdown";
import { EditorView } from "@codemirror/view";
import { toggleMark } from "prosemirror-commands";
import { AllSelection, EditorState, TextSelection } from "prosemirror-state";
import { describe, expect, onTestFinished, test } from "vitest";
import { mergeText } from "../../../shared/text-merge.ts";
import { externalChange } from "./external-change.ts";
import { redo as sourceRedo, undo as sourceUndo } from "@codemirror/commands";
import { sourceHistory } from "../source-history.ts";
import { mdToDoc } from "./from-markdown.ts";
import { history, redo, undo } from "./own-history.ts";
import { noteSchema } from "./schema.ts";
import { docToMarkdown } from "./to-markdown.ts";

/**
 * The randomised tests and one fixed test run against this interface, so the same steps must work
 * on Markdown source and on the rich document. Positions are given as words rather than numbers
 * because the two editors count positions differently. The first occurrence counts, so the words
 * have to be in the note and should be unique.
 */
interface Editor {
  text(): string;
  /** Types text after these words. */
  type(text: string, behind: string): void;
  /** Begins a new paragraph or list item after these words. */
  break(behind: string): void;
  remove(words: string): void;
  /**
   * `base` is the text the others started from and `incoming` is what they made of it. The
   * editor's own text may already differ from `base`, so the difference is merged in rather than
   * replacing the text.
   */
  takeIn(incoming: string, base: string): void;
  /**
   * Returns false once nothing is left to take back. Loops such as `while (editor.undo());` rely
   * on this to end, and `redo` works the same way.
   */
  undo(): boolean;
  redo(): boolean;
}

function sourceEditor(start: string): Editor {
  const view = new EditorView({ doc: start, extensions: [sourceHistory] });
  onTestFinished(() => view.destroy());
  const text = () => view.state.doc.toString();
  return {
    text,
    type(typed, behind) {
      const from = text().indexOf(behind) + behind.length;
      view.dispatch({ changes: { from, insert: typed }, userEvent: "input.type" });
    },
    break(behind) {
      // Looks at the whole line the words are on, because a new item needs its own "- " while a
      // paragraph needs an empty line before it.
      const isItem = text()
        .split("\n")
        .find((line) => line.includes(behind))!
        .startsWith("-");
      // `this` is the returned object, so `break` has to be called on the editor and not as a
      // detached function.
      this.type(isItem ? "\n- " : "\n\n", behind);
    },
    remove(words) {
      const from = text().indexOf(words);
      view.dispatch({ changes: { from, to: from + words.length }, userEvent: "delete" });
    },
    takeIn(incoming, base) {
      // A merge without a result becomes an empty list of changes, so the dispatch below leaves
      // the text as it is.
      const changes = mergeText(base, text(), incoming)?.changes ?? [];
      view.dispatch({ changes, annotations: Transaction.addToHistory.of(false) });
    },
    undo: () => sourceUndo(view),
    redo: () => sourceRedo(view),
  };
}

/**
 * Works without a view: each transaction yields a new state that replaces the variable, and the
 * closures below read the latest one.
 */
function liveEditor(start: string): Editor {
  let state = EditorState.create({ doc: mdToDoc(start), plugins: [history()] });
  const dispatch = (tr: EditorState["tr"]) => void (state = state.apply(tr));
  // Turns words into a document position. `pos` lies before the text block, 1 steps inside it and
  // `at` counts the characters. In "one two" as the first paragraph, "two" is at 0 + 1 + 4 = 5.
  // This holds as long as the block has nothing but text before the words.
  const find = (words: string) => {
    let found = -1;
    state.doc.descendants((node, pos) => {
      const at = node.isTextblock ? node.textContent.indexOf(words) : -1;
      // The walk goes on after a match, so the check on `found` keeps the first one.
      if (at >= 0 && found < 0) found = pos + 1 + at;
    });
    if (found < 0) throw new Error(`no ${words} in ${docToMarkdown(state.doc)}`);
    return found;
  };
  return {
    text: () => docToMarkdown(state.doc),
    type(typed, behind) {
      const at = find(behind) + behind.length;
      // Without positions, `insertText` writes at the selection, so the caret has to be moved
      // first.
      dispatch(state.tr.setSelection(TextSelection.create(state.doc, at)).insertText(typed));
    },
    break(behind) {
      const at = find(behind) + behind.length;
      // A paragraph directly in the document has depth 1 and is split alone. Deeper down, its
      // parent is split as well, so that a new list item begins instead of a second paragraph in
      // the same item.
      dispatch(state.tr.split(at, state.doc.resolve(at).depth > 1 ? 2 : 1));
    },
    remove(words) {
      const from = find(words);
      dispatch(state.tr.delete(from, from + words.length));
    },
    takeIn(incoming, base) {
      const tr = externalChange(state, mdToDoc(incoming), mdToDoc(base));
      // There may be no transaction to apply. The mark is what tells the history that this change
      // is not the person's own.
      if (tr) dispatch(tr.setMeta("addToHistory", false));
    },
    undo: () => undo(state, dispatch),
    redo: () => redo(state, dispatch),
  };
}

test("a text written anew comes back beside what others have written in the new one", () => {
  let state = EditorState.create({ doc: mdToDoc("one\n\n- two\n"), plugins: [history()] });
  const dispatch = (tr: EditorState["tr"]) => void (state = state.apply(tr));
  dispatch(state.tr.setSelection(new AllSelection(state.doc)));
  dispatch(state.tr.insertText("mine"));
  // Position 5 is right behind "mine", which fills 1 to 5 of the only paragraph. The foreign words
  // thus stand inside the block that undo has to replace, and they must survive as a paragraph of
  // their own.
  dispatch(state.tr.insertText("! theirs", 5).setMeta("addToHistory", false));
  undo(state, dispatch);
  expect(docToMarkdown(state.doc)).toBe("one\n\n- two\n\n! theirs\n");
});

test("redo leaves the caret at what it has changed", () => {
  let state = EditorState.create({ doc: mdToDoc("a word\n\nend\n"), plugins: [history()] });
  const dispatch = (tr: EditorState["tr"]) => void (state = state.apply(tr));
  dispatch(state.tr.setSelection(TextSelection.create(state.doc, 3, 7)));
  toggleMark(noteSchema.marks["strong"]!)(state, dispatch);
  // Moves the caret into "end". Otherwise 3 to 7, the range of "word", would have been selected
  // all along and the last check would prove little.
  dispatch(state.tr.setSelection(TextSelection.create(state.doc, 10)));
  undo(state, dispatch);
  redo(state, dispatch);
  expect(state.selection).toMatchObject({ from: 3, to: 7 });
});

test("what others write all day long does not pile up", () => {
  let state = EditorState.create({ doc: mdToDoc("a\n"), plugins: [history()] });
  const dispatch = (tr: EditorState["tr"]) => void (state = state.apply(tr));
  dispatch(state.tr.insertText("mine", 1));
  // Reads the plugin's state directly from the editor state, so the property name has to match the
  // plugin's key.
  const piled = () => (state as unknown as { "own-history$": { done: [] } })["own-history$"].done;
  for (let word = 0; word < 6_000; word++) {
    dispatch(state.tr.insertText("b", 1).setMeta("addToHistory", false));
  }
  // One entry kept for each foreign change would reach 6,000. The test leaves open how far below
  // that the history stays.
  expect(piled().length).toBeLessThan(6_000);
});

test("with the capitals locked, Ctrl+Shift+Z brings back in the source as well", () => {
  const view = new EditorView({ doc: "one", extensions: [sourceHistory] });
  onTestFinished(() => view.destroy());
  // Caps Lock reverses the letter's case: with Shift the key reports "z", without it "Z". The undo
  // and redo bindings therefore can't go by the case of the letter alone.
  const press = (shiftKey: boolean) =>
    view.contentDOM.dispatchEvent(
      new KeyboardEvent("keydown", {
        key: shiftKey ? "z" : "Z",
        keyCode: 90,
        ctrlKey: true,
        shiftKey,
        cancelable: true,
      }),
    );
  view.dispatch({ changes: { from: 3, insert: " two" }, userEvent: "input.type" });
  press(false);
  expect(view.state.doc.toString()).toBe("one");
  press(true);
  expect(view.state.doc.toString()).toBe("one two");
});

test.each([
  { name: "above", before: 1, theirs: ["Apples", "Bread"] },
  { name: "below", before: 1, theirs: ["Bread", "Apples"] },
  { name: "above, making it the tenth", before: 8, theirs: ["Apples", "Bread"] },
  { name: "below, as the tenth", before: 8, theirs: ["Bread", "Apples"] },
  { name: "above, in a quote", before: 1, theirs: ["Apples", "Bread"], quote: "> " },
  { name: "below, in a quote", before: 1, theirs: ["Bread", "Apples"], quote: "> " },
])(
  "an item of the source goes and comes with its number when others add one $name",
  ({ before, theirs, quote = "" }) => {
    // Numbers the items from 1 without gaps, which makes it both the starting text and the
    // expected result. With one "Milk", `list("Bread")` gives "1. Milk", "2. Bread", "3. Zed".
    // With eight, "Bread" is the ninth, so one more item makes a number two digits long.
    const list = (...items: string[]) =>
      [...Array.from({ length: before }, () => "Milk"), ...items, "Zed"]
        .map((item, at) => `${quote}${at + 1}. ${item}\n`)
        .join("");
    const view = new EditorView({
      doc: list(),
      selection: { anchor: list().lastIndexOf("Milk") + 4 },
      extensions: [sourceHistory, markdown()],
    });
    onTestFinished(() => view.destroy());
    const text = () => view.state.doc.toString();
    const pressEnter = () => {
      // On a busy machine the list might not be parsed yet.
      forceParsing(view, view.state.doc.length, Infinity);
      // The command returns false where it finds no list to continue. Checking this keeps a
      // missing parse from looking like a fault in undo.
      expect(insertNewlineContinueMarkup(view)).toBe(true);
    };
    pressEnter();
    view.dispatch(view.state.replaceSelection("Bread"));
    view.dispatch({
      changes: mergeText(list("Bread"), text(), list(...theirs))!.changes,
      annotations: Transaction.addToHistory.of(false),
    });
    // The loops empty the history however the typing was grouped into steps. The second round
    // shows that a redone change can be undone again with the right numbers.
    for (let round = 0; round < 2; round++) {
      while (sourceUndo(view));
      expect(text()).toBe(list("Apples"));
      while (sourceRedo(view));
      expect(text()).toBe(list(...theirs));
    }

    // Adds an item above the numbers that others have written.
    view.dispatch({ selection: { anchor: `${quote}1. Milk`.length } });
    pressEnter();
    // Calls undo just once, as the new item and the renumbering below it must go together. Further
    // calls would take "Bread" back too.
    sourceUndo(view);
    expect(text()).toBe(list(...theirs));
  },
);

test.each([
  { name: "the next one", deleted: ["Tea"] },
  { name: "the last two", deleted: ["Ham", "Room 4"] },
  { name: "all below", deleted: ["Tea", "Ham", "Room 4"] },
])("undo and redo in the source bring no number back when others delete $name", ({ deleted }) => {
  const list = (items: string[]) => items.map((item, at) => `${at + 1}. ${item}`).join("\n");
  const before = ["Milk", "Tea", "Ham", "Room 4"];
  const after = before.toSpliced(1, 0, "Bus 3");
  // The remaining items are numbered anew. Without "Tea", `before` becomes "1. Milk", "2. Ham",
  // "3. Room 4", and `after` has "2. Bus 3" with "Ham" and "Room 4" moved to 3 and 4.
  const left = (items: string[]) => list(items.filter((item) => !deleted.includes(item)));
  // The deletion arrives either while "Bus 3" is in the text or while it is undone and waiting to
  // be redone, so both stacks have to follow it.
  for (const isUndoneFirst of [false, true]) {
    const view = new EditorView({
      doc: list(before),
      selection: { anchor: "1. Milk".length },
      extensions: [sourceHistory, markdown()],
    });
    onTestFinished(() => view.destroy());
    const text = () => view.state.doc.toString();
    forceParsing(view, view.state.doc.length, Infinity);
    insertNewlineContinueMarkup(view);
    view.dispatch(view.state.replaceSelection("Bus 3"), { userEvent: "input.type" });
    while (isUndoneFirst && sourceUndo(view));
    view.dispatch({
      changes: mergeText(text(), text(), left(isUndoneFirst ? before : after))!.changes,
      annotations: Transaction.addToHistory.of(false),
    });
    for (let round = 0; round < 2; round++) {
      while (sourceUndo(view));
      expect(text()).toBe(left(before));
      while (sourceRedo(view));
      expect(text()).toBe(left(after));
    }
  }
});

describe.each([
  { name: "source", open: sourceEditor },
  { name: "live", open: liveEditor },
])("the $name editor", ({ open }) => {
  test("what others write into words typed here stays when those are taken back", () => {
    const editor = open("one two\n");
    editor.type(" mine is here", "one");
    editor.takeIn("one mine theirs is here two\n", "one mine is here two\n");
    editor.undo();
    // Undo may leave the spaces from both sides of the removed words, so runs of spaces count as
    // one.
    const words = () => editor.text().replace(/ +/g, " ");
    expect(words()).toBe("one theirs two\n");
    editor.redo();
    expect(words()).toBe("one mine theirs is here two\n");
  });

  test("no word of others goes or comes twice, whatever is taken back and done again", () => {
    // Each seed replays the same steps, so a failure can be repeated from its message. `SEEDS`
    // sets how many are run.
    for (let seed = 1; seed <= Number(process.env.SEEDS ?? 300); seed++) {
      const random = randomFrom(seed);
      const upTo = (limit: number) => Math.floor(random() * limit);
      const pick = <Item>(items: readonly Item[]) => items[upTo(items.length)]!;
      const wordsIn = (text: string) => (text.match(/\b[a-emt]\d+/g) ?? []) as string[];
      const start = "a0 a1 a2 a3\n\n- b0 b1 b2\n- c0 c1 c2\n- d0 d1\n\ne0 e1 e2 e3\n";
      const editor = open(start);
      const log: string[] = [];
      /** The words that this person has taken back and not restored. */
      const removed = new Set<string>();
      for (let step = 0; step < 25; step++) {
        const before = editor.text();
        const words = wordsIn(before);
        const deed = random();
        let mayGo: string[] = [];
        if (deed < 0.35) {
          const behind = pick(words);
          // Adding 10 keeps the step at two digits, from 10 to 34. All typed words then have equal
          // length, and none can be found inside another, as "m10" would be in "m100".
          const typed = Array.from({ length: 1 + upTo(3) }, (_, at) => ` m${step + 10}${at}`).join(
            "",
          );
          log.push(`type${typed} behind ${behind}`);
          editor.type(typed, behind);
        } else if (deed < 0.38) {
          const behind = pick(words);
          log.push(`break behind ${behind}`);
          editor.break(behind);
        } else if (deed < 0.42) {
          const word = pick(words);
          // The word stays in the set for the rest of the seed, because a redo may remove it again
          // after an undo has restored it.
          removed.add(word);
          log.push(`remove ${word}`);
          editor.remove(word);
        } else if (deed < 0.7) {
          const behind = pick(words);
          const word = `t${step + 10}`;
          const line = before.split("\n").find((line) => line.includes(behind))!;
          const isNewItem = line.startsWith("-") && random() < 0.3;
          const incoming = isNewItem
            ? before.replace(line, `${line}\n- ${word}`)
            : before.replace(new RegExp(`${behind}\\b`), `${behind} ${word}`);
          log.push(`others write ${word} ${isNewItem ? "below" : "behind"} ${behind}`);
          editor.takeIn(incoming, before);
        } else {
          const isUndo = random() < 0.6;
          log.push(isUndo ? "undo" : "redo");
          if (isUndo) editor.undo();
          else editor.redo();
          // Undo and redo may take away typed words and those from the start, but not what others
          // wrote, unless this person removed it.
          mayGo = words.filter((word) => !word.startsWith("t"));
        }
        const after = wordsIn(editor.text());
        const message = `seed ${seed}\n${log.join("\n")}\n${before}---\n${editor.text()}`;
        expect(
          words.filter(
            (word) => !after.includes(word) && !mayGo.includes(word) && !removed.has(word),
          ),
          message,
        ).toEqual([]);
        expect(
          after.filter((word, at) => after.indexOf(word) !== at),
          message,
        ).toEqual([]);
      }
      // Redoes what is left first, so that `all` holds the full result. Undoing everything must
      // leave no typed word, and redoing must give the same words in the same order.
      while (editor.redo());
      const all = editor.text();
      while (editor.undo());
      const theirs = editor.text();
      while (editor.redo());
      const message = `seed ${seed}\n${log.join("\n")}\n${all}---\n${theirs}---\n${editor.text()}`;
      expect(
        wordsIn(theirs).filter((word) => word.startsWith("m")),
        message,
      ).toEqual([]);
      expect(wordsIn(editor.text()), message).toEqual(wordsIn(all));
    }
  });
});

function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    // `Math.imul` keeps the low 32 bits exact, which a plain product of this size would not, and
    // the mask clears the sign. Seed 1 gives 1103527590.
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    // Drops the lowest eight bits, which repeat quickly in a generator of this kind. For seed 1
    // this is 4310654 / 8388607, about 0.514, so its first deed is a change by others.
    return (state >> 8) / 0x7fffff;
  };
}
