/*
 * Sends pages, plain text and parts of notes through the paste and copy functions and compares
 * what comes out, usually as markdown, with a written expectation. Input becomes a document or
 * slice of the note schema, is placed at a caret where the test needs one, and is written back by
 * `docToMarkdown`. A change in reading or writing markdown can therefore break these tests
 * although the clipboard code is the same. The documents are built anew for each case, so no test
 * depends on another having run.
 */
import { DOMParser as PageParser, Slice } from "prosemirror-model";
import { EditorState, TextSelection } from "prosemirror-state";
import { describe, expect, test } from "vitest";
import {
  asBlocks,
  asCopied,
  copyAsText,
  inOneParagraph,
  insertBlocks,
  sliceOfText,
} from "./clipboard.ts";
import { tidyPastedHtml } from "./foreign-pages.ts";
import { mdToDoc } from "./from-markdown.ts";
import { noteSchema } from "./schema.ts";
import { docToMarkdown } from "./to-markdown.ts";

// These cases cover the way from foreign HTML to a whole document. There is no caret and no
// surrounding text; how content joins a sentence or a list is tested further down.
describe("a copy from a web page", () => {
  // The expected markdown also records how doubtful pages are judged. Several lines in a code
  // typeface become a code block, but the single word "useful" stays a word, and a letter in
  // Courier New stays two paragraphs. In the word processor's list, "level2" in the style makes
  // the nesting, "3." gives the list its first number, and "a)" becomes "1.". A cell with
  // `colspan="2"` is followed by an empty one, so that rows keep the same length.
  const cases: [name: string, html: string, markdown: string][] = [
    [
      "text",
      "<h2>A</h2><p><b>b</b> <i>c</i> <a href='https://x.org/'>d</a></p>",
      "## A\n\n**b** *c* [d](https://x.org/)",
    ],
    [
      "a word processor's wrapper",
      '<b style="font-weight:normal"><p>a <span style="font-weight:700">b</span></p></b>',
      "a **b**",
    ],
    [
      "tasks",
      '<ul><li><input type="checkbox" checked> a</li><li><input type="checkbox"> b</li></ul>',
      "- [x] a\n- [ ] b",
    ],
    ["code", '<pre><code class="language-js">a\n  b</code></pre>', "```js\na\n  b\n```"],
    [
      "a table with joined cells and paragraphs",
      '<table><tr><td colspan="2">a</td></tr><tr><td><p>b</p><p>c</p></td><td>d</td></tr></table>',
      "| a      |   |\n| ------ | - |\n| b<br>c | d |",
    ],
    [
      "a formula, which pages hold twice",
      '<p>so <span class="katex"><math><annotation encoding="application/x-tex">x^2</annotation></math><span>x2</span></span></p>',
      "so $x^2$",
    ],
    [
      "lists of a word processor",
      "<p class=MsoListParagraphCxSpFirst style='margin-left:36.0pt;mso-list:l0 level1 lfo1'><![if !supportLists]><span style='font-family:Symbol'><span style='mso-list:Ignore'>·<span>&nbsp;&nbsp; </span></span></span><![endif]>First <b>bold</b><o:p></o:p></p>\n<p class=MsoListParagraphCxSpMiddle style='margin-left:36.0pt;mso-list:l0 level2 lfo1'><![if !supportLists]><span style='font-family:Symbol'><span style='mso-list:Ignore'>o<span>&nbsp;&nbsp; </span></span></span><![endif]>Sub<o:p></o:p></p>\n<p class=MsoListParagraphCxSpLast style='margin-left:36.0pt;mso-list:l0 level1 lfo1'><![if !supportLists]><span style='font-family:Symbol'><span style='mso-list:Ignore'>·<span>&nbsp;&nbsp; </span></span></span><![endif]>Last<o:p></o:p></p>\n<p class=MsoNormal>Text</p><p class=MsoListParagraph style='margin-left:36.0pt;mso-list:l1 level1 lfo1'><![if !supportLists]><span style='font-family:Symbol'><span style='mso-list:Ignore'>3.<span>&nbsp;&nbsp; </span></span></span><![endif]>Three<o:p></o:p></p>\n<p class=MsoListParagraph style='margin-left:36.0pt;mso-list:l1 level2 lfo1'><![if !supportLists]><span style='font-family:Symbol'><span style='mso-list:Ignore'>a)<span>&nbsp;&nbsp; </span></span></span><![endif]>A<o:p></o:p></p>\n<p class=MsoListParagraph style='margin-left:36.0pt;mso-list:l1 level1 lfo1'><![if !supportLists]><span style='font-family:Symbol'><span style='mso-list:Ignore'>4.<span>&nbsp;&nbsp; </span></span></span><![endif]>Four<o:p></o:p></p>\n",
      "- First **bold**\n  - Sub\n- Last\n\nText\n\n3. Three\n   1. A\n4. Four",
    ],
    [
      "lists of a word processor in the browser",
      '<div><div class="ListContainerWrapper"><ul role="list"><li data-listid="1" data-aria-level="1"><p>a</p></li></ul></div><div class="ListContainerWrapper"><ul role="list"><li data-listid="1" data-aria-level="2"><p>b</p></li></ul></div><div class="ListContainerWrapper"><ul role="list"><li data-listid="1" data-aria-level="1"><p>c</p></li></ul></div></div>',
      "- a\n  - b\n- c",
    ],
    [
      "lines of a code editor",
      `<meta charset="utf-8"><div style="color: #ccc;font-family: Consolas, 'Courier New', monospace;white-space: pre;"><div><span>if (a) {</span></div><div><span>  b();</span></div><br><div>}</div></div>`,
      "```\nif (a) {\n  b();\n\n}\n```",
    ],
    [
      "lines of another code editor",
      "<pre style=\"font-family:'JetBrains Mono',monospace\"><span>a</span><br>  b<br></pre>",
      "```\na\n  b\n```",
    ],
    [
      "a word of a code editor",
      '<div style="font-family: Menlo; white-space: pre;"><div><span>useful</span></div></div>',
      "useful",
    ],
    [
      "lines of an editor that has a paragraph for each, and its typeface in a style sheet",
      "<style>p.p1 {margin: 0; font: 12.0px Menlo}</style><p class=p1><b>func</b> a() {</p><p class=p1><span>&nbsp; </span>b()</p><p class=p1>}</p><p>c</p>",
      "```\nfunc a() {\n  b()\n}\n```\n\nc",
    ],
    [
      "code of a web page with a button",
      '<pre><div>js</div><div><button>Copy</button></div><div><code class="language-js">a\nb\n</code></div></pre>',
      "```js\na\nb\n```",
    ],
    [
      "words and a picture beside code of a word processor",
      "<p><span style='font-family:Roboto Mono;white-space:pre-wrap'>a </span><span style='white-space:pre-wrap'>b<img src='c.png'></span></p>",
      "a b![](c.png)",
    ],
    [
      "a cell of a spreadsheet, and a mail laid out by tables",
      "<table><tr><td>a</td></tr></table><table><tr><td><table><tr><td><p>b</p><ul><li>c</li></ul></td></tr></table></td></tr><tr><td>d</td></tr></table>",
      "a\n\nb\n\n- c\n\nd",
    ],
    [
      "boxes that were ticked",
      '<ul><li role="checkbox" aria-checked="true"><img src="data:," aria-roledescription="checkbox"><p><span style="text-decoration:line-through">a</span></p></li><li role="checkbox" aria-checked="false"><p>b</p></li></ul>',
      "- [x] a\n- [ ] b",
    ],
    [
      "boxes that are letters",
      "<ul><li>☑ a</li><li>[ ] b</li></ul><p>c</p><p class=MsoNormal><span>☒</span> d</p><p class=MsoNormal><span>☐</span> e</p>",
      "- [x] a\n- [ ] b\n\nc\n\n- [x] d\n- [ ] e",
    ],
    [
      "numbered headings and lists of a mail program",
      "<h1 style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>1<span> </span></span>A</h1><ol><li class=MsoNormal style='mso-list:l1 level1 lfo2'>b</li><li class=MsoNormal style='mso-list:l1 level1 lfo2'>c</li></ol>",
      "# 1 A\n\n1. b\n2. c",
    ],
    [
      "empty lines and cells",
      "<b style='font-weight:normal'><p>a</p><br><br><ul><li>b</li></ul></b><p><br>\n</p><b style='font-weight:normal'><table><tr><td>c</td><td><br></td></tr></table><br></b><!--EndFragment-->",
      "a\n\n- b\n\n| c |   |\n| - | - |",
    ],
    [
      "a list right within a list",
      "<ul><li>a</li><ul><li>b</li></ul><li>c</li></ul>",
      "- a\n  - b\n- c",
    ],
    [
      "boxes in the lines of one paragraph",
      "<p>☐ a<br>\n☑ b<br>c<br>☐ d</p>",
      "- [ ] a\n- [x] b\n  c\n- [ ] d",
    ],
    ["items from further in", "<ul><ul><ul><li>a</ul><li>b</ul><li>c</ul>", "- a\n- b\n- c"],
    ["bullets from below a number", "<ol><ul><li>a<li>b</ul></ol>", "- a\n- b"],
    [
      "lines of a mail",
      "<div>a<br></div><div><br></div><div>b</div><p class=MsoNormal>c<o:p></o:p></p><p class=MsoNormal><o:p>&nbsp;</o:p></p><p class=MsoNormal>d</p>",
      "a\n\nb\n\nc\n\nd",
    ],
    [
      "code of a word processor that names its typeface in tags",
      '<p>\n<font face="Courier New">def\nf():</font></p>\n<p>    <font face="Courier New">a()<br/>\n    b()</font></p>\n<p>c</p>',
      "```\ndef f():\n    a()\n    b()\n```\n\nc",
    ],
    [
      "a letter in the typeface of code",
      '<p>\n<font face="Courier New">Dear Ada,</font></p>\n<p><font face="Courier New">thank\nyou.</font></p>',
      "Dear Ada,\n\nthank you.",
    ],
    [
      "raised and lowered numbers",
      "<p>10<sup>1.5</sup> 2<sup><span>-12</span></sup> H<sub>2</sub>O 2<sup>nd</sup></p>",
      "10¹.⁵ 2⁻¹² H₂O 2nd",
    ],
    [
      "words struck out by a style",
      '<p><span style="text-decoration:line-through">90</span> <span style="text-decoration:underline">50</span></p>',
      "~~90~~ 50",
    ],
    [
      "cells and items in the typeface of code",
      "<table><tr><td style='font-family:monospace;white-space:pre'>a</td><td>b</td></tr></table><table style='font-family:monospace;white-space:pre'><tr><td>1</td><td>2</td></tr></table><ul><li style='font-family:monospace;white-space:pre'>c</li><li style='font-family:monospace;white-space:pre'>d</li></ul>",
      "| a | b |\n| - | - |\n\n| 1 | 2 |\n| - | - |\n\n- c\n- d",
    ],
    [
      "single lines of code, one below the other",
      "<pre style='font-family:monospace;white-space:pre'>a\n</pre><pre style='font-family:monospace;white-space:pre'>b</pre>",
      "```\na\n```\n\n```\nb\n```",
    ],
    [
      "code in several pieces",
      "<div><pre><code>a</code>\n<code>b</code></pre><pre>c <code>d</code></pre></div><div style='font-family:monospace;white-space:pre'>e<div>f</div></div>",
      "```\na\nb\n```\n\n```\nc d\n```\n\n```\ne\nf\n```",
    ],
    [
      "lines of a cell in a mail",
      "<table><tr><td>12<div>34</div>56</td><td>a<ul><li>b</li></ul><p>c</p></td></tr></table>",
      "| 12<br>34<br>56 | a<br>b<br>c |\n| -------------- | ----------- |",
    ],
    [
      "numbers raised and lowered by a style",
      "<p><span style='vertical-align:baseline'>10</span><span style='vertical-align:super'>3</span> H<span style='vertical-align:sub'>2</span>O</p>",
      "10³ H₂O",
    ],
    [
      "a table that is copied up to the middle of a row",
      "<table><tr><td>a</td><td>b</td><td rowspan='0'>c</td></tr><tr><td>d</td></tr></table>",
      "| a | b | c |\n| - | - | - |\n| d |   |   |",
    ],
    [
      "code of a web page that has a block for each line",
      "<pre><code class='language-js'><div>a</div>\n<div><br></div><div>  b</div></code></pre><pre style='font-family:monospace'><ol><li>1</li><li>2</li></ol></pre>",
      "```js\na\n\n  b\n```\n\n```\n1\n2\n```",
    ],
    ["a raised fraction", "<p>2<sup>1/2</sup></p>", "2¹/²"],
    [
      "the caption of one cell",
      "<table><caption>Total</caption><tr><td>12</td></tr></table>",
      "Total\n\n12",
    ],
    [
      "hidden HTML and links",
      "<p>a<span data-html-inline='<i>'></span><span data-wikilink='b'></span></p><div data-html-block='<pre>'></div>",
      "a",
    ],
    ["a script", "<p onclick='x()'>a<script>b()</script></p><style>c</style>", "a"],
  ];
  // `test.each` spreads each triple into the arguments, and `%s` takes the first of them, so the
  // name of the case is the title of the test.
  test.each(cases)("%s", (_name, html, markdown) => {
    const page = document.createElement("div");
    // Tidying works on the string, before any elements exist, as it does in the editor's
    // `transformPastedHTML`. Setting `innerHTML` doesn't run a script, but its words would still
    // be in the tree; the last case expects them to be gone.
    page.innerHTML = tidyPastedHtml(html);
    // The parser is imported under another name because the browser has its own global
    // `DOMParser`. `parse` returns a complete document, not a slice with open sides, so a lone
    // word ends up in a paragraph here.
    const doc = PageParser.fromSchema(noteSchema).parse(page);
    // The writer ends a document with a line break, which the expectations leave out.
    expect(docToMarkdown(doc).trimEnd()).toBe(markdown);
  });
});

