/*
 * Checks how events of connected calendars become documents, when copies are removed again, and
 * how passes over the calendars are spaced. Simulated servers answer the mirror, which writes into
 * a store in memory, and the clock moves only when a test moves it. Store, failures, device and
 * clock are made anew before each test, and the mirror helpers use them. The tests of the parsers
 * need none of these, and the one of the refresher needs only the clock.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { calendarServer, connectionsOf } from "../../tests/stand-ins/calendar-server.ts";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import type { Connections, McpConnectionLike } from "../connections/types.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { CalendarMirror } from "./calendar-mirror.ts";
import { CalendarRefresher } from "./calendar-refresher.ts";
import { parseCalendarEvents, parseCalendars } from "./calendar-servers.ts";

const ANN = [{ id: "ann@x", summary: "Ann", primary: true, backgroundColor: "#f00" }];
let store: DocumentStore;
let failures: string[];
/**
 * The mirror asks for this on each use, so assigning another name makes later readings come from
 * another device, even in a mirror that exists already.
 */
let deviceId: string;
let clock: ReturnType<typeof controlledClock>;
beforeEach(() => {
  store = new DocumentStore(":memory:");
  failures = [];
  deviceId = "laptop";
  clock = controlledClock("2026-03-01T12:00:00Z");
});

const mirrorOf = (...connections: McpConnectionLike[]) => mirrorWith(connectionsOf(connections));
/**
 * Takes the host itself, so that a test can keep the array of connections and remove one while a
 * reading is under way.
 */
const mirrorWith = (host: Connections) =>
  new CalendarMirror({
    store,
    host,
    identity: () => ({ deviceId, accountId: "ann", installId: deviceId }),
    // Only the context is kept, such as "mirror:bad". That is enough to tell which server failed
    // and how often.
    onError: (context) => void failures.push(context),
    now: clock.now,
    timers: clock.timers,
  });
const titles = () =>
  store
    .list({ type: "calendar-event" })
    .map(({ title }) => title)
    .sort();
/**
 * The day is four days after the clock's start, so it lies well inside the time that is read. The
 * id is also the title, which lets the tests compare titles.
 */
const anEvent = (id: string) => ({ id, summary: id, start: { date: "2026-03-05" } });

test("a connected calendar's events are copied, with the calendar's name and colour", async () => {
  const server = calendarServer({ calendars: ANN });
  server.events.set("a", { ...anEvent("a"), calendarId: "ann@x" });
  const mirror = mirrorOf(server.connection);
  expect(await mirror.syncCalendar("google-calendar")).toBe(true);
  // The second reading finds the same events, so it writes nothing and reports no change.
  expect(await mirror.syncCalendar("google-calendar")).toBe(false);
  expect(store.list({ type: "calendar-event" })).toMatchObject([
    { title: "a", data: { calendarName: "Ann", color: "#f00", start: "2026-03-05" } },
  ]);
  expect(store.list({ type: "calendar-source" })).toMatchObject([{ title: "Ann" }]);
});

test("one account by two connections, here or on two devices, is written once", async () => {
  const servers = ["first", "second"].map((id) => calendarServer({ id, calendars: ANN }));
  for (const { events } of servers) events.set("a", anEvent("a"));
  const [first, second] = servers.map(({ connection }) => connection);
  const mirror = mirrorOf(first!, second!);
  expect(await mirror.syncAllCalendars()).toBe(true);
  expect(await mirror.syncAllCalendars()).toBe(false);
  // An event that was written through the second connection appears at once.
  for (const { events } of servers) events.set("b", anEvent("b"));
  // The second connection isn't the one that writes this account, so the reading is handed on to
  // the first. That is why both servers need the new event.
  expect(await mirror.syncCalendar("second")).toBe(true);
  expect(titles()).toEqual(["a", "b"]);

  // Both mirrors share one store, as two devices with the same documents would. The desktop has
  // only the second connection.
  const desktop = mirrorOf(second!);
  deviceId = "desktop";
  // The laptop still looks after this account, so the desktop changes no events and the source
  // keeps the first server's id.
  expect(await desktop.syncAllCalendars()).toBe(false);
  expect(store.list({ type: "calendar-source" })).toMatchObject([{ data: { serverId: "first" } }]);
  // Once the first device is gone, the other one takes care of the events.
  await clock.advance(16 * 60_000);
  // The laptop has been silent for 16 minutes. The desktop now takes over the existing copies,
  // which get its server's id instead of being written twice.
  expect(await desktop.syncAllCalendars()).toBe(true);
  expect(store.list({ type: "calendar-event" })).toMatchObject([
    { data: { serverId: "second" } },
    { data: { serverId: "second" } },
  ]);
});

