/*
 * Checks how repeating to-dos get from one day to the next, and how their rules are read from the
 * model's input and put into words. A rule is first expanded into plain days; later tests finish a
 * to-do and look at the successor it leaves, including its time on the wall clock. The expansion
 * runs in every zone of TIME_ZONES, because day arithmetic must not depend on the device's clock.
 * The tests of clock changes feed each successor into the next call, so an error in one step shows
 * in those after it.
 */
import { describe, expect, test } from "vitest";
import { inTimeZone, TIME_ZONES } from "../tests/stand-ins/time-zone.ts";
import { addDaysKey, daysBetweenKeys, monthDayKey } from "./day-keys.ts";
import type { Document } from "./documents.ts";
import { recurFromInput, recurToInput } from "./repeat-input.ts";
import { toLocalNaive, toStoredTime } from "./time.ts";
import {
  describeRecur,
  firstOccurrence,
  nextInstance,
  normalizeRecur,
  occurrenceOnOrAfter,
  planSeriesDelete,
  successorOf,
  withDueDay,
  type RecurRule,
  type TodoData,
} from "./todos.ts";

/**
 * Collects up to `count` days, beginning at `from` or else at the anchor. A rule that has ended
 * answers undefined, which leaves the list shorter than asked.
 */
function occurrences(rule: RecurRule, count: number, from = rule.anchor ?? ""): string[] {
  const days: string[] = [];
  for (let start = from; days.length < count;) {
    const day = occurrenceOnOrAfter(rule, start);
    if (day === undefined) break;
    days.push(day);
    // The lookup may return the very day it starts from, so without this step the same day would
    // fill the list.
    start = addDaysKey(day, 1);
  }
  return days;
}

/**
 * Weekdays count from Sunday as 0, so [1, 5] is Monday and Friday. The anchor fixes which weeks
 * count: with interval 2 from 2024-01-01, the 8th and the 12th are left out. A short month must
 * not change the rule's own day: after 29 February, the 31st is back in March.
 */
const rules: { name: string; rule: RecurRule; from?: string; days: string }[] = [
  {
    name: "every other week on two days",
    rule: { freq: "weekly", interval: 2, weekdays: [1, 5], anchor: "2024-01-01" },
    days: "2024-01-01 2024-01-05 2024-01-15 2024-01-19 2024-01-29 2024-02-02",
  },
  {
    name: "the 31st falls on the last day of a shorter month",
    rule: { freq: "monthly", monthDay: 31, anchor: "2024-01-31" },
    days: "2024-01-31 2024-02-29 2024-03-31 2024-04-30 2024-05-31",
  },
  {
    name: "every other month across the year's end",
    rule: { freq: "monthly", interval: 2, monthDay: 30, anchor: "2023-12-30" },
    days: "2023-12-30 2024-02-29 2024-04-30 2024-06-30",
  },
  {
    name: "29 February every year",
    rule: { freq: "yearly", monthDay: 29, anchor: "2024-02-29" },
    from: "2024-03-01",
    days: "2025-02-28 2026-02-28 2027-02-28 2028-02-29",
  },
  {
    name: "every third day, looked up between two",
    rule: { freq: "daily", interval: 3, anchor: "2024-01-01" },
    from: "2024-01-05",
    days: "2024-01-07",
  },
  {
    name: "never before its first day",
    rule: { freq: "weekly", weekdays: [1], anchor: "2024-01-03" },
    from: "2023-06-01",
    days: "2024-01-08",
  },
  {
    name: "nothing after its last day",
    rule: { freq: "daily", until: "2024-01-03", anchor: "2024-01-01" },
    from: "2024-01-03",
    days: "2024-01-03",
  },
  {
    name: "days around the clock changes of spring and autumn",
    rule: { freq: "weekly", weekdays: [0, 1], anchor: "2024-03-10" },
    days: "2024-03-10 2024-03-11 2024-03-17 2024-03-18 2024-03-24 2024-03-25 2024-03-31 2024-04-01",
  },
];

