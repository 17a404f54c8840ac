/*
 * Runs writes through stepsOf on an in-memory store and checks what takeBack restores. Tests start
 * from a fresh store with two events, let a deed write to it, sometimes write again as somebody
 * else, and then compare what is stored. The steps that stepsOf returns are the only link between
 * doing and undoing.
 */
import { expect, test } from "vitest";
import type { DocumentWriter } from "../../shared/documents.ts";
import { stepsOf, takeBack } from "./deeds.ts";
import { DocumentStore } from "./document-store.ts";

function aStore() {
  const store = new DocumentStore(":memory:");
  store.create({
    id: "a",
    type: "event",
    title: "A",
    body: "one",
    data: { start: "1", skip: [1] },
    tags: ["old"],
  });
  store.create({ id: "b", type: "event", title: "B", tags: ["x"] });
  const all = () => store.list().sort((a, b) => (a.id < b.id ? -1 : 1));
  // Times are left out, because taking back is itself a write and gives the document a new
  // updatedAt.
  const contents = () =>
    all().map(({ id, title, body, data, tags }) => [id, title, body, data, tags]);
  return { store, contents };
}

/**
 * One update, one delete and one create, so that taking it back goes through each kind of step.
 */
const deed = (store: DocumentWriter) => {
  store.update("a", {
    ...{ title: "AA", body: "one two", data: { end: "2", skip: [1, 3] }, tags: ["new"] },
  });
  store.delete("b");
  store.create({ id: "c", type: "event", title: "C" });
};

test("a deed is taken back whole, however often it is asked for", () => {
  const { store, contents } = aStore();
  const before = contents();
  const steps = stepsOf(store, deed);
  expect(contents()).not.toEqual(before);
  takeBack(store, steps);
  takeBack(store, steps);
  expect(contents()).toEqual(before);
});

test("taking a deed back spares what others have done since", () => {
  const { store, contents } = aStore();
  const steps = stepsOf(store, deed);
  store.update("a", {
    ...{ title: "Ours", body: "zero one two", tags: ["new", "theirs"] },
    data: { end: "2", place: "Hall", skip: [1, 3, 5] },
  });
  store.update("c", { body: "Theirs" });
  takeBack(store, steps);
  // The deed turned skip from [1] into [1, 3] and somebody added 5, so only the 3 goes. Document c
  // stays because its body is no longer as the deed made it.
  expect(contents()).toEqual([
    ["a", "Ours", "zero one", { start: "1", place: "Hall", skip: [1, 5] }, ["old", "theirs"]],
    ["b", "B", "", {}, ["x"]],
    ["c", "C", "Theirs", {}, []],
  ]);
});

test("a time that somebody has changed since stays whole", () => {
  const { store } = aStore();
  const change = (data: Record<string, string>) => store.update("a", { data });
  const steps = stepsOf(store, (writer) => {
    writer.update("a", { data: { start: "3", end: "4", place: "Hall" } });
  });
  change({ start: "3", end: "5", place: "Hall" });
  takeBack(store, steps);
  // Nobody touched start after the deed, yet it stays at 3 and doesn't return to 1, because end,
  // which belongs with it, was changed from 4 to 5.
  expect(store.get("a")?.data).toMatchObject({ start: "3", end: "5" });
  expect(store.get("a")?.data.place).toBeUndefined();
});

test("a deed that fails has done nothing", () => {
  const { store, contents } = aStore();
  const before = contents();
  const failing = (writer: DocumentWriter) => {
    deed(writer);
    throw new Error("disk full");
  };
  expect(() => stepsOf(store, failing)).toThrow("disk full");
  expect(contents()).toEqual(before);
});
