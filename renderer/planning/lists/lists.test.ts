/*
 * Checks the item edits and the list helpers as plain functions, without a bridge or a page. An
 * edit is built from an item as the user saw it and is then applied to an array that may have
 * changed since. The helpers `items` and `written` turn short texts into arrays and back, so that
 * expectations can be read as text.
 */
import { expect, test } from "vitest";
import type { ListItem } from "../../../shared/lists.ts";
import { aDocument } from "../../../tests/stand-ins/fake-bridge.ts";
import {
  addItem,
  clearChecked,
  deleteItem,
  editItem,
  moveItem,
  setDone,
  type ItemEdit,
} from "./item-edits.ts";
import {
  bottomOrder,
  copyName,
  inColumnOrder,
  sameRows,
  tidyLines,
  type ListDoc,
} from "./lists.ts";

/** Makes items from a text. "milk, x bread" are two items, and the second is ticked. */
const items = (text: string): ListItem[] =>
  text
    .split(", ")
    .filter(Boolean)
    .map((item) => ({ text: item.replace(/^x /, ""), done: item.startsWith("x ") }));
/**
 * The reverse of `items`: a ticked bread becomes "x bread" again.
 */
const written = (list: readonly ListItem[]) =>
  list.map(({ text, done }) => (done ? `x ${text}` : text)).join(", ");

const shown = items("milk, x bread, eggs, x tea");
/**
 * An edit gets both the item and its index: the item lets it be found after a move, the index
 * decides between equal texts.
 */
const at = (index: number) => [shown[index]!, index] as const;

/**
 * A case without `after` expects `undefined`, which means that there is nothing to store.
 */
const cases: { name: string; edit: ItemEdit; after?: string }[] = [
  {
    name: "ticking",
    edit: setDone(...at(0), true),
    after: "x milk, x bread, eggs, x tea",
  },
  { name: "ticking what is ticked", edit: setDone(...at(1), true) },
  {
    name: "adding",
    edit: addItem(" nuts \r\n  salted "),
    after: "milk, x bread, eggs, x tea, nuts\n  salted",
  },
  { name: "adding what is there in other letters", edit: addItem("MILK") },
  {
    name: "adding what was ticked off last week",
    edit: addItem("Bread"),
    after: "milk, bread, eggs, x tea",
  },
  {
    name: "deleting",
    edit: deleteItem(...at(1)),
    after: "milk, eggs, x tea",
  },
  {
    name: "renaming",
    edit: editItem(...at(2), "Eggs "),
    after: "milk, x bread, Eggs, x tea",
  },
  { name: "renaming to another item", edit: editItem(...at(2), "Milk") },
  {
    name: "clearing",
    edit: clearChecked,
    after: "milk, eggs",
  },
  {
    name: "moving",
    edit: moveItem(shown, 0, 2),
    after: "x bread, eggs, milk, x tea",
  },
];

test.each(cases)("$name changes the list, or nothing", ({ edit, after }) => {
  const edited = edit(shown);
  // `undefined` passes through `&&`, so an edit that returns an unchanged copy instead would fail
  // here.
  expect(edited && written(edited)).toBe(after);
});

test("an edit finds its item where others have moved it", () => {
  const stored = items("jam, milk, x bread, eggs");
  expect(written(setDone(...at(0), true)(stored)!)).toBe("jam, x milk, x bread, eggs");
  // Eggs move to just before milk, not to index 0: the stored jam was not among the rows when the
  // move was made, and stays first.
  expect(written(moveItem(shown, 2, 0)(stored)!)).toBe("jam, eggs, milk, x bread");
  // Tea is no longer stored, so there is nothing to delete.
  expect(deleteItem(...at(3))(stored)).toBeUndefined();
});

test("what was typed stands beside an item that others have renamed or deleted meanwhile", () => {
  const edit = editItem(...at(1), "rye bread");
  const renamed = edit(items("milk, x white bread, eggs"))!;
  // The item seen at index 1 is gone, so the typed text is inserted there with its tick, and the
  // other person's "white bread" moves down.
  expect(written(renamed)).toBe("milk, x rye bread, x white bread, eggs");
  expect(written(edit(items("milk"))!)).toBe("milk, x rye bread");
  // Applied a second time, the edit finds "rye bread" already there and adds no duplicate.
  expect(edit(renamed)).toBeUndefined();
  // Once tidied, "bread " is the old text. Nothing new was typed, so the deleted item does not
  // come back.
  expect(editItem(...at(1), "bread ")(items("milk"))).toBeUndefined();
});

test("of two items with the same text, the one that was typed in is renamed", () => {
  const twice = items("x milk, eggs, milk");
  const renamed = editItem(twice[2]!, 2, "oat milk")(twice)!;
  expect(written(renamed)).toBe("x milk, eggs, oat milk");
});

test("a row goes with its item, however that is moved or renamed", () => {
  const first = sameRows({ texts: [], ids: [], made: 0 }, ["a", "b", "c", "b"]);
  expect(new Set(first.ids).size).toBe(4);
  const [a, b, c, other] = first.ids;
  const moved = sameRows(first, ["new", "c", "b", "b", "a"]);
  // The two rows with "b" keep their ids in their old order. "new" stands where "a" was, but "a"
  // still uses that id, so "new" gets a fresh one.
  expect(moved.ids.slice(1)).toEqual([c, b, other, a]);
  // "C" matches no earlier text, and the id at index 2 is left over, so the row keeps it.
  expect(sameRows(first, ["a", "b", "C", "b"]).ids).toEqual(first.ids);
});

test("lists placed by hand come first, the others by age", () => {
  const list = (id: string, order: number | undefined, createdAt: string) =>
    aDocument({ id, type: "list", data: { order }, createdAt }) as ListDoc;
  const lists = [
    list("new", undefined, "2026-02"),
    list("two", 2, "2026-01"),
    list("old", undefined, "2026-01"),
    list("zero", 0, "2026-03"),
  ];
  expect(inColumnOrder(lists).map(({ id }) => id)).toEqual(["zero", "two", "old", "new"]);
  // The highest order is 2, so the next free place is 3.
  expect(bottomOrder(lists)).toBe(3);
  expect(bottomOrder(lists.slice(2, 3))).toBeUndefined();
});

test("texts keep their lines", () => {
  expect(tidyLines(" a \t\r\nb\rc  \n\n")).toBe("a\nb\nc");
  expect(copyName("Trip\nin May")).toBe("Trip copy\nin May");
});
