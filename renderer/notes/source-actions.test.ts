/*
 * Runs a table of before and after strings through `applyAction`. Each string carries its
 * selection inside it, so one comparison checks both the new text and the new selection. The loop
 * turns the marks into offsets, removes them, applies the action, and writes marks back at the
 * offsets that it returned.
 */
import { expect, test } from "vitest";
import { applyAction, type FormatAction } from "./source-actions.ts";

// "‹" and "›" mark the selection, and "‹›" is a cursor.
const cases: { name: string; action: FormatAction; before: string; after: string }[] = [
  {
    name: "an empty selection gets a placeholder",
    action: "bold",
    before: "a ‹›",
    after: "a **‹bold text›**",
  },
  { name: "a selected letter stays selected", action: "bold", before: "‹a›b", after: "**‹a›**b" },
  {
    name: "a list loses its marks when all lines have them",
    action: "ul",
    before: "‹- a\n\n- b›",
    after: "‹a\n\nb›",
  },
  {
    name: "a mixed list gets marks on every line",
    action: "ul",
    before: "‹- a\n \nb›",
    after: "‹- - a\n \n- b›",
  },
  { name: "a heading changes its level", action: "h2", before: "# T‹›", after: "‹## T›" },
  { name: "the same level takes the heading away", action: "h2", before: "## T‹›", after: "‹T›" },
  { name: "an empty line becomes a heading", action: "h1", before: "‹›\na", after: "‹# ›\na" },
  {
    name: "numbers are given anew, blank lines have none",
    action: "ol",
    before: "‹3. a\n\n7. b›",
    after: "‹1. a\n\n2. b›",
  },
  { name: "the next line is not touched", action: "quote", before: "‹a\n›b", after: "‹> a›\nb" },
  { name: "an empty next line is", action: "h1", before: "‹a\n›\nb", after: "‹# a\n# ›\nb" },
  {
    name: "a block stands on lines of its own",
    action: "codeblock",
    before: "a‹b›c",
    after: "a\n\n```\n‹b›\n```\n\nc",
  },
  {
    name: "at the ends no lines are added",
    action: "mathBlock",
    before: "‹›",
    after: "$$\n‹E = mc^2›\n$$",
  },
  {
    name: "a callout begins with its title, and holds every line",
    action: "callout",
    before: "‹b\n\nc›",
    after: "> [!note] ‹Title›\n> b\n> \n> c",
  },
  {
    name: "a rule makes no heading of the line above, and leaves the caret behind it",
    action: "hr",
    before: "a\n‹›\nb",
    after: "a\n\n---‹›\n\nb",
  },
  { name: "a link asks for its address", action: "link", before: "‹a›", after: "[a](‹url›)" },
  {
    name: "a diagram selects its lines",
    action: "mermaid",
    before: "‹›",
    after: "```mermaid\n‹flowchart LR\n  A[Start] --> B[End]›\n```",
  },
  {
    name: "a table takes the place of nothing, and selects its first column",
    action: "table",
    before: "‹x›",
    after: "x\n\n| ‹Column› | Column |\n| --- | --- |\n| Cell | Cell |",
  },
];

for (const { name, action, before, after } of cases) {
  test(`${action}: ${name}`, () => {
    const start = before.indexOf("‹");
    // The "‹" in front is still counted here but is gone from the text that the action gets, hence
    // the 1 less. In "‹a›b" the marks are at 0 and 2, which gives 0 and 1, the range of "a" in
    // "ab". A cursor gives two equal offsets.
    const end = before.indexOf("›") - 1;
    const { text, selStart, selEnd } = applyAction(action, before.replace(/[‹›]/g, ""), start, end);
    // Both offsets refer to the new text, so it is cut before any mark goes in. For the rule,
    // "a\n\n---\n\nb" comes back with 6 and 6, and the empty slice between them puts "‹›" right
    // behind the dashes.
    const marked =
      text.slice(0, selStart) + "‹" + text.slice(selStart, selEnd) + "›" + text.slice(selEnd);
    expect(marked).toBe(after);
  });
}
