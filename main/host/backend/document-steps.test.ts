/*
 * Checks that stepsOf() records what an action writes to a document store and that takeBack()
 * undoes it from those steps. Most tests follow one path: fill a store in memory, run an action
 * through stepsOf(), let somebody else write to the store directly, take the action back and
 * compare. The common rule is that only the action's own changes go, while later changes by others
 * stay. Fields are merged in different ways, so texts, tags, times, skipped dates and list items
 * have their own cases.
 */
import { expect, test } from "vitest";
import type { DocumentWriter } from "../../../shared/documents.ts";
import { stepsOf, takeBack } from "./document-steps.ts";
import { DocumentStore } from "../../documents/document-store.ts";

function aStore() {
  const store = new DocumentStore(":memory:");
  store.create({
    id: "a",
    type: "event",
    title: "A",
    body: "one",
    data: { start: "1" },
    tags: ["old"],
  });
  store.create({ id: "b", type: "event", title: "B", tags: ["x"] });
  const all = () => store.list().sort((a, b) => (a.id < b.id ? -1 : 1));
  // Leaves out fields such as timestamps, which may differ after an undo. The sorting by id makes
  // the comparison independent of the order in which the store lists documents.
  const contents = () =>
    all().map(({ id, title, body, data, tags }) => [id, title, body, data, tags]);
  return { store, contents };
}

/**
 * One action with all three kinds of write: it changes "a", deletes "b" and creates "c".
 */
const action = (store: DocumentWriter) => {
  store.update("a", {
    ...{ title: "AA", body: "one two", data: { end: "2" }, tags: ["new"] },
  });
  store.delete("b");
  store.create({ id: "c", type: "note", title: "C" });
};

test("an action is taken back whole, however often it is asked for", () => {
  const { store, contents } = aStore();
  const before = contents();
  const steps = stepsOf(store, action);
  expect(contents()).not.toEqual(before);
  takeBack(store, steps);
  // The second call finds its work already done and must change nothing.
  takeBack(store, steps);
  expect(contents()).toEqual(before);
});

// The body shows the merge: the action made "one" into "one two", somebody else made that "zero
// one two", and the undo takes out only " two". The title "Ours" stays because it is no longer the
// action's "AA".
test("taking an action back spares what others have done since", () => {
  const { store, contents } = aStore();
  const steps = stepsOf(store, action);
  store.update("a", {
    ...{ title: "Ours", body: "zero one two", tags: ["new", "theirs"] },
    data: { end: "2", place: "Hall" },
  });
  // This edit keeps "c" alive. Untouched, it would be deleted with the action that created it, as
  // in the test above.
  store.update("c", { body: "Theirs" });
  takeBack(store, steps);
  expect(contents()).toEqual([
    ["a", "Ours", "zero one", { start: "1", place: "Hall" }, ["old", "theirs"]],
    ["b", "B", "", {}, ["x"]],
    ["c", "C", "Theirs", {}, []],
  ]);
});

test("what an action has made stays if the document it followed from was deleted since", () => {
  const { store, contents } = aStore();
  const steps = stepsOf(store, (writer) => {
    writer.update("a", { data: { status: "done" } });
    writer.create({ id: "next", type: "todo", title: "A" });
  });
  store.delete("a");
  const before = contents();
  // Taking back is itself recorded here, and the empty list shows that it wrote nothing. So "next"
  // stays, although nobody has edited it.
  expect(stepsOf(store, (writer) => takeBack(writer, steps))).toEqual([]);
  expect(contents()).toEqual(before);
});

// Start and end count as one value. Only the end was changed since, from "4" to "5", yet the start
// stays "3" too, because going back to "1" would give a time that nobody chose. The place is
// separate and is taken back.
test("a time that somebody has changed since stays whole", () => {
  const { store } = aStore();
  const change = (data: Record<string, string>) => store.update("a", { data });
  const steps = stepsOf(store, (writer) => {
    writer.update("a", { data: { start: "3", end: "4", place: "Hall" } });
  });
  change({ start: "3", end: "5", place: "Hall" });
  takeBack(store, steps);
  expect(store.get("a")?.data).toMatchObject({ start: "3", end: "5" });
  expect(store.get("a")?.data.place).toBeUndefined();
});

