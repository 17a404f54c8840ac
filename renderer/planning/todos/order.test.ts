/*
 * Checks how open to-dos are sorted and which places a drop has to write. Most ids are single
 * letters, so a whole list can be given as one word.
 */
import { expect, test } from "vitest";
import type { TodoData } from "../../../shared/todos.ts";
import { aDocument } from "../../../tests/stand-ins/fake-bridge.ts";
import {
  displayOrderFor,
  droppedPlace,
  groupByPriority,
  idsKey,
  planReorder,
  type Todo,
} from "./order.ts";

const todo = (id: string, data: Partial<TodoData> = {}, tags: string[] = []) =>
  aDocument({ type: "todo", id, tags, data: { status: "open", ...data } }) as unknown as Todo;

test("tags come first, then priority, due time, the hand's place, and age", () => {
  const todos = [
    todo("untagged, urgent", { priority: "high", due: "2026-01-01" }),
    todo("b", {}, ["home"]),
    todo("by hand", { order: 3 }, ["home"]),
    todo("unreadable due", { due: "soon", order: 1 }, ["home"]),
    todo("due", { due: "2026-05-01" }, ["home"]),
    todo("important", { priority: "low" }, ["home"]),
    todo("work", {}, ["home", "work"]),
  ];
  // "work" ranks 0 and "home" 1, while a to-do without tags gets the length of the order, 2, so
  // even a high priority leaves it last. "soon" can't be read and counts as no due date. Then
  // place 1 comes before 3, and "b" without a place after both.
  expect(todos.sort(displayOrderFor(["work", "home"])).map(({ id }) => id)).toEqual([
    "work",
    "important",
    "due",
    "unreadable due",
    "by hand",
    "b",
    "untagged, urgent",
  ]);
});

/**
 * With an empty tag order every rank is 0, so the ranks that this function remembers by id hold
 * for all the tests below.
 */
const order = displayOrderFor([]);
const listed = (ids: string) => [...ids].map((id) => ({ id }) as Todo);
const column = ["a", "b", "c"].map((id, place) => todo(id, { order: place }));

test("a drop counts the places of its group anew and leaves fitting ones alone", () => {
  // The screen shows "a" right above "c", so "c" gets place 1. "a" still fits at 0 and is left
  // out, and "b" moves from 1 to 2.
  expect(planReorder(column, order, "c", "none", listed("acb"))).toEqual([
    { id: "c", order: 1 },
    { id: "b", order: 2 },
  ]);
  expect(planReorder(column, order, "b", "none", listed("abc"))).toEqual([]);
  expect(planReorder(column, order, "gone", "none", listed("abc"))).toEqual([]);
});

test("a drop in another column takes its priority, and closes the gap it leaves", () => {
  const places = planReorder(column, order, "a", "high", listed("a"));
  // "a" is listed although its place stays 0, because its priority no longer fits.
  expect(places).toEqual([
    { id: "a", order: 0 },
    { id: "b", order: 0 },
    { id: "c", order: 1 },
  ]);
  // The plan only returns places. The to-dos passed in must stay as they were.
  expect(idsKey(groupByPriority(column, order).none)).toBe("a,b,c");
});

// The place counts without D. In the third case B and C remain, the last one above D that still
// exists is B at 0, so D gets 1.
test.each([
  { name: "as it was shown", shown: "ABDC", stored: "ABCD", place: 2 },
  { name: "at the top", shown: "DABC", stored: "ABCD", place: 0 },
  { name: "when one above it was ticked meanwhile", shown: "ABDC", stored: "BCD", place: 1 },
  { name: "when its neighbour was", shown: "ABDC", stored: "ACD", place: 1 },
  { name: "when one has come above it", shown: "ABDC", stored: "NABCD", place: 3 },
])("a to-do lands where it was dropped, $name", ({ shown, stored, place }) => {
  expect(droppedPlace(listed(shown), listed(stored), "D")).toBe(place);
});