describe.each(TIME_ZONES)("in %s", (zone) => {
  test.each(rules)("$name", ({ rule, from, days }) => {
    const wanted = days.split(" ");
    // A rule with an end is asked for nine days although fewer are wanted, so a day after `until`
    // would show up as an extra one.
    const count = rule.until ? 9 : wanted.length;
    expect(inTimeZone(zone, () => occurrences(rule, count, from))).toEqual(wanted);
  });

  test("a timed to-do keeps its time on the wall", () => {
    inTimeZone(zone, () => {
      for (const day of ["2024-01-22", "2024-03-11", "2024-04-01", "2024-07-01", "2024-11-04"]) {
        // Built from local parts, this is 9:30 on the clock of the zone under test, whatever
        // instant that is in UTC. Moving it by whole days of 24 hours would shift the hour when a
        // clock change lies between.
        const due = new Date(2024, 0, 8, 9, 30).toISOString();
        const moved = new Date(withDueDay(due, day));
        expect([moved.getHours(), moved.getMinutes()]).toEqual([9, 30]);
        // A text without a zone keeps its form: only the day in it is exchanged, and a plain day
        // gains no time.
        expect(withDueDay("2024-01-08T09:30", day)).toBe(`${day}T09:30`);
        expect(withDueDay("2024-01-08", day)).toBe(day);
      }
    });
  });
});

test("days are counted on the calendar", () => {
  expect(addDaysKey("2024-03-01", -1)).toBe("2024-02-29");
  // The result is the second day minus the first, so it is negative here, and 366 because 2024 has
  // a 29 February.
  expect(daysBetweenKeys("2024-12-31", "2023-12-31")).toBe(-366);
  // The month counts from 0 here, unlike in writeDayKey, and may run into other years: 13 is
  // February 2025, where the 31st becomes the 28th, and -1 is December 2023.
  expect(monthDayKey(2024, 13, 31)).toBe("2025-02-28");
  expect(monthDayKey(2024, -1, 31)).toBe("2023-12-31");
});

test("every third Monday begins with the next one, every other month on the next 1st", () => {
  const saturday = "2026-12-26";
  // The interval must not delay the start. The Monday two days later is taken although it lies in
  // the next week, and 1 January although an interval of 2 counted from December would skip it.
  const first = (raw: object) => firstOccurrence(normalizeRecur(raw, saturday)!, saturday);
  expect(first({ freq: "weekly", interval: 3, weekdays: [1] })).toBe("2026-12-28");
  expect(first({ freq: "monthly", interval: 2, monthDay: 1 })).toBe("2027-01-01");
});

const mondays: RecurRule = { freq: "weekly", weekdays: [1], anchor: "2024-01-01" };
const returns = [
  {
    name: "done early, it returns the Monday after its own",
    today: "2024-01-05",
    next: "2024-01-15",
  },
  { name: "done late, it skips the missed Mondays", today: "2024-01-20", next: "2024-01-22" },
  { name: "the last of its count ends the series", today: "2024-01-05", count: 3, next: undefined },
];

test.each(returns)("$name", ({ today, count, next }) => {
  // This to-do belongs to Monday, 8 January. Done on the 5th, it has still used up the 8th, so the
  // 15th follows; on the 20th the 15th has passed too, so the 22nd does. Its index counts from 0:
  // with a count of 3, index 2 is the last.
  const todo: TodoData = {
    status: "done",
    due: "2024-01-08",
    recur: { ...mondays, count },
    seriesIndex: 2,
  };
  // `next &&` passes undefined on, so the ended series is expected to give no object at all.
  expect(nextInstance(todo, today)).toEqual(next && { day: next, due: next, seriesIndex: 3 });
});

/**
 * In these cases `due` no longer agrees with the anchor, the id or the rule's day. A daily rule
 * goes on from `due`, even if the anchor or the day in the id lies later. The others return to
 * their own days: Sunday the 3rd stands for Monday the 4th, so the 11th follows, and a rent paid
 * on the 3rd goes back to the 1st.
 */
const corrected: { name: string; recur: RecurRule; due: string; id?: string; next: string }[] = [
  {
    name: "begun three weeks earlier than planned, it comes the day after",
    recur: { freq: "daily", anchor: "2027-01-20" },
    due: "2026-12-28",
    next: "2026-12-29",
  },
  {
    name: "done a day early, it still comes on its Monday",
    recur: { freq: "weekly", weekdays: [1], anchor: "2027-01-04" },
    due: "2027-01-03",
    next: "2027-01-11",
  },
  {
    name: "made daily after one week, it comes every day",
    recur: { freq: "daily", anchor: "2026-12-29" },
    id: "s:2027-01-04",
    due: "2026-12-29",
    next: "2026-12-30",
  },
  {
    name: "paid on the 3rd this time, the rent is due on the 1st again",
    recur: { freq: "monthly", monthDay: 1, anchor: "2027-01-01" },
    due: "2027-01-03",
    next: "2027-02-01",
  },
];