// The skipped dates go from [1] to [1, 3] by the action and to [1, 3, 5] by somebody else. The
// undo removes just the 3.
test("a date of a series comes back alone, beside those that others have deleted", () => {
  const { store } = aStore();
  const series = { start: "2024-01-01T09:00:00Z", end: "2024-01-01T10:00:00Z", recur: "daily" };
  const skip = (writer: DocumentWriter, ...recurSkip: number[]) =>
    writer.update("a", { data: { ...series, recurSkip } });
  skip(store, 1);
  const steps = stepsOf(store, (writer) => skip(writer, 1, 3));
  skip(store, 1, 3, 5);
  takeBack(store, steps);
  expect(store.get("a")?.data.recurSkip).toEqual([1, 5]);
});

// The error comes after all three writes, so they must be undone before it reaches the caller.
test("an action that fails has done nothing", () => {
  const { store, contents } = aStore();
  const before = contents();
  const failing = (writer: DocumentWriter) => {
    action(writer);
    throw new Error("disk full");
  };
  expect(() => stepsOf(store, failing)).toThrow("disk full");
  expect(contents()).toEqual(before);
});

/** "milk, x bread": two items, the second one done. */
const items = (text: string) =>
  text.split(", ").map((item) => ({ text: item.replace(/^x /, ""), done: item.startsWith("x ") }));

// Each case starts from "milk, x bread, eggs, x tea". The action makes it "after", somebody else
// then makes it "others", and the undo must give "undone". In the first case the action ticks
// milk, and others untick bread and tea and add jam and nuts: only milk's tick is taken back. A
// new item goes even if others have ticked it, and a deleted one returns to its place before eggs.
test.each([
  {
    name: "a tick",
    after: "x milk, x bread, eggs, x tea",
    others: "jam, x milk, bread, eggs, tea, nuts",
    undone: "jam, milk, bread, eggs, tea, nuts",
  },
  {
    name: "a new item",
    after: "milk, x bread, eggs, x tea, nuts",
    others: "milk, eggs, x nuts, jam",
    undone: "milk, eggs, jam",
  },
  {
    name: "an item wanted again",
    after: "milk, bread, eggs, x tea",
    others: "x milk, bread, jam",
    undone: "x milk, x bread, jam",
  },
  {
    name: "a deleted item",
    after: "milk, eggs, x tea",
    others: "x milk, jam, eggs, x tea",
    undone: "x milk, jam, x bread, eggs, x tea",
  },
  {
    name: "a new name",
    after: "milk, x bread, Eggs, x tea",
    others: "milk, x Eggs, jam",
    undone: "milk, x eggs, jam",
  },
  {
    name: "a clearing",
    after: "milk, eggs",
    others: "milk, eggs, Bread",
    undone: "milk, Bread, eggs, x tea",
  },
  {
    name: "another order",
    after: "x bread, eggs, milk, x tea",
    others: "x bread, eggs, x milk, x tea, jam",
    undone: "x milk, x bread, eggs, x tea, jam",
  },
])("$name in a list is taken back beside what others did since", ({ after, others, undone }) => {
  const store = new DocumentStore(":memory:");
  const before = items("milk, x bread, eggs, x tea");
  const { id } = store.create({ type: "list", title: "Shopping", data: { items: before } });
  const steps = stepsOf(store, (writer) => writer.update(id, { data: { items: items(after) } }));
  store.update(id, { data: { items: items(others) } });
  takeBack(store, steps);
  expect(store.get(id)?.data.items).toEqual(items(undone));
  // Puts the list back to exactly what the action left. With no changes by others, the same steps
  // must restore the original list in full, order included.
  store.update(id, { data: { items: items(after) } });
  takeBack(store, steps);
  expect(store.get(id)?.data.items).toEqual(before);
});
