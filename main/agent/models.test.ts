import { expect, test } from "vitest";
import type { ModelInfo } from "../../shared/agent.ts";
import { cheapestModelId, selectModel } from "./models.ts";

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

const models = [
  aModel("free", undefined, { contextWindow: 50 }),
  aModel("embed", 0, { kind: "embedding" }),
  aModel("dear", 9, { contextWindow: 90 }),
  aModel("cheap", 1, { contextWindow: 10 }),
];

test("a model is chosen by name, price or window", () => {
  expect(selectModel(models)).toBe("cheap");
  expect(selectModel(models, { prefer: "context" })).toBe("dear");
  expect(selectModel(models, { minContextWindow: 20 })).toBe("dear");
  expect(selectModel(models, { model: "o/free" })).toBe("free");
  expect(selectModel([aModel("x"), aModel("y")])).toBe("x");
  expect(() => selectModel(models, { model: "gone" })).toThrow(
    "model not available on server: gone",
  );
  expect(() => selectModel([])).toThrow("no model satisfies the task's model policy");
  expect([cheapestModelId(models), cheapestModelId([aModel("x")])]).toEqual(["cheap", null]);
});
