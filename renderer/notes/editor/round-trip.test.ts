import type { Node } from "prosemirror-model";
import { describe, expect, test } from "vitest";
import { mdToDoc } from "./from-markdown.ts";
import { noteSchema } from "./schema.ts";
import { docToMarkdown } from "./to-markdown.ts";

const again = (markdown: string) => docToMarkdown(mdToDoc(markdown));

describe("a note as people write it keeps its markdown", () => {
  const samples = {
    headings: "# One\n\n###### Six *times*\n",
    "lines of one paragraph": "first\nsecond\n\nthird\n",
    "marks in marks": '*a **b** ~~c~~* and [a **bold** link](https://x.org "Title")\n',
    "names with underscores": "call snake_case_name and 2 + 2\n",
    "bare addresses": "see https://example.com/a_b?c=d&e=f or www.example.com, mail a@b.org\n",
    tasks: "- [x] done\n- [ ] open\n  - [ ] nested\n- [ ]\n- plain\n",
    "a task that begins with a list": "- [ ]\n  - nested\n",
    "loose and numbered lists": "3. three\n\n   more\n\n4. four\n",
    "two lists in a row": "- a\n\n* b\n",
    callouts: "> [!warning] Careful\n>\n> Wet *paint*\n>\n> - here\n",
    "a callout of an unknown type": "> [!recipe]\n>\n> Salt\n",
    "a callout titled with more than words":
      "> [!tip] See [[Plan|the plan]] or $a^2$ for **more**\n>\n> Text\n",
    prices: "from $5 and $10, $5-$10 to 6 $\n",
    "code that is a link": "call [`open`](https://x.org/open)\n",
    code: "````md\n```\ninside\n```\n````\n",
    math: "so $a_1 < b$ and\n\n$$\n\\sum_{i}^{n} i\n$$\n",
    "wiki links": "see [[Ines Moreau|Ines]], [[Plan]]!\n",
    footnotes: "Water.[^Note]\n\n[^Note]: Cold\n",
    images: '![a hut](hut.png "At dawn")\n',
    "raw HTML": "press <kbd>Q</kbd>\n\n<details>\n<summary>More</summary>\n</details>\n",
    "a drawing within a line": 'a <svg viewBox="0 0 1 1"><path d="M0 0"/></svg> b\n',
    "a task outside a list": "[ ] not a list\n",
    "bars in a table":
      "| a              | b       |\n| -------------- | ------- |\n| [[Note\\|name]] | $\\|x\\|$ |\n",
    "breaks in a table": "| a<br>b | c |\n| ------ | - |\n| d      |   |\n",
  };
  test.each(Object.entries(samples))("%s", (_name, markdown) => {
    expect(again(markdown)).toBe(markdown);
  });
});

describe("other ways to write the same become one", () => {
  const samples: [name: string, markdown: string, written: string][] = [
    ["bullets and boxes", "* [X] a\n+ b\n", "- [x] a\n\n* b\n"],
    ["emphasis", "_a_ __b__\n", "*a* **b**\n"],
    ["headings and rules", "A\n===\n\n***\n", "# A\n\n---\n"],
    ["references", "[a][B] ![c][b]\n\n[b]: /x 'T'\n[b]: /y\n", '[a](/x "T") ![c](/x "T")\n'],
    ["indented code", "    a\n", "```\na\n```\n"],
    ["numbering", "0. a\n0. b\n", "1. a\n2. b\n"],
    ["a default callout title", "> [!NOTE] Note\n> text\n", "> [!note]\n>\n> text\n"],
    ["short table rows", "|a|b|\n|:-|-|\n|c|\n", "| a  | b |\n| :- | - |\n| c  |   |\n"],
    ["empty lines", "\n\n\na\n\n\n\nb", "a\n\nb\n"],
    ["nothing", "", ""],
  ];
  test.each(samples)("%s", (_name, markdown, written) => {
    expect(again(markdown)).toBe(written);
    expect(again(written)).toBe(written);
  });
});

test("the text within a drawing never becomes part of a tag", () => {
  const doc = mdToDoc(`a <svg><?x ><img alt='?>' src\\=//far.test/secret </svg>`);
  expect(doc.textContent).toContain("src=//far.test/secret");
});

