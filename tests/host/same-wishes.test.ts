// The same change has the same result, whether the assistant makes it or the user does so in the
// form.

import { afterAll, beforeAll, expect, test } from "vitest";
import type { DocumentData } from "../../shared/documents.ts";
import type { TodoData } from "../../shared/todos.ts";
import { submitEvent } from "../../renderer/planning/calendar/event-changes.ts";
import {
  eventFormInit,
  eventPayload,
  withAllDay,
  withEndTime,
  withFirstDay,
  withStartTime,
  type EventFormState,
} from "../../renderer/planning/calendar/event-form.ts";
import { agendaDays, expandAround } from "../../renderer/planning/calendar/layout.ts";
import {
  todoDataFrom,
  todoFormInit,
  type TodoFormState,
} from "../../renderer/planning/todos/todo-form.ts";
import { timeMs, toStoredTime } from "../../shared/time.ts";
import { aDocument, createFakeBridge } from "../stand-ins/fake-bridge.ts";
import { answerActions } from "../stand-ins/host-actions.ts";
import { openTools } from "../stand-ins/tools.ts";

/**
 * Kept so that the tests can set their own time zone and put back the one from before, which may
 * be unset.
 */
const zoneBefore = process.env.TZ;
// Times without a zone are read as local time, so the expected results hold in one fixed zone. The
// void keeps the hook from returning the assigned text.
beforeAll(() => void (process.env.TZ = "Europe/Berlin"));
afterAll(() => {
  // Assigning undefined to a variable of the environment would store the text "undefined", so an
  // absent one has to be deleted.
  if (zoneBefore === undefined) delete process.env.TZ;
  else process.env.TZ = zoneBefore;
});

/** Converts times as people write them, in the time zone of Berlin. */
const stored = (data: DocumentData): DocumentData =>
  Object.fromEntries(
    Object.entries(data).map(([key, value]) => [
      key,
      key === "start" || key === "end" || key === "due" ? toStoredTime(String(value)) : value,
    ]),
  );

/**
 * One action in the form, as a function from the state before to the state after, so that several
 * can be applied in a row.
 */
type Edit = (state: EventFormState) => EventFormState;
/**
 * For fields that are simply overwritten. Days and times go through the form's own functions
 * instead, because changing one of them can change others.
 */
const set = (changes: Partial<EventFormState>) => (state: EventFormState) => ({
  ...state,
  ...changes,
});
/**
 * Also marks the last day as typed by the user, which setting endDay alone would leave out.
 */
const lastDay = (endDay: string) => set({ endDay, isEndDayTyped: true });

interface Wish {
  wish: string;
  /** Absent for a new event. */
  event?: DocumentData;
  /**
   * Applied from left to right, each to the state that the one before has left.
   */
  byHand: Edit[];
  /**
   * The arguments for the tool, without the id or the title, which the test adds.
   */
  asked: object;
}

const MEETING = { start: "2027-03-09T14:00", end: "2027-03-09T15:00" };
/**
 * The stored end of a whole-day event is the day after its last, so this trip lasts from the 10th
 * to the 12th. The form and the tool take the last day itself: the 14th in “until the 14th” is
 * still part of the trip.
 */
const TRIP = { start: "2027-03-10", end: "2027-03-13", allDay: true };
/**
 * Spans three days and has times, so a wish can give just a new day or just a new time for the
 * end, and the other half has to stay.
 */
const CONFERENCE = { start: "2027-03-09T09:00", end: "2027-03-11T17:00" };
/**
 * Ends on the day after it starts. If it is moved to 27 March 2027, the clocks in Berlin go
 * forward during the night: from 22:00 to 06:00 is then seven hours, so keeping the length and
 * keeping the time of the end give different results, and both ways must choose the same.
 */
const NIGHT = { start: "2027-03-20T22:00", end: "2027-03-21T06:00" };
/**
 * 5 January 2027 is a Tuesday, so the wishes for Wednesdays and Mondays move the series one day
 * forward and one day back. Its whole data is compared, so recurSkip and recurZone must come out
 * alike too.
 */
