/*
 * Runs isTooDeep over two lists of generated texts, one that must be refused and one that must
 * pass. Several texts occur in both with different counts, which pins the limits from both sides.
 */
import { expect, test } from "vitest";
import { isTooDeep } from "./nesting.ts";

/**
 * Each item is two spaces further in than the one above, so the count is also the number of
 * levels.
 */
const stairs = (count: number) =>
  Array.from({ length: count }, (_, level) => `${" ".repeat(level * 2)}- a`).join("\n");

test("only what nobody writes by hand is too deep for a page", () => {
  const deep = [
    ">".repeat(2000) + " x",
    "> - ".repeat(60) + "x",
    stairs(800),
    "[^1]: ".repeat(3000),
    "![".repeat(200) + "x" + "](y)".repeat(200),
    "some words ".repeat(100_000),
    "[a](".repeat(10_000),
    "*a_ ".repeat(10_000),
    "a <!--".repeat(10_000),
    "a\\\n".repeat(20_000),
    "| a | b |\n".repeat(10_000),
    `${"|a".repeat(3000)}\n${"|-".repeat(3000)}\n${"b\n".repeat(50)}`,
    `$$\n${"x+".repeat(6000)}\n$$`,
    `so $${"x+".repeat(6000)}y$`,
    "$x$ ".repeat(5000),
  ];
  // Each "[a](" costs two signs. With one for the line, 2000 of them make 4001 and pass, while the
  // 10,000 above make 20,001 and exceed MAX_SIGNS.
  const flat = [
    stairs(30),
    "- a\n  - b\n".repeat(2000),
    "> a\n".repeat(2000),
    Array.from({ length: 2000 }, (_, index) => `[^${index}]: a\n`).join(""),
    "[a](b) ![c](d)\n".repeat(2000),
    "[a](".repeat(2000),
    "$x$ ".repeat(1000),
    "$$\nx^2 + y^2\n$$\n\n".repeat(2000),
    "5 $ for a line of a bill\n".repeat(2000),
    `first $5, ${"some words ".repeat(2000)} then $6`,
    `$$E=mc^2$$\n\n${"some words ".repeat(2000)}`,
    "<!-- a -->\n".repeat(400),
    "a line of a log\n".repeat(5000),
    "- [ ] some *words*\n".repeat(10_000),
    "| [a](b) | some *words* |\n".repeat(3000),
    `|a|\n|-|\n|${"\\|".repeat(50)}|\n${"|b|\n".repeat(1000)}`,
    `${"|a".repeat(20)}\n${"|-".repeat(20)}\n${"- b\n".repeat(1000)}`,
    "```\n" + "x".repeat(1_000_000) + "\n```\n",
    "```\n" + "\u001b[1m x\n".repeat(2000) + "```\n\n[a](b)",
  ];
  expect(deep.map(isTooDeep)).toEqual(deep.map(() => true));
  expect(flat.map(isTooDeep)).toEqual(flat.map(() => false));
});
