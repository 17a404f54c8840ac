/*
 * Pins down when an alarm rings next, what dismissing a ring leaves in the document, and how long
 * the wait between two rings can get. The current time is passed into the calls, so no result
 * depends on when the tests run. Cases in local time are repeated in each of the listed zones,
 * while clock changes are checked in one fixed zone each.
 */
import { describe, expect, test } from "vitest";
import { inTimeZone, TIME_ZONES } from "../tests/stand-ins/time-zone.ts";
import { computeNextFireAt, longestWaitMs, ringDismissal } from "./alarms.ts";
import type { Document } from "./documents.ts";
import { timeMs, toLocalNaive } from "./time.ts";

// Times are local, so each case must hold wherever the device is. 2024-01-03 was a Wednesday.
const cases = [
  { name: "later today", from: "2024-01-03T06:59:59", at: [7, 0, 0], next: "2024-01-03T07:00:00" },
  {
    name: "right now is tomorrow",
    from: "2024-01-03T07:00:00",
    at: [7, 0, 0],
    next: "2024-01-04T07:00:00",
  },
  {
    name: "over a year's end",
    from: "2023-12-31T22:00:00",
    at: [7, 30, 5],
    next: "2024-01-01T07:30:05",
  },
  {
    name: "over a leap day",
    from: "2024-02-28T22:00:00",
    at: [7, 0, 0],
    days: [5],
    next: "2024-03-01T07:00:00",
  },
  {
    name: "its only weekday, passed",
    from: "2024-01-03T08:00:00",
    at: [7, 0, 0],
    days: [3],
    next: "2024-01-10T07:00:00",
  },
  {
    name: "its only weekday, to come",
    from: "2024-01-03T06:00:00",
    at: [7, 0, 0],
    days: [3],
    next: "2024-01-03T07:00:00",
  },
  {
    name: "the next of several weekdays",
    from: "2024-01-03T08:00:00",
    at: [7, 0, 0],
    days: [1, 5],
    next: "2024-01-05T07:00:00",
  },
] as const;

describe("the next time of an alarm", () => {
  for (const zone of TIME_ZONES) {
    test.each(cases)(`$name, in ${zone}`, ({ from, at, next, ...rest }) => {
      inTimeZone(zone, () => {
        // Cases without `days` get an empty list, which stands for an alarm that may ring on every
        // day.
        const days = "days" in rest ? rest.days : [];
        // `from` has no offset, so it must be parsed inside the callback, where the zone is in
        // force. Parsed outside, it would mean another moment.
        const fireAt = computeNextFireAt(at[0], at[1], at[2], days, timeMs(from));
        expect(toLocalNaive(fireAt)).toBe(next);
      });
    });
  }

  // Here the times are UTC, because a local time can be missing or come twice. In Berlin, 07:00 is
  // 06:00Z in winter and 05:00Z in summer. On 31 March 02:00 doesn't exist, and 01:00Z is already
  // 03:00 there. In New York, `from` is the first 01:00 of 3 November; the second, at 06:00Z, is
  // passed over for the next day.
  const changes = [
    {
      name: "keeps its hour when clocks go forward",
      zone: "Europe/Berlin",
      from: "2024-03-30T12:00:00Z",
      hour: 7,
      fires: "2024-03-31T05:00:00.000Z",
    },
    {
      name: "keeps its hour when clocks go back",
      zone: "Europe/Berlin",
      from: "2024-10-26T12:00:00Z",
      hour: 7,
      fires: "2024-10-27T06:00:00.000Z",
    },
    {
      name: "rings after the gap when its hour is skipped",
      zone: "Europe/Berlin",
      from: "2024-03-30T12:00:00Z",
      hour: 2,
      fires: "2024-03-31T01:00:00.000Z",
    },
    {
      name: "has its hour back the day after the gap",
      zone: "Europe/Berlin",
      from: "2024-03-31T01:00:00Z",
      hour: 2,
      fires: "2024-04-01T00:00:00.000Z",
    },
    {
      name: "rings once in an hour that comes twice",
      zone: "America/New_York",
      from: "2024-11-03T05:00:00Z",
      hour: 1,
      fires: "2024-11-04T06:00:00.000Z",
    },
  ];
  test.each(changes)("$name", ({ zone, from, hour, fires }) => {
    inTimeZone(zone, () => {
      expect(computeNextFireAt(hour, 0, 0, [], timeMs(from))).toBe(fires);
    });
  });
});

