/*
 * Checks how tool arguments become event bodies, how guest lists are merged, how times are read
 * across zones and how alike two events are. The functions are called directly, with their zone
 * and, where needed, the current instant passed in, so no request is made. Tables at the top level
 * hold inputs with their expected results, and a loop runs through them.
 */
import { expect, test } from "vitest";
import { createBody, mergeAttendees, updateBody } from "./event-bodies.ts";
import { formatDuration, similarity } from "./overlaps.ts";
import { currentTime, dayOfWeek, toRfc3339, zonedInstant } from "./zones.ts";

const ZONE = "Europe/Berlin";
const times = [
  { start: "2026-03-29", from: { date: "2026-03-29" }, to: { date: "2026-03-30" } },
  {
    start: "2026-12-31T23:30",
    from: { dateTime: "2026-12-31T23:30", timeZone: ZONE },
    to: { dateTime: "2027-01-01T00:30:00", timeZone: ZONE },
  },
  {
    start: "2026-07-01T10:00:00Z",
    from: { dateTime: "2026-07-01T10:00:00Z" },
    to: { dateTime: "2026-07-01T11:00:00Z" },
  },
];
// Without an end, a day lasts until the next day and a time gets one hour, which carries 23:30 on
// 31 December over into the new year. The start keeps its text as given, while a computed end
// comes out with seconds.
for (const { start, from, to } of times) {
  test(`an event that starts ${start} gets an end`, () => {
    expect(createBody({ summary: "Tea", start }, ZONE)).toEqual({
      summary: "Tea",
      start: from,
      end: to,
    });
  });
}

test("a time may bring its own zone, and a series always has one", () => {
  // For a JSON start the default end is the same JSON, so both come out equal.
  const start = '{"dateTime": "2026-01-01T10:00:00", "timeZone": "Asia/Tokyo"}';
  expect(createBody({ start }, ZONE).end).toEqual({
    dateTime: "2026-01-01T10:00:00",
    timeZone: "Asia/Tokyo",
  });
  // The Z already fixes the instant, so a single event would get no zone here. The recurrence is
  // what adds it.
  const series = { start: "2026-01-01T10:00:00Z", recurrence: "RRULE:FREQ=DAILY" };
  expect(createBody(series, ZONE)).toMatchObject({
    start: { timeZone: ZONE },
    recurrence: ["RRULE:FREQ=DAILY"],
  });
  const both = '{"date": "2026-01-01", "dateTime": "2026-01-01T10:00:00"}';
  expect(() => createBody({ start: both }, ZONE)).toThrow("both 'date' and 'dateTime'");
});

test("working places and absences are filled in as Google wants them", () => {
  const day = { start: "2026-01-01" };
  expect(
    createBody(
      { ...day, eventType: "workingLocation", workingLocationProperties: { type: "homeOffice" } },
      ZONE,
    ),
  ).toMatchObject({
    summary: "Working from home",
    transparency: "transparent",
    visibility: "public",
    workingLocationProperties: { type: "homeOffice", homeOffice: {} },
  });
  expect(createBody({ ...day, eventType: "outOfOffice" }, ZONE)).toMatchObject({
    transparency: "opaque",
    outOfOfficeProperties: { autoDeclineMode: "declineAllConflictingInvitations" },
  });
  expect(() => createBody({ ...day, eventType: "workingLocation" }, ZONE)).toThrow("required");
});

test("a timed event can become a whole-day one, and keeps who has answered", () => {
  expect(updateBody({ start: "2026-01-01" }, ZONE).start).toEqual({
    date: "2026-01-01",
    dateTime: null,
  });
  const invited = [{ email: "Bo@example.org", responseStatus: "accepted" }, { email: "c@x.org" }];
  expect(mergeAttendees(invited, [{ email: "bo@example.org" }, { email: "d@x.org" }, {}])).toEqual([
    invited[0],
    { email: "d@x.org" },
  ]);
});

test("reads wall times in any zone", () => {
  expect(zonedInstant("2026-07-01T10:00", "America/New_York")).toBe("2026-07-01T14:00:00Z");
  expect(toRfc3339("2026-07-01T10:00:00+0200")).toBe("2026-07-01T10:00:00+02:00");
  // 23:30 UTC on Wednesday is 08:30 on Thursday in Tokyo.
  expect(dayOfWeek({ dateTime: "2026-07-01T23:30:00Z" }, "Asia/Tokyo")).toBe("Thursday");
  const july = Date.parse("2026-07-01T00:00:00Z");
  expect(currentTime("UTC", july)).toMatchObject({ offset: "Z", isDST: false });
  // July is winter in Sydney, so +10:00 is standard time there, whereas New York has summer time.
  expect(currentTime("Australia/Sydney", july)).toMatchObject({ offset: "+10:00", isDST: false });
  expect(currentTime("America/New_York", july)).toEqual({
    currentTime: "2026-06-30T20:00:00-04:00",
    timezone: "America/New_York",
    offset: "-04:00",
    isDST: true,
    dayOfWeek: "Tuesday",
  });
});

const at = (summary: string, from: string, to: string) => ({
  summary,
  start: { dateTime: `2026-01-05T${from}:00Z` },
  end: { dateTime: `2026-01-05T${to}:00Z` },
});
const meeting = at("Budget meeting", "10:00", "11:00");
/**
 * Each score is what the meeting from 10:00 to 11:00 should get. Capitals and outer spaces in a
 * title make no difference, touching at 11:00 counts for less than overlapping, and an all-day
 * event scores low despite the equal title.
 */
const others = [
  { event: at(" budget MEETING", "10:30", "11:30"), score: 0.95 },
  { event: at("Budget", "10:30", "11:30"), score: 0.7 },
  { event: at("Review meeting", "10:30", "11:30"), score: 0.7 },
  { event: at("Budget meeting", "11:00", "12:00"), score: 0.6 },
  { event: at("Dentist", "10:00", "11:00"), score: 0.1 },
  { event: { ...meeting, start: { date: "2026-01-05" }, end: { date: "2026-01-06" } }, score: 0.2 },
];
test("tells how alike two events are", () => {
  for (const { event, score } of others) expect(similarity(meeting, event, "UTC")).toBe(score);
});

test("writes lengths of time out", () => {
  const minute = 60_000;
  // Minutes are left out once there are days, so 2 days and 5 minutes become “2 days”.
  const lengths = [0, 15, 60, 61, 1440 + 120, 2 * 1440 + 5].map((count) =>
    formatDuration(count * minute),
  );
  expect(lengths).toEqual([
    "0 minutes",
    "15 minutes",
    "1 hour",
    "1 hour 1 minute",
    "1 day 2 hours",
    "2 days",
  ]);
});
