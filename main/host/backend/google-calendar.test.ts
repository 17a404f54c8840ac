// The built-in calendar from end to end: consent in the browser, its use by the assistant,
// restarts, and a sign-in that Google has ended.

import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  startGoogleCalendar,
  type GoogleRecord,
} from "../../../tests/stand-ins/google-calendar.ts";
import { MemoryShell } from "../../../tests/stand-ins/memory-shell.ts";
import { startModelServer } from "../../../tests/stand-ins/model-server.ts";
import { isDateOnly, timeMs, toLocalNaive } from "../../../shared/time.ts";
import { VELMORA_SERVER_URL } from "../../../shared/server-address.ts";
import { SettingsStore } from "../../workspaces/settings-store.ts";
import { backendOptions } from "../../../tests/stand-ins/workspace.ts";
import { CONNECTIONS_FILE, McpConfigStore } from "../../connections/config-store.ts";
import { KeychainCredentialStore } from "../../connections/credential-store.ts";
import { configureGoogleCalendar } from "../google-clients.ts";
import { DesktopBackend } from "./backend.ts";

let folder: string;
let google: Awaited<ReturnType<typeof startGoogleCalendar>>;
let shell: MemoryShell;
let backend: DesktopBackend;
let settings: SettingsStore;
let credentials: KeychainCredentialStore;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "google-"));
  google = await startGoogleCalendar();
  shell = new MemoryShell();
  const open = shell.openExternal.bind(shell);
  // The fetch plays the user's browser: it requests the consent page and follows redirects by
  // itself, so nobody has to click. The bound original still runs, because the tests count
  // `openedLinks`.
  shell.openExternal = (url) => {
    open(url);
    void fetch(url);
  };
  await openWorkspace();
});

afterEach(async () => {
  await backend.close();
  await google[Symbol.asyncDispose]();
  rmSync(folder, { recursive: true });
});

async function openWorkspace({ clockAheadMs = 0 } = {}) {
  const googleCalendarOAuth = configureGoogleCalendar(shell, {
    GOOGLE_CALENDAR_OAUTH_CLIENT_ID: "app",
    GOOGLE_CALENDAR_OAUTH_CLIENT_SECRET: "app-secret",
    GOOGLE_STAND_IN_URL: google.url,
  });
  credentials = new KeychainCredentialStore(join(folder, "mcp-credentials.json"), shell.secrets);
  settings = new SettingsStore(join(folder, "settings.json"), VELMORA_SERVER_URL);
  const options = backendOptions(folder, {
    credentials,
    googleCalendarOAuth,
    settings,
    // Every question about a grant is answered with yes, so no test hangs on one.
    confirmGrant: async () => true,
  });
  // Shifts the account manager's clock against this computer's. A positive value makes the
  // computer's clock the later one; -7,200,000 makes the account manager read two hours more than
  // `Date.now()`.
  const now = () => Date.now() - clockAheadMs;
  const clock = { ...options.accountManager.clock, now };
  const accountManager = { ...options.accountManager, clock };
  backend = await DesktopBackend.create({ ...options, accountManager });
}

const rows = () => backend.connections.list();

test("connects by a consent, comes back without one, and asks again when the sign-in is dead", async () => {
  const [row] = await backend.connections.connectFromCatalogue("google-calendar");
  expect(row).toMatchObject({ id: "google-calendar", status: "connected", hasSecret: false });
  expect(row!.tools).toHaveLength(12);
  expect(shell.openedLinks).toHaveLength(1);
  for (const file of ["mcp.json", "mcp-credentials.json"]) {
    expect(readFileSync(join(folder, file), "utf8")).not.toContain("refresh-1");
  }

  await backend.close();
  await openWorkspace();
  // The start doesn't wait for the connection, so the status is polled. The link count further
  // down proves that this restart opened no browser.
  await vi.waitFor(
    async () => expect(await rows()).toMatchObject([{ status: "connected" }]),
    60_000,
  );

  google.state.refreshToken = "refresh-2";
  await backend.close();
  await openWorkspace();
  await vi.waitFor(async () => expect(await rows()).toMatchObject([{ status: "error" }]), 60_000);
  expect((await rows())[0]!.error).toContain("needs to be connected again");
  // Still the one link from the start: a dead sign-in shows an error but opens no browser. That
  // happens only when `connect` is called, which makes it two.
  expect(shell.openedLinks).toHaveLength(1);

  expect(await backend.connections.connect("google-calendar")).toMatchObject([
    { status: "connected" },
  ]);
  expect(shell.openedLinks).toHaveLength(2);

  expect(await backend.connections.remove("google-calendar")).toEqual([]);
  expect(readFileSync(join(folder, "mcp-credentials.json"), "utf8").trim()).toBe("{}");
});

