import { beforeEach, expect, test } from "vitest";
import type { CalendarHome } from "../../shared/calendar.ts";
import { localDateKey } from "../../shared/time.ts";
import { calendarServer, connectionsOf } from "../../tests/stand-ins/calendar-server.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { CalendarFacade, clearDefaultHomeIfServer } from "./calendar-facade.ts";
import { CalendarMirror } from "./calendar-mirror.ts";

const HOME: CalendarHome = { kind: "mcp", serverId: "g", calendarId: "mine" };
const DAY = { start: "2026-05-04" };
let store: DocumentStore;
beforeEach(() => {
  store = new DocumentStore(":memory:");
});

/**
 * Wires a facade to one server and one mirror over the shared store. By default new events stay
 * local, and the device has no id. `failures` collects the contexts of errors that the facade
 * reports, while those that the mirror reports itself are ignored.
 */
function aCalendar(home: CalendarHome = { kind: "local" }, deviceId = "") {
  const server = calendarServer({ id: "g", calendars: [{ id: "mine", primary: true }] });
  const host = connectionsOf([server.connection]);
  const failures: string[] = [];
  let defaultCalendarHome = home;
  const settings = {
    get: () => ({ defaultCalendarHome }),
    update: (patch: { defaultCalendarHome?: CalendarHome }) =>
      (defaultCalendarHome = patch.defaultCalendarHome ?? defaultCalendarHome),
  };
  const identity = () => ({ deviceId, accountId: "", installId: "laptop" });
  const mirror = new CalendarMirror({ store, host, identity, onError: () => {} });
  let changes = 0;
  const elsewhere: string[] = [];
  const facade = new CalendarFacade({
    store,
    host,
    settings,
    sourceKeyOf: mirror.sourceKeyOf,
    connectedElsewhere: () => elsewhere,
    // This ties the two together: after a change on the server, the facade has the mirror fetch
    // that calendar again.
    resync: (id) => mirror.syncCalendar(id),
    onDocsChanged: () => changes++,
    onError: (context) => void failures.push(context),
  });
  // `changes` is a function because the number itself would be copied here, while it is still 0.
  return { server, facade, mirror, elsewhere, settings, failures, changes: () => changes };
}

test("a new event goes to its home: the call's, else the default, else the application's own", async () => {
  const { server, facade } = aCalendar(HOME);
  const away = await facade.create({ title: "Dentist", ...DAY });
  expect(away).toMatchObject({ source: "mcp", serverId: "g", uid: "e1", title: "Dentist" });
  expect(store.get(away.id)).toMatchObject({ type: "calendar-event" });

  const own = await facade.create({ title: "Walk", ...DAY, calendar: "local", tags: ["Fun"] });
  expect(own.source).toBe("local");
  // A start without a time makes an all-day event, and tags are stored in lower case.
  expect(store.get(own.id)).toMatchObject({ data: { ...DAY, allDay: true }, tags: ["fun"] });

  // With the default home out of reach, the event is kept locally and a note says why, so that
  // nothing is lost.
  server.status = "error";
  expect(await facade.create({ title: "Later", ...DAY })).toMatchObject({
    source: "local",
    note: expect.stringContaining('"g" is not connected'),
  });
  await expect(facade.create({ title: "X", ...DAY, end: "2026-05-03" })).rejects.toThrow(
    "end must not be before start",
  );
  await expect(facade.create({ title: "X", start: "soon" })).rejects.toThrow(
    'start must be an ISO-8601 date/datetime, got "soon"',
  );
});

test("an event that its server has made counts as made, whatever the copy does", async () => {
  const { server, facade, failures, changes } = aCalendar(HOME);
  // Creating still works, but the resync that follows can't read the events.
  server.failing.add("list-events");
  const made = await facade.create({ title: "Dentist", ...DAY });
  // Without a copy in the store there is no document id to give, so the server's own id stands in
  // for it. The failed copy is reported, but doesn't make the call fail.
  expect(made).toMatchObject({ id: "e1", source: "mcp", uid: "e1" });
  expect([failures, changes()]).toEqual([["mirror:g"], 1]);
});

