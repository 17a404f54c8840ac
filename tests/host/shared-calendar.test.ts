// One Google calendar is connected on two computers of an account, in a workspace with other
// people.

import { readdirSync } from "node:fs";
import { join, sep } from "node:path";
import * as Automerge from "@automerge/automerge";
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { EngineStore } from "../../main/sync/engine/engine-store.ts";
import { readerOf } from "../../main/sync/merging/crdt-reading.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";
import { startGoogleCalendar } from "../stand-ins/google-calendar.ts";

// The host reads its server's address while it loads.
const server = await startTestServer();
process.env.ASSISTANT_SERVER_URL = server.url;
/**
 * This import has to be dynamic. Static imports are evaluated before the statements of this
 * module, so a static one would load the host before its address is set.
 */
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

let home: Household;
let google: Awaited<ReturnType<typeof startGoogleCalendar>>;
// Each test has its own household and its own calendar, while the account server is shared by the
// whole file.
beforeEach(async () => {
  home = household(server, startHost);
  google = await startGoogleCalendar();
});
afterEach(async () => {
  // The computers are closed before the calendar they talk to, so none of them loses it while it
  // still runs.
  await home.close();
  await google[Symbol.asyncDispose]();
});

const SERVER = "google-calendar";
const MAIN = "ann@example.org";
const DAY_MS = 86_400_000;
/**
 * Counts 24-hour steps from now and keeps the UTC date: at 23:30 UTC on 1 March, `day(1)` is 2
 * March, whatever the local time zone says.
 */
const day = (days: number) => new Date(Date.now() + days * DAY_MS).toISOString().slice(0, 10);

function deviceWithCalendar(name: string, household = home): Promise<Device> {
  const environment = {
    GOOGLE_CALENDAR_OAUTH_CLIENT_ID: "app",
    GOOGLE_CALENDAR_OAUTH_CLIENT_SECRET: "app-secret",
    GOOGLE_STAND_IN_URL: google.url,
  };
  return household.device(name, { environment });
}

const CALENDAR_TYPES = ["calendar-event", "calendar-source", "mirror-lease"];

/**
 * The ids and edit times of all documents. If they are the same twice, nobody has written anything
 * in between.
 */
async function stand({ page }: Device) {
  // The lines are sorted, so the order in which documents are listed doesn't matter. The edit time
  // is part of each line, so writing the same content again also counts as a change.
  const lists = await Promise.all(CALENDAR_TYPES.map((type) => page.docsList({ type })));
  return lists
    .flat()
    .map(({ id, title, updatedAt }) => `${id} ${title} ${updatedAt}`)
    .sort();
}

/** The events as the user sees them. Two devices whose calendars agree have the same. */
const events = async ({ page }: Device) =>
  (await page.docsList({ type: "calendar-event" }))
    .map(({ title, data }) => `${String(data.start)} ${title}`)
    .sort();

test("two devices make one event of each, and once they agree nobody writes any more", async () => {
  const devices = [await deviceWithCalendar("laptop"), await deviceWithCalendar("desktop")];
  const [laptop, desktop] = devices as [Device, Device];
  await laptop.page.mcpOAuthConnect(SERVER);
  const planned = { serverId: SERVER, calendarId: MAIN };
  // The last day is included: from day 1 until day 5 makes five stand-ups.
  const [start, recurUntil] = [`${day(1)}T09:00:00.000Z`, day(5)];
  await laptop.page.calendarCreate({
    ...planned,
    title: "Stand-up",
    start,
    recur: "daily",
    recurUntil,
  });
  await laptop.page.calendarCreate({
    serverId: SERVER,
    calendarId: "team@group.calendar",
    title: "Trip",
    start: day(2),
    end: day(4),
  });
  // Each computer reads everything without knowing the other's copies.
  const restore = server.fail(/\/v1\/sync/, { status: 503 }, { times: 1e9 });
  await laptop.page.mcpRemove(SERVER);
  for (const { page } of devices) await page.mcpOAuthConnect(SERVER);
  // From here on the two sets of copies meet. There are five stand-ups and one trip, so `agree`
  // has to end with six events on each side and not with twelve.
  restore();
  const agree = () =>
    eventually(async () => {
      // The laptop syncs first, so what the desktop sends after it may arrive there only in the
      // next try. That is why the comparison is repeated.
      for (const { page } of devices) await page.syncNow();
      expect(await stand(desktop)).toEqual(await stand(laptop));
    });
  await agree();
  const all = [1, 2, 3, 4, 5].map((n) => `${day(n)}T09:00:00.000Z Stand-up`);
  // The list is sorted again because the trip has a bare date. A space sorts before "T", so it
  // comes ahead of the stand-up of the same day.
  expect(await events(desktop)).toEqual([...all, `${day(2)} Trip`].sort());

  // Each device looks up the calendar's own id in its own copy. The start is needed too, since
  // five events are called "Stand-up".
  const find = async ({ page }: Device, title: string, start: string) => {
    const found = (await page.docsList({ type: "calendar-event" })).find(
      (event) => event.title === title && event.data.start === start,
    );
    const { uid, calendarId } = found!.data;
    return { serverId: SERVER, calendarId: String(calendarId), eventId: String(uid) };
  };
  await Promise.all([
    find(laptop, "Stand-up", start).then((ref) =>
      laptop.page.calendarUpdate({ ...ref, title: "Kick-off" }),
    ),
    find(desktop, "Trip", day(2)).then((ref) => desktop.page.calendarDelete(ref)),
  ]);
  // The first stand-up has its new name, the other four are as they were and the trip is gone,
  // which leaves five events.
  const changed = [`${start} Kick-off`, ...all.slice(1)];
  await eventually(async () => {
    for (const { page } of devices) await page.mcpConnect(SERVER);
    for (const device of devices) expect(await events(device)).toEqual(changed);
  });
  await agree();

  const before = await stand(laptop);
  // Two devices that kept correcting each other would show here, because each rewrite changes an
  // edit time even if the titles stay the same.
  for (let pass = 0; pass < 3; pass++) {
    for (const { page } of devices) {
      await page.mcpConnect(SERVER);
      await page.syncNow();
    }
  }
  for (const device of devices) expect(await stand(device)).toEqual(before);
});