test("a server that cuts long lists is asked month by month", async () => {
  const server = calendarServer({ calendars: ANN, paginated: false });
  await mirrorOf(server.connection).syncCalendar("google-calendar");
  const asked = server.calls.filter(({ name }) => name === "list-events").map(({ args }) => args);
  // The time read is 31 days back and 365 ahead, 396 in all. In pieces of 30 days that makes 13
  // whole ones and a last one of 6 days.
  expect(asked).toHaveLength(14);
  for (const [at, next] of asked.slice(1).entries()) {
    // Each piece begins exactly where the one before ends, so no event can fall into a gap.
    expect(next.timeMin).toBe(asked[at]?.timeMax);
  }
});

test("a listing that can't be read removes nothing, and one bad server holds up no other", async () => {
  const bad = calendarServer({ id: "bad", style: "_" });
  const good = calendarServer({ id: "good", style: "_" });
  bad.events.set("b", anEvent("b"));
  good.events.set("g", anEvent("g"));
  const mirror = mirrorOf(bad.connection, good.connection);
  await mirror.syncAllCalendars();
  bad.events.clear();
  bad.failing.add("list_events");
  good.events.clear();
  const pass = mirror.syncAllCalendars();
  // A failed call is tried again after a pause on this clock. The pass has to be started first and
  // awaited only after the clock has moved, or it would never end.
  await clock.advance(2000);
  // The change is the removal of "g" from the good server. The bad server's list is empty by now
  // too, but it couldn't be read, so "b" stays.
  expect(await pass).toBe(true);
  expect(titles()).toEqual(["b"]);
  expect(failures).toEqual(["mirror:bad"]);
});

test("what was written into the past stays, until its calendar is gone from the account", async () => {
  const calendars = [...ANN, { id: "team@x", summary: "Team" }];
  // The server keeps this very array, so removing a calendar from it later changes what the server
  // answers.
  const server = calendarServer({ calendars });
  const mirror = mirrorOf(server.connection);
  // The reading goes back 31 days from 1 March, to 29 January. An event on 10 January is therefore
  // missing from the list without having been deleted.
  const made = { id: "visit", title: "Visit", start: "2026-01-10", calendarId: "team@x" };
  await mirror.follow("google-calendar", made);
  // Ten minutes are more than the two for which a written event counts as fresh. From here on,
  // only its date protects it.
  await clock.advance(10 * 60_000);
  await mirror.syncCalendar("google-calendar");
  expect(titles()).toEqual(["Visit"]);
  // Once its calendar is gone from the account, the event is removed whatever its date.
  calendars.pop();
  await mirror.syncCalendar("google-calendar");
  expect(titles()).toEqual([]);
});

test("a new event stays until its calendar lists it, and goes at once when deleted after that", async () => {
  const server = calendarServer({ calendars: ANN });
  const mirror = mirrorOf(server.connection);
  // The server's list is still empty here. The copy survives the reading inside follow only
  // because it was written a moment ago.
  await mirror.follow("google-calendar", { id: "a", title: "a", start: "2026-03-05" });
  expect(titles()).toEqual(["a"]);
  server.events.set("a", anEvent("a"));
  await mirror.syncCalendar("google-calendar");
  // The clock hasn't moved, so the event would still count as fresh. Having been listed once ends
  // that, and its absence now means it was deleted.
  server.events.clear();
  await mirror.syncCalendar("google-calendar");
  expect(titles()).toEqual([]);
});

test("nothing that another device wrote keeps vanished events for ever, or the calendar from being read", async () => {
  const server = calendarServer({ calendars: ANN });
  const mirror = mirrorOf(server.connection);
  server.events.set("a", anEvent("a"));
  await mirror.syncCalendar("google-calendar");
  // Turning this object into a text or a number throws, so any code that converts a field without
  // checking it would stop the reading.
  const odd = { toString: 1, valueOf: 1 };
  const { data } = store.list({ type: "calendar-event" })[0]!;
  // Makes one damaged copy for each field, with the field's name as its title. A title that is
  // left at the end thus tells which field was the trouble.
  for (const field of Object.keys(data)) {
    store.create({
      type: "calendar-event",
      title: field,
      data: { ...data, uid: "z", [field]: odd },
    });
  }
  store.create({ type: "calendar-source", title: "x", data: { sourceKey: odd, "on:x:y": odd } });
  const [lease] = store.list({ type: "mirror-lease" });
  // A lease that a vanished device seems to hold for decades must not keep this device from
  // removing events.
  const farAhead = { deviceId: "lost", expiresAt: "2099-01-01T00:00:00Z" };
  store.update(lease!.id, { data: { ...lease!.data, ...farAhead } });
  server.events.clear();
  await mirror.syncCalendar("google-calendar");
  // Nobody can tell which account this one belongs to.
  expect(titles()).toEqual(["sourceKey"]);
});

