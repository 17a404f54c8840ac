/*
 * Checks the exact wording of feed lines and the rounding of amounts, mostly at the values where
 * the format changes.
 */
import { expect, test } from "vitest";
import type { HarnessEvent } from "../../shared/agent.ts";
import { describe, formatCost, formatTokens, usageSummary } from "./describe.ts";

/**
 * The cast lets a test give just the fields it needs. `as const` keeps `type` a literal, which
 * `BackendEvent` is narrowed by.
 */
const event = (fields: object) =>
  ({ type: "harness", event: { taskId: "a", ...fields } as HarnessEvent }) as const;

const call = {
  type: "context",
  promptTokens: 1234,
  windowTokens: 100_000,
  fraction: 0.0123,
  cachedTokens: 0,
  costUsd: 0.0042,
};

test.each([
  [{ type: "assistant", content: "", toolCalls: [] }, "assistant replied"],
  [
    { type: "assistant", content: "x".repeat(90), toolCalls: [] },
    `assistant replied — ${"x".repeat(80)}`,
  ],
  [
    { type: "retry", scope: "tool:search", attempt: 0, delayMs: 250.4, error: "no" },
    "tool:search failed (attempt 1) — retrying in 250ms: no",
  ],
  [call, "context 1.2k/100k (1%) · $0.0042"],
  [{ ...call, cachedTokens: 999, costUsd: 0 }, "context 1.2k/100k (1%) · 999 cached · $0"],
])("an event becomes one line", (fields, text) => {
  expect(describe(event(fields))?.text).toBe(text);
});

test("amounts are short, and the summary adds up the calls of the feed", () => {
  // 99,999 is still below the limit for whole thousands, so it keeps its decimal and rounds to
  // "100.0k".
  expect([999, 1000, 99_999, 100_000].map(formatTokens)).toEqual(["999", "1.0k", "100.0k", "100k"]);
  expect([0, 0.0042, 0.01].map(formatCost)).toEqual(["$0", "$0.0042", "$0.01"]);
  // The step between the two calls must be skipped: 2 × 0.0042 gives 0.0084.
  const feed = [event(call), event({ type: "step", step: 1 }), event({ ...call, promptTokens: 5 })];
  expect(usageSummary(feed)).toMatchObject({ costUsd: 0.0084, lastPromptTokens: 5 });
});
