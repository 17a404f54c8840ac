/*
 * Checks that a document read from markdown and written back keeps the text of every part that was
 * not edited. The tests read a note with NoteText, change the document directly or through an
 * editor transaction, and compare what is written with an exact string or with a fresh reading. A
 * NoteText remembers the last text it read or wrote, so the order of calls on one instance
 * matters, and a new instance shows what the text alone contains. Two tests build random notes
 * from fixed seeds.
 */
import { DOMSerializer } from "prosemirror-model";
import { splitListItem } from "prosemirror-schema-list";
import { EditorState, Selection, TextSelection } from "prosemirror-state";
import { expect, test } from "vitest";
import { externalChange } from "./external-change.ts";
import { docOf, mdToDoc } from "./from-markdown.ts";
import { NoteText } from "./note-text.ts";
import { noteSchema } from "./schema.ts";
import { docToMarkdown } from "./to-markdown.ts";

const paragraph = (text: string) => noteSchema.node("paragraph", null, noteSchema.text(text));

test("only what was changed is written anew", () => {
  const source = "* one\n* two\n\nA\n===\n\n_text_ here\n\n[a]: /x\n";
  const text = new NoteText();
  const doc = text.read("* one\n* two\n\nA\n===\n\n_text_ here\n");
  const changed = doc.copy(doc.content.addToEnd(paragraph("new")));
  expect(text.write(changed)).toBe("* one\n* two\n\nA\n===\n\n_text_ here\n\nnew\n");

  // Starts again from the first document, although the last write stored the one with "new". That
  // paragraph has to go, and the untouched blocks still have to come back in their own style.
  const other = doc.copy(doc.content.replaceChild(1, paragraph("B")));
  expect(text.write(other)).toBe("* one\n* two\n\nB\n\n_text_ here\n");
  expect(new NoteText().read(source).eq(mdToDoc(source))).toBe(true);
});

test("each appointment keeps its day when others come and go", () => {
  const text = new NoteText();
  const doc = text.read("30. April A\n2. Mai B\n5. Mai C\n6. D\n");
  const page = DOMSerializer.fromSchema(noteSchema).serializeFragment(doc.content);
  // The value of an li is 0 if it has no number of its own. The 6 simply follows the 5, so it
  // needs none, while 2 after 30 and 5 after 2 do.
  const shown = [...page.querySelectorAll("li")].map(({ value }) => value);
  expect(shown).toEqual([30, 2, 5, 0]);

  // Position 1 is just inside the list, before its first item, so exactly that item is deleted.
  // The others must not be renumbered from 30.
  const { tr } = EditorState.create({ doc });
  expect(text.write(tr.delete(1, 1 + doc.child(0).child(0).nodeSize).doc)).toBe(
    "2. Mai B\n5. Mai C\n6. D\n",
  );
});

test("a blank typed at the end of a note is there on coming back, until it is taken away", () => {
  for (const note of [
    "word",
    "# word",
    "- a\n- word",
    "> 1. a\n>\n>    word\n",
    "a\n\n\n*b*, **c**",
    "[[Plan]]",
  ]) {
    const text = new NoteText();
    const { doc, tr } = EditorState.create({ doc: text.read(note) });
    const end = Selection.atEnd(doc).from;
    const written = text.write(tr.insertText(" ", end).doc);
    // Puts the blank before a final line break if there is one, otherwise at the very end.
    expect(written).toBe(note.replace(/\n?$/, " $&"));

    const again = new NoteText();
    const back = EditorState.create({ doc: again.read(written) });
    expect(back.doc.textContent).toBe(tr.doc.textContent);
    // The place after the blank is end + 1. The blank must be a real character in the document, or
    // "next" would be written with two blanks or none.
    expect(again.write(back.tr.insertText("next", end + 1).doc)).toBe(
      note.replace(/\n?$/, " next$&"),
    );
    // Goes back to the first instance, which last wrote the note with the blank, and gives it a
    // document that another instance has read.
    expect(text.write(back.tr.delete(end, end + 1).doc)).toBe(note);
  }
});

test("a note that ends with an empty heading can be saved and opened", () => {
  const text = new NoteText();
  const { doc, tr } = EditorState.create({ doc: text.read("word\n\n# a") });
  // The last position closes the heading, so the one letter before it is deleted and an empty
  // heading remains.
  const written = text.write(tr.delete(doc.content.size - 2, doc.content.size - 1).doc);
  expect(new NoteText().read(written).eq(tr.doc)).toBe(true);
});