describe("dismissing a ring", () => {
  // Slightly after seven on a Wednesday, so an alarm for seven on day 3 has today's time behind
  // it.
  const now = timeMs("2024-01-03T07:00:00.400");
  const aDocument = (type: string, data: object) =>
    ({ id: "d1", type, title: "", data }) as Document;
  // Undefined means that the dismissal has nothing to change.
  const dismissed = (type: string, data: object) => ringDismissal(aDocument(type, data), now)?.data;
  const seven = { hour: 7, minute: 0, second: 0, sound: "nebula" };

  test("ends a timer and keeps when it rang and its chime", () => {
    const run = { durationMs: 5000, startedAt: "2024-01-03T05:00:00.000Z", sound: "ding" };
    const completedAt = "2024-01-03T05:00:05.000Z";
    // `completedAt` is `startedAt` plus the 5000 ms, hence the moment of the ring and not of the
    // dismissal. `quiet` must not survive.
    expect(dismissed("timer", { ...run, status: "ringing", completedAt, quiet: true })).toEqual({
      ...run,
      status: "done",
      completedAt,
    });
    // A timer that is still running has no `completedAt` yet, so it gets the present moment.
    expect(dismissed("timer", { ...run, status: "running" })).toMatchObject({
      completedAt: new Date(now).toISOString(),
    });
    expect(dismissed("timer", { ...run, status: "done" })).toBeUndefined();
  });

  test("turns a one-shot alarm off and sets a repeating one to its next day", () => {
    // The comparison covers the whole data, so a one-shot alarm must not keep a next time either.
    expect(dismissed("alarm", { ...seven, status: "ringing", days: [] })).toEqual({
      ...seven,
      status: "disabled",
      days: [],
    });
    const repeating = dismissed("alarm", { ...seven, status: "ringing", days: [3] });
    expect(repeating).toMatchObject({ ...seven, status: "enabled", days: [3] });
    // Wednesday is its only day and has just rung, so a full week passes. The stored time is
    // turned into local time, which makes the result the same in any zone.
    expect(toLocalNaive((repeating as { nextFireAt: string }).nextFireAt)).toBe(
      "2024-01-10T07:00:00",
    );
    expect(dismissed("alarm", { ...seven, status: "disabled", days: [3] })).toBeUndefined();
  });

  test("works on an alarm whose days never come", () => {
    // Weekdays run from 0 for Sunday to 6, so 9 never matches. The alarm then ends like a one-shot
    // one, although its list isn't empty.
    expect(dismissed("alarm", { ...seven, status: "ringing", days: [9] })).toMatchObject({
      status: "disabled",
    });
  });
});

test("the longest wait follows the largest gap between an alarm's days", () => {
  // Rounded down to whole days, so the wait may be some hours longer than the gap itself.
  const inDays = (days?: number[]) => Math.floor(longestWaitMs(days) / 86_400_000);
  // Without days the gap is one day. A single day recurs after 7, Friday to Monday is 3, and
  // Sunday to the next Saturday is 6, whatever the order in the list.
  expect([[], undefined, [3], [1, 2, 3, 4, 5], [6, 0], [0, 1, 2, 3, 4, 5, 6]].map(inDays)).toEqual([
    1, 1, 7, 3, 6, 1,
  ]);
});

// On Saturday 2027-03-27 the clocks of Nuuk go from 23:00 to midnight.
test.each([
  { day: 6, next: "2027-03-28T00:30:00" },
  { day: 0, next: "2027-03-28T23:30:00" },
])("a time that is skipped into the next day belongs to its own weekday: $day", ({ day, next }) => {
  // Saturday's 23:30 falls into the gap and becomes 00:30 on Sunday, yet it still counts as day 6.
  // An alarm for day 0 must therefore not ring then, but at Sunday's own 23:30.
  inTimeZone("America/Godthab", () => {
    const fireAt = computeNextFireAt(23, 30, 0, [day], timeMs("2027-03-27T12:00"));
    expect(toLocalNaive(fireAt)).toBe(next);
  });
});
