/*
 * Runs the changes to to-dos against a fake bridge and reads the result from its documents and
 * from the undo entries. Before each test there are three open to-dos, "a", "b" and "c", at the
 * places 0, 1 and 2. The bridge is also set as the global assistant, through which the tests and
 * the screen reach the store.
 */
import { beforeEach, expect, test } from "vitest";
import { localDateKey } from "../../../shared/time.ts";
import type { TodoData } from "../../../shared/todos.ts";
import {
  aDocument,
  createFakeBridge,
  type FakeBridge,
} from "../../../tests/stand-ins/fake-bridge.ts";
import { answerActions } from "../../../tests/stand-ins/host-actions.ts";
import { clearUndo, undo, undoable } from "../../lib/undo.ts";
import type { Todo } from "./order.ts";
import { deleteOne, reorderTodo, toggleDone } from "./todo-changes.ts";

let bridge: FakeBridge;
const todo = (id: string, data: Partial<TodoData> = {}) =>
  aDocument({ type: "todo", id, data: { status: "open", ...data } });
/**
 * Replacing the value of a key keeps its position in a Map, so "a" stays first until it is
 * deleted.
 */
const shown = () => [...bridge.docs.values()] as unknown as Todo[];
const inOrder = (ids: string) => [...ids].map((id) => ({ id }) as Todo);
const dataOf = (id: string) => bridge.docs.get(id)?.data;

beforeEach(() => {
  // The undo entries live outside the bridge, so a new bridge alone would leave those of the last
  // test.
  clearUndo();
  bridge = createFakeBridge(["a", "b", "c"].map((id, order) => todo(id, { order })));
  answerActions(bridge);
  globalThis.assistant = bridge.api;
});

test("a box pressed twice before the answer is ticked once", async () => {
  const [first] = shown();
  // Both calls get the same head, which still says open, and the second starts before the first is
  // answered.
  await Promise.all([toggleDone(first!), toggleDone(first!)]);
  expect(dataOf("a")).toMatchObject({ status: "done" });
  expect(undoable("todo")).toHaveLength(1);
});

test("a repeating to-do comes back when it is deleted, unless it was done", async () => {
  const series = { recur: { freq: "daily" as const }, seriesId: "a", due: "2026-01-01" };
  const inSeries = () => shown().filter(({ data }) => data.seriesId === "a").length;
  bridge.docs.set("a", todo("a", { ...series, status: "done" }));
  await deleteOne(shown()[0]!);
  expect(inSeries()).toBe(0);
  bridge.docs.set("a", todo("a", series));
  // Searched by id, since "a" was deleted and set again and so no longer stands first.
  await deleteOne(shown().find(({ id }) => id === "a")!);
  expect(inSeries()).toBe(1);
});

test("taking back that a repeating to-do is done takes its successor back, also after a sync", async () => {
  const recur = { freq: "daily" as const, anchor: "2026-01-01" };
  bridge.docs.set("a", todo("a", { recur, seriesId: "a", due: "2026-01-01" }));
  const inSeries = () => shown().filter(({ data }) => data.seriesId === "a");
  await toggleDone(inSeries()[0]!);
  // The successor's id is the series and its day, such as "a:2026-03-05". Cutting off the first
  // two characters gives the due date.
  const id = `a:${localDateKey(Date.now() + 24 * 3_600_000)}`;
  // The same repeat with its keys in the other order, as a sync may return it. Comparing the two
  // as JSON text would find a difference.
  const next = { recur: { anchor: recur.anchor, freq: recur.freq }, seriesId: "a", seriesIndex: 1 };
  bridge.docs.set(id, { ...todo(id, { due: id.slice(2), ...next }), title: inSeries()[0]!.title });
  await undo(["todo"]);
  expect(inSeries().map((one) => one.id)).toEqual(["a"]);
  expect(dataOf("a")).toMatchObject({ status: "open" });
});

test("what others have too is deleted for them, which the message says", async () => {
  bridge.answer({ shareIsWithOthers: (id) => id === "a" });
  // The message quotes the title, so each gets its id as one. Deleting one after the other fixes
  // the order of the entries.
  for (const one of shown().slice(0, 2)) await deleteOne({ ...one, title: one.id });
  expect(undoable("todo")).toEqual(["Deleted “a” for everyone who has it", "Deleted “b”"]);
});

test("a drop moves one to-do, and leaves what others changed in the rest", async () => {
  await assistant.docsUpdate("b", { data: { ...dataOf("b"), priority: "high" } });
  await reorderTodo([], "a", "low", inOrder("a"));
  expect(dataOf("a")).toMatchObject({ priority: "low", order: 0 });
  // "b" is alone in its column, which the drop doesn't touch, so it keeps place 1 and isn't
  // numbered again from 0.
  expect(dataOf("b")).toMatchObject({ priority: "high", order: 1 });
});

test("a drop that follows before the last one is stored leaves both where they were let go", async () => {
  // The first drop makes b, c, a, and the second then puts "b" below "c". Worked out from the old
  // order a, b, c, the second would end as a, c, b.
  await Promise.all([
    reorderTodo([], "a", "none", inOrder("bca")),
    reorderTodo([], "b", "none", inOrder("cba")),
  ]);
  expect(["c", "b", "a"].map((id) => dataOf(id)?.order)).toEqual([0, 1, 2]);
});

test("of a drop that fails in part, the rest can be taken back", async () => {
  bridge.answer({
    docsUpdate(id, { data = {} }) {
      // "c" at the top moves all three, to c, a, b. Only the write of "b" fails, so the others can
      // still be stored.
      if (id === "b") throw new Error("busy");
      const doc = { ...bridge.docs.get(id)!, data };
      bridge.docs.set(id, doc);
      return doc;
    },
  });
  await expect(reorderTodo([], "c", "none", inOrder("cab"))).rejects.toThrow("busy");
  expect(dataOf("c")).toMatchObject({ order: 0 });
  // The entry must exist although the drop was rejected; it brings "c" back from 0 to 2.
  await undo(["todo"]);
  expect(dataOf("c")?.order).toBe(2);
});