test("an address typed as text leads there once the note is read again", () => {
  const addresses = [
    "https://shop.example/p?id=3&color=red",
    "https://en.example.org/wiki/Foo_(bar)_baz",
    "https://a.example/~ada/x*y",
    "https://x.example/?q=[1]",
    "www.example.com/a?b=1&lt=2",
    "http://localhost:3000/a_(b)?c=*d*&lt=2",
    "https://ada:key@x.example/a?b[]=(c(d(e)))",
    "https://x.example/[[a]]/b",
    "https://x.example/doc?id={3F25-04E0}",
    "ada_b_c@example.org",
  ];
  for (const address of addresses) {
    const text = `see (“${address}”), now`;
    const typed = noteSchema.node("doc", null, [
      noteSchema.node("paragraph", null, [noteSchema.text(text)]),
    ]);
    const line = mdToDoc(docToMarkdown(typed)).child(0);
    const link = line.child(1).marks[0]?.attrs["href"] as string;
    expect([line.textContent, link.replace(/^(?:mailto:|http:\/\/(?=www))/, "")]).toEqual([
      text,
      address,
    ]);
  }
});

test("one part that can't be written as it is leaves the others alone", () => {
  const nodes = [
    noteSchema.node("math_inline", { src: "% hidden" }),
    noteSchema.node("wikilink", { target: "a]]![](b" }),
    noteSchema.text("word"),
  ];
  const line = noteSchema.node("paragraph", null, nodes);
  const written = docToMarkdown(noteSchema.node("doc", null, line));
  expect(written).toContain("$% hidden$");
  expect(mdToDoc(written).textContent).toContain("![](b]]word");
});

test("a tag that is typed behind an address stays text", () => {
  const bold = noteSchema.text("Source!", [noteSchema.mark("strong")]);
  const words = 'xhttps://x.org/?<img src="//y.org/?word">';
  const line = noteSchema.node("paragraph", null, [bold, noteSchema.text(words)]);
  const written = docToMarkdown(noteSchema.node("doc", null, line));
  expect(mdToDoc(written).textContent).toContain("word");
});

test("a formula with a dollar sign at its edge stays a formula", () => {
  for (const src of ["% a$$", "$a", "\\text{5 \\$}"]) {
    const formula = noteSchema.node("math_inline", { src });
    const line = noteSchema.node("paragraph", null, [formula, noteSchema.text("word")]);
    const doc = noteSchema.node("doc", null, line);
    expect(mdToDoc(docToMarkdown(doc)).eq(doc), src).toBe(true);
  }
});

test("whatever is written in the editor reads back with the same words, marks and blocks", () => {
  for (let seed = 1; seed <= 1000; seed++) {
    const doc = aDocument(seed);
    const markdown = docToMarkdown(doc);
    const read = mdToDoc(markdown);
    expect(outline(read), `seed ${seed}\n${markdown}`).toEqual(outline(doc));
    expect(docToMarkdown(read), `seed ${seed}`).toBe(markdown);
  }
});

/**
 * What a reader sees: each block with its text and the formatting of each letter. Spaces at the end
 * of a line or at the edge of a cell don't count, nor does the formatting of a space.
 */
function outline(node: Node, _index = 0, parent?: Node): unknown {
  if (node.isTextblock) {
    const pieces = node.children.map((child) => {
      const marks = child.marks.map((mark) => mark.type.name + JSON.stringify(mark.attrs)).join();
      if (!child.isText) return `<${child.type.name}${JSON.stringify(child.attrs)}${marks}>`;
      if (!marks) return child.text;
      const isCode = marks.startsWith("code");
      return child.text!.replace(isCode ? /[^]/gu : /\S/gu, (letter) => `${letter}<${marks}>`);
    });
    const text = pieces.join("").replace(/ +(?=<hard_break|$)/g, "");
    const isCell = parent?.type.name.startsWith("table_");
    return [node.type.name, node.attrs, isCell ? text.trimStart() : text];
  }
  const inside = node.children
    .map((child, index) => outline(child, index, node))
    .filter((block) => !(Array.isArray(block) && block[0] === "paragraph" && block[2] === ""));
  return [node.type.name, node.attrs, ...inside];
}