test("HTML takes in no words beside or below it", () => {
  const { nodes } = noteSchema;
  const word = noteSchema.text("word");
  // Each value opens something that it doesn't close: an attribute, a comment, an instruction, a
  // CDATA section or an element. Written as it is, it could run on when the markdown is read again
  // and take the following words with it.
  for (const value of ["<pre><i title='", "<!-- a", "<?x", "<![CDATA[a", "<div>"]) {
    const below = nodes["paragraph"]!.create(null, word);
    const doc = nodes["doc"]!.create(null, [nodes["html_block"]!.create({ value }), below]);
    // The word must come back as the whole text of the last block. If the HTML had taken it in, or
    // had left a part of itself in that paragraph, the texts would differ.
    expect(mdToDoc(docToMarkdown(doc)).lastChild!.textContent).toBe("word");

    // Here the HTML and the word share a line, with no block boundary between them.
    const beside = [nodes["html_inline"]!.create({ value }), word];
    const line = nodes["doc"]!.create(null, nodes["paragraph"]!.create(null, beside));
    // This check is looser than the one for blocks, as other text may stand around the word in the
    // same paragraph.
    expect(mdToDoc(docToMarkdown(line)).textContent).toContain("word");
  }
});

test("no link in a note gives the page an address that runs", () => {
  // Browsers ignore blanks before an address and tabs inside it, and the case of the scheme
  // doesn't matter. So " java\tscript:x()" is the same address as "javascript:x()", and comparing
  // only the start of the string would miss it.
  for (const href of ["javascript:x()", " java\tscript:x()", "DATA:text/html,x", "vbscript:x"]) {
    const [, attrs] = noteSchema.marks["link"]!.spec.toDOM!(
      noteSchema.mark("link", { href }),
      true,
    ) as unknown as [string, Record<string, string>];
    // Only the address given to the page is compared, not the one kept in the mark.
    expect(attrs["href"]).toBe("#");
  }
});

