/*
 * Checks the arithmetic of repeating events: which occurrences fall into a range, what moving or
 * editing a series does to its end and its deleted numbers, and how rules are read from stored
 * data and tool input. Most tests are tables of small event data with the result worked out by
 * hand. One test instead compares random series with the dates that RRule calculates. Days and
 * wall times depend on the device's time zone, so tests for which it matters run their work inside
 * inTimeZone.
 */
import { RRule } from "rrule";
import { describe, expect, test } from "vitest";
import { randomFrom } from "../tests/stand-ins/random.ts";
import { inTimeZone, TIME_ZONES } from "../tests/stand-ins/time-zone.ts";
import type { Document, DocumentData } from "./documents.ts";
import {
  assertEventFitsItsRepeat,
  bareAllDayData,
  editedSeriesData,
  eventOverAt,
  eventRuleFromInput,
  eventRuleOf,
  eventsInRange,
  expandEventRecurrences,
  masterEventId,
  nextOccurrenceDay,
  skippedOccurrences,
  withEventRule,
  withMovedStart,
} from "./event-rules.ts";
import { deviceTimeZone, localDateKey, timeMs, toLocalNaive } from "./time.ts";

function anEvent(data: DocumentData, type = "event"): Document {
  const time = "2024-01-01T00:00:00.000Z";
  return {
    id: "e",
    space: "personal",
    type,
    title: "E",
    body: "",
    data,
    tags: [],
    createdAt: time,
    updatedAt: time,
  };
}

/** Number and day of each occurrence that starts within the days. */
function occurrences(data: DocumentData, fromDay: string, toDay: string): string[] {
  // The stored event's id has no separator, so it counts as number 0; a later occurrence carries
  // its number behind it, as in "e::occ::3". Both ends of the range are local midnights, and an
  // all-day occurrence on the last day is still included.
  return expandEventRecurrences([anEvent(data)], timeMs(fromDay), timeMs(toDay)).map(
    (row) => `${row.id.split("::occ::")[1] ?? 0}:${localDateKey(timeMs(String(row.data.start)))}`,
  );
}

/**
 * The stored event is listed even when it lies before the range, unless number 0 is deleted. This
 * is why most rows begin with a 0 outside their days. An end is the day after the last one: the
 * occurrence of 8 January that ends on the 11th still runs on the 10th, while one that ends on the
 * 10th does not.
 */
const series: { name: string; data: DocumentData; from: string; to: string; days: string }[] = [
  {
    name: "months without the 31st have no occurrence but use up its number",
    data: { start: "2024-01-31", recur: "monthly" },
    from: "2024-02-01",
    to: "2024-12-31",
    days: "0:2024-01-31 2:2024-03-31 4:2024-05-31 6:2024-07-31 7:2024-08-31 9:2024-10-31 11:2024-12-31",
  },
  {
    name: "29 February comes every fourth year",
    data: { start: "2024-02-29", recur: "yearly" },
    from: "2024-03-01",
    to: "2033-01-01",
    days: "0:2024-02-29 4:2028-02-29 8:2032-02-29",
  },
  {
    name: "a deleted first occurrence hides the stored event alone",
    data: { start: "2024-01-01", recur: "daily", recurSkip: [0, 2] },
    from: "2024-01-01",
    to: "2024-01-04",
    days: "1:2024-01-02 3:2024-01-04",
  },
  {
    name: "the last day is still part of it",
    data: { start: "2024-01-01", recur: "weekly", recurUntil: "2024-01-15" },
    from: "2024-01-01",
    to: "2024-12-31",
    days: "0:2024-01-01 1:2024-01-08 2:2024-01-15",
  },
  {
    name: "one that began before the range is still running as it starts",
    data: { start: "2024-01-01", end: "2024-01-04", recur: "weekly" },
    from: "2024-01-10",
    to: "2024-01-15",
    days: "0:2024-01-01 1:2024-01-08 2:2024-01-15",
  },
  {
    name: "one that ended before the range is not",
    data: { start: "2024-01-01", end: "2024-01-03", recur: "weekly" },
    from: "2024-01-10",
    to: "2024-01-15",
    days: "0:2024-01-01 2:2024-01-15",
  },
  {
    name: "years after its start a daily event costs no more",
    data: { start: "1994-01-01", recur: "daily" },
    from: "2024-03-30",
    to: "2024-04-01",
    days: "0:1994-01-01 11046:2024-03-30 11047:2024-03-31 11048:2024-04-01",
  },
];