test("others get neither memories nor descriptions, also not from before the workspace was shared", async () => {
  const ada = await deviceWithCalendar("ada");
  const email = "ben@home.example";
  const bens = household(server, startHost, email);
  // Ben has another account and so a household of his own, which `afterEach` doesn't close.
  onTestFinished(() => bens.close());
  const ben = await bens.device("ben");
  await ada.page.mcpOAuthConnect(SERVER);
  const add = (title: string) =>
    ada.page.calendarCreate({
      ...{ serverId: SERVER, calendarId: MAIN, title },
      start: `${day(1)}T09:00:00.000Z`,
      notes: `${title}: code oak-4711`,
    });
  const before = await add("Before");
  // Makes sure that the notes were stored while the workspace was private. Otherwise the empty
  // bodies further down would prove nothing.
  expect(before?.body).toBe("Before: code oak-4711");
  await ada.page.docsCreate({ type: "memory", title: "The user plans a party for Ben" });
  // Like the memory, the card contains the word "party", which the search through Ben's files
  // looks for at the end.
  const card = { title: "Order the cake for Ben's party", data: { priority: 1 } };
  await ada.page.docsCreate({ type: "spotlight", ...card });

  await ada.page.sharedWorkspaceShare("default");
  await ada.page.sharedWorkspaceInvite("default", email);
  const after = await add("After");
  const copies = ({ page }: Device) => page.docsList({ type: "calendar-event" });
  const invite = await eventually(async () => (await ben.page.sharedWorkspaceInvites())[0]!.id);
  await ben.page.sharedWorkspaceAccept(invite);
  const id = await eventually(async () => {
    const all = await ben.page.workspacesList();
    return all.find(({ shared }) => shared?.status === "active")!.id;
  });
  await ben.page.workspaceSwitch(id);
  const titles = async (device: Device) => (await copies(device)).map(({ title }) => title).sort();
  await eventually(async () => expect(await titles(ben)).toEqual(["After", "Before"]));
  for (const device of [ada, ben]) {
    expect((await copies(device)).map(({ body }) => body)).toEqual(["", ""]);
  }
  expect(await ben.page.calendarNotes(after!.id)).toBe("");
  expect([await ada.titles("memory"), await ben.titles("memory")]).toEqual([
    ["The user plans a party for Ben"],
    [],
  ]);
  await ben.page.docsCreate({ type: "memory", title: "The user likes tea" });
  const tablet = await bens.device("tablet");
  await eventually(async () => {
    // The switch is inside the retry because the tablet may not know the workspace yet.
    await tablet.page.workspaceSwitch(id);
    expect(await tablet.titles("memory")).toEqual(["The user likes tea"]);
  });

  // Where the calendar is connected, the notes are read when the event is opened.
  await ada.quit();
  await ada.start();
  await eventually(async () =>
    expect(await ada.page.calendarNotes(after!.id)).toBe("After: code oak-4711"),
  );

  // The host is stopped before its database files are opened here.
  await ben.quit();
  const files = readdirSync(ben.profile, { recursive: true }) as string[];
  const versions = files.flatMap((file) => {
    if (!file.endsWith(`${sep}sync.db`)) return [];
    const histories = new EngineStore(join(ben.profile, file));
    const states = histories.stateIds().map((one) => histories.readState(one)!.state);
    histories.close();
    return states.flatMap((state) => {
      const document = Automerge.getBackend(Automerge.load(state));
      const { readPlainly } = readerOf(document);
      // Reads each document as it was after each of its changes. Text that was written and later
      // removed is found this way, though the current state no longer shows it.
      return document.getChangesMeta([]).map(({ hash }) => readPlainly([hash]));
    });
  });
  // The search below would also succeed on an empty list, so this first shows that real versions
  // were read.
  expect(versions.map(({ title }) => title)).toContain("Before");
  expect(JSON.stringify(versions)).not.toMatch(/oak-4711|party/);
});
