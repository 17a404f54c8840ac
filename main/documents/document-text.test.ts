/*
 * Checks the text and link targets that readMarkdown returns, first for short samples, then for
 * bodies past 50,000 characters, which are cut into passages. The last tests also limit the time
 * spent on repetitive input.
 */
import { expect, test } from "vitest";
import { cpuTimeMs } from "../../tests/stand-ins/cpu-time.ts";
import { readMarkdown } from "./document-text.ts";

/**
 * The first two samples contain nothing that needs the parser, so a plain replacement strips "- "
 * and "# ".
 */
const cases = [
  { name: "plain lines", markdown: "Milk\nand bread.", text: "Milk\nand bread." },
  {
    name: "list marks and headings",
    markdown: "# Shop\n- milk\n- bread",
    text: "Shop\nmilk\nbread",
  },
  { name: "emphasis within a word", markdown: "un**believ**able", text: "unbelievable" },
  {
    name: "a link keeps its words",
    markdown: "see [the map](http://a.b 'T')",
    text: "see the map",
  },
  { name: "code is searched", markdown: "```js\nlet a\n```", text: "let a" },
  { name: "cells stay apart", markdown: "|a|b|\n|-|-|\n|1|2|", text: "a b\n1 2" },
  { name: "entities and escapes", markdown: "R&amp;D \\*now\\* &#128512;", text: "R&D *now* 😀" },
  {
    name: "no letters of a picture",
    markdown: `a data:image/png;base64,${"x".repeat(2000)} b`,
    text: "a data:image/png;base64, b",
  },
  { name: "HTML", markdown: "<div>one</div><p>two</p>", text: "one  two" },
];
for (const { name, markdown, text } of cases) {
  test(`text without markup: ${name}`, () => expect(readMarkdown(markdown).text).toBe(text));
}

test("wiki links count once whatever their case, and not in code or across formatting", () => {
  const markdown =
    "[[ Plan ]] [[plan]] `[[Code]]` [[a *b*]] [[ ]] **[[R&amp;D]]**\n\n    [[Block]]";
  // The first spelling wins, trimmed: "Plan" hides "plan". The entity is decoded before links are
  // matched, so "R&amp;D" gives "R&D".
  expect(readMarkdown(markdown).linkTargets).toEqual(["Plan", "R&D"]);
});

test("a long note reads like its parts", () => {
  const part =
    "Some *words* and a [[Link %]].\n\n- one\n  1. two\n\n```\n\n# no heading [[No]]\n\n```\n\n";
  const parts = Array.from({ length: 1500 }, (_, index) => part.replace("%", String(index)));
  const long = readMarkdown(parts.join(""));
  // Blank lines are dropped from each passage, so joining by one line break must give the same
  // text wherever the cuts fall.
  expect(long.text).toBe(parts.map((each) => readMarkdown(each).text).join("\n"));
  expect(long.linkTargets).toHaveLength(1500);
});

test("a long list is read to its end", () => {
  // Without cuts, the list's 48,000 brackets and asterisks would exceed MAX_MARKS, leaving its
  // marks in and its links out.
  const items = Array.from({ length: 8000 }, (_, index) => `- [[Link ${index}]]\n  - *sub*`);
  const { text, linkTargets } = readMarkdown(items.join("\n"));
  expect(linkTargets).toHaveLength(8000);
  expect(text).not.toContain("*");
});

/**
 * The first five have no line break, so they can't be cut and are kept as they stand, unparsed.
 */
const tangles = ["[a](", "a* ", "[[a]] ", "**a", ">", "a* a*\n", "[[a]]\n"];
for (const tangle of tangles) {
  test(`a text made to keep the parser busy is read in no time: ${JSON.stringify(tangle)}`, () => {
    const start = cpuTimeMs();
    expect(readMarkdown(`${tangle.repeat(100_000)} needle`).text).toContain("needle");
    // Each of these once took minutes.
    expect(cpuTimeMs() - start).toBeLessThan(5000);
  });
}