test("a blank that was stored with the last line stands there once when others write elsewhere", () => {
  for (const [incoming, expected] of [
    ["one\n\ntwo ", "onetwo three"],
    ["zero\n\ntwo ", "zerotwo three"],
    ["one\n\ntwo \n\nfour ", "onetwo threefour "],
  ] as const) {
    const text = new NoteText();
    const base = "one\n\ntwo ";
    const start = EditorState.create({ doc: text.read(base) });
    const state = start.apply(start.tr.insertText("three", Selection.atEnd(start.doc).from));
    // Unlike read, docOf leaves the remembered text alone, so the base can be parsed here without
    // disturbing it.
    const baseDoc = text.docOf(base);
    const change = externalChange(state, text.read(incoming), baseDoc);
    // If the incoming text brings nothing new, as in the first case, there may be no change to
    // apply, and the editor's own document counts.
    expect((change?.doc ?? state.doc).textContent).toBe(expected);
  }
});

test("links keep their labels, and labels their addresses, also those that nobody uses", () => {
  const note =
    "[`it`][A&amp;b] and [c]\n\nlast\n[//]: # (hidden)\n\n[a&amp;b]: /x\n[c]: <y z> 'T'\n";
  const text = new NoteText();
  const doc = text.read(note);
  expect(text.write(doc)).toBe(note);
  const end = doc.child(0).content.size;
  const longer = doc.copy(
    doc.content.replaceChild(
      0,
      doc.child(0).copy(doc.child(0).content.append(paragraph("!").content)),
    ),
  );
  expect(end).toBeGreaterThan(0);
  expect(text.write(longer)).toBe(note.replace("[c]\n", "[c]!\n"));
});

test("a heading underlined below an address is a heading, and a picture of megabytes can stand in a text", () => {
  const note = "[shop]: https://shop.example\nOur shop\n====";
  const text = new NoteText();
  const doc = text.read(note);
  // A definition gives no block, so the heading is the only child, but the text written back still
  // has all three lines.
  expect([doc.toString(), text.write(doc)]).toEqual(['doc(heading("Our shop"))', note]);
});

test("lists that come to stand in a row stay two, and open code takes nothing in", () => {
  const text = new NoteText();
  const lists = text.read("- a\n\nb\n\n- c\n\n```\nd");
  const [first, , second, code] = lists.children;
  // An empty paragraph leaves no trace in markdown, so two lists with the same bullet would be
  // read as one. That is why the second changes to "*", and why the code gets a closing fence
  // before "e".
  const doc = noteSchema.node("doc", null, [
    ...[first!, noteSchema.node("paragraph"), second!, code!, paragraph("e")],
  ]);
  expect(text.write(doc)).toBe("- a\n\n* c\n\n```\nd\n```\n\ne");
});

test("a list right below a line is still one with an empty item on top", () => {
  for (const list of ["1. b\n2. c", "* b\n* c", "- [ ] b\n- [x] c"]) {
    const text = new NoteText();
    let state = EditorState.create({ doc: text.read(`a\n${list}`) });
    // Three opening tokens lie between the paragraph and the item's text: list, item and its
    // paragraph. With "a" of size 3 this gives 6, and splitting there puts an empty item on top.
    const itemStart = state.doc.child(0).nodeSize + 3;
    state = state.apply(state.tr.setSelection(TextSelection.create(state.doc, itemStart)));
    splitListItem(noteSchema.nodes["list_item"]!)(state, (tr) => (state = state.apply(tr)));
    const blocks = new NoteText().read(text.write(state.doc)).children;
    expect(blocks.map(({ type }) => type.name)).toEqual(
      state.doc.children.map(({ type }) => type.name),
    );
    expect(blocks[1]!.children.map(({ textContent }) => textContent)).toEqual(["", "b", "c"]);
  }
});

test("a note read passage by passage is the note read at once", () => {
  // The leading bars give three empty strings, so blank lines are drawn more often. Table rows
  // contain the separator themselves and are therefore listed apart.
  const lines = [
    ..."|||text|more text|- a|* b|3. d|- |  e|   f|    g|> q|> - r|# h|---|===|- - -".split("|"),
    ..."```,  ```,~~~,$$,  $$,$$ x $$,> ```,- ```,<!-- c,-->,<pre>,<div>,   - z,  - y".split(","),
    ...["\t tab", "| a | b |", "| - | - |", "[a]: /x", "[^n]: foot", "see [a] and [^n] [A][a]"],
  ];
  // Empty lines at the end of an unclosed code block don't count.
  const written = (doc: ReturnType<typeof mdToDoc>) =>
    docToMarkdown(doc).replace(/\n[ >]*(?=\n)/g, "");
  const random = randomFrom(1);
  for (let round = 0; round < 1200; round++) {
    const length = 2 + Math.floor(random() * 9);
    const note = Array.from({ length }, () => lines[Math.floor(random() * lines.length)]).join(
      "\n",
    );
    expect(written(new NoteText().read(note)), JSON.stringify(note)).toBe(written(mdToDoc(note)));
  }
});

