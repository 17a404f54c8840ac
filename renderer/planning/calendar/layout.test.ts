/*
 * Checks the functions of layout.ts that turn calendar entries into days, lanes, hours and pixels.
 * Each test builds small documents with `event` and compares whole results, so a change in order
 * shows as well as a change in value. Dates are fixed, and those without a zone are meant in local
 * time.
 */
import { expect, test } from "vitest";
import { aDocument } from "../../../tests/stand-ins/fake-bridge.ts";
import { addDaysKey } from "../../../shared/day-keys.ts";
import {
  agendaDays,
  agendaTime,
  lastDayLabel,
  blockPlace,
  eventDayKeys,
  HOUR_PX,
  packLanes,
  packWeekSegs,
  shownHours,
  weekDays,
} from "./layout.ts";

const event = (id: string, start: string, end?: string) =>
  aDocument({ type: "event", id, data: { start, ...(end && { end }) } });

// The last covered day is found from the end minus one millisecond: 00:01 on March 3 still falls
// on the 3rd, while 00:00 falls back to the 2nd. An end before the start is raised to the start,
// so one day remains.
test.each([
  ["an all-day entry ends the day before its end", "2026-03-02", "2026-03-03", 1],
  ["a timed one covers the day its end falls on", "2026-03-02T22:00", "2026-03-03T00:01", 2],
  ["midnight still belongs to the evening", "2026-03-02T22:00", "2026-03-03T00:00", 1],
  ["one that ends before it starts has its first day", "2026-03-02T22:00", "2026-03-01T10:00", 1],
  ["a very long one stops after a year", "2026-03-02", "2036-03-03", 366],
])("%s", (_, start, end, days) => {
  expect(eventDayKeys(event("a", start, end))).toHaveLength(days);
});

const WEEK = weekDays("2026-03-04");

/**
 * Gives the entries in packed order with their lanes, so the tests check sorting and lane choice
 * together.
 */
function lanes(...entries: ReturnType<typeof event>[]) {
  const days = new Map(entries.map((entry) => [entry.id, eventDayKeys(entry)]));
  return packWeekSegs(entries, WEEK, days).map(({ doc, lane }) => [doc.id, lane]);
}

test("bars of one lane never share a day, and long ones come first", () => {
  expect(WEEK[0]).toBe("2026-03-01");
  const until = event("until Tuesday", "2026-03-01", "2026-03-04");
  const from = event("from Tuesday", "2026-03-03");
  const after = event("from Wednesday", "2026-03-04", "2026-03-06");
  // The first bar covers columns 0 to 2 and the second begins in column 2, so it needs lane 1. The
  // third begins in column 3, where lane 0 is free again.
  expect(lanes(from, after, until)).toEqual([
    ["until Tuesday", 0],
    ["from Tuesday", 1],
    ["from Wednesday", 0],
  ]);
});

test("an entry that began before the row has no start in it, and none lands on an empty cell", () => {
  const long = event("long", "2026-02-25", "2026-03-20");
  const days = new Map([[long.id, eventDayKeys(long)]]);
  const row = [undefined, ...WEEK.slice(1)];
  expect(packWeekSegs([long], row, days)).toMatchObject([
    { startCol: 1, endCol: 6, isStart: false, isEnd: false, multiDay: true },
  ]);
  // The entry's last day is March 19, and this row begins on March 22.
  const next = WEEK.map((day) => addDaysKey(day, 21));
  expect(packWeekSegs([long], next, days)).toEqual([]);
});

test("the agenda has what goes on today, once, and not what is over", () => {
  const days = agendaDays(
    [
      event("holiday", "2026-12-21", "2027-01-04"),
      event("night", "2026-12-24T22:00", "2026-12-25T06:00"),
      event("fair", "2026-12-24T22:30", "2026-12-26T17:00"),
      event("until midnight", "2026-12-24T22:00", "2026-12-25T00:00"),
      event("eve", "2026-12-24", "2026-12-25"),
      event("lunch", "2026-12-25T12:00"),
      event("tomorrow", "2026-12-26"),
    ],
    "2026-12-25",
  );
  // An entry that ends on its listed day has an empty label, and `trim` removes the space left
  // before it.
  const row = (entry: ReturnType<typeof event>, day: string) =>
    `${agendaTime(entry, day)}: ${entry.id} ${lastDayLabel(entry, day)}`.trim();
  expect(days.map(({ day, entries }) => [day, ...entries.map((one) => row(one, day))])).toEqual([
    [
      "2026-12-25",
      "all-day: holiday until Sun, Jan 3",
      "– 6:00 AM: night",
      "all-day: fair until Sat, Dec 26",
      "12:00 PM: lunch",
    ],
    ["2026-12-26", "all-day: tomorrow"],
  ]);
});

test("overlapping entries share the width of their group", () => {
  const at = (from: string, to: string) => event(from, `2026-03-02T${from}`, `2026-03-02T${to}`);
  const placed = packLanes([
    at("10:00", "11:00"),
    at("09:00", "10:00"),
    at("09:30", "10:30"),
    at("11:00", "12:00"),
    at("14:00", "14:15"),
    at("14:15", "15:00"),
  ]);
  // A block is drawn at least half an hour high, so the one at 14:00 reaches 14:30 and shares its
  // width with the one at 14:15. At 11:00 every earlier lane has ended, which starts a new group
  // of one lane.
  expect(Object.fromEntries(placed)).toEqual({
    "09:00": { index: 0, count: 2 },
    "09:30": { index: 1, count: 2 },
    "10:00": { index: 0, count: 2 },
    "11:00": { index: 0, count: 1 },
    "14:00": { index: 0, count: 2 },
    "14:15": { index: 1, count: 2 },
  });
});

test.each([
  [undefined, undefined, 8, 20],
  ["06:30", "07:15", 6, 20],
  ["21:00", "22:10", 8, 23],
  ["21:00", "23:30", 8, 24],
])("the week widens for what lies outside the day: %s to %s", (from, to, first, end) => {
  // Without a start time the list is empty, which leaves the default hours.
  const entries = from ? [event("a", `2026-03-02T${from}`, `2026-03-02T${to}`)] : [];
  expect(shownHours(entries)).toEqual({ first, end });
});

test("in the week an evening until midnight reaches down to the day's end", () => {
  const evening = event("a", "2026-03-02T20:00", "2026-03-03T00:00");
  expect(shownHours([evening])).toEqual({ first: 8, end: 24 });
  expect(blockPlace(evening, 8)).toEqual({ top: 12 * HOUR_PX, height: 4 * HOUR_PX });
});