const LESSON = {
  start: "2027-01-05T15:00",
  end: "2027-01-05T16:00",
  recur: "weekly",
  recurSkip: [1, 4],
  recurZone: "Europe/Berlin",
};

/**
 * A new event gives the tool both its start and its end, while the form works out what isn't
 * typed: after 14:00 it must arrive at 15:00 by itself. For an existing event often just the start
 * is given, and both ways must find the same end, even where it passes midnight, as for an hour
 * from 23:30. In the series from New York, 15:00 in Berlin is 09:00 in the series' own zone.
 */
const wishes: Wish[] = [
  {
    wish: "a meeting",
    byHand: [(s) => withFirstDay(s, "2027-03-09"), (s) => withStartTime(s, "14:00")],
    asked: { start: "2027-03-09T14:00", end: "2027-03-09T15:00" },
  },
  {
    wish: "one whole day",
    byHand: [(s) => withAllDay(s, true), (s) => withFirstDay(s, "2027-03-09")],
    asked: { start: "2027-03-09", end: "2027-03-09" },
  },
  {
    wish: "from 28 to 30 December",
    byHand: [
      (s) => withAllDay(s, true),
      (s) => withFirstDay(s, "2027-12-28"),
      lastDay("2027-12-30"),
    ],
    asked: { start: "2027-12-28", end: "2027-12-30" },
  },
  {
    wish: "from ten in the evening to six",
    byHand: [
      (s) => withFirstDay(s, "2027-03-09"),
      (s) => withStartTime(s, "22:00"),
      (s) => withEndTime(s, "06:00"),
    ],
    asked: { start: "2027-03-09T22:00", end: "2027-03-10T06:00" },
  },
  {
    wish: "every other week until June, in the hall",
    byHand: [
      (s) => withFirstDay(s, "2027-03-09"),
      set({ recur: "weekly", every: "2", hasEnd: true, until: "2027-06-01", location: "Hall" }),
    ],
    asked: {
      start: "2027-03-09T09:00",
      end: "2027-03-09T10:00",
      recur: "weekly",
      recur_every: 2,
      recur_until: "2027-06-01",
      location: "Hall",
    },
  },
  {
    wish: "a birthday every year",
    byHand: [
      (s) => withAllDay(s, true),
      (s) => withFirstDay(s, "2028-02-29"),
      set({ recur: "yearly" }),
    ],
    asked: { start: "2028-02-29", end: "2028-02-29", recur: "yearly" },
  },
  {
    wish: "the meeting at nine",
    event: MEETING,
    byHand: [(s) => withStartTime(s, "09:00")],
    asked: { start: "2027-03-09T09:00" },
  },
  {
    wish: "the meeting late in the evening",
    event: MEETING,
    byHand: [(s) => withStartTime(s, "23:30")],
    asked: { start: "2027-03-09T23:30" },
  },
  {
    wish: "the meeting on Thursday",
    event: MEETING,
    byHand: [(s) => withFirstDay(s, "2027-03-11")],
    asked: { start: "2027-03-11" },
  },
  {
    wish: "the meeting until four",
    event: MEETING,
    byHand: [(s) => withEndTime(s, "16:00")],
    asked: { end: "2027-03-09T16:00" },
  },
  {
    wish: "the meeting all day",
    event: MEETING,
    byHand: [(s) => withAllDay(s, true)],
    asked: { start: "2027-03-09", end: "2027-03-09" },
  },
  {
    wish: "the meeting elsewhere",
    event: { ...MEETING, location: "Hall" },
    byHand: [set({ location: "Garden" })],
    asked: { location: "Garden" },
  },
  {
    wish: "the meeting nowhere in particular",
    event: { ...MEETING, location: "Hall" },
    byHand: [set({ location: "" })],
    asked: { location: "" },
  },
  {
    wish: "the trip a week later",
    event: TRIP,
    byHand: [(s) => withFirstDay(s, "2027-03-17")],
    asked: { start: "2027-03-17" },
  },
  {
    wish: "the trip a week earlier",
    event: TRIP,
    byHand: [(s) => withFirstDay(s, "2027-03-03")],
    asked: { start: "2027-03-03" },
  },
  {
    wish: "the trip until the 14th",
    event: TRIP,
    byHand: [lastDay("2027-03-14")],
    asked: { end: "2027-03-14" },
  },
  {
    wish: "a whole day from nine to ten",
    event: { start: "2027-03-10", end: "2027-03-11", allDay: true },
    byHand: [(s) => withAllDay(s, false)],
    asked: { start: "2027-03-10T09:00" },
  },
  {
    wish: "the conference a day later",
    event: CONFERENCE,
    byHand: [(s) => withFirstDay(s, "2027-03-10")],
    asked: { start: "2027-03-10" },
  },
  {
    wish: "the conference until Friday",
    event: CONFERENCE,
    byHand: [lastDay("2027-03-12")],
    asked: { end: "2027-03-12" },
  },
  {
    wish: "the conference until three",
    event: CONFERENCE,
    byHand: [(s) => withEndTime(s, "15:00")],
    asked: { end: "15:00" },
  },
  {
    wish: "the night shift until five",
    event: NIGHT,
    byHand: [(s) => withEndTime(s, "05:00")],
    asked: { end: "05:00" },
  },
  {
    wish: "the night shift in the afternoon",
    event: NIGHT,
    byHand: [(s) => withStartTime(s, "14:00"), (s) => withEndTime(s, "20:00")],
    asked: { start: "14:00", end: "20:00" },
  },
  {
    wish: "the night shift in the night of the clock change",
    event: NIGHT,
    byHand: [(s) => withFirstDay(s, "2027-03-27")],
    asked: { start: "2027-03-27" },
  },
  {
    wish: "the lesson on Wednesdays",
    event: LESSON,
    byHand: [(s) => withFirstDay(s, "2027-01-06")],
    asked: { start: "2027-01-06", scope: "series" },
  },
  {
    wish: "the lesson on Mondays",
    event: LESSON,
    byHand: [(s) => withFirstDay(s, "2027-01-04")],
    asked: { start: "2027-01-04", scope: "series" },
  },
  {
    wish: "the lesson an hour later",
    event: LESSON,
    byHand: [(s) => withStartTime(s, "16:00")],
    asked: { start: "2027-01-05T16:00", scope: "series" },
  },
  {
    wish: "the lesson of a series made in New York, an hour later",
    event: { ...LESSON, recurZone: "America/New_York" },
    byHand: [(s) => withStartTime(s, "16:00")],
    asked: { start: "2027-01-05T16:00", scope: "series" },
  },
];