test("after a start the calendar waits for no server that doesn't answer", async () => {
  await backend.connections.connectFromCatalogue("google-calendar");
  await backend.close();
  // This Node process stays alive on a timer and never writes to its output, so a handshake with
  // it can't finish.
  const [command, args] = [process.execPath, ["-e", "setInterval(() => {}, 1e6)"]];
  // Saved while the backend is closed, so that the next start finds the silent server beside the
  // calendar.
  const saved = new McpConfigStore(join(folder, CONNECTIONS_FILE));
  saved.put({ id: "silent", label: "Silent", transport: { type: "stdio", command, args } });
  // The end date of an all-day event is exclusive, so this covers 4 May alone.
  const day = { start: { date: "2027-05-04" }, end: { date: "2027-05-05" } };
  const dentist = { id: "dentist", status: "confirmed", summary: "Dentist", ...day };
  // Added after the backend has closed, so the event can reach the documents only through the sync
  // of the next start.
  google.events.set("ann@example.org", new Map([["dentist", dentist]]));

  await openWorkspace();
  const events = () => backend.documents.list({ type: "calendar-event" });
  await vi.waitFor(() => expect(events()).toMatchObject([{ title: "Dentist" }]), 60_000);
});

test("a series that another device left cut in two is made whole by the clock that they share", async () => {
  // `beforeEach` has opened the workspace with an unshifted clock, so it is opened again below
  // with the shifted one.
  await backend.close();
  const behindMs = 2 * 3_600_000;
  // A half-finished cut: the calendar holds 2 of the 5 days, and the note on the event remembers
  // the whole rule. No event has the id `never0`, so the second part doesn't exist.
  const [kept, whole] = ["RRULE:FREQ=DAILY;COUNT=2", "RRULE:FREQ=DAILY;COUNT=5"];
  const note = {
    velmoraSplit: "open",
    velmoraSplitRules: whole,
    velmoraSplitNext: "never0",
    velmoraSplitSince: new Date(Date.now() + behindMs - 6 * 60_000).toISOString(),
  };
  const day = { start: { date: "2027-05-04" }, end: { date: "2027-05-05" } };
  const lesson = { id: "lesson", status: "confirmed", summary: "Lesson", ...day };
  const series = { ...lesson, recurrence: [kept], extendedProperties: { private: note } };
  const events = new Map<string, GoogleRecord>([["lesson", series]]);
  google.events.set("ann@example.org", events);

  await openWorkspace({ clockAheadMs: -behindMs });
  await backend.connections.connectFromCatalogue("google-calendar");
  await vi.waitFor(() => expect(events.get("lesson")!.recurrence).toEqual([whole]), 60_000);
});

test("a removal that is cut short leaves the connection to be removed again", async () => {
  await backend.connections.connectFromCatalogue("google-calendar");
  // Replaced on this one object only. `openWorkspace` makes a new store whose `delete` works, so
  // the second removal can succeed.
  credentials.delete = () => Promise.reject(new Error("the process ended"));
  await expect(backend.connections.remove("google-calendar")).rejects.toThrow("process ended");
  await backend.close();
  await openWorkspace();
  // The entry has to outlast the failure. Without it the user would have nothing left to remove
  // the remaining credentials with.
  expect(await rows()).toMatchObject([{ id: "google-calendar" }]);
  expect(await backend.connections.remove("google-calendar")).toEqual([]);
  expect(backend.documents.list({ type: "calendar-event" })).toEqual([]);
});

test("a declined consent, or a computer without a keyring, saves nothing", async () => {
  google.state.user = "declines";
  const connect = () => backend.connections.connectFromCatalogue("google-calendar");
  await expect(connect()).rejects.toThrow("Google sign-in was cancelled.");
  expect(await rows()).toEqual([]);

  shell.secrets.available = () => false;
  await expect(connect()).rejects.toThrow("no keyring");
  // The one link is from the declined attempt, so the missing keyring was noticed before a browser
  // opened.
  expect(shell.openedLinks).toHaveLength(1);
  await expect(backend.connections.connectFromCatalogue("apple-calendar")).rejects.toThrow(
    'catalog entry "apple-calendar" has no in-app sign-in flow',
  );
});

