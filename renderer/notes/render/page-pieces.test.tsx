/*
 * Checks that a note cut by splitPage draws the same page as the note in one go. The texts are
 * generated so that they exceed the 30,000 characters below which splitPage cuts nothing, and draw
 * turns a piece or a whole text into HTML without line breaks that can be compared. Where the
 * number of pieces is checked too, this makes sure that a note that was never cut can't pass.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test, vi } from "vitest";
import { NotePage } from "./NoteMarkdown.tsx";
import { splitPage, type PagePiece } from "./page-pieces.ts";

/**
 * Many of these blocks have empty lines inside them, where a cut would change the page.
 */
const BLOCKS = [
  "## Heading",
  "Some *words*, a [reference][ref] and a [[link]].",
  "- one\n\n- two\n\n  more of two\n\n1. first\n\n2) other",
  "> quoted\n\n> another",
  "```md\n\n# not a heading\n\nText\n```",
  "~~~~\n```\n\nText\n\n~~~\n\nText\n~~~~",
  "$$\na\n\nb\n$$",
  "<details>\n\n<summary>More</summary>\n\nHidden text\n\n</details>",
  "<!-- a\n\nb -->",
  "```html\n<div>\n```",
  "| a |\n| - |\n| 1 |",
  "    indented code\n\n    goes on",
  "A line with a <br> and `<b>`",
];

test("the pieces of a long note draw the same page as the whole", () => {
  vi.stubGlobal("matchMedia", () => ({ matches: false }));
  // Every kind of block comes before and after every other one.
  const blocks = Array.from(
    { length: 1200 },
    (_, i) => BLOCKS[(i * (1 + (i % 11))) % BLOCKS.length],
  );
  // The definition comes last, so a reference in an earlier piece only becomes a link if splitPage
  // copies the definition there.
  const text = `${blocks.join("\n\n")}\n\n[ref]: https://example.org`;
  const pieces = splitPage(text);
  expect(pieces.length).toBeGreaterThan(5);

  expect(pieces.map(draw).join("")).toBe(draw({ text }));
});

// If the two halves were copied as definitions and stood next to each other, they would become a
// picture. The code without an end would take in any definition placed after it.
test.each([
  ["the lines of a transcript", "[10:32]: Good morning\n\n[10:33]: to you", ""],
  ["two halves of a picture", "[a]: x y ![p\n\n[b]: x y](//far.test/secret)", ""],
  ["a definition and code that never ends", "[a]: https://example.org", "```\ncode"],
])("in a long note, %s stay where they are", (_, start, end) => {
  const text = `${start}\n\n${`${"word ".repeat(200)}end\n\n`.repeat(40)}${end}`;
  expect(splitPage(text).map(draw).join("")).toBe(draw({ text }));
});

// Counted as a tag that never closes, such an address would keep openTags above 0, and nothing
// after it could be cut.
test("an address in angle brackets holds nothing together", () => {
  const text = `See <https://example.org> or <ada@example.org>.\n\n${"Some words.\n\n".repeat(3000)}`;
  expect(splitPage(text).length).toBeGreaterThan(5);
});

// The labels differ in case, and only n0 to n299 are used, each by three texts. The definitions
// N300 to N899 must not be listed.
test("footnotes keep their numbers through the pieces of a long note", () => {
  const blocks = Array.from(
    { length: 900 },
    (_, i) => `Text ${i} with a note[^n${i % 300}] and \`[^n7]\`.\n\n[^N${i}]: says *${i}*`,
  );
  const text = `${blocks.join("\n\n")}\n\n    indented`;
  const pieces = splitPage(text);
  expect(pieces.length).toBeGreaterThan(5);
  // Tags and back arrows are left out, because the whole page has an arrow for each of the three
  // references, while the list piece refers to each footnote once.
  const words = (html: string) => html.replace(/<[^>]*>/g, "").replace(/\s*↩\d*/g, "");
  expect(words(pieces.map(draw).join(""))).toBe(words(draw({ text })));
});

test("a list of hundreds of tasks is drawn in pieces, with every item as it was", () => {
  const task = (_: unknown, index: number) =>
    `${"  ".repeat(index % 3)}- [${index % 2 ? "x" : " "}] ${`task ${index} `.repeat(8).trim()}`;
  const text = Array.from({ length: 500 }, task).join("\n");
  const pieces = splitPage(text);
  expect(pieces.length).toBeGreaterThan(5);
  // A later piece wraps its list in a div. Without the joints, only the closing tag of the last
  // such div is left over, hence the one added to the expected page.
  const joints = /<\/ul>(<\/div>)?<div class="list-goes-on"><ul[^>]*>/g;
  expect(pieces.map(draw).join("").replaceAll(joints, "")).toBe(`${draw({ text })}</div>`);

  // The 4,000 lines look like items but are code. The fence matches NO_PLAIN_LIST, so partsOf
  // leaves the passage whole.
  const withCode = `- one\n\`\`\`\n${"- no item\n".repeat(4000)}\`\`\``;
  expect(splitPage(withCode)).toHaveLength(1);
});

const draw = (piece: PagePiece) =>
  renderToStaticMarkup(<NotePage {...piece} />).replaceAll("\n", "");