test("one list holds every calendar, each event once, series by occurrence", async () => {
  const { server, facade, mirror } = aCalendar(HOME);
  // The shared iCalUID marks the two entries as one meeting in two calendars.
  const meeting = { summary: "Team", start: "2026-05-05T09:00:00Z", iCalUID: "x" };
  server.events.set("a", { id: "a", calendarId: "other", ...meeting });
  server.events.set("b", { id: "b", calendarId: "mine", ...meeting });
  await mirror.syncAllCalendars();
  const rule = { recur: "weekly" as const, interval: 1 };
  const { id } = await facade.create({ title: "Choir", ...DAY, calendar: "local", rule });

  const range = { from: "2026-05-04", to: "2026-05-12" };
  const { events, truncated } = await facade.list(range);
  // Choir repeats weekly from 4 May, so 4 and 11 May are in the range and 18 May is not.
  // Occurrences are sorted in among the other events by start.
  expect(events.map(({ title, start }) => `${title} ${start.slice(0, 10)}`)).toEqual([
    "Choir 2026-05-04",
    "Team 2026-05-05",
    "Choir 2026-05-11",
  ]);
  expect(truncated).toBeUndefined();
  expect(events[1]).toMatchObject({ calendarId: "mine", aliases: [{ calendarId: "other" }] });
  // An occurrence has the id of its series and its own start, with the first day of the series
  // beside it.
  expect(events[2]).toMatchObject({ id, recur: "weekly", series_start: "2026-05-04" });
  // The total counts what the range contains, not what was returned.
  expect(await facade.list({ ...range, limit: 0 })).toEqual({
    events: [],
    truncated: true,
    total: 3,
  });
});

test("an event is changed and deleted where it lives", async () => {
  const { server, facade } = aCalendar();
  const calendar = { serverId: "g", calendarId: "mine" };
  await facade.create({
    title: "Dentist",
    start: "2026-05-04T10:00:00Z",
    end: "2026-05-04T10:45:00Z",
    location: "Mill Road",
    calendar,
  });
  // Forgets the calls made for creating, so that the first one left is the update.
  server.calls.length = 0;
  await facade.update({ title: "dentist", new_title: "Doctor" });
  await expect(facade.update({ title: "Doctor", notes: "Card" })).rejects.toThrow("only the user");
  // Apart from the ids and the time zone, only the changed field is sent. The refused call for the
  // notes came too late to be first in the list.
  expect(server.calls[0]?.args).toEqual({
    calendarId: "mine",
    eventId: "e1",
    timeZone: expect.any(String),
    summary: "Doctor",
  });
  const moved = await facade.update({
    title: "Doctor",
    start: "2026-05-05T12:00:00Z",
    location: "",
  });
  // Only a new start was given, so the end moves along and the 45 minutes remain.
  expect(Date.parse(moved.end!) - Date.parse(moved.start)).toBe(45 * 60_000);
  expect(moved.location).toBeUndefined();
  // A day without a time moves the event to that day and keeps its time: from 5 to 7 May is two
  // days for both start and end.
  const { start, end } = await facade.update({ title: "Doctor", start: "2026-05-07" });
  expect([start, end].map((time) => Date.parse(time!))).toEqual(
    [moved.start, moved.end!].map((time) => Date.parse(time) + 2 * 86_400_000),
  );
  const trip = { start: "2026-05-11", end: "2026-05-13" };
  expect(await facade.create({ title: "Trip", ...trip, calendar })).toMatchObject(trip);
  // The application counts the last day as part of the event, while the server expects the day
  // after it. A trip from 11 to 13 May is therefore sent with the 14th as its end and shown with
  // the 13th.
  expect(server.calls.findLast(({ name }) => name.includes("create"))?.args).toMatchObject({
    end: "2026-05-14",
  });
  await facade.delete({ title: "Trip" });
  expect(await facade.delete({ title: "Doctor" })).toMatchObject({ title: "Doctor" });
  expect([server.events.size, store.list({ type: "calendar-event" }).length]).toEqual([0, 0]);
});