describe("plain text", () => {
  // Each text goes between "hello " and "world", so blanks count: "big " brings its own, while "
  // very" leaves two before it and none behind. If the text is made of blocks, the sentence is
  // split, and the blank after "hello" is no longer in the markdown. "# a" followed by a class is
  // one program, but "# a" above a fenced block is a heading.
  const cases: [name: string, text: string, after: string][] = [
    ["a word goes into the sentence", "big ", "hello big world"],
    ["blanks stay", " very", "hello  veryworld"],
    ["markdown means what it says", "**big** ", "hello **big** world"],
    ["lines of one paragraph", "a\nb", "hello a\nbworld"],
    [
      "a program is code",
      "# a\nclass A:\n  __b__ = c*d*e\n",
      "hello\n\n```\n# a\nclass A:\n  __b__ = c*d*e\n```\n\nworld",
    ],
    [
      "one with braces too",
      "if (a) {\n\tb();\n}",
      "hello\n\n```\nif (a) {\n\tb();\n}\n```\n\nworld",
    ],
    [
      "markdown with a program in it stays markdown",
      "# a\n\n```\nb {\n  c\n}\n```",
      "hello\n\n# a\n\n```\nb {\n  c\n}\n```\n\nworld",
    ],
    ["tags stay visible", "b<br>c <!-- a -->", "hello b\nc \\<!-- a -->world"],
    ["blocks stand apart", "# a\n\n- b", "hello\n\n# a\n\n- b\n\nworld"],
  ];
  test.each(cases)("%s", (_name, text, after) => {
    const state = EditorState.create({ doc: mdToDoc("hello world") });
    // Position 0 is before the paragraph and 1 before the "h", so 7 is behind the six characters
    // of "hello ". `tr` is taken from the new state because a transaction starts with the
    // selection of its state.
    const { tr } = state.apply(state.tr.setSelection(TextSelection.create(state.doc, 7)));
    expect(docToMarkdown(tr.replaceSelection(sliceOfText(text)).doc).trimEnd()).toBe(after);
  });
});

