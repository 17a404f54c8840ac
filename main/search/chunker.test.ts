/*
 * Feeds small Markdown documents to the chunker and compares the passages it returns. The table
 * runs through chunkText and expects exact strings, while the long inputs are checked by count,
 * size and overlap. The last test goes through chunkDocument, which adds the position, the token
 * estimate and the hash to the same texts.
 */
import { describe, expect, test } from "vitest";
import { chunkDocument, chunkText, estimateTokens } from "./chunker.ts";

const words = (count: number, word = "word") => Array.from({ length: count }, () => word).join(" ");

describe("passages", () => {
  // With minTokens at 0 no last passage counts as short, so tiny sections stay apart instead of
  // being joined.
  const cases = [
    { name: "an empty document is its title", title: "Groceries", text: "", chunks: ["Groceries"] },
    { name: "nothing at all is no passage", title: "", text: " \n", chunks: [] },
    { name: "text stands under the title", title: "Plan", text: "a", chunks: ["Plan\n\na"] },
    {
      name: "a skipped heading level leaves no gap",
      title: "T",
      text: "# A\n\n### C\nc\n\n## B\n\nb",
      options: { minTokens: 0 },
      chunks: ["T › A › C\n\nc", "T › A › B\n\nb"],
    },
    {
      name: "lines that end as on Windows make no difference",
      title: "T",
      text: "# A\r\na\r\n\r\nb",
      chunks: ["T › A\n\na\n\nb"],
    },
    {
      name: "code holds no headings",
      title: "T",
      text: "```sh\n# one\n\n# two\n```\n\n# Real\n\nx",
      options: { minTokens: 0 },
      chunks: ["T\n\n```sh\n# one\n\n# two\n```", "T › Real\n\nx"],
    },
  ];
  for (const { name, title, text, options, chunks } of cases) {
    test(name, () => expect(chunkText(title, text, options)).toEqual(chunks));
  }

  test("a paragraph without an end is cut between words, and passages overlap", () => {
    const chunks = chunkText("T", words(1000));
    expect(chunks.length).toBeGreaterThan(2);
    for (const chunk of chunks) {
      expect(chunk.replace("T\n\n", "")).toMatch(/^(word\s+)*word$/);
      // Above the default of 400, because the repeated end and the title come on top: 32 repeated
      // words, 320 new ones and "T" make 1763 characters, or 441 tokens.
      expect(estimateTokens(chunk)).toBeLessThanOrEqual(450);
    }
    expect(chunks.join(" ").match(/word/g)?.length).toBeGreaterThan(1000);
  });

  test("a short end joins the passage before, unless that is long already", () => {
    const withEnd = (count: number) => chunkText("T", `${words(count)}\n\n# End\n\n${words(20)}`);
    // The end is estimated at 27 tokens, below 200 / 4, and 301 + 27 stays within 1.25 * 400 =
    // 500.
    expect(withEnd(240)).toHaveLength(1);
    // Here the first passage has 489 tokens, and 489 + 27 is over 500.
    expect(chunkText("T", `${"x".repeat(1950)}\n\n# End\n\n${words(20)}`)).toHaveLength(2);
  });
});

test("the hash follows the text alone", () => {
  const [first] = chunkDocument({ title: "T", text: "a" });
  expect(first).toMatchObject({ seq: 0, text: "T\n\na", tokenCount: 1 });
  expect(first?.contentHash).toBe(chunkDocument({ title: "T", text: "a" })[0]?.contentHash);
  expect(first?.contentHash).not.toBe(chunkDocument({ title: "T", text: "b" })[0]?.contentHash);
});