// Carries out each wish twice, once with the tool on a store and once with the form on a fake
// bridge, and compares the data that the two have saved.
test.each(wishes)("$wish", async ({ event, byHand, asked }) => {
  const { call, store } = await openTools();
  const bridge = createFakeBridge();
  answerActions(bridge);
  // submitEvent isn't handed a bridge, so it has to be in place globally before the form is
  // submitted.
  globalThis.assistant = bridge.api;

  const data = event && stored(event);
  const editing = data ? aDocument({ type: "event", id: "e", title: "E", data }) : null;
  // Both sides start from the same document under the same id. For a new event both start empty.
  if (editing) {
    store.create(editing);
    bridge.docs.set("e", editing);
  }
  // The given day is where a new event's form opens; the edits then move it from there. The title
  // is set first, since the form for a new event has none of its own.
  const state = byHand.reduce((typed, edit) => edit(typed), {
    ...eventFormInit(editing, "local", "2027-01-01"),
    title: "E",
  });
  const payload = eventPayload(state, "series");
  // Instead of a payload this can be a text that says what is wrong with the form. Throwing it
  // shows the reason in the test's report.
  if (typeof payload !== "object") throw new Error(payload);
  await submitEvent({ target: "local", payload, editing, scope: "series", newId: "e" });
  // A new event gets its id from the tool, whereas the form saves under "e". So the id is taken
  // from the answer, and only the data is compared.
  const { id } = await call(editing ? "event_update" : "event_create", {
    ...(editing ? { id: "e" } : { title: "E" }),
    ...asked,
  });
  const result = bridge.docs.get("e")!.data;
  expect(store.get(id)!.data).toEqual(result);
  // If neither way changed anything, the two results would be equal as well, so an edited event
  // must also differ from what it was.
  if (data) expect(result).not.toEqual(data);
});