/** Pastes into a note and returns the result, with a mark where the cursor is. */
function paste(note: string, place: string, page: Slice, isOwn = false): string {
  // The bar in `place` stands for the caret and isn't in the note. For "a|b" the note is searched
  // for "ab", and the caret goes one letter into it.
  const [before, behind] = place.split("|") as [string, string];
  const doc = mdToDoc(note);
  let caret = 0;
  doc.descendants((node, pos) => {
    // The words must lie within a single text node, so they can't be partly bold. The search
    // doesn't stop at the first find: the last text node that contains them decides.
    const index = node.isText ? node.text!.indexOf(before + behind) : -1;
    if (index >= 0) caret = pos + index + before.length;
    // A bare "|" means an empty line. The search above then looks for an empty string, which it
    // finds at the start of every text, so the empty line has to come after the other text. In "-
    // [x] a\n- [ ]" the caret is first set before "a" and then moved into the second item.
    if (!place.trim().replace("|", "") && node.isTextblock && !node.content.size) caret = pos + 1;
  });
  const state = EditorState.create({ doc, selection: TextSelection.create(doc, caret) });
  const tr = insertBlocks(state.tr, asBlocks(page, state.selection, isOwn));
  // The "!" goes wherever `insertBlocks` left the selection. This only marks a place if the
  // selection is empty, as inserted text replaces a selected range.
  return docToMarkdown(tr.insertText("!").doc).trimEnd();
}

