/*
 * Fills a source store in memory, runs copyDocuments and looks at what arrives in an empty target.
 * Each test starts with the same four items, a folder with a folder in it that holds two notes,
 * and adds to the stores or changes them first where it needs to. Copies get new ids, so they are
 * found by title, type or position.
 */
import { beforeEach, expect, test } from "vitest";
import { DocumentStore } from "../documents/document-store.ts";
import { copyDocuments } from "./copy-documents.ts";

let source: DocumentStore;
let target: DocumentStore;
beforeEach(() => {
  source = new DocumentStore(":memory:");
  target = new DocumentStore(":memory:");
  source.create({ id: "trip", type: "folder", title: "Trip", data: { sortKey: "a0" } });
  source.create({ id: "days", type: "folder", title: "Days", data: { parentId: "trip" } });
  source.create({ id: "one", type: "note", title: "One", body: "# 1", data: { parentId: "days" } });
  source.create({ id: "two", type: "note", title: "Two", data: { parentId: "days" } });
});

/**
 * Pairs each copy with its parent's title, looked up in the target. A parentId that still named an
 * item of the source would give undefined here, as a missing one does.
 */
const tree = () =>
  target
    .list()
    .map(({ title, data }) => [title, target.get(String(data.parentId))?.title])
    .sort();

test("a folder comes with all below it, each item once", () => {
  // The second trip is dropped as a duplicate, gone isn't in the source, and one already lies
  // below trip, so a single walk from trip copies all four.
  expect(copyDocuments(source, ["one", "trip", "gone", "trip"], target).copied).toBe(4);
  expect(tree()).toEqual([
    ["Days", "Trip"],
    ["One", "Days"],
    ["Trip", undefined],
    ["Two", "Days"],
  ]);
  expect(target.list({ title: "Trip" })[0]!.data).toEqual({ sortKey: "a0" });
  expect(target.list({ title: "One" })[0]!.body).toBe("# 1");
});

test("of folders that lie in each other, only what the screen shows in one comes with it", () => {
  source.update("trip", { data: { parentId: "days" } });
  copyDocuments(source, ["trip"], target);
  expect(tree()).toEqual([["Trip", undefined]]);
});

test("a plugin, a script or a memory isn't copied, as whoever shares the folder may have written it", () => {
  for (const type of ["plugin", "script", "memory"]) {
    source.create({ id: type, type, title: type, data: { parentId: "days" } });
  }
  // The plugin is also chosen directly, yet the count stays at the four items of the setup.
  expect(copyDocuments(source, ["trip", "plugin"], target).copied).toBe(4);
});

test("an item out of a folder lands at the top, and nobody is shared in", () => {
  const data = { parentId: "trip", share: { collectionId: "c" }, items: [] };
  source.create({ id: "list", type: "list", title: "Packing", tags: ["sun", "sea"], data });
  target.create({ type: "tagShare", title: "sea", data: { tag: "sea" } });
  copyDocuments(source, ["list"], target);
  const [copy] = target.list({ type: "list" });
  // The target shares the tag sea, so the copy has to arrive without it.
  expect(copy).toMatchObject({ title: "Packing", tags: ["sun"] });
  expect(copy!.data).toEqual({ items: [] });
});

test("a repeating to-do goes on in a series of its own", () => {
  const data = { status: "open", recur: { freq: "daily" }, seriesId: "rent" };
  source.create({ id: "rent:2024-01-02", type: "todo", title: "Rent", data });
  copyDocuments(source, ["rent:2024-01-02"], target);
  const [copy] = target.list();
  expect(copy!.data).toEqual({ ...data, seriesId: copy!.id });
});

test("a copy that fails half-way leaves nothing behind", () => {
  // Two items get in, and the third call throws because left is 0 by then. The transaction is the
  // target's own, so it has to take those two back.
  let left = 2;
  const full = {
    list: () => [],
    transaction: <T>(work: () => T) => target.transaction(work),
    create(input: Parameters<DocumentStore["create"]>[0]) {
      if (left-- === 0) throw new Error("disk full");
      return target.create(input);
    },
  };
  expect(() => copyDocuments(source, ["trip"], full)).toThrow("disk full");
  expect(target.list()).toEqual([]);
});
