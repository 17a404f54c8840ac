/*
 * Runs concurrent edits through the Automerge wrapper and checks what is left after merging. Most
 * tests follow one path: build a starting document, edit a copy with `applySnapshot`, pass on only
 * the changes made since the start, and read the result back. Where two writers take part, both
 * forks share the same first change, without which the later ones could not be applied. Two
 * property tests cover edits by one writer, and the last test also limits how many bytes an edit
 * may take.
 */
import { from, ImmutableString } from "@automerge/automerge";
import fc from "fast-check";
import { expect, test } from "vitest";
import {
  applySnapshot,
  changesOf,
  changesSince,
  forkAt,
  headsOf,
  initCrdtDoc,
  saveCrdtDoc,
  withChanges,
} from "./crdt-document.ts";
import { mergeChanges } from "./crdt-merge.ts";
import { fromCrdtDoc } from "./crdt-reading.ts";
import type { CrdtDocument } from "./crdt-shape.ts";

interface Item {
  text: string;
  done: boolean;
}

const list = (items: Item[]) => ({
  space: "personal",
  type: "list",
  title: "Groceries",
  body: "",
  data: { items },
  tags: [],
  createdAt: "2026-01-01T00:00:00.000Z",
});
const open = (text: string): Item => ({ text, done: false });

/** Both sides change the same list before they hear of each other. */
function merged(before: Item[], one: Item[], other: Item[]): Item[] {
  const start = initCrdtDoc(list(before), "aa");
  const heads = headsOf(start);
  // Each side needs an actor id of its own, in hexadecimal: "b0" and "b1". Automerge numbers
  // changes per actor, so two forks with the same id would clash when merged.
  const [mine, theirs] = [one, other].map((items, i) =>
    applySnapshot(forkAt(start, heads, `b${i}`), list(items)),
  );
  const together = withChanges(mine!, changesSince(theirs!, heads));
  return fromCrdtDoc(together).data.items as Item[];
}

test("what another writer has put in an unusual form can be read and edited", () => {
  const odd = { ...list([]), title: new ImmutableString("Food"), data: "none", tags: 7 };
  // `from` bypasses `initCrdtDoc`, so the odd values are stored as they are.
  const state = from<Record<string, unknown>>(odd) as CrdtDocument;
  expect(fromCrdtDoc(state)).toMatchObject({ title: "Food", data: {}, tags: [] });
  const next = { ...list([open("Milk")]), tags: ["shop"] };
  // The stored title is no plain string that could be spliced, so `bringTo` assigns it whole. It
  // also puts a fresh record and list in place of "none" and 7 before it fills them.
  expect(fromCrdtDoc(applySnapshot(state, next))).toMatchObject(next);
});

test("what two people do to one checklist at once is all there", () => {
  const [milk, eggs, tea] = ["Milk", "Eggs", "Tea"].map(open) as [Item, Item, Item];
  expect(
    merged([], [milk], [eggs])
      .map(({ text }) => text)
      .sort(),
  ).toEqual(["Eggs", "Milk"]);
  // Removing an item wins over ticking it at the same time, since the tick lands inside a record
  // that is no longer in the list.
  expect(merged([milk, eggs], [{ ...milk, done: true }, eggs], [eggs, tea])).toEqual([eggs, tea]);
  expect(
    merged(
      [milk, eggs],
      [{ ...milk, done: true }, eggs],
      [{ ...milk, text: "Oat milk" }, eggs, tea],
    ),
  ).toEqual([{ text: "Oat milk", done: true }, eggs, tea]);
});

test("of two people who word one item anew at once, neither loses a word", () => {
  const milk = open("Milk");
  const both = (one: string, other: string) => merged([milk], [open(one)], [open(other)]);
  // One side inserts "Oat " at 0 and the other ", two litres" at 4, so both splices fit into the
  // one item.
  expect(both("Oat Milk", "Milk, two litres")).toEqual([open("Oat Milk, two litres")]);
  expect(both("Eggs", "Bread")).toEqual(expect.arrayContaining([open("Eggs"), open("Bread")]));
});

test("who gets a document that lacks a change gets what waits for that change, too", () => {
  const start = initCrdtDoc(list([]));
  const later = applySnapshot(start, list([open("Milk")]));
  const refuse = (error: unknown) => expect.fail(String(error));
  const merge = (saved: Uint8Array | undefined, changes: Uint8Array[]) =>
    mergeChanges({ saved, changes }, refuse).merged!;
  // Holds only the second change, which has to wait because the first is not there.
  const half = merge(undefined, changesSince(later, headsOf(start)));
  const copy = merge(undefined, changesOf(half.saved));
  const whole = merge(copy.saved, changesOf(saveCrdtDoc(start)));
  expect(whole.shape.data.items).toEqual([open("Milk")]);
});

test("a new title does not take back how somebody else has just changed the repetition", () => {
  const todo = { ...list([]), data: { repeat: { every: "week", day: 1 } } };
  const changed = { ...todo, data: { repeat: { every: "week", day: 2 } } };
  // Automerge may settle two writes to one field by actor id. If the title edit wrote `repeat`
  // again, it could win in one of these orders.
  for (const actors of [
    ["bb", "cc"],
    ["cc", "bb"],
  ] as const) {
    const start = initCrdtDoc(todo, "aa");
    const heads = headsOf(start);
    const titled = applySnapshot(forkAt(start, heads, actors[0]), { ...todo, title: "Bins" });
    const moved = applySnapshot(forkAt(start, heads, actors[1]), changed);
    const together = withChanges(titled, changesSince(moved, heads));
    expect(fromCrdtDoc(together)).toMatchObject({ ...changed, title: "Bins" });
  }
});

test("any list becomes any other", () => {
  // So few texts make duplicates and empty items frequent, and "c d" and "c e" differ in just one
  // letter.
  const item = fc.record({ text: fc.constantFrom("", "a", "b", "c d", "c e"), done: fc.boolean() });
  const items = fc.array(item, { maxLength: 8 });
  fc.assert(
    fc.property(items, items, (from, to) => {
      const changed = applySnapshot(initCrdtDoc(list(from)), list(to));
      expect(fromCrdtDoc(changed).data.items).toEqual(to);
    }),
  );
});

test("pictures that stay are not written anew when words around them change", () => {
  const [dots, lines] = ["x1Y/", "q2Z+"].map((letters) => letters.repeat(260));
  const picture = (data = "") => `![](data:image/png;base64,${data})`;
  const texts = fc.array(fc.constantFrom("a", "b c", "\n", picture(dots), picture(lines)));
  const written = (from: string, to: string) => {
    const start = initCrdtDoc({ ...list([]), body: from }, "aa");
    const edited = applySnapshot(start, { ...list([]), body: to });
    expect(fromCrdtDoc(edited).body).toBe(to);
    return changesSince(edited, headsOf(start)).reduce((sum, { length }) => sum + length, 0);
  };
  // Only the check inside `written` matters here; the size is ignored.
  fc.assert(fc.property(texts, texts, (from, to) => void written(from.join(""), to.join(""))));

  const album = (words: string[]) => words.join(picture(dots)) + picture(lines);
  // The first picture occurs twice and the middle word becomes empty, so equal pictures must still
  // be paired in order.
  expect(written(album(["Sea", "Sand", "Sun"]), album(["The sea", "", "Sunday"]))).toBeLessThan(
    500,
  );
});
