/*
 * Fuses three short rankings and checks the score, the merged fields and the limit.
 */
import { expect, test } from "vitest";
import { fuseHits } from "./fuse-hits.ts";

test("a passage on top of every list is the best there can be", () => {
  const [best, second] = fuseHits(
    {
      keyword: [
        { id: 2, snippet: "s" },
        { id: 1, snippet: "" },
      ],
      semantic: [
        { id: 2, distance: 0 },
        { id: 3, distance: 2 },
      ],
      live: [{ id: 2 }],
    },
    2,
  );
  expect(best).toEqual({
    id: 2,
    score: 3 / 61,
    matched: ["keyword", "semantic", "live"],
    snippet: "s",
    semanticSimilarity: 1,
  });
  // Ids 1 and 3 both score 1/62. The sort is stable, so the keyword hit, which was counted first,
  // stays ahead.
  expect(second?.id).toBe(1);
});