test("what is pasted keeps its boxes and levels, and so does what it is pasted into", () => {
  // A single item without a box joins the sentence as words, but a box or a second level keeps it
  // a list. Among tasks, an item without a box gets an empty one: "- [x] c\n- d" inside "- [ ] ab"
  // gives "- [ ] d". In a list without boxes, the same "d" stays as it is. A single line of code
  // also becomes words.
  const cases = [
    ["ab", "a|b", "- [x] c\n- d", "a\n\n- [x] c\n- d!\n\nb"],
    ["ab", "a|b", "- c", "ac!b"],
    ["ab", "a|b", "- [x] c", "a\n\n- [x] c!\n\nb"],
    ["ab", "a|b", "c\n\n```\nd\n```", "ac\n\n```\nd!\n```\n\nb"],
    ["ab", "a|b", "```\nc\n```", "ac!b"],
    ["ab", "a|b", "- c\n  - d", "a\n\n- c\n  - d!\n\nb"],
    ["## ab", "|ab", "c\n\nd", "c\n\nd!\n\n## ab"],
    ["ab", "|ab", "- c", "c!ab"],
    ["- [ ] ab", "a|b", "- [x] c\n- d", "- [ ] a\n- [x] c\n- [ ] d!\n- [ ] b"],
    ["- a", "|a", "- [x] c\n- d", "- [x] c\n- d!\n- a"],
    ["- a", "a|", "- [x] c\n- d", "- a\n- [x] c\n- d!"],
    ["- [ ]", "|", "- c\n- [x] d", "- [ ] c\n- [x] d!"],
    ["- [x] a\n- [ ]", "|", "- c", "- [x] a\n- [ ] c!"],
    ["- ab", "a|b", "- c", "- ac!b"],
    ["- ab", "a|b", "```\nc\nd\n```", "- a\n  ```\n  c\n  d!\n  ```\n  b"],
  ];
  for (const [note, place, copied, after] of cases) {
    // `maxOpen` opens both sides as deep as possible, as if the user had selected from the first
    // letter to the last, and not whole blocks. `isOwn` stays false, so the content counts as
    // foreign.
    expect(paste(note!, place!, Slice.maxOpen(mdToDoc(copied!).content))).toBe(after);
  }
});