test("a deleted event is gone at once, also while another device tidies the calendar", async () => {
  const { server, facade, mirror } = aCalendar(HOME, "laptop");
  await facade.create({ title: "Dentist", ...DAY });
  await facade.create({ title: "Choir", ...DAY });
  const [lease] = store.list({ type: "mirror-lease" });
  // Hands the lease to another device, as if that one now kept the copies up to date.
  store.update(lease!.id, { data: { ...lease!.data, deviceId: "desktop" } });

  await facade.delete({ title: "Dentist" });
  const shown = () => store.list({ type: "calendar-event" }).map(({ title }) => title);
  // The copy has to go with the deletion itself, without waiting for the holder of the lease.
  expect([server.events.size, shown()]).toEqual([1, ["Choir"]]);
  await mirror.syncAllCalendars();
  expect(shown()).toEqual(["Choir"]);
});

test("a title that two events share names neither", async () => {
  const { facade } = aCalendar();
  const one = await facade.create({ title: "Walk", ...DAY });
  const two = await facade.create({ title: "walk", ...DAY });
  // Turns the rejection into text, so that several parts of one message can be checked.
  const refusal = await facade.delete({ title: "Walk" }).catch(String);
  for (const text of ['multiple events titled "Walk"', one.id, two.id]) {
    expect(refusal).toContain(text);
  }
  await expect(facade.update({ id: "gone" })).rejects.toThrow("no event with id gone");
  // If the id is unknown but a title is given too, the search goes on by title, and the refusal
  // names the title.
  expect(await facade.update({ id: "gone", title: "nothing" }).catch(String)).toContain(
    'no event titled "nothing"',
  );
});

test("of a lesson that its calendar keeps as single events, a day names the one", async () => {
  const { server, facade, mirror } = aCalendar();
  // Taken once, so that the same week gives the same text when the events are made and when they
  // are expected.
  const now = Date.now();
  const weekFromNow = (n: number) => new Date(now + n * 7 * 86_400_000).toISOString();
  for (let n = 1; n <= 9; n++) {
    const event = { id: `s${n}`, calendarId: "mine", summary: "Piano lesson Mia" };
    server.events.set(event.id, { ...event, start: weekFromNow(n) });
  }
  await mirror.syncAllCalendars();
  // The refusal lists the first five of the nine times and only counts the other four.
  await expect(facade.delete({ title: "Piano lesson Mia" })).rejects.toThrow(
    new RegExp(`an id: "Piano lesson Mia" \\(... ${weekFromNow(1)}, .*, and 4 more`),
  );
  // Part of the title is enough here, as the day leaves a single match. The scope is a local day,
  // which can differ from the date in the UTC text.
  await facade.delete({ title: "Piano lesson", scope: localDateKey(Date.parse(weekFromNow(4))) });
  expect([server.events.size, server.events.has("s4")]).toEqual([8, false]);
});

test("a series goes only when that is said, one of its times by its day", async () => {
  const { facade } = aCalendar();
  const rule = { recur: "weekly" as const, interval: 1 };
  const { id } = await facade.create({ title: "Lesson", ...DAY, rule });
  await expect(facade.delete({ id })).rejects.toThrow('"Lesson" repeats');
  await facade.delete({ id, scope: "2026-05-11" });
  const moved = await facade.update({ id, scope: "2026-05-18", start: "2026-05-20" });
  expect(store.get(moved.id)?.data).toMatchObject({ start: "2026-05-20", seriesOf: id });
  // Occurrences count from 0 on 4 May, so the deleted 11 May is 1 and the moved 18 May is 2. The
  // series skips both, and the moved one lives on as a document of its own that points back to the
  // series.
  expect(store.get(id)?.data.recurSkip).toEqual([1, 2]);
  expect(await facade.delete({ id, scope: "series" })).toMatchObject({ deleted: id });
});

test("the default home ends with its connection, not with another", () => {
  const { settings } = aCalendar(HOME);
  clearDefaultHomeIfServer(settings, "other");
  expect(settings.get().defaultCalendarHome).toEqual(HOME);
  clearDefaultHomeIfServer(settings, "g");
  expect(settings.get().defaultCalendarHome).toEqual({ kind: "local" });
});
