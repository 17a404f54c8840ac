/*
 * Checks how the form's state changes while the user edits, and which times and payloads come out
 * of it, without saving anything. A state comes from eventFormInit or from `form`, goes through
 * functions such as withStartTime and withEndTime, and is read as short day and time texts or
 * through eventFormTimes and eventPayload. These functions return a new state, so one form can
 * serve several checks. Tests about clock changes run inside inTimeZone, because the form works in
 * the device's time zone.
 */
import { expect, test } from "vitest";
import { aDocument } from "../../../tests/stand-ins/fake-bridge.ts";
import { inTimeZone } from "../../../tests/stand-ins/time-zone.ts";
import {
  eventFormInit,
  eventFormTimes,
  eventPayload,
  withAllDay,
  withEndTime,
  withFirstDay,
  withStartTime,
  type EventFormState,
} from "./event-form.ts";

/**
 * Lasts from 9:00 to 10:00 on March 2, with neither end field marked as typed. It needs the title,
 * because eventPayload returns undefined without one.
 */
const fresh = { ...eventFormInit(null, "local", "2026-03-02"), title: "Tea" };
const form = (changes: Partial<EventFormState>) => ({ ...fresh, ...changes });

test("an all-day event keeps its days through the form", () => {
  const data = { start: "2026-03-02", end: "2026-03-05" };
  const state = eventFormInit(aDocument({ type: "event", id: "a", data }), "local", "2026-01-01");
  // The stored end is the day after the event, March 5, while the form shows the last day, March
  // 4. Saving adds the day again.
  expect(state).toMatchObject({ allDay: true, endDay: "2026-03-04" });
  expect(eventFormTimes(state)).toEqual(data);
});

test("an event without an end gets none by being changed", () => {
  const event = aDocument({ type: "event", id: "a", data: { start: "2026-03-02T19:30" } });
  const opened = eventFormInit(event, "", "");
  const moved = withFirstDay(withStartTime(opened, "20:00"), "2026-03-04");
  // A missing end time parses to NaN, which withEndAfter turns into a length of 0. It also leaves
  // the empty end time alone.
  expect(eventFormTimes(moved)).toEqual({ start: new Date(2026, 2, 4, 20).toISOString() });
  expect([day(moved), time(withEndTime(moved, "01:00"))]).toEqual(["04-04", "20:00-01:00"]);
  // 1:00 on March 4 is before the start at 20:00, so only the next day is possible.
  expect(day(withEndTime(moved, "01:00"))).toBe("04-05");
});

test("an event in the hour that the clocks skip keeps its length", () => {
  const night = (startTime: string, endTime: string) =>
    inTimeZone("Europe/Berlin", () => {
      const days = { startDay: "2027-03-28", endDay: "2027-03-28" };
      const { start, end = "" } = eventFormTimes(form({ ...days, startTime, endTime }))!;
      return (Date.parse(end) - Date.parse(start)) / 60_000;
    });
  // The clocks go from 2:00 to 3:00. A start at 2:30 doesn't exist, yet the event lasts as long as
  // its two times are apart. From 1:30 to 3:30 it's two hours on the clock, but only 60 minutes
  // pass.
  expect([night("02:30", "03:30"), night("02:30", "03:00"), night("01:30", "03:30")]).toEqual([
    60, 30, 60,
  ]);
});

test("a new title moves no event in the hour that comes twice", () => {
  inTimeZone("Europe/Berlin", () => {
    // On the clock, this event lasts from 2:45 to 2:15, which is half an hour.
    const data = { start: "2027-10-31T00:45:00.000Z", end: "2027-10-31T01:15:00.000Z" };
    const opened = eventFormInit(aDocument({ type: "event", id: "a", title: "Tea", data }), "", "");
    // 2:45 and 2:15 both come twice, so the clock times alone don't say which moments are meant.
    // They still match `stored`, so its texts are saved.
    expect(eventPayload(opened, "series")).toMatchObject(data);
    const later = eventFormTimes(withEndTime(opened, "04:00"));
    expect(later).toEqual({ start: data.start, end: "2027-10-31T03:00:00.000Z" });
  });
});

test("an event until midnight is one whole day, and comes back as it was", () => {
  const night = form({ startTime: "22:00", endDay: "2026-03-03", endTime: "00:00" });
  const whole = withAllDay(night, true);
  expect(whole.endDay).toBe("2026-03-02");
  // The way back works because the clock times stay in the state while the event is all-day.
  expect(withAllDay(whole, false)).toEqual(night);
});

/**
 * Tests further up use these two as well. That works because vitest runs the tests after the whole
 * file has been evaluated.
 */
const day = (state: EventFormState) => `${state.startDay.slice(8)}-${state.endDay.slice(8)}`;
const time = (state: EventFormState) => `${state.startTime}-${state.endTime}`;

test("a moved start takes the end along, either way", () => {
  expect(time(withStartTime(fresh, "11:30"))).toBe("11:30-12:30");
  expect(time(withStartTime(fresh, "07:00"))).toBe("07:00-08:00");
  const late = withStartTime(fresh, "23:30");
  expect([day(late), time(late)]).toEqual(["02-03", "23:30-00:30"]);
  const trip = form({ endDay: "2026-03-04" });
  for (const allDay of [false, true]) {
    expect(day(withFirstDay({ ...trip, allDay }, "2026-03-10"))).toBe("10-12");
    expect(day(withFirstDay({ ...trip, allDay }, "2026-03-01"))).toBe("01-03");
  }
});

