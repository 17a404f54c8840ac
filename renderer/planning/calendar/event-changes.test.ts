/*
 * Saves, deletes and undoes events against a fake bridge and checks what is left in its calendar
 * or documents. Each test first puts its own bridge into `globalThis.assistant`, where the code
 * under test looks it up on every call. Events go the user's way: eventFormInit opens the form,
 * changed fields are spread over its state, eventPayload turns that into a payload and submitEvent
 * saves it. An undo takes back the latest entry, so the order of saves and undos matters.
 */
import { expect, test } from "vitest";
import type { RemoteEventCreate, RemoteEventRef } from "../../../shared/calendar.ts";
import type { Document } from "../../../shared/documents.ts";
import { expandEventRecurrences } from "../../../shared/event-rules.ts";
import { aDocument, createFakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { answerActions } from "../../../tests/stand-ins/host-actions.ts";
import { undo, undoable } from "../../lib/undo.ts";
import { deleteEvent, submitEvent } from "./event-changes.ts";
import { eventFormInit, eventPayload, type EventPayload } from "./event-form.ts";

/** A connected calendar, which gives each new event an id of its own. */
function aCalendar() {
  // The server's side of the calendar, by event id. The test reads results from it and also writes
  // to it directly, to play somebody else.
  const events = new Map<string, Document>();
  let made = 0;
  const create = ({ serverId, calendarId, title, ...data }: RemoteEventCreate) => {
    // The counter only goes up, so an event that an undo creates again gets another id: u1 is
    // deleted and comes back as u2.
    const uid = `u${++made}`;
    const event = aDocument({
      type: "calendar-event",
      id: uid,
      title,
      data: { serverId, calendarId, uid, ...data },
    });
    events.set(uid, event);
    return event;
  };
  const bridge = createFakeBridge([], {
    calendarCreate: create,
    calendarUpdate({ serverId: _, calendarId: _calendar, eventId, title, ...data }) {
      const event = events.get(eventId);
      // An undo that still used the id from before the deletion would fail here instead of passing
      // unnoticed.
      if (!event) throw new Error("404");
      // Fields that weren't sent keep their value. A save that sent more than the user changed
      // would therefore overwrite somebody else's location, and the test would see it.
      const changed = { ...event, title: title ?? event.title, data: { ...event.data, ...data } };
      events.set(eventId, changed);
      return changed;
    },
    calendarDelete({ eventId }: RemoteEventRef) {
      if (!events.delete(eventId)) throw new Error("404");
    },
  });
  globalThis.assistant = bridge.api;
  return events;
}

test("on a connected calendar each undo takes back the last deed, also of an event brought back", async () => {
  const events = aCalendar();
  const only = () => [...events.values()].map(({ title, data }) => [title, data.location]);
  const save = (editing: Document | null, changes: object) => {
    const state = { ...eventFormInit(editing, "google::mine", "2026-03-09"), ...changes };
    const payload = eventPayload(state, "series") as EventPayload;
    return submitEvent({ target: "google::mine", payload, editing, scope: "series", newId: "n" });
  };
  await save(null, { title: "Team", location: "Hall" });
  const [first] = [...events.values()];
  await save(first!, { title: "Team lunch" });
  // Somebody else changes the event at the same time.
  events.set("u1", { ...events.get("u1")!, data: { ...first!.data, location: "Garden" } });
  // The current event is passed, not `first`, because the undo creates the event again from this
  // argument and “Garden” has to be in it.
  await deleteEvent(events.get("u1")!, "series");

  const afterUndo = async () => {
    await undo(["event"]);
    return only();
  };
  expect(only()).toEqual([]);
  // Undoing the deletion creates u2. Undoing the edit then sends just the old title, to u2, so
  // “Garden” stays. Undoing the creation finally deletes u2, although u1 was the event created.
  expect(await afterUndo()).toEqual([["Team lunch", "Garden"]]);
  expect(await afterUndo()).toEqual([["Team", "Garden"]]);
  expect(await afterUndo()).toEqual([]);
});

test("an event saved as it was opened leaves nothing to undo, and stays in its series", async () => {
  const data = { start: "2026-03-09T08:00:00.000Z", end: "2026-03-09T09:00:00.000Z" };
  const lesson = aDocument({ type: "event", id: "l", title: "Lesson", data });
  const series = { ...lesson, data: { ...data, recur: "weekly", recurZone: "UTC" } };
  // All requests that write fail in this test.
  globalThis.assistant = createFakeBridge([]).api;
  // The list is compared with itself, not with an empty one, so entries from elsewhere make no
  // difference.
  const before = undoable("event");
  const cases = [
    [lesson, "series"],
    [series, "series"],
    [{ ...series, id: "l::occ::3" }, "occurrence"],
  ] as const;
  for (const [editing, scope] of cases) {
    // The payload equals what openedPayload calculates for the same scope, so submitEvent returns
    // before it writes. For the occurrence both lack a rule; compared with the payload of the
    // whole series, it would look changed.
    const payload = eventPayload(eventFormInit(editing, "", ""), scope) as EventPayload;
    await submitEvent({ target: "local", payload, editing, scope, newId: "n" });
  }
  expect(undoable("event")).toEqual(before);
});

test.each([
  { name: "goes", body: undefined },
  { name: "stays once somebody else has written into it", body: "Bring the X-rays" },
])("a new event that is taken back $name", async ({ body }) => {
  const bridge = createFakeBridge();
  answerActions(bridge);
  globalThis.assistant = bridge.api;
  const state = { ...eventFormInit(null, "local", "2026-03-09"), title: "Dentist" };
  const payload = eventPayload(state, "series") as EventPayload;
  await submitEvent({ target: "local", payload, editing: null, scope: "series", newId: "n" });
  // This write goes straight to the bridge and not through submitEvent, like one from somebody
  // else.
  if (body) await bridge.api.docsUpdate("n", { body });
  await undo(["event"]);
  // Once the document is gone, the optional chaining gives undefined, which is the body that the
  // first case expects.
  expect(bridge.docs.get("n")?.body).toBe(body);
});

test("a form of one date that was open while somebody changed it changes the same event", async () => {
  const [start, end] = ["2026-03-09T15:00:00.000Z", "2026-03-09T16:00:00.000Z"];
  const data = { start, end, recur: "weekly", recurZone: "UTC" };
  const series = aDocument({ type: "event", id: "s", title: "Swimming", data });
  const bridge = createFakeBridge([series]);
  answerActions(bridge);
  globalThis.assistant = bridge.api;
  // Occurrence 0 as it was clicked. Both saves use this same row, although the first one has
  // already separated the event from its series.
  const row = { ...series, id: "s::occ::0" };
  const save = (changes: object) => {
    const payload = eventPayload({ ...eventFormInit(row, "", ""), ...changes }, "occurrence");
    const submit = { target: "local", payload: payload as EventPayload, editing: row, newId: "n" };
    return submitEvent({ ...submit, scope: "occurrence" });
  };
  // If the second save made another event instead of changing the first one, it would show up
  // here.
  const single = () => [...bridge.docs.values()].filter(({ id }) => id !== "s");

  await save({ title: "Race" });
  await save({ location: "South pool" });
  // The second payload still has the title “Swimming”, but so has the event as it was opened. The
  // title therefore isn't a change, and “Race” stays.
  expect(single()).toEqual([
    expect.objectContaining({
      title: "Race",
      data: expect.objectContaining({ start, end, location: "South pool" }),
    }),
  ]);
  expect(bridge.docs.get("s")?.data.recurSkip).toEqual([0]);

  // The second undo starts before the first has finished, and must still take back the other save,
  // not the same one again.
  await Promise.all([undo(["event"]), undo(["event"])]);
  expect(single()).toEqual([]);
  expect(bridge.docs.get("s")?.data).toEqual(data);
});

/** Opens the form for an event, changes these fields and saves. */
async function edit(opened: Document, changes: object) {
  const payload = eventPayload({ ...eventFormInit(opened, "", ""), ...changes }, "series");
  const submit = { target: "local", payload: payload as EventPayload, editing: opened, newId: "n" };
  await submitEvent({ ...submit, scope: "series" });
}

test("what others changed while the form was open stays, beside one's own words", async () => {
  const data = { start: "2026-03-02T09:00:00.000Z", location: "Hall" };
  const opened = aDocument({ type: "event", id: "a", title: "Tea", body: "Room 4", data });
  const theirs = { start: "2026-03-02T15:00:00.000Z", location: "Garden" };
  const now = { ...opened, title: "Coffee", body: "Ann comes later\nRoom 4", data: theirs };
  const bridge = createFakeBridge([now]);
  answerActions(bridge);
  globalThis.assistant = bridge.api;
  // Both sides changed the title, and one's own wins. In the notes, the line added below joins the
  // line added above. Time and place weren't touched in the form, so they stay as the others set
  // them.
  await edit(opened, { title: "Green tea", notes: "Room 4\nBring cake" });
  expect(bridge.docs.get("a")).toMatchObject({
    title: "Green tea",
    body: "Ann comes later\nRoom 4\nBring cake",
    data: theirs,
  });
});

test("from March on, on Mondays: the lessons before stay, and one undo takes it all back", async () => {
  const lesson = { start: "2099-01-13T15:00:00.000Z", end: "2099-01-13T16:00:00.000Z" };
  // Counted from 0 on January 13, the skipped occurrences 1 and 9 are January 20 and March 17.
  // Number 12 is April 7, the day of the single event below.
  const series = aDocument({
    type: "event",
    id: "piano",
    title: "Piano",
    data: { ...lesson, recur: "weekly", recurZone: "UTC", recurSkip: [1, 9] },
  });
  const single = { start: "2099-04-07T15:00:00.000Z", seriesOf: "piano" };
  const moved = aDocument({ type: "event", id: "piano:12", title: "Concert", data: single });
  const bridge = createFakeBridge([series, moved]);
  answerActions(bridge);
  globalThis.assistant = bridge.api;
  // Date.UTC counts months from 0, so this covers January 1 to April 10.
  const days = () =>
    expandEventRecurrences([...bridge.docs.values()], Date.UTC(2099, 0), Date.UTC(2099, 3, 10))
      .map(({ data }) => String(data.start).slice(5, 10))
      .sort()
      .join(" ");
  const before = days();

  // March 9 is a Monday. The Tuesday of that week is replaced, and March 17 stays deleted.
  await edit(series, { startDay: "2099-03-09", endDay: "2099-03-09" });
  // March 9 takes the place of occurrence 8 and is number 0 of the new series. The skipped number
  // 9 becomes number 1, so March 16 is missing. The single event keeps April 7, beside the new
  // April 6.
  expect(days()).toBe("01-13 01-27 02-03 02-10 02-17 02-24 03-03 03-09 03-23 03-30 04-06 04-07");
  // The ids of the two earlier documents both start with “piano”, so the remaining one is the new
  // series.
  const next = [...bridge.docs.values()].find(({ id }) => !id.startsWith("piano"))!;
  expect(bridge.docs.get("piano:12")?.data.seriesOf).toBe(next.id);

  await undo(["event"]);
  expect(days()).toBe(before);
  // Two series could also add up to the same days, so the data of the first one is compared as
  // well.
  expect(bridge.docs.get("piano")?.data).toEqual(series.data);
});