test.each(corrected)("$name", ({ recur, due, id = "s", next }) => {
  const todo = { id, data: { status: "done", due, recur, seriesId: "s" } } as unknown as Document;
  expect(successorOf(todo, [], () => undefined, "2026-12-28")?.data?.due).toBe(next);
});

/**
 * Each pair holds the input and what recurToInput writes after recurFromInput has read it. Gaps
 * are filled from the day passed in, 2024-01-03, so a missing monthDay, or one of 40, becomes 3. A
 * count of 1 is dropped, and of `count` and `until` only the count stays.
 */
const inputs: [unknown, unknown][] = [
  [undefined, undefined],
  [{ freq: "none" }, undefined],
  [
    { freq: " Weekly ", weekdays: ["Monday", "fri"] },
    { freq: "weekly", weekdays: ["mon", "fri"] },
  ],
  [
    { freq: "weekly", interval: "2", weekdays: "mon" },
    { freq: "weekly", interval: 2, weekdays: ["mon"] },
  ],
  [{ freq: "daily", count: 1 }, { freq: "daily" }],
  [
    { freq: "daily", count: 4, until: "2030-01-01" },
    { freq: "daily", count: 4 },
  ],
  [
    { freq: "monthly", weekdays: [] },
    { freq: "monthly", monthDay: 3 },
  ],
  [
    { freq: "daily", until: "2030-01-01T10:00" },
    { freq: "daily", until: "2030-01-01" },
  ],
  [
    { freq: "monthly", monthDay: 40 },
    { freq: "monthly", monthDay: 3 },
  ],
];

test.each(inputs)("the model's %j means %j", (input, meant) => {
  const rule = recurFromInput(input, "2024-01-03");
  // An input that means no repetition gives no rule, and `rule &&` keeps recurToInput from being
  // called with undefined.
  expect(rule && recurToInput(rule)).toEqual(meant);
});

// toThrow looks for the given text anywhere in the message, so an entry may be just its beginning.
// Unlike a monthDay of 40, which is quietly replaced, these inputs must be refused with words that
// tell the model what to correct.
test.each([
  ["weekly", 'repeat must be an object like {"freq":"weekly","weekdays":["mon","fri"]}'],
  [{ freq: "hourly" }, 'repeat.freq must be one of none|daily|weekly|monthly|yearly, got "hourly"'],
  [{ freq: null }, 'repeat.freq must be one of none|daily|weekly|monthly|yearly, got "null"'],
  [{ freq: "daily", until: "2000-01-01" }, "repeat.until (2000-01-01) is before the first time"],
  [{ freq: "monthly", weekdays: ["mon"], monthDay: 1 }, '"monthly" can\'t be on certain weekdays'],
  [{ freq: "weekly", weekdays: ["Montag", "Mittwoch"] }, "repeat.weekdays must be of sun|mon"],
  [{ frequency: "weekly" }, "repeat.freq must be one of"],
  [{ freq: "daily", until: " soon " }, 'repeat.until must be a YYYY-MM-DD date, got "soon"'],
])("the model's %j is refused", (input, message) => {
  expect(() => recurFromInput(input, "2024-01-03")).toThrow(message);
});

// Weekdays are named in the order of the week, even if the rule holds them as [5, 1]. The 11th
// guards against choosing the ending by the last digit alone, and the yearly text takes its month
// from the anchor.
test.each([
  [{ ...mondays, interval: 2, weekdays: [5, 1], count: 5 }, "Every 2 weeks on Mon, Fri · 5 times"],
  [{ freq: "monthly", monthDay: 22 }, "Monthly on the 22nd"],
  [{ freq: "monthly", monthDay: 11 }, "Monthly on the 11th"],
  [{ freq: "yearly", monthDay: 15, anchor: "2024-03-15" }, "Yearly on Mar 15"],
  [{ freq: "daily", until: "2026-01-05" }, "Daily · until Jan 5, 2026"],
] as [RecurRule, string][])("a rule reads %j: %s", (rule, text) => {
  expect(describeRecur(rule)).toBe(text);
});