test("a screen says why Google didn't do it, and shows what is no longer there no more", async () => {
  const [calendarId, eventId] = ["ann@example.org", "dentist"];
  const day = { start: { date: "2027-05-04" }, end: { date: "2027-05-05" } };
  const dentist = { id: eventId, status: "confirmed", summary: "Dentist", ...day };
  google.events.set(calendarId, new Map([[eventId, dentist]]));
  await backend.connections.connectFromCatalogue("google-calendar");
  const copies = () => backend.documents.list({ type: "calendar-event" });
  // Checked without waiting: connecting has already fetched the events when it returns.
  expect(copies()).toHaveLength(1);

  // Only PATCH fails, so reading the calendar goes on as usual. Each later assignment replaces the
  // fault before it.
  google.state.fault = (method) => (method === "PATCH" ? 403 : undefined);
  const ref = { serverId: "google-calendar", calendarId, eventId };
  const change = () => backend.calendar.update({ ...ref, title: "Doctor" });
  await expect(change()).rejects.toThrow(/^Google Calendar refused it: Made to fail/);

  google.state.fault = (method) => (method === "POST" ? 503 : undefined);
  const add = () =>
    backend.calendar.create({ ...ref, title: "Trip", start: "2027-06-01", end: "2027-06-02" });
  await expect(add()).rejects.toThrow(/^Google Calendar has a problem .* Try again later/);

  google.state.fault = (method) => (method === "PATCH" ? 404 : undefined);
  // The 404 alone would explain the message. The event also has to be gone from the calendar, or
  // the next sync would keep its copy.
  google.events.get(calendarId)!.clear();
  await expect(change()).rejects.toThrow(/^It is no longer there/);
  await vi.waitFor(() => expect(copies()).toEqual([]), 60_000);
});

test("what the assistant plans stands once in the user's calendar, also when answers get lost", async () => {
  const model = await startModelServer({ models: [{ id: "auto", owned_by: "route" }] });
  await backend.connections.connectFromCatalogue("google-calendar");
  settings.update({
    servers: [{ id: "own", name: "Own", url: model.url, models: [] }],
    activeModel: { serverId: "own", modelId: "" },
    autoContext: false,
  });
  expect(settings.get().defaultCalendarHome).toMatchObject({ calendarId: "ann@example.org" });

  let posts = 0;
  // `++posts` comes last, so only a POST to an events path is counted, and only the first loses
  // its answer. Later ones pass, so a repeated attempt that Google took for a new event would show
  // up as a second "Tea".
  google.state.fault = (method, path) =>
    method === "POST" && path.endsWith("/events") && ++posts === 1 ? "lost" : undefined;
  // Eleven characters keep the date and the `T`, as in `2027-05-04T`, ready for a time to follow.
  const start = new Date(Date.now() + 2 * 86_400_000).toISOString().slice(0, 11);
  model.reply(
    { calls: [{ name: "event_create", arguments: { title: "Tea", start: `${start}15:00:00` } }] },
    { text: "It is in your calendar." },
  );
  await backend.chat.send({ text: "Tea the day after tomorrow" });
  const events = [...google.events.get("ann@example.org")!.values()];
  expect(events).toMatchObject([{ summary: "Tea" }]);
  expect(backend.documents.list({ type: "calendar-event" })).toMatchObject([{ title: "Tea" }]);

  // A second event of the same kind is refused, with the way to have it all the same.
  const again = { title: "Tea", start: `${start}15:00:00` };
  // The replies are used up in order: a call that is refused, the same call with the permission,
  // and the closing text.
  model.reply(
    { calls: [{ name: "event_create", arguments: again }] },
    { calls: [{ name: "event_create", arguments: { ...again, allowDuplicates: true } }] },
    { text: "There are two now." },
  );
  await backend.chat.send({ text: "Another one, for the children" });
  // This turn makes three requests. The last but one is the first to carry the refusal, so the
  // model must find the way out there.
  expect(JSON.stringify(model.requests.at(-2))).toContain("set allowDuplicates to true");
  expect(google.events.get("ann@example.org")!.size).toBe(2);

  await backend.connections.remove("google-calendar");
  expect(backend.documents.list({ type: "calendar-event" })).toEqual([]);
  // With the connection gone, new events need a home that still exists.
  expect(settings.get().defaultCalendarHome).toEqual({ kind: "local" });
  await model.close();
});