/**
 * Here byHand holds the fields of the form that differ after typing. The two ways may name the
 * same thing differently: Monday is 1 in the form and "mon" for the tool. A due day without an
 * hour has to keep the 19:00 that was there.
 */
const todos: { wish: string; todo?: TodoData; byHand: Partial<TodoFormState>; asked: object }[] = [
  {
    wish: "a to-do tomorrow instead, at the same hour",
    todo: { status: "open", priority: "high", due: "2027-03-09T19:00" },
    byHand: { dueDay: "2027-03-10" },
    asked: { due: "2027-03-10" },
  },
  {
    wish: "a to-do at another hour",
    todo: { status: "open", priority: "high", due: "2027-03-09" },
    byHand: { time: "18:30" },
    asked: { due: "2027-03-09T18:30" },
  },
  {
    wish: "a to-do every Monday",
    todo: { status: "open", priority: "high", due: "2027-03-10" },
    byHand: { freq: "weekly", weekdays: [1] },
    asked: { repeat: { freq: "weekly", weekdays: ["mon"] } },
  },
];

test.each(todos)("$wish", async ({ todo, byHand, asked }) => {
  const { call, store } = await openTools();
  const data = stored(todo!) as TodoData;
  store.create({ id: "t", type: "todo", title: "T", data });
  const opened = todoFormInit(aDocument({ type: "todo", id: "t", data }) as never);
  // The form's result is computed directly, without a bridge. It receives the state as opened next
  // to the typed one, and the stored data to build on.
  const result = todoDataFrom({ ...opened, ...byHand }, opened, data, "t");
  await call("todo_update", { id: "t", ...asked });
  expect(store.get("t")!.data).toEqual(result);
  expect(result).not.toEqual(data);
});

// Today is 25 December. The end itself no longer counts: a holiday stored with the end on the 26th
// is still on, one with the 25th is over, and a party until midnight doesn't reach into the day,
// while one until 01:00 does.
test.each([
  ["a holiday that has begun", { start: "2026-12-21", end: "2027-01-04" }, true],
  ["a holiday on its last day", { start: "2026-12-21", end: "2026-12-26" }, true],
  ["a holiday that is over", { start: "2026-12-21", end: "2026-12-25" }, false],
  ["a party until midnight", { start: "2026-12-24T20:00", end: "2026-12-25T00:00" }, false],
  ["a party until one", { start: "2026-12-24T20:00", end: "2026-12-25T01:00" }, true],
])("what is on today: %s", async (_, times, isOn) => {
  const { call, store } = await openTools();
  const event = store.create({ type: "event", title: "E", data: stored(times) });
  const today = { from: "2026-12-25", to: "2026-12-25" };
  // Number turns the expected answer into a count, 1 or 0. The range from today to today covers
  // the whole day.
  expect((await call("event_list", today)).events).toHaveLength(Number(isOn));
  const shown = expandAround([event], new Date(timeMs("2026-12-01")));
  // The agenda must agree with the tool. A holiday until 4 January still gives a single entry
  // here, not one for each day that is left.
  expect(agendaDays(shown, "2026-12-25")).toHaveLength(Number(isOn));
});