describe.each(TIME_ZONES)("in %s", (zone) => {
  test.each(series)("$name", ({ data, from, to, days }) => {
    // The work has to run inside the callback, because days are turned into instants there and
    // back. The expected text is the same for each zone, since an all-day series is counted in
    // calendar days and becomes local midnights only at the end.
    expect(inTimeZone(zone, () => occurrences(data, from, to)).join(" ")).toBe(days);
  });

  test("a timed series keeps its times on the wall, whatever night it begins in", () => {
    inTimeZone(zone, () => {
      // Starting once on each day of the leap year 2024 puts a night shift across whatever clock
      // changes the zone has, both as the first occurrence and as a later one.
      for (let day = 1; day <= 366; day++) {
        const start = new Date(2024, 0, day, 22).toISOString();
        const end = new Date(2024, 0, day + 1, 6, 30).toISOString();
        const to = new Date(2024, 0, day + 366);
        const rows = expandEventRecurrences([anEvent({ start, end, recur: "weekly" })], 0, to);
        const times = rows.map(({ data }) =>
          [data.start, data.end].map((time) => toLocalNaive(String(time)).slice(11, 16)).join("–"),
        );
        // The range ends at midnight 366 days after the first day. The stored event and numbers 1
        // to 52 fit, the last 364 days later; number 53 would come after 371 days.
        expect(times.length).toBe(53);
        // The set folds equal times together, so a single occurrence shifted by an hour adds a
        // second entry and fails. The start is passed along to name the failing night.
        expect(new Set(times), start).toEqual(new Set(["22:00–06:30"]));
      }
    });
  });
});

test("wherever it is looked at, a series keeps hour and day of the zone it was made in", () => {
  const random = randomFrom(20);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
  const FREQS = { daily: RRule.DAILY, weekly: RRule.WEEKLY, monthly: RRule.MONTHLY } as const;
  const zones = [...TIME_ZONES, "Asia/Calcutta", "Australia/Sydney", "Pacific/Kiritimati"];
  for (let round = 0; round < 300; round++) {
    const home = pick(zones);
    const recur = pick(["daily", "weekly", "monthly"] as const);
    const interval = 1 + Math.floor(random() * 3);
    // This is a wall time written as if it were UTC, from 1 January to 1 March on the hour or half
    // hour. RRule can then count in UTC, where no clock change disturbs the steps.
    const dtstart = new Date(Date.UTC(2026, 0, 1 + random() * 60, random() * 24, pick([0, 30])));
    const days = new RRule({ freq: FREQS[recur], interval, dtstart }).between(
      new Date("2026-03-01"),
      new Date("2026-12-01"),
    );
    const [data, starts] = inTimeZone(home, () => {
      // Cutting the text after the minutes drops the Z, so the same digits are read as local time
      // in the home zone. This has to happen inside inTimeZone, as does withEventRule, which
      // stores the device's zone as recurZone.
      const instant = (wall: Date) =>
        new Date(timeMs(wall.toISOString().slice(0, 16))).toISOString();
      const start = instant(dtstart);
      return [withEventRule({ start }, { recur, interval }), days.map(instant)];
    });
    for (const away of ["Europe/Berlin", "America/New_York", "Australia/Sydney", home]) {
      // The end of a listing is exclusive, so one millisecond is added to keep the last start. The
      // stored event drops out when it lies before the first expected start, because without an
      // end it is over at once.
      const [from, to] = [starts[0]!, starts.at(-1)!].map(Date.parse) as [number, number];
      const seen = inTimeZone(away, () => eventsInRange([anEvent(data)], from, to + 1));
      const label = `${recur} ${interval} from ${String(data.start)}, of ${home} in ${away}`;
      expect(
        seen.map((row) => row.data.start),
        label,
      ).toEqual(starts);
    }
  }
  // A zone name that doesn't exist must not stop the expansion: the stored event and six more, 1
  // to 7 May, still come. The constant for the start is declared further down, which works because
  // the test body runs after the whole module has been evaluated.
  const odd = { start: nine, recur: "daily", recurZone: "Mars/Olympus" };
  expect(
    expandEventRecurrences([anEvent(odd)], Date.parse(nine), timeMs("2026-05-08")),
  ).toHaveLength(7);
});