// Documents at random, full of characters that mean something in markdown

function aDocument(seed: number): Node {
  const random = randomFrom(seed);
  const upTo = (limit: number) => Math.floor(random() * limit);
  const pick = <Item>(items: readonly Item[]) => items[upTo(items.length)]!;
  const some = <Item>(most: number, make: () => Item) =>
    Array.from({ length: 1 + upTo(most) }, make);
  const node = (type: string, attrs: object | null, content?: readonly Node[]) =>
    noteSchema.node(type, attrs, content);

  const words = [..."abcde", "word", "Zoë", "😀", "1", "2.", "x1"];
  const signs = [..."*_~`$#>-+=|[]()!<&\\:.\"'{}^", "**", "--", "](", "- ", "1. ", "$$"];
  const texts = [...words, ...words, ...signs, " ", " ", " ", "&amp;", "<b>"];
  const aText = () => some(5, () => pick(texts)).join("");
  const marksAtRandom = () =>
    random() < 0.6
      ? []
      : some(2, () => pick(["em", "strong", "strikethrough", "code", "link"])).reduce(
          (set, name) =>
            noteSchema
              .mark(name, name === "link" ? { href: pick(["/x", "https://y.z"]) } : null)
              .addToSet(set),
          noteSchema.text("a").marks,
        );
  const aMarkedText = () => {
    const marks = marksAtRandom();
    // In a table cell, code can't contain "\\|".
    const isCode = marks[0]?.type.name === "code";
    return noteSchema.text(isCode ? aText().replaceAll("\\", "/") : aText(), marks);
  };
  const anAtom = () =>
    pick([
      () => node("image", { src: "a b.png", alt: aText().trim() }),
      () => node("wikilink", { target: "Some note", alias: pick([null, "name"]) }),
      () => node("hard_break", null),
    ])();
  const formula = () => [node("math_inline", { src: "a_1|b" }), noteSchema.text("c")];
  const inline = () =>
    some(4, () => {
      if (random() < 0.06) return formula();
      return random() < 0.2 ? anAtom() : aMarkedText();
    }).flat();
  const paragraph = () => node("paragraph", null, inline());
  const item = (depth: number) =>
    node("list_item", { checked: pick([null, null, true, false]) }, [
      // At the start, these characters would be a checkbox.
      node("paragraph", null, [noteSchema.text("a"), ...inline()]),
      ...(random() < 0.3 ? some(2, () => block(depth + 1)) : []),
    ]);
  // A list with a single item has no space between items.
  const list = (type: string, attrs: object, items: Node[]) =>
    node(type, { ...attrs, tight: items.length === 1 || random() < 0.5 }, items);
  const cells = (type: string, width: number) =>
    node(
      "table_row",
      null,
      Array.from({ length: width }, () => node(type, null, [paragraph()])),
    );

  const block = (depth: number): Node => {
    const kinds = [
      paragraph,
      paragraph,
      () => node("heading", { level: 1 + upTo(6) }, inline()),
      () => node("horizontal_rule", null),
      () =>
        node("code_block", { lang: pick(["", "js"]) }, [
          noteSchema.text(`${aText()}\n\n${aText()}`),
        ]),
      () => node("math_block", { src: "a\n\n$b" }),
      () => {
        const width = 1 + upTo(3);
        return node("table", null, [
          cells("table_header", width),
          ...some(2, () => cells("table_cell", width)),
        ]);
      },
      ...(depth > 2
        ? []
        : [
            () =>
              node(
                "blockquote",
                null,
                some(2, () => block(depth + 1)),
              ),
            () =>
              list(
                "bullet_list",
                {},
                some(3, () => item(depth)),
              ),
            () =>
              list(
                "ordered_list",
                { start: 1 + upTo(12) },
                some(3, () => item(depth)),
              ),
            () =>
              node("callout", { calloutType: "tip" }, [
                node("callout_title", null, [noteSchema.text("A title")]),
                ...some(2, () => block(depth + 1)),
              ]),
          ]),
    ];
    return pick(kinds)();
  };
  return node(
    "doc",
    null,
    some(4, () => block(0)),
  );
}

function randomFrom(seed: number): () => number {
  let state = seed * 2654435761;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}
