/*
 * Checks which documents gapsIn offers from a backup, and under which id, folder and tags fillGaps
 * writes them again. The tests of fillGaps use a real in-memory store and a fake engine, whose
 * answers about sharing decide whether a document keeps its old id and place. The second test
 * makes several calls on one store, so its later steps also see what the earlier ones created.
 */
import { expect, test } from "vitest";
import type { Document } from "../../shared/documents.ts";
import { toBase64 } from "../crypto/encodings.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { initCrdtDoc, saveCrdtDoc } from "../sync/merging/crdt-document.ts";
import type { SnapshotPayload } from "../sync/engine/types.ts";
import type { RunningEngine } from "./engines.ts";
import { fillGaps, gapsIn } from "./backup-gaps.ts";

const cases = [
  { type: "note", isBack: true },
  { type: "recipe", isBack: true, why: "a plugin's own" },
  { type: "alarm", isBack: false, why: "it would ring again" },
];

test.each(cases)("a deleted $type comes back from a backup: $isBack", async ({ type, isBack }) => {
  const createdAt = "2026-01-01T00:00:00.000Z";
  const fields = { type, space: "personal", title: "Soup", body: "Leek", data: {}, tags: [] };
  const state = toBase64(saveCrdtDoc(initCrdtDoc({ ...fields, createdAt }, "aa")));
  const backup: SnapshotPayload = {
    v: 1,
    accountId: "ada",
    upToSeq: 1,
    createdAt,
    docs: [{ docId: "soup", state }],
  };
  // The store has nothing under the id, so the backup's own type is judged. The payload doesn't
  // set isReadable, so of the type's rules only isKept decides.
  expect(await gapsIn(backup, { get: () => undefined })).toHaveLength(isBack ? 1 : 0);
});

test("what comes back isn't shown to people with whom its folder or tag is shared since", () => {
  const store = new DocumentStore(":memory:");
  // A document has readers here if it is the garden folder, lies in it or has the tag home.
  // fillGaps passes a document each time, so that one is judged and not the stored one.
  const collectionsOf = (id: string, { data, tags }: Document = store.get(id)!) =>
    [id, data.parentId].includes("garden") || tags.includes("home") ? ["c"] : [];
  const backup = {
    ...{ type: "todo", title: "Diary", body: "", space: "personal", deleted: false },
    ...{ data: { parentId: "garden" }, tags: ["home", "mine"], createdAt: "2026-01-01T00:00:00Z" },
  };
  const running = {
    store,
    engine: { collectionsOf, isReceived: (id: string) => id === "bens" },
  } as unknown as RunningEngine;
  // Without folder and tags the diary has no readers, so it keeps its id. Its old place would give
  // it some, so parentId goes, and so does the tag home.
  fillGaps(running, [{ id: "diary", backup }]);
  expect(store.get("diary")).toMatchObject({ data: {}, tags: ["mine"] });
  expect(store.get("diary")!.data.parentId).toBeUndefined();

  fillGaps(running, [{ id: "bens", backup: { ...backup, title: "Gift" } }]);
  expect(store.get("bens")).toBeUndefined();
  expect(store.list().map(({ title }) => title)).toContain("Gift");

  // This one still exists, but empty and in the shared folder. Its stored place counts, so the
  // text goes into a new document and the shared one stays empty.
  store.create({ id: "emptied", type: "todo", title: "Plan", data: { parentId: "garden" } });
  fillGaps(running, [{ id: "emptied", backup: { ...backup, body: "Secret" } }]);
  expect(store.get("emptied")?.body).toBe("");
  const back = store.list().find(({ body }) => body === "Secret");
  expect(back).toMatchObject({ title: "Diary", tags: ["mine"] });
  expect(back?.data.parentId).toBeUndefined();

  // The folder was deleted as well, but people still have its id.
  const folder = { ...backup, type: "folder", title: "Garden", data: { share: {} }, tags: [] };
  // The note comes before its folder. That works because fillGaps chooses the ids of all gaps
  // before it creates the first document.
  const gaps = ["rose", "garden"].map((id) => ({ id, backup: id === "rose" ? backup : folder }));
  fillGaps(running, gaps);
  const [garden] = store.list({ type: "folder" });
  expect(garden!.id).not.toBe("garden");
  expect(garden!.data).toEqual({});
  expect(store.get("rose")!.data).toEqual({ parentId: garden!.id });
});

test("a folder that comes back doesn't go into one that lies in it by now", () => {
  const store = new DocumentStore(":memory:");
  // Putting recipes back into health would close a circle, since health already names recipes as
  // its parent.
  store.create({ id: "health", type: "folder", title: "Health", data: { parentId: "recipes" } });
  const backup = {
    ...{ type: "folder", title: "Recipes", body: "", space: "personal", deleted: false },
    ...{ data: { parentId: "health" }, tags: [], createdAt: "2026-01-01T00:00:00Z" },
  };
  // Nothing is shared here, so sharing can't be the reason that parentId is missing from the
  // result.
  const engine = { collectionsOf: () => [], isReceived: () => false };
  const running = { store, engine } as unknown as RunningEngine;
  fillGaps(running, [{ id: "recipes", backup }]);
  expect(store.get("recipes")!.data).toEqual({});
});
