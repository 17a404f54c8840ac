/*
 * Checks the rules by which Home chooses, orders and words its content: agenda, next event,
 * to-dos, timers, panels and buttons. The functions under test get the time as an argument, so one
 * fixed "now", a Wednesday at 8:00, serves the whole file. The helpers build documents with only
 * the fields a rule looks at, and the expected lists name them by id or key.
 */
import { expect, test } from "vitest";
import type { Document, DocumentData } from "../../shared/documents.ts";
import type { TimerData } from "../../shared/timers.ts";
import type { TodoData } from "../../shared/todos.ts";
import { aDocument } from "../../tests/stand-ins/fake-bridge.ts";
import { dueLabel, relative } from "../lib/time-labels.ts";
import { dayLabel, endLabel, homeAgenda, nextUpEvent } from "./agenda.ts";
import { mergePanelSlots, type LivePanel } from "./panel-slots.ts";
import { actionLabel, formatRemaining, timerToShow } from "./spotlight-choice.ts";
import { homeTodoOrder } from "./todo-order.ts";

// These are local times, so the tests work in every time zone.
const now = new Date(2026, 2, 4, 8, 0).getTime();
/**
 * The title equals the id, so ties that homeAgenda breaks by title can be read from the ids.
 */
const event = (id: string, data: DocumentData, type = "event") =>
  aDocument({ type, id, title: id, data });

test("the agenda counts what is under way for today, and leaves out what is over", () => {
  // Breakfast ended at 7:30, before now. The window ends at the midnight that begins Mar 18, and
  // that moment is no longer part of it, so "far" is out. The two noon events are given in the
  // wrong order, so that only the comparison of titles can put "a" first.
  const agenda = homeAgenda(
    [
      event("trip", { start: "2026-03-03", end: "2026-03-06" }),
      event("night shift", { start: "2026-03-03T20:00", end: "2026-03-04T10:00" }),
      event("breakfast", { start: "2026-03-04T07:00", end: "2026-03-04T07:30" }),
      event("far", { start: "2026-03-18" }),
      event("b at noon", { start: "2026-03-05T12:00" }),
      event("a at noon", { start: "2026-03-05T12:00" }),
    ],
    now,
  );
  expect(
    agenda.map(({ dayMs, events }) => [dayLabel(dayMs, now), ...events.map((e) => e.id)]),
  ).toEqual([
    ["Today", "trip", "night shift"],
    ["Tomorrow", "a at noon", "b at noon"],
  ]);
  // One event more than the limit of 12. The limit counts events and not days, so the days are
  // flattened before counting.
  const many = Array.from({ length: 13 }, (_, i) => event(`${i}`, { start: "2026-03-06T12:00" }));
  expect(homeAgenda(many, now).flatMap((day) => day.events)).toHaveLength(12);
});

// The first lasts 8 hours and shows only a time, although it crosses midnight. The second lasts 56
// hours, more than a day, so the day is added.
test.each([
  ["2026-03-04T22:00", "2026-03-05T06:00", "6:00 AM"],
  ["2026-03-04T09:00", "2026-03-06T17:00", "Fri, Mar 6 · 5:00 PM"],
])("what begins %s and ends %s is said to end %s", (start, end, label) => {
  expect(endLabel(event("a", { start, end }))).toBe(label);
});

/**
 * The cases follow the order of comparison in nextUpEvent: day, timed before all-day, confirmed,
 * then start. That is why "own" at 15:00 beats "mirrored" at 9:00 on the same day. The rent is
 * next due on Mar 25, beyond the first look-ahead of 14 days, and is found in the second. The
 * reunion lies beyond both and comes from the final return.
 */
const nextUps = [
  {
    name: "a confirmed event later today before an unconfirmed one",
    events: [
      event("mirrored", { start: "2026-03-04T09:00" }, "calendar-event"),
      event("own", { start: "2026-03-04T15:00" }),
    ],
    next: "own",
  },
  {
    name: "a timed event before the all-day one that is under way",
    events: [
      event("trip", { start: "2026-03-03", end: "2026-03-06" }),
      event("call", { start: "2026-03-04T15:00" }),
    ],
    next: "call",
  },
  {
    name: "not the event that began five minutes ago",
    events: [event("begun", { start: "2026-03-04T07:55", end: "2026-03-04T09:00" })],
    next: undefined,
  },
  {
    name: "a repeating event whose next time is weeks away",
    events: [event("rent", { start: "2026-02-25T09:00", recur: "monthly" })],
    next: "rent::occ::1",
  },
  {
    name: "a single event years ahead",
    events: [event("reunion", { start: "2031-01-01" })],
    next: "reunion",
  },
];
for (const { name, events, next } of nextUps) {
  // The optional chaining lets a case expect undefined when no event is left.
  test(`next up: ${name}`, () => expect(nextUpEvent(events, now)?.event.id).toBe(next));
}