test("a slow listing never undoes a newer one, nor comes after its connection", async () => {
  const server = calendarServer({ id: "s", style: "_" });
  const connections = [server.connection];
  const mirror = mirrorWith(connectionsOf(connections));
  let release = () => {};
  const held = new Promise<void>((resolve) => (release = resolve));
  server.delay = () => held;
  const slow = mirror.syncCalendar("s");
  // The first request must have reached the server before the delay is lifted, or it would be
  // answered at once and nothing would be slow.
  await vi.waitFor(() => expect(server.calls).toHaveLength(1), 60_000);
  server.delay = () => Promise.resolve();
  server.events.set("new", anEvent("new"));
  expect(await mirror.syncCalendar("s")).toBe(true);
  release();
  // The slow reading has the lower number, and a later one has been written since. Its list lacks
  // "new" and would have removed that event.
  expect(await slow).toBe(false);
  expect(titles()).toEqual(["new"]);

  server.events.set("late", anEvent("late"));
  const last = mirror.syncCalendar("s");
  // The connection goes while its reading is under way. The answer still arrives but is dropped,
  // so "late" never appears.
  connections.pop();
  expect(await last).toBe(false);
  expect(titles()).toEqual(["new"]);
});

test("answers are read in every usual form, and others tell nothing", () => {
  const entry = { id: "a", title: "T", start: { dateTime: "t" }, end: "u", uid: "x" };
  const read = [{ id: "a", title: "T", start: "t", end: "u", iCalUID: "x" }];
  for (const answer of [[entry], { events: [entry] }, { data: { events: [entry] } }]) {
    expect(parseCalendarEvents(answer)).toEqual(read);
    expect(parseCalendarEvents(JSON.stringify(answer))).toEqual(read);
  }
  // Entries without a usable id or start are left out, but the answer still counts as a list. An
  // empty list says that there are no events.
  expect(parseCalendarEvents([{ id: 1 }, null, { id: "a" }])).toEqual([]);
  // New York is four hours behind UTC in July, so 10:00 there is 14:00 UTC.
  const start = { dateTime: "2026-07-01T10:00:00.0000000", timeZone: "America/New_York" };
  expect(parseCalendarEvents([{ id: "a", start }])).toMatchObject([
    { start: "2026-07-01T14:00:00Z" },
  ]);
  for (const answer of ["sorry", { error: 1 }, null]) {
    // Undefined, unlike an empty list, makes the mirror give up the reading, so an error message
    // never removes copies.
    expect(parseCalendarEvents(answer)).toBeUndefined();
  }
  expect(parseCalendars([{ id: "a", summary: "", name: "A", accessRole: "reader" }, {}])).toEqual([
    { id: "a", name: "A", readOnly: true },
  ]);
});

// Where the second value is undefined, the parameter's default expects the text unchanged. Angle
// brackets around an address or a link must not be taken for tags.
test.each([
  ["Ask Bob <bob@example.org>, join at <https://meet.example/1>", undefined],
  ["Bring <b>tea</b> &amp; cake<br>at 5", "Bring tea & cake\nat 5"],
])("an event's notes keep their words: %s", (description, notes = description) => {
  expect(parseCalendarEvents([{ id: "a", start: "t", description }])).toMatchObject([{ notes }]);
});

test("one pass at a time; whoever asks during one shares the next", async () => {
  let running = 0;
  let passes = 0;
  let changes = 0;
  let fails = false;
  const refresher = new CalendarRefresher({
    async sync() {
      // Fails as soon as a second pass begins before the first has ended.
      expect(++running).toBe(1);
      passes++;
      await new Promise<void>((resolve) => void clock.timers.after(1000, resolve));
      running--;
      if (fails) throw new Error("offline");
      return true;
    },
    onChanged: () => changes++,
    now: clock.now,
    timers: clock.timers,
  });
  // The first call starts a pass, and the other two come during it and share the next. Two passes
  // of one second each fit into the 2000 ms, so three calls make two passes.
  const asked = [refresher.refresh(), refresher.refresh(), refresher.refresh()];
  expect(refresher.refreshIfStale()).toEqual(refresher.refreshIfStale());
  await clock.advance(2000);
  expect(await Promise.all(asked)).toEqual([true, true, true]);
  expect([passes, changes]).toEqual([2, 2]);

  await clock.advance(58_000);
  // Only 58 seconds have gone by since the last pass ended, so no new one is started. Two seconds
  // later it counts as stale.
  expect(await refresher.refreshIfStale()).toBe(false);
  fails = true;
  await clock.advance(2000);
  const failing = refresher.refreshIfStale();
  await clock.advance(1000);
  // A failed pass gives false instead of throwing. It counts as a third pass, but onChanged isn't
  // called for it.
  expect(await failing).toBe(false);
  expect([passes, changes]).toEqual([3, 2]);
});
