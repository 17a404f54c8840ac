/*
 * Checks the way from form fields to the stored data of a to-do: which due day a new one gets,
 * when an impossible repeat is asked about, and what an edit may change. Each case starts from an
 * opened or empty form, overrides some fields and looks at the result, without rendering anything.
 * An edit has three inputs: the data the form opened with, the changed fields, and what is stored
 * by the time of saving. Today is passed in as a fixed day, so the expected dates don't depend on
 * the clock.
 */
import { expect, test } from "vitest";
import type { Document } from "../../../shared/documents.ts";
import type { TodoData } from "../../../shared/todos.ts";
import { aDocument } from "../../../tests/stand-ins/fake-bridge.ts";
import {
  repeatProblem,
  todoDataFrom,
  todoFormInit,
  withDueDayOf,
  withFrequency,
  type TodoFormState,
} from "./todo-form.ts";

/**
 * Weekday 2, counted from Sunday as 0.
 */
const TUESDAY = "2026-03-03";

const stored = (data: Partial<TodoData>) =>
  ({ status: "open", priority: "medium", ...data }) as TodoData;

const opened = (data: TodoData) =>
  todoFormInit(aDocument({ type: "todo", id: "a", data }) as unknown as Document<TodoData>);

/**
 * Without an opened state, every field counts as changed.
 */
const make = (fields: Partial<TodoFormState>) =>
  todoDataFrom({ ...todoFormInit(null), ...fields }, null, { status: "open" }, "new", TUESDAY);

/**
 * `now` is what is stored when the form is saved. By default, nothing changed in the meantime.
 */
const edit = (data: TodoData, fields: Partial<TodoFormState>, now = data) =>
  todoDataFrom({ ...opened(data), ...fields }, opened(data), now, "a", TUESDAY);

// Mondays and Wednesdays from Tuesday the 3rd begin on the 4th. In the last row, the first Monday
// is the 9th, after the end on the 5th, so the repeat is dropped and the to-do stays due today.
test.each([
  [{}, undefined],
  [{ time: "09:30" }, "2026-03-03T"],
  [{ freq: "daily" as const }, TUESDAY],
  [{ freq: "weekly" as const, weekdays: [1, 3] }, "2026-03-04"],
  [{ freq: "weekly" as const, weekdays: [1], ends: "on" as const, until: "2026-03-05" }, TUESDAY],
])("a new to-do with %o is due %s", (fields, due) => {
  const data = make(fields);
  if (due) expect(data.due).toContain(due);
  else expect(data).not.toHaveProperty("due");
});

test("a repeat that can't be is asked about, unless it was left as it was", () => {
  const filled = (changes: Partial<TodoFormState>) => ({ ...todoFormInit(null), ...changes });
  const weekly = { freq: "weekly", weekdays: [1], dueDay: TUESDAY } as const;
  const ended = filled({ ...weekly, ends: "on", until: "2026-03-05" });
  expect(repeatProblem(ended, null)).toContain("before its first day");
  expect(repeatProblem({ ...ended, title: "New title" }, ended)).toBeUndefined();
  // The first Monday is the end day itself, which still counts.
  expect(repeatProblem({ ...ended, until: "2026-03-09" }, ended)).toBeUndefined();
  const open = filled({ ...weekly, ends: "on" });
  expect(repeatProblem(open, null)).toContain("is missing");
  // The rhythm is the same as when the form opened, but `ends` differs, so the missing day is
  // still noticed.
  expect(repeatProblem(open, filled(weekly))).toContain("is missing");
  expect(repeatProblem(filled({ ...weekly, ends: "after", count: "" }), null)).toContain("missing");
  expect(make({ freq: "daily", interval: "900" })).toMatchObject({ recur: { interval: 365 } });
});

test("the weekday taken from the due day goes with it, one that was chosen stays", () => {
  const tuesdays = withFrequency({ ...todoFormInit(null), dueDay: TUESDAY }, "weekly");
  expect(tuesdays.weekdays).toEqual([2]);
  // While the last digits are missing, there is no date for a moment.
  const typed = withDueDayOf(withDueDayOf(tuesdays, ""), "2026-03-05");
  // With an empty due day, the weekday is today's for a moment, and it still follows to Thursday,
  // 4.
  expect(make(typed)).toMatchObject({ due: "2026-03-05", recur: { weekdays: [4] } });
  expect(withDueDayOf({ ...tuesdays, weekdays: [1] }, "2026-03-05").weekdays).toEqual([1]);
});

/**
 * Day 31 falls on the 28th in February 2026, so the due date and the rule differ on purpose.
 */
const monthly = stored({
  due: "2026-02-28",
  recur: { freq: "monthly", monthDay: 31, anchor: "2026-01-31" },
  seriesId: "first",
  seriesIndex: 1,
});

test("a rule that nobody touched stays; its days of the month and year have fields of their own", () => {
  // A new day of the month starts the rule again: the first 1st from 28 February on is 1 March.
  expect(edit(monthly, { monthDay: "1" })).toMatchObject({
    due: "2026-03-01",
    recur: { monthDay: 1, anchor: "2026-03-01" },
  });
  // The next February after today is in 2027, which has no 29th. The rule keeps 29 all the same.
  expect(make({ freq: "yearly", month: "2", monthDay: "29" })).toMatchObject({
    due: "2027-02-28",
    recur: { monthDay: 29 },
  });
  expect(edit(monthly, { title: "New" })).toEqual(monthly);
  expect(edit(monthly, { dueDay: "2026-03-15" })).toMatchObject({
    due: "2026-03-15",
    recur: { monthDay: 31 },
    seriesIndex: 1,
  });
  const weekly = stored({ ...monthly, recur: { freq: "weekly", weekdays: [6] } });
  // The rule says Saturday, but only this to-do moves to Monday.
  expect(edit(weekly, { dueDay: "2026-03-02" })).toEqual({ ...weekly, due: "2026-03-02" });
  // Another end date changes neither the weekdays nor this to-do's own date, which was moved to
  // Monday.
  const ends = { ends: "on", until: "2026-12-31" } as const;
  for (const todo of [monthly, { ...weekly, due: "2026-03-02" }]) {
    const recur = { ...todo.recur!, until: ends.until };
    expect(edit(todo, ends)).toEqual({ ...todo, recur });
    // Taking the end away again leads back to the data from before.
    expect(edit({ ...todo, recur }, { ends: "never" })).toEqual(todo);
  }
  expect(edit(monthly, { freq: "none" })).not.toHaveProperty("seriesId");
});

test("what happened since the form opened is kept", () => {
  const now = stored({ status: "done", completedAt: "2026-03-03T10:00:00.000Z", order: 4 });
  expect(edit(stored({ order: 1 }), { title: "New" }, now)).toEqual(now);
  // Its place belonged to the group of the old priority.
  expect(edit(stored({ order: 1 }), { priority: "high" }, now)).not.toHaveProperty("order");

  const daily = { ...monthly, recur: { freq: "daily" as const } };
  expect(edit(monthly, { title: "New" }, daily)).toEqual(daily);
  // The form knew no repeat, so one that was added meanwhile stays.
  expect(edit(now, { title: "New" }, daily)).toEqual(daily);
  expect(edit(daily, { title: "New" }, now)).toEqual(now);
});