test("an end typed by hand stays until the start is behind it", () => {
  const typed = withEndTime(fresh, "12:00");
  expect(time(withStartTime(typed, "11:00"))).toBe("11:00-12:00");
  // The new start is after the typed end, so the old length counts, 9:00 to 12:00, and three hours
  // from 13:00 give 16:00.
  expect(time(withStartTime(typed, "13:00"))).toBe("13:00-16:00");
  // The user hasn't chosen this day, so it changes with the first one.
  expect(day(withFirstDay(typed, "2026-03-01"))).toBe("01-01");
  const until = form({ endDay: "2026-03-06", isEndDayTyped: true });
  expect(day(withFirstDay(until, "2026-03-04"))).toBe("04-06");
  expect(day(withFirstDay(until, "2026-03-08"))).toBe("08-12");
});

test("an earlier end typed before the earlier start is on the start's day again", () => {
  // 8:30 is before 9:00, so the end first goes to March 3. From 7:30 the event would then last 25
  // hours, and as it was on one day before, its end returns to March 2.
  const early = withStartTime(withEndTime(fresh, "08:30"), "07:30");
  expect([day(early), time(early)]).toEqual(["02-02", "07:30-08:30"]);
  const visit = form({ startTime: "20:00", endDay: "2026-03-03", endTime: "18:00" });
  // This one would last 26 hours, but it was on two days from the beginning, so its last day
  // stays.
  expect(day(withStartTime(withEndTime(visit, "19:00"), "17:00"))).toBe("02-03");
});

test("an end before the start is one of the next day, unless a day was typed", () => {
  const night = withEndTime(withStartTime(fresh, "22:00"), "06:00");
  expect(day(night)).toBe("02-03");
  // Seen from 6:00 on March 3, 23:45 is 6¼ hours away on March 2 and 17¾ hours away on March 3.
  // The nearer one wins.
  expect(day(withEndTime(night, "23:45"))).toBe("02-02");
  const visit = form({ startTime: "20:00", endDay: "2026-03-03", endTime: "18:00" });
  expect(day(withEndTime(visit, "21:00"))).toBe("02-03");
  const conference = form({ endDay: "2026-03-04" });
  // At 49 hours the event is longer than a day, so a new end time leaves its last day alone.
  expect(day(withEndTime(conference, "08:00"))).toBe("02-04");
  const typed = withEndTime(form({ isEndDayTyped: true }), "06:00");
  expect(eventPayload(typed, "series")).toContain("can't end before it starts");
});

test.each([
  [{ endDay: "2026-03-01" }, "can't end before it starts"],
  [{ recur: "daily", every: "100" }, "whole number"],
  [{ recur: "daily", every: "" }, "whole number"],
  [{ recur: "weekly", hasEnd: true }, "is missing"],
  [{ recur: "weekly", hasEnd: true, until: "2026-02-01" }, "repeat can't end"],
  [{ recur: "weekly", endDay: "2026-03-10" }, "can't last longer"],
] as [Partial<EventFormState>, string][])("%o is refused in words", (changes, problem) => {
  // Only a text can pass here, not a payload or undefined. The last case lasts eight days and an
  // hour, more than the week between its repeats.
  expect(eventPayload(form(changes), "series")).toContain(problem);
});

test("an end whose day was emptied is on the start's day, also when that start moves", () => {
  // The empty day counts as March 2, which keeps the length of one hour. Without that, the length
  // would be lost and the end would be 14:00 too.
  expect(time(withStartTime(form({ endDay: "" }), "14:00"))).toBe("14:00-15:00");
});

test("an end that the clocks skip is shown and saved as it was typed", () => {
  const night = { startDay: "2027-03-27", startTime: "22:00", endDay: "2027-03-28" };
  const open = (data: object) =>
    eventFormInit(aDocument({ type: "event", id: "a", data: { ...data } }), "", "");
  const times = inTimeZone("Europe/Berlin", () => {
    const saved = eventFormTimes(form({ ...night, endTime: "02:00" }))!;
    // The skipped 2:00 is saved as the moment when the clocks show 3:00, but the form must still
    // show 2:00. An end typed as 3:00 has to stay apart from it.
    expect(open(saved).endTime).toBe("02:00");
    expect(open(eventFormTimes(withEndTime(open(saved), "03:00"))!).endTime).toBe("03:00");
    return saved;
  });
  expect(Date.parse(times.end!)).toBe(Date.parse("2027-03-28T01:00Z"));
  // In Tokyo the form shows other clock times, but unchanged ones still give back the stored
  // texts.
  inTimeZone("Asia/Tokyo", () => expect(eventFormTimes(open(times))).toEqual(times));
});

test("one occurrence carries no rule", () => {
  const weekly = form({ recur: "weekly", every: "2" });
  expect(eventPayload(weekly, "series")).toMatchObject({ rule: { recur: "weekly", interval: 2 } });
  expect(eventPayload(weekly, "occurrence")).toMatchObject({ rule: undefined });
  // A title of spaces counts as a form that isn't complete yet, so there is no text about a
  // mistake.
  expect(eventPayload(form({ title: "  " }), "series")).toBeUndefined();
});
