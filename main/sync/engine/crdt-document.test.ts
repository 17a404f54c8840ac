/*
 * Checks how note snapshots turn into CRDT changes and back. Most tests build a state with
 * `initCrdtDoc`, note its heads, apply a second snapshot and then look at the patches, the change
 * bytes or the text read back. A second device is played by saving and loading the state, so the
 * two copies share their history but are edited apart.
 */
import * as Automerge from "@automerge/automerge";
import { describe, expect, test } from "vitest";
import {
  applySnapshot,
  changesSince,
  fromCrdtDoc,
  headsOf,
  initCrdtDoc,
  loadCrdtDoc,
  markDeleted,
  mergeChanges,
  saveCrdtDoc,
  snapshotDigest,
  withChanges,
  type CrdtDocument,
} from "./crdt-document.ts";
import type { DocSnapshot } from "./types.ts";

/**
 * The times are fixed, so two snapshots made here differ only in the fields passed in, and nothing
 * else can cause a change.
 */
const aNote = (fields: Partial<DocSnapshot> = {}): DocSnapshot => ({
  space: "personal",
  type: "note",
  title: "Title",
  body: "",
  data: {},
  tags: [],
  createdAt: "2024-01-01T00:00:00.000Z",
  updatedAt: "2024-01-01T00:00:00.000Z",
  ...fields,
});

/** A copy on another device. */
const copyOf = (state: CrdtDocument) => loadCrdtDoc(saveCrdtDoc(state));

describe("an edit becomes the smallest change", () => {
  // `at` and `removed` count UTF-16 units, not visible characters. In the last row both emoji
  // share their first unit, and the old one also ends like the new text, so a plain comparison
  // would cut inside it. The cuts move outwards to whole characters: start 1 becomes 0, the shared
  // tail 2 becomes 1, and 2 units are removed.
  const edits = [
    { from: "abc", to: "abXc", at: 2, removed: 0, added: "X" },
    { from: "abc", to: "", at: 0, removed: 3, added: "" },
    { from: "aa", to: "aaa", at: 2, removed: 0, added: "a" },
    { from: "abcabc", to: "abc", at: 3, removed: 3, added: "" },
    { from: "a👍c", to: "a👎c", at: 1, removed: 2, added: "👎" },
    { from: "ae\u0301", to: "ae\u0300", at: 1, removed: 2, added: "e\u0300" },
    { from: "👨‍👩‍👧", to: "👨‍👩‍👦", at: 0, removed: 8, added: "👨‍👩‍👦" },
    { from: "👧x", to: "👩‍👧x", at: 0, removed: 2, added: "👩‍👧" },
  ];
  for (const { from, to, at, removed, added } of edits) {
    test(`"${from}" to "${to}"`, () => {
      const before = initCrdtDoc(aNote({ body: from }));
      const heads = headsOf(before);
      const after = applySnapshot(before, aNote({ body: to }));
      expect(fromCrdtDoc(after).body).toBe(to);
      const patches = Automerge.diff(after, heads, headsOf(after));
      const insertion = { action: "splice", path: ["body", at], value: added };
      // The insertion is applied first and shifts what follows. For the thumbs, 2 units go in at
      // 1, so the old 2 are deleted at 3.
      const deletion = { action: "del", path: ["body", at + added.length] };
      expect(patches).toEqual([
        ...(added ? [insertion] : []),
        ...(removed ? [{ ...deletion, ...(removed > 1 && { length: removed }) }] : []),
      ]);
    });
  }

  test("nothing but a new time is no change at all", () => {
    const state = initCrdtDoc(aNote({ data: { a: { b: 1 } }, tags: ["x"] }));
    const heads = headsOf(state);
    const again = aNote({ data: { a: { b: 1 } }, tags: ["x"], updatedAt: "2030" });
    // `updatedAt` is written only along with another edit, so a later time alone leaves nothing to
    // send.
    expect(changesSince(applySnapshot(state, again), heads)).toEqual([]);
    expect(snapshotDigest(again)).toBe(snapshotDigest({ ...again, updatedAt: "2031" }));
  });
});

const merges = [
  { name: "letters", base: "milk", here: "oat milk", there: "milk, 2 l", both: "oat milk, 2 l" },
  { name: "emoji", base: "a👍b", here: "a👍👎b", there: "xa👍b", both: "xa👍👎b" },
  {
    name: "accents",
    base: "e\u0301t",
    here: "e\u0301te\u0301",
    there: "le\u0301t",
    both: "le\u0301te\u0301",
  },
];
test.each(merges)(
  "text written on two devices merges whole: $name",
  ({ base, here, there, both }) => {
    const state = initCrdtDoc(aNote({ body: base }), "aa");
    const heads = headsOf(state);
    // Both edits start from the same heads and neither knows the other, so joining them leaves two
    // heads and the reading has to merge by words.
    const other = applySnapshot(copyOf(state), aNote({ body: there }));
    const own = applySnapshot(state, aNote({ body: here }));
    expect(fromCrdtDoc(withChanges(own, changesSince(other, heads))).body).toBe(both);
  },
);

test("a document that is there again is no longer deleted", () => {
  const deleted = markDeleted(initCrdtDoc(aNote()));
  expect(fromCrdtDoc(deleted)).toMatchObject({ deleted: true, title: "Title" });
  expect(fromCrdtDoc(applySnapshot(deleted, aNote())).deleted).toBe(false);
});

test("numbers too long for the library's own come back as numbers", () => {
  // 2 ** 60 is past the safe integer range but is a power of two, so converting it from a bigint
  // loses nothing.
  const data = { big: 2 ** 60, list: [1.5, null, { deep: "x" }], "": 1 };
  expect(fromCrdtDoc(copyOf(initCrdtDoc(aNote({ data })))).data).toEqual(data);
});

/**
 * Passed where no refusal is expected: it throws, which ends the test.
 */
const fail = (error: unknown) => expect.unreachable(String(error));

test("a change that comes before its base waits in the saved document, and a broken one costs no other", () => {
  const first = initCrdtDoc(aNote());
  const heads = headsOf(first);
  const [begin] = changesSince(first, []) as [Uint8Array];
  // Holds only the new title and depends on `begin`, so it can't take effect without it.
  const [edit] = changesSince(applySnapshot(first, aNote({ title: "New" })), heads) as [Uint8Array];

  const early = mergeChanges(undefined, [edit], fail);
  expect(early).toMatchObject({ isChanged: false, shape: { type: "" } });
  const refused: unknown[] = [];
  const whole = mergeChanges(early!.saved, [new Uint8Array([1, 2, 3]), begin], (error) =>
    refused.push(error),
  );
  expect(whole?.shape.title).toBe("New");
  expect(refused).toHaveLength(1);
  expect(mergeChanges(whole!.saved, [begin, edit], fail)?.isChanged).toBe(false);
});