test("a mixed all-day entry is read as days", () => {
  inTimeZone("Africa/Johannesburg", () => {
    const data = { start: "2026-05-01T22:30:00.000Z", allDay: true };
    // Johannesburg is two hours ahead of UTC, so 22:30 on the 1st is 00:30 on the 2nd there. The
    // missing end becomes the day after.
    expect(bareAllDayData(data)).toEqual({ start: "2026-05-02", end: "2026-05-03", allDay: true });
    const timed = { start: "2026-05-01T22:30:00.000Z" };
    // Identity matters here, not just equality: bareAllDayEvent compares the objects to decide
    // whether it can return the document as it is.
    expect(bareAllDayData(timed)).toBe(timed);
  });
});

const nine = "2026-05-01T09:00:00.000Z";
/**
 * The kind of the new start decides whether the result is all-day. Three days from 1 to 4 May that
 * get a time end at local midnight of the 4th, which is why that end is built from local parts;
 * the month in it counts from 0.
 */
const moves: { name: string; data: DocumentData; to: string; moved: DocumentData }[] = [
  {
    name: "a timed event keeps its length",
    data: { start: nine, end: "2026-05-01T10:30:00.000Z" },
    to: "2026-05-03T12:00:00.000Z",
    moved: { start: "2026-05-03T12:00:00.000Z", end: "2026-05-03T13:30:00.000Z" },
  },
  {
    name: "all-day days are counted",
    data: { start: "2026-05-01", end: "2026-05-03", allDay: true },
    to: "2026-05-10",
    moved: { start: "2026-05-10", end: "2026-05-12", allDay: true },
  },
  {
    name: "timed to all-day lasts a day",
    data: { start: nine, end: "2026-05-01T10:30:00.000Z" },
    to: "2026-05-10",
    moved: { start: "2026-05-10", end: "2026-05-11", allDay: true },
  },
  {
    name: "a day that gets a time lasts an hour",
    data: { start: "2026-05-01", end: "2026-05-02", allDay: true },
    to: nine,
    moved: { start: nine, end: "2026-05-01T10:00:00.000Z" },
  },
  {
    name: "several days that get a time last until the end of the last",
    data: { start: "2026-05-01", end: "2026-05-04", allDay: true },
    to: nine,
    moved: { start: nine, end: new Date(2026, 4, 4).toISOString() },
  },
  {
    name: "no end stays no end",
    data: { start: nine },
    to: "2026-05-02",
    moved: { start: "2026-05-02", allDay: true },
  },
];

test.each(moves)("moving a start: $name", ({ data, to, moved }) => {
  expect(withMovedStart(data, to)).toEqual(moved);
});