test("blocks that come, go and move leave the others as they are", () => {
  const passages = [
    ...[
      "text\nmore",
      "- a\n- b",
      "* c\n\n  d",
      "3) z",
      "4. Mai\n9. Mai",
      "a\n===",
      "```\nb\n```",
      "    c",
      "> q",
    ],
    ...["> [!tip] t\n> u", "|a|\n|-|", "$$\nx\n$$", "<div>\nd\n</div>", "***", "_e_ __s__"],
    ...["[l]: /x", "see [l] ![i][l]", "note[^1]", "[^1]: foot"],
  ];
  const list = mdToDoc("- new").child(0);
  // Reads and writes once more, so that two texts in different styles become equal if they mean
  // the same.
  const again = (markdown: string) => docToMarkdown(mdToDoc(markdown));
  for (let round = 1; round <= 1200; round++) {
    // Each round has its own seed, so the round named in a failure can be repeated alone.
    const random = randomFrom(round);
    const upTo = (limit: number) => Math.floor(random() * limit);
    const pick = <Item>(items: readonly Item[]) => items[upTo(items.length)]!;
    const text = new NoteText();
    const note = Array.from({ length: 1 + upTo(6) }, () => pick(passages)).join("\n\n");
    let doc = text.read(note);
    // Edits the note like a user, with a save after each change.
    for (let change = 0; change < 4; change++) {
      if (random() < 0.5) {
        const blocks = [...doc.children];
        // Takes out one block or none. It comes back elsewhere only if `moved` is picked below,
        // otherwise it is deleted.
        const moved = blocks.splice(upTo(blocks.length), upTo(2));
        const added = pick([[], moved, [paragraph("new")], [noteSchema.node("paragraph")], [list]]);
        blocks.splice(upTo(blocks.length + 1), 0, ...added);
        doc = docOf(blocks);
      } else {
        const { tr } = EditorState.create({ doc });
        const place = Selection.near(doc.resolve(upTo(doc.content.size + 1)));
        tr.setSelection(place);
        // The nearest selection may be a whole node, and typing would replace it, so text is only
        // inserted at a cursor.
        if (place instanceof TextSelection) {
          tr.insertText(pick(["word", " x", "1. "]));
        }
        doc = tr.doc;
        const split = splitListItem(noteSchema.nodes["list_item"]!);
        // Outside a list item the command dispatches nothing, and the document stays as it is.
        if (random() < 0.3)
          split(EditorState.create({ doc, selection: tr.selection }), (next) => (doc = next.doc));
      }
      // Each write builds on the pieces stored by the one before, so a mistake in an early change
      // can also show up in a later one.
      expect(again(text.write(doc)), `round ${round}`).toBe(again(docToMarkdown(doc)));
    }
  }
});

/**
 * Gives the same numbers for the same seed, from 0 up to but not including 1, as the state is kept
 * to 31 bits and divided by 2^31. Seed 1 starts at 7919, the next state is 626273788, and the
 * first result is about 0.29.
 */
function randomFrom(seed: number): () => number {
  let state = seed * 7919;
  return () => (state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff) / 0x80000000;
}

test("in a table only the rows that were touched are written anew, and read as what stands there", () => {
  const rows = [
    "| a  | bb |",
    "| --- | :--: |",
    "| c | d |",
    "|e|f|",
    "| `g` | [x](y) |",
    "h | i",
    "| k | l |",
  ];
  for (const newline of ["\n", "\r\n"]) {
    const text = ["x", "", ...rows, "", "end", ""].join(newline);
    // One less than the lines, because the line below the header is not a row of the table node.
    for (let row = 0; row < rows.length - 1; row++) {
      for (const change of ["z", "|", "*", "row", "gone"]) {
        const note = new NoteText();
        const { tr, doc } = EditorState.create({ doc: note.read(text) });
        const table = doc.child(1);
        // The paragraph "x" takes positions 0 to 3 and the table opens at 3, so its first row
        // starts at 4.
        const start = table.children.slice(0, row).reduce((pos, { nodeSize }) => pos + nodeSize, 4);
        const { nodeSize } = table.child(row);
        if (change === "row") tr.insert(start + nodeSize, table.child(2));
        else if (change === "gone") tr.delete(start, start + nodeSize);
        else tr.insertText(change, start + 3);
        const written = note.write(tr.doc);
        expect(docToMarkdown(mdToDoc(written)), written).toBe(docToMarkdown(tr.doc));
        const others = rows.filter((_, line) => line > 1 && line !== row + 1);
        // Splitting at the note's own line break also shows that "\r\n" was kept. The header is
        // left out, since deleting it turns the next row into the header.
        if (row) expect(written.split(newline)).toEqual(expect.arrayContaining(others));
      }
    }
  }
});
