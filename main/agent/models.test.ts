/*
 * Checks that the cheapest model is chosen by price among those for chat, and that a list without
 * prices gives null.
 */
import { expect, test } from "vitest";
import type { ModelInfo } from "../../shared/agent.ts";
import { cheapestModelId } from "./models.ts";

function aModel(id: string, price?: number, fields: Partial<ModelInfo> = {}): ModelInfo {
  const pricing = price === undefined ? null : { inputPerMTok: price, outputPerMTok: price };
  return {
    id,
    ownedBy: "o",
    contextWindow: null,
    maxOutputTokens: null,
    cacheTtlSeconds: null,
    pricing: pricing && { ...pricing, cacheHitInputScale: 1 },
    ...fields,
  };
}

/**
 * Input and output prices are added, so "cheap" costs 2 and "dear" 18. "embed" costs 0 and would
 * win if its kind weren't looked at.
 */
const models = [
  aModel("free", undefined, { contextWindow: 50 }),
  aModel("embed", 0, { kind: "embedding" }),
  aModel("dear", 9, { contextWindow: 90 }),
  aModel("cheap", 1, { contextWindow: 10 }),
];

test("the cheapest model is found among those for chat that name a price", () => {
  expect([cheapestModelId(models), cheapestModelId([aModel("x")])]).toEqual(["cheap", null]);
});