test("an occurrence may last as long as the shortest step, and no longer", () => {
  const weekly = { start: "2026-05-01T09:00:00.000Z", recur: "weekly" };
  const tooLong =
    "This would make every occurrence last longer than the repeat. start and end are the series' own times, not one occurrence's: it starts 2026-05-01T09:00:00.000Z.";
  // An end exactly at the next start is allowed, as the two only touch; one minute more overlaps.
  assertEventFitsItsRepeat({ ...weekly, end: "2026-05-08T09:00:00.000Z" });
  expect(() => assertEventFitsItsRepeat({ ...weekly, end: "2026-05-08T09:01:00.000Z" })).toThrow(
    tooLong,
  );

  // A monthly step counts as 28 days, its shortest, whatever month the series starts in. From 1
  // May that reaches 29 May, so the 30th is too late even though May has 31 days.
  const monthly = { start: "2026-05-01", recur: "monthly" };
  assertEventFitsItsRepeat({ ...monthly, end: "2026-05-29" });
  expect(() => assertEventFitsItsRepeat({ ...monthly, end: "2026-05-30" })).toThrow("last longer");
  expect(() => assertEventFitsItsRepeat({ ...monthly, recurUntil: "2026-04-30" })).toThrow(
    "start (2026-05-01) must not be after the repeat's last day (2026-04-30).",
  );
});

test("the next occurrence is the next that there is", () => {
  // Numbers 1 to 3 fall into years without a 29 February and are passed over; number 4 is the
  // first with a day.
  expect(nextOccurrenceDay({ start: "2024-02-29", recur: "yearly" })).toBe("2028-02-29");
});

test("deleted occurrences stay deleted when the series moves or gets another rhythm", () => {
  // Loose entries are part of the test: duplicates, negatives, fractions and text are dropped, and
  // the rest is sorted.
  const before = { start: nine, recur: "weekly", recurSkip: [3, 1, 3, -1, 2.5, "4"] };
  expect(skippedOccurrences(before)).toEqual([1, 3]);
  const kept = (change: DocumentData) =>
    editedSeriesData(before, { ...before, ...change }).recurSkip;
  expect(kept({ start: "2026-05-01T09:10:00.000Z" })).toEqual([1, 3]);
  expect(kept({ recurUntil: "2026-12-31" })).toEqual([1, 3]);
  // From Friday to another day of the week, and three weeks on.
  expect(kept({ start: "2026-05-02T09:00:00.000Z" })).toEqual([1, 3]);
  // Five days back is less than a whole weekly step, so the numbers stay.
  expect(kept({ start: "2026-04-26T09:00:00.000Z" })).toEqual([1, 3]);
  // The new start is 22 days on, which makes three whole steps. Number 3 becomes 0, and number 1
  // would become -2 and is dropped. One week back, in the next check, adds 1 to each instead.
  expect(kept({ start: "2026-05-23T08:00:00.000Z" })).toEqual([0]);
  expect(kept({ start: "2026-04-24T09:00:00.000Z" })).toEqual([2, 4]);
  // In another rhythm only a day that it still has can be deleted.
  expect(kept({ recur: "daily" })).toEqual([7, 21]);
  // The deleted days are 8 and 22 May. With a step of three weeks only the 22nd is still an
  // occurrence, as number 1; the monthly series below has neither day, so the field disappears.
  expect(kept({ recurInterval: 3 })).toEqual([1]);
  expect(kept({ recur: "monthly" })).toBeUndefined();
  expect(kept({ recur: undefined })).toBeUndefined();
});

test("a rule is read from old and loose data and written in one form", () => {
  // An interval above 99 falls back to 1 and an unreadable last day is left out, so stored data
  // never makes reading a rule fail here; tool input with the same faults throws instead.
  expect(eventRuleOf({ repeat: " Weekly ", recurInterval: 100, recurUntil: "soon" })).toEqual({
    recur: "weekly",
    interval: 1,
  });
  const data = { start: "2026-05-01", repeat: "daily", recurSkip: [2] };
  // The old field gives way to the current one, and an interval of 1 is not written. Deleted
  // numbers are kept as they are, because withEventRule doesn't recount them; editedSeriesData
  // does that.
  expect(withEventRule(data, { recur: "weekly", interval: 1 })).toEqual({
    start: "2026-05-01",
    recur: "weekly",
    recurSkip: [2],
  });
  expect(withEventRule(data, undefined)).toEqual({ start: "2026-05-01" });
  const timed = withEventRule({ start: nine }, { recur: "weekly", interval: 1 });
  expect(timed.recurZone).toBe(deviceTimeZone());
  expect(withEventRule(timed, undefined)).toEqual({ start: nine });
});