test("whole items copied in a note stay items; what is cut goes back as it was", () => {
  const note = "- [x] ab\n- cd\n  - [ ] ef\n- gh";
  const doc = mdToDoc(note);
  const copy = (from: string, to: string) => {
    // With empty separators, the text is "abcdefgh" and has one index for each letter, which
    // matches the index in `places`. The "c" is number 2 in both. No letter may occur twice in the
    // note, as `indexOf` finds only the first.
    const text = doc.textBetween(0, doc.content.size, "", "");
    const places: number[] = [];
    doc.descendants((node, pos) => {
      for (let index = 0; index < (node.text?.length ?? 0); index++) places.push(pos + index);
    });
    // The end is one further than the position of the last letter, so that letter is included.
    // `copy("b", "b")` selects exactly one.
    const [start, end] = [places[text.indexOf(from)]!, places[text.indexOf(to)]! + 1];
    const selection = TextSelection.create(doc, start, end);
    return { selection, slice: asCopied(selection.content(), selection) };
  };
  expect(paste("- x", "|x", copy("a", "d").slice, true)).toBe("- [x] ab\n- cd!\n- x");
  expect(paste("x", "x|", copy("c", "f").slice, true)).toBe("x\n\n- cd\n  - [ ] ef!");
  // A part of an item is only words and brings neither bullet nor box.
  expect(paste("", "|", copy("b", "b").slice, true)).toBe("b!");

  // The ranges begin and end at the edges of items, in the middle of them and in the nested list.
  // Cutting and pasting at the caret left by the cut must restore the note exactly, with boxes at
  // "ab" and "ef" only. No "!" is added here, since the result is compared with the note itself.
  for (const [from, to] of ["ad", "bc", "bd", "ac", "cf", "bb"]) {
    const { selection, slice } = copy(from!, to!);
    const state = EditorState.create({ doc, selection });
    const cut = state.apply(state.tr.deleteSelection());
    const back = insertBlocks(cut.tr, asBlocks(slice, cut.selection, true));
    expect(docToMarkdown(back.doc).trimEnd()).toBe(note);
  }
});

