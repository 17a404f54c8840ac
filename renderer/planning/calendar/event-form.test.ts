import { expect, test } from "vitest";
import { aDocument } from "../../../tests/stand-ins/fake-bridge.ts";
import {
  eventFormInit,
  eventFormTimes,
  eventPayload,
  payloadOnto,
  withAllDay,
  withEndTime,
  withFirstDay,
  withStartTime,
  type EventFormState,
  type EventPayload,
} from "./event-form.ts";

const fresh = { ...eventFormInit(null, "local", "2026-03-02"), title: "Tea" };
const form = (changes: Partial<EventFormState>) => ({ ...fresh, ...changes });

test("an all-day event keeps its days through the form", () => {
  const data = { start: "2026-03-02", end: "2026-03-05" };
  const state = eventFormInit(aDocument({ type: "event", id: "a", data }), "local", "2026-01-01");
  expect(state).toMatchObject({ allDay: true, endDay: "2026-03-04" });
  expect(eventFormTimes(state)).toEqual(data);
});

test("an event until midnight is one whole day, and comes back as it was", () => {
  const night = form({ startTime: "22:00", endDay: "2026-03-03", endTime: "00:00" });
  const whole = withAllDay(night, true);
  expect(whole.endDay).toBe("2026-03-02");
  expect(withAllDay(whole, false)).toEqual(night);
});

test("the end follows a start that passes it", () => {
  expect(withStartTime(fresh, "11:30")).toMatchObject({ endTime: "12:30" });
  expect(withStartTime(fresh, "09:30")).toMatchObject({ endTime: "10:00" });
  const trip = form({ endDay: "2026-03-04" });
  expect(withFirstDay(trip, "2026-03-10").endDay).toBe("2026-03-12");
  expect(withFirstDay({ ...trip, allDay: true }, "2026-03-10").endDay).toBe("2026-03-10");
});

test("an end typed before midnight stays on the day of a late start", () => {
  const late = withStartTime(fresh, "23:00");
  expect(late).toMatchObject({ endDay: "2026-03-03", endTime: "00:00" });
  expect(withEndTime(late, "23:45").endDay).toBe("2026-03-02");
  expect(withEndTime(withEndTime(late, "23:45"), "01:00").endDay).toBe("2026-03-03");
  const overnight = form({ endDay: "2026-03-03" });
  expect(withEndTime(overnight, "11:00").endDay).toBe("2026-03-03");
});

test.each([
  [{ endDay: "2026-03-01" }, "can't end before it starts"],
  [{ recur: "daily", every: "100" }, "whole number"],
  [{ recur: "daily", every: "" }, "whole number"],
  [{ recur: "weekly", hasEnd: true }, "is missing"],
  [{ recur: "weekly", hasEnd: true, until: "2026-02-01" }, "repeat can't end"],
  [{ recur: "weekly", endDay: "2026-03-10" }, "can't last longer"],
] as [Partial<EventFormState>, string][])("%o is refused in words", (changes, problem) => {
  expect(eventPayload(form(changes), "series")).toContain(problem);
});

test("a new title leaves the time that somebody else has set meanwhile", () => {
  const event = (title: string, hour: string, location = "Hall") => {
    const data = { start: `2026-03-02T${hour}:00`, end: `2026-03-02T${hour}:30`, location };
    return aDocument({ type: "event", id: "a", title, data });
  };
  const opened = event("Tea", "09");
  const typed = eventPayload({ ...eventFormInit(opened, "", ""), title: "Green tea" }, "series");
  const merged = payloadOnto(typed as EventPayload, opened, event("Coffee", "15", ""));
  expect(merged).toMatchObject({ title: "Green tea", location: undefined });
  expect(new Date(merged.start).getHours()).toBe(15);
});

test("one occurrence carries no rule", () => {
  const weekly = form({ recur: "weekly", every: "2" });
  expect(eventPayload(weekly, "series")).toMatchObject({ rule: { recur: "weekly", interval: 2 } });
  expect(eventPayload(weekly, "occurrence")).not.toHaveProperty("rule");
  expect(eventPayload(form({ title: "  " }), "series")).toBeUndefined();
});