// A text as the expected value stands for the message of an error, anything else for the rule
// returned. A last day equal to the start's day is accepted, and a time behind it is cut off.
test.each([
  [
    { recur: " Weekly ", every: "3" },
    { recur: "weekly", interval: 3 },
  ],
  [
    { recur: "daily", until: "2026-05-01T10:00" },
    { recur: "daily", interval: 1, until: "2026-05-01" },
  ],
  [{ recur: "none" }, undefined],
  [{ recur: "Hourly" }, 'recur must be one of none|daily|weekly|monthly|yearly, got "Hourly"'],
  [
    { recur: "none", every: 2 },
    "recur_every and recur_until need a recur (daily|weekly|monthly|yearly)",
  ],
  [{ recur: "daily", every: "3.5" }, 'recur_every must be a whole number from 1 to 99, got "3.5"'],
  [{ recur: "daily", every: 0 }, "recur_every must be a whole number from 1 to 99, got 0"],
  [{ recur: "daily", until: "soon" }, 'recur_until must be a date (YYYY-MM-DD), got "soon"'],
  [
    { recur: "daily", until: "2026-04-30" },
    "recur_until (2026-04-30) must not be before the event's start (2026-05-01)",
  ],
])("the model's %j gives %j", (input, expected) => {
  const read = () => eventRuleFromInput(input, "2026-05-01");
  if (typeof expected === "string") expect(read).toThrow(expected);
  else expect(read()).toEqual(expected);
});

test("a listing names each occurrence by its series, with the series' own times", () => {
  const data = { start: "2026-05-01", end: "2026-05-02", recur: "weekly", recurSkip: [0] };
  const event = anEvent(data);
  // Without a range nothing is expanded and deleted numbers are not consulted, so the event
  // appears once although its own start is deleted.
  expect(eventsInRange([event]).map(({ data }) => data.start)).toEqual(["2026-05-01"]);

  const from = timeMs("2026-05-08");
  const [row, ...others] = eventsInRange([event], from, timeMs("2026-05-09"));
  expect(others).toEqual([]);
  expect(row?.id).toBe("e");
  expect(row?.data).toMatchObject({
    start: "2026-05-08",
    seriesStart: "2026-05-01",
    seriesEnd: "2026-05-02",
  });

  // An open end looks 366 days ahead. Numbers 1 to 53 fit, the last 364 days after 8 May.
  expect(eventsInRange([event], from).length).toBe(53);
  const mirrored = anEvent({ start: "2030-01-01", recur: "daily" }, "calendar-event");
  // Only the event type is expanded, so this daily entry stays one row. It also lies far beyond
  // the 366 days, but a start is only cut off by an end that the caller gave.
  expect(eventsInRange([mirrored], from).length).toBe(1);
  expect(masterEventId("e::occ::3")).toBe("e");
});

test("an entry is over when nothing of it is left", () => {
  const endOf = (day: string) => new Date(`${day}T23:59:59.999`).getTime();
  // The end day is exclusive, so the last millisecond is that of the day before.
  expect(eventOverAt({ start: "2026-05-01", end: "2026-05-03" })).toBe(endOf("2026-05-02"));
  expect(eventOverAt({ start: "2026-05-01" })).toBe(endOf("2026-05-01"));
  expect(eventOverAt({ start: nine, end: "" })).toBe(Date.parse(nine));
  expect(eventOverAt({ start: "never" })).toBeUndefined();
});
