/*
 * Runs the task store against in-memory SQLite databases, a new one for each test, so no rows pass
 * between tests. The checks cover numbering and usage sums, partial updates, and a detach followed
 * by an attach, where readings taken before and after must match.
 */
import { expect, test } from "vitest";
import { SqliteTaskStore } from "./task-store.ts";

/**
 * A cost of 0.5 is exact in binary, so two calls add up to exactly 1 and can be compared with
 * toEqual.
 */
const usage = { promptTokens: 10, completionTokens: 2, cachedTokens: 4, costUsd: 0.5 };
const summary = {
  goal: "",
  approach: "",
  decisions: [],
  constraints: [],
  corrections: [],
  entities: [],
  openQuestions: [],
  state: "",
};

function aStore() {
  const store = new SqliteTaskStore(":memory:");
  store.createTask("t", "{}");
  return store;
}

function everything(store: SqliteTaskStore) {
  return [
    store.getTask("t"),
    store.getMessages("t"),
    store.getCompactions("t"),
    store.getUsage("t"),
    store.lastMessageAt("t"),
  ];
}

test("a transcript and its usage are counted apart, each from 0", () => {
  const store = aStore();
  expect(store.lastMessageAt("t")).toBeNull();
  expect(store.appendMessage("t", { role: "user", content: "a" })).toBe(0);
  store.recordUsage("t", usage);
  expect(store.appendMessage("t", { role: "assistant", content: "b" })).toBe(1);
  store.recordUsage("t", usage);

  expect(store.getMessage("t", 1)).toEqual({ role: "assistant", content: "b" });
  expect(store.getMessage("t", 2)).toBeUndefined();
  expect(store.getUsage("t")).toEqual({
    promptTokens: 20,
    completionTokens: 4,
    cachedTokens: 8,
    costUsd: 1,
    calls: 2,
  });
  // Holds because appendMessage writes one timestamp to both rows and recordUsage leaves the
  // task's row alone.
  expect(store.getTask("t")?.updatedAt).toBe(store.lastMessageAt("t"));
});

test("an update changes what it names", () => {
  const store = aStore();
  store.updateTask("t", { status: "failed", error: "no", result: "kept" });
  // Null clears the error, while the absent status and result are left out of the UPDATE.
  expect(store.updateTask("t", { error: null })).toMatchObject({
    status: "failed",
    error: null,
    result: "kept",
  });
  expect(() => store.updateTask("gone", {})).toThrow("task not found: gone");
});

test("a removed conversation comes back exactly as it was", () => {
  const store = aStore();
  store.appendMessage("t", { role: "user", content: "a" });
  store.appendCompaction("t", {
    gen: 1,
    coveredThroughSeq: 0,
    summary,
    promotedFrozen: ["f"],
    elidedSeqs: [],
    atIso: "2024-01-01T00:00:00.000Z",
  });
  store.recordUsage("t", usage);
  const before = everything(store);
  const told: string[] = [];
  // Registered first, so that the listener after it is reached only if this error is contained.
  store.onChange(() => {
    throw new Error("a listener's own trouble");
  });
  store.onChange(({ taskId }) => void told.push(taskId));

  const snapshot = store.detachTask("t");
  expect(store.getTask("t")).toBeUndefined();
  expect(store.getMessages("t")).toEqual([]);
  store.attachTask(snapshot!);
  expect(everything(store)).toEqual(before);

  expect(store.detachTask("gone")).toBeUndefined();
  // One call for the detach and one for the attach; detaching an unknown id returns before
  // listeners are called.
  expect(told).toEqual(["t", "t"]);

  // The task's row goes in first and its id is taken, so the transaction fails before any other
  // row is added.
  expect(() => store.attachTask(snapshot!)).toThrow();
  expect(everything(store)).toEqual(before);
});