test("a deleted series keeps what was done", () => {
  const todo = (id: string, status: string, seriesId?: string) => ({
    id,
    data: { status, seriesId, recur: { freq: "daily" } },
  });
  const todos = [
    todo("s", "done", "s"),
    todo("s:2024-01-02", "open", "s"),
    todo("t", "open", "t"),
    todo("d", "open"),
    // Somebody else has named this series in a to-do of theirs.
    todo("x", "open", "s"),
  ];
  // The open to-do of the series is removed and the done one only stripped. "x" has the same
  // status and seriesId as "s:2024-01-02", so its id alone must keep it out of both lists.
  expect(planSeriesDelete(todos, "s")).toEqual({ remove: ["s:2024-01-02"], strip: ["s"] });
});

/**
 * The first of `dues` is where a to-do starts, the others are what its successors must show. The
 * first two rows are both due at 03:30 on 28 March, but only the one moved there by the gap goes
 * back to 02:30, so the successor can't be found from that due time alone. Lord Howe's clocks move
 * by just half an hour, and in Santiago midnight itself is skipped.
 */
const nights = [
  {
    zone: "Europe/Berlin",
    freq: "weekly",
    dues: "03-21T02:30 03-28T03:30 04-04T02:30 04-11T02:30",
  },
  { zone: "Europe/Berlin", freq: "weekly", dues: "03-21T03:30 03-28T03:30 04-04T03:30" },
  { zone: "Europe/Berlin", freq: "daily", dues: "10-30T02:30 10-31T02:30 11-01T02:30" },
  { zone: "Australia/Lord_Howe", freq: "daily", dues: "10-02T02:15 10-03T02:45 10-04T02:15" },
  { zone: "America/Santiago", freq: "daily", dues: "09-04T00:00 09-05T01:00 09-06T00:00" },
  {
    zone: "Europe/Berlin",
    freq: "daily",
    dues: "03-27T02:30 03-28T03:30 03-29T09:00",
    set: "03-28T09:00",
  },
] as const;

test.each(nights)("over a clock change in $zone a to-do is due $dues", (night) =>
  inTimeZone(night.zone, () => {
    const [first, ...later] = night.dues.split(" ").map((due) => `2027-${due}`);
    const recur = normalizeRecur({ freq: night.freq }, first!.slice(0, 10));
    const data = { status: "done", due: toStoredTime(first!), recur, seriesId: "s" };
    let todo = { id: "s", data } as unknown as Document;
    for (const due of later) {
      // Today stays before every due day, so none is skipped as missed, and each successor becomes
      // the to-do that the next round finishes.
      todo = successorOf(todo, [], () => undefined, "2027-01-01") as Document;
      expect(toLocalNaive(todo.data.due as string)).toBe(`${due}:00`);
      // This must come after the check, as it stands for a change by hand: 03:30 is expected on
      // the 28th, then 09:00 is set, and the 29th has to follow that instead of returning to
      // 02:30.
      if ("set" in night) todo.data.due = toStoredTime(`2027-${night.set}`);
    }
  }),
);

test("a daily to-do whose time is skipped into the next day comes on that day too", () => {
  // On 2027-03-27 the clocks of Nuuk go from 23:00 to midnight.
  inTimeZone("America/Godthab", () => {
    const recur = { freq: "daily", anchor: "2027-03-26" };
    // Nuuk is at -02:00 on this day, so the to-do is due on Friday, 26 March at 23:30.
    const friday = { recur, due: "2027-03-27T01:30:00.000Z" };
    const saturday = nextInstance(friday, "2027-03-26");
    // Saturday's 23:30 is skipped and lands on Sunday at 00:30, so its `due` alone would make
    // Sunday look used up. The spread hands over its `day` as well, still the 27th, and Sunday's
    // own 23:30 follows, at -01:00 now.
    expect(nextInstance({ recur, ...saturday }, "2027-03-27")).toMatchObject({
      day: "2027-03-28",
      due: "2027-03-29T00:30:00.000Z",
    });
  });
});
