/*
 * Checks the cutting of long text, first on plain strings with `inPortions` and then on a drawn
 * page. Both tests hold portions to `PORTION_LENGTH` and look at where the cuts fall.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test, vi } from "vitest";
import { inPortions, PORTION_LENGTH } from "./portions.ts";
import { NotePage } from "./render/NoteMarkdown.tsx";

const LINE = "a line of a log";

test.each([
  { name: "lines", text: `${LINE}\n`.repeat(3000), end: /\n$/ },
  { name: "words", text: `${LINE} `.repeat(3000), end: / $/ },
  { name: "signs without a blank", text: "😀".repeat(20_000), end: /[\udc00-\udfff]$/ },
])("a text of $name is cut behind one of them", ({ text, end }) => {
  // With 7999 or 8000 letters filled, no line, word or emoji fits in the rest, so the first
  // portion is empty and the text starts in the second.
  for (const filled of [0, 11, PORTION_LENGTH - 1, PORTION_LENGTH]) {
    const portions = inPortions(text, filled);
    expect(portions.join("")).toBe(text);
    expect(portions[0]!.length + filled).toBeLessThanOrEqual(PORTION_LENGTH);
    for (const portion of portions.slice(1)) {
      expect(portion.length).toBeLessThanOrEqual(PORTION_LENGTH);
    }
    // The last portion ends wherever the text does, and an empty first one has no end to check.
    // For the emoji, ending in a low surrogate means that no pair was cut in two.
    for (const portion of portions.slice(0, -1).filter(Boolean)) expect(portion).toMatch(end);
  }
});

test("a page lays out long text in portions of whole lines, and all else as it is", () => {
  vi.stubGlobal("matchMedia", () => ({ matches: false }));
  const draw = (text: string) => renderToStaticMarkup(<NotePage text={text} />);
  const short = `${`${LINE} and *more*\n`.repeat(100)}\n- one\n- two\n`;
  expect(draw(short)).not.toContain("portion");

  const log = `${LINE} and *more*\n`.repeat(600);
  const code = `\`\`\`text\n${"a line of code\n".repeat(1000)}\`\`\``;
  const page = document.createElement("div");
  page.innerHTML = draw(`${short}\n\n${log}\n\n${code}`);
  const portions = [...page.querySelectorAll(".portion")];
  expect(portions.length).toBeGreaterThan(1);
  for (const portion of portions) {
    expect(portion.textContent.length).toBeLessThanOrEqual(PORTION_LENGTH);
    if (portion.nextSibling) expect(portion.textContent).toMatch(/\n$/);
  }
  // The code has 1000 lines of 15 letters, well over `PORTION_LENGTH`, and still stays in one
  // piece.
  expect(page.querySelector("pre .portion")).toBeNull();
});