test("to-dos: due by tonight first, then by tag, priority and date", () => {
  // The cast narrows the data type, which aDocument does not do here.
  const todo = (id: string, data: Partial<TodoData>, tags: string[] = []) =>
    aDocument({ type: "todo", id, tags, data: { status: "open", ...data } }) as Document<TodoData>;
  const todos = [
    todo("low", { priority: "low" }),
    todo("next week", { priority: "high", due: "2026-03-11" }),
    todo("tagged", {}, ["work"]),
    todo("placed 2", { order: 2 }),
    todo("placed 1", { order: 1 }),
    todo("today", { priority: "low", due: "2026-03-04" }),
    todo("overdue", { due: "2026-03-01" }),
  ];
  // "overdue" and "today" are due by tonight, so they lead in order of their dates, even though
  // "today" has low priority. "next week" has a date too, but is not due yet, so it is ranked with
  // the others.
  expect(todos.sort(homeTodoOrder(["work"], now)).map(({ id }) => id)).toEqual([
    "overdue",
    "today",
    "tagged",
    "next week",
    "low",
    "placed 1",
    "placed 2",
  ]);
});

test("distances in time", () => {
  // Minutes from now, with fractions for seconds: 90 rounds up to 2 hours, 40 seconds up to a
  // minute, and 20 seconds down to "now". Exactly 60 already counts as an hour.
  const minutes = [90, 59.4, 40 / 60, -20 / 60, -40 / 60, -60 * 24 * 2, 60];
  expect(minutes.map((m) => relative(now + m * 60_000, now))).toEqual([
    "in 2 hours",
    "in 59 min",
    "in 1 min",
    "now",
    "1 min ago",
    "2 days ago",
    "in 1 hour",
  ]);
  // Dates without a time are told in days; the last one has a time and is told in hours.
  const days = ["2026-03-04", "2026-03-05", "2026-03-01", "2026-03-04T10:00"];
  expect(days.map((due) => dueLabel(due, now))).toEqual([
    "today",
    "tomorrow",
    "3 days ago",
    "in 2 hours",
  ]);
});

test("the band shows the timer that matters most", () => {
  // The duration and the empty start only complete the type; each case overrides what it needs.
  const timer = (id: string, data: Partial<TimerData>) =>
    aDocument({
      type: "timer",
      id,
      data: { durationMs: 1, startedAt: "", ...data },
    }) as Document<TimerData>;
  const endsAt = (ms: number) => new Date(now + ms).toISOString();
  const late = timer("late", { status: "running", endsAt: endsAt(9000) });
  const soon = timer("soon", { status: "running", endsAt: endsAt(5000) });
  const paused = timer("paused", { status: "paused", remainingMs: 1 });
  // The paused timer has just 1 ms left and still loses, because the status is compared before the
  // remaining time. Between the running ones, 5 seconds beat 9.
  expect(timerToShow([paused, late, soon], now)?.id).toBe("soon");
  expect(timerToShow([paused, late, timer("rings", { status: "ringing" })], now)?.id).toBe("rings");
  // Finished timers are filtered out first, so nothing is left to pick.
  expect(timerToShow([timer("over", { status: "done" })], now)).toBeUndefined();
  // Rounding up keeps "0:01" on show for the last 200 ms; "0:00" appears only when no time is
  // left.
  expect([65_000, 3_600_000, 200, 0].map(formatRemaining)).toEqual([
    "1:05",
    "1:00:00",
    "0:01",
    "0:00",
  ]);
});

test("panels that join grow, panels that leave shrink, and one that returns stays", () => {
  // Merging compares nothing but keys, so bare ids are enough here.
  const panel = (id: string): LivePanel => ({ key: id, kind: "card", doc: event(id, {}) });
  const [a, b] = [panel("a"), panel("b")];
  const shape = (slots: ReturnType<typeof mergePanelSlots>) =>
    slots.map(
      (slot) => slot.key + (slot.entering ? " enters" : "") + (slot.exiting ? " exits" : ""),
    );

  // Nothing was on show before, so the first panel does not grow.
  const first = mergePanelSlots([], [a]);
  expect(shape(first)).toEqual(["a"]);
  const second = mergePanelSlots(first, [a, b]);
  expect(shape(second)).toEqual(["a", "b enters"]);
  // "b" keeps its entering mark from the slot before; merging alone does not end the growth.
  const third = mergePanelSlots(second, [b]);
  expect(shape(third)).toEqual(["a exits", "b enters"]);
  // "a" was still shrinking, so it takes up its old slot, in its old place, and does not enter
  // anew.
  expect(shape(mergePanelSlots(third, [a]))).toEqual(["a", "b exits"]);
});

test("a card's button has words, whatever was written for them", () => {
  const action = { type: "start-timer", minutes: 5, label: "Tea" } as const;
  expect(actionLabel({ priority: 1, action, actionLabel: "Brew" })).toBe("Brew");
  // An object posing as a string fails the typeof check, so the text is built from the action's 5
  // minutes.
  const odd = { a: 1 } as unknown as string;
  expect(actionLabel({ priority: 1, action, actionLabel: odd })).toBe("Start 5-min timer");
});