test("lines selected down to the start of the next one stay lines of their own", () => {
  // The selection ends before the first letter of the next line, so nothing of that line is
  // copied, yet the line before it must not run into the target's text. Nested items move up to
  // the level of the others: "cd", three levels deep, ends up beside "ef". In the case with a
  // divider, the "!" is at "ab", because the divider after it holds no text.
  const cases = [
    ["- ab\n  - [x] cd\n- ef", "c", "e", "- x", "x|", "- x\n- [x] cd!"],
    ["- ab\n  - [x] cd\n- ef", "c", "e", "x", "|x", "- [x] cd!\n\nx"],
    ["ab\n\ncd\n\n- ef", "a", "c", "- x\n- y", "|y", "- x\n- ab!\n- y"],
    ["ab\n\n- cd\n- ef", "a", "e", "- [x] x\n- y", "x|", "- [x] x\n- [ ] ab\n- cd!\n- y"],
    ["ab\n\n---\n\ncd", "a", "c", "x", "|x", "ab!\n\n---\n\nx"],
    ["> ab\n>\n> cd", "a", "c", "x", "|x", "ab!\n\nx"],
    ["- a\n  - b\n    - cd\n- ef\n- gh", "c", "g", "x", "|x", "- cd\n- ef!\n\nx"],
  ];
  for (const [note, from, to, target, place, after] of cases) {
    const doc = mdToDoc(note!);
    const places = [from, to].map((letter) => {
      let found = 0;
      doc.descendants((node, pos) => {
        // `pos` is the place before the text's first letter. For the second letter, this puts the
        // end of the selection at the very start of its line.
        if (node.text?.startsWith(letter!)) found = pos;
      });
      return found;
    });
    const selection = TextSelection.create(doc, places[0]!, places[1]);
    expect(paste(target!, place!, asCopied(selection.content(), selection), true)).toBe(after);
  }
});

test("a copy for other programs keeps links of words and the marks of lists", () => {
  const doc = mdToDoc("see [[Plan]] at **nine**\n\n- [ ] a\n- b\n");
  // The slice begins after the "s" and ends after "nine"; the link counts as one position. Within
  // a paragraph, the link keeps its brackets but bold loses its marks.
  expect(copyAsText(doc.slice(2, 14))).toBe("ee [[Plan]] at nine");
  // Over several blocks, the copy is the markdown of the note, including "**nine**" and the box.
  expect(copyAsText(doc.slice(0, doc.content.size))).toBe(docToMarkdown(doc).trimEnd());
});

test("several lines go into a table's cell as one paragraph", () => {
  const text = "a **b**\n\n- c\n  - d\n\n```\ne\n\nf\n```\n\n$$\nx\n$$";
  const { content } = inOneParagraph(sliceOfText(text));
  // `noteSchema.node` throws if the content isn't allowed in a document. Blocks and levels become
  // lines of one paragraph. The empty line in the code is written as "<br>", since a blank line
  // would end the paragraph, and the signs of the formula are escaped so that they are read as
  // text.
  expect(docToMarkdown(noteSchema.node("doc", null, content))).toBe(
    "a **b**\nc\nd\ne<br>\nf\n\\$\\$ x \\$\\$\n",
  );
});