test("whatever the assistant does to a series, the screens show what stands in the calendar", async () => {
  const model = await startModelServer({ models: [{ id: "auto", owned_by: "route" }] });
  await backend.connections.connectFromCatalogue("google-calendar");
  settings.update({
    servers: [{ id: "own", name: "Own", url: model.url, models: [] }],
    activeModel: { serverId: "own", modelId: "" },
    autoContext: false,
  });
  const day = (n: number) => new Date(Date.now() + n * 86_400_000).toISOString().slice(0, 10);
  /** Runs a tool, checks that the documents agree with the calendar, and returns the titles. */
  const use = async (tool: string, args: object) => {
    const name = tool.startsWith("event_") ? tool : `mcp__google-calendar__${tool}`;
    const reply = { calls: [{ name, arguments: args }] };
    // The model loads a tool before it calls it, so a turn takes at least three replies.
    model.reply({ calls: [{ name: "load_tools", arguments: { names: [name] } }] }, reply);
    // The model has to insist before the user is asked about a series.
    if (name.startsWith("event_")) model.reply(reply);
    model.reply({ text: "Done." });
    await backend.chat.send({ text: `${tool} ${JSON.stringify(args)}` });
    // The window is wide enough for all events of this test. Times are compared as milliseconds,
    // so a different spelling of the offset doesn't count; all-day events keep their date.
    const there = google
      .shown(`${day(-2)}T00:00:00Z`, `${day(40)}T00:00:00Z`)
      .map(({ start, summary }) => [start!.date ?? Date.parse(start!.dateTime!), summary]);
    const here = () =>
      backend.documents.list({ type: "calendar-event" }).map(({ title, data }) => {
        const start = String(data.start);
        return [isDateOnly(start) ? start : timeMs(start), title];
      });
    // `toSorted` leaves `there` alone, so the returned titles keep the calendar's order.
    await vi.waitFor(() => expect(here().sort()).toEqual(there.toSorted()), 60_000);
    return there.map(([, title]) => title);
  };
  const [standUp, later] = ["Stand-up", "Later"];
  const eventId = "standup0";
  const attendees = [{ email: "ann@example.org", self: true }, { email: "bo@example.org" }];
  const berlin = { start: `${day(2)}T09:00:00`, timeZone: "Europe/Berlin" };
  const recurrence = ["RRULE:FREQ=DAILY;COUNT=5"];
  const series = { eventId, summary: standUp, ...berlin, recurrence, attendees };
  expect(await use("create-event", series)).toEqual(Array(5).fill(standUp));

  // The series starts on day 2, so its third occurrence is on day 4. Moved to 15:00 in Tokyo,
  // which is 06:00 UTC, it stays on that day but starts earlier than 09:00 in Berlin.
  const third = google.shown(`${day(4)}T00:00:00Z`, `${day(5)}T00:00:00Z`)[0]!;
  await use("update-event", {
    eventId,
    start: `${day(4)}T15:00:00`,
    timeZone: "Asia/Tokyo",
    modificationScope: "thisEventOnly",
    originalStartTime: third.originalStartTime!.dateTime,
  });
  const fromFourth = { modificationScope: "thisAndFollowing", futureStartDate: day(5) };
  // Days 2, 3 and 4 keep their title, the moved one included; days 5 and 6 get the new one.
  const cut = [standUp, standUp, standUp, later, later];
  expect(await use("update-event", { eventId, summary: later, ...fromFourth })).toEqual(cut);
  const anHourLater = { start: `${day(2)}T10:00:00`, timeZone: "Europe/Berlin" };
  await use("update-event", { eventId, ...anHourLater, modificationScope: "all" });
  await use("respond-to-event", { eventId, response: "declined", modificationScope: "all" });
  expect(google.events.get("ann@example.org")!.get(eventId)!.attendees![0]).toMatchObject({
    responseStatus: "declined",
  });
  // After the cut, `eventId` stands for the first part alone, so the two later events survive its
  // deletion.
  expect(await use("delete-event", { eventId })).toEqual([later, later]);

  const recurs = ["RRULE:FREQ=WEEKLY;COUNT=5"];
  await use("create-event", { summary: "Lesson", start: `${day(2)}T15:00:00`, recurrence: recurs });
  const lessons = () =>
    backend.documents
      .list({ type: "calendar-event", title: "Lesson" })
      .map(({ id, data }) => ({ id, start: toLocalNaive(String(data.start)).slice(0, 16) }))
      .sort((a, b) => a.start.localeCompare(b.start));
  const starts = () => lessons().map(({ start }) => start);
  // The lessons are on days 2, 9, 16, 23 and 30. Day 12 lies between two of them, so the new time
  // applies from day 16.
  await use("event_update", { id: lessons()[0]!.id, scope: `from ${day(12)}`, start: "18:30" });
  const before = [day(2), day(9)].map((each) => `${each}T15:00`);
  const after = [day(16), day(23), day(30)].map((each) => `${each}T18:30`);
  expect(starts()).toEqual([...before, ...after]);
  // Index 2 is the lesson on day 16, in the part that was split off. Cutting from day 20 takes
  // days 23 and 30 and leaves day 16.
  await use("event_delete", { id: lessons()[2]!.id, scope: `from ${day(20)}` });
  expect(starts()).toEqual([...before, after[0]]);
  // "series" covers the part that the lesson belongs to, here days 2 and 9, and not the one that
  // was split off.
  await use("event_delete", { id: lessons()[0]!.id, scope: "series" });
  expect(starts()).toEqual([after[0]]);
  await use("event_delete", { id: lessons()[0]!.id, scope: "series" });

  const trip = { summary: "Trip", start: day(3), end: day(6) };
  // Needs no `expect` of its own: `use` compares the documents with the calendar, here for all-day
  // events of three days each.
  await use("create-event", { ...trip, recurrence: ["RRULE:FREQ=WEEKLY;COUNT=3"] });
  await model.close();
});
