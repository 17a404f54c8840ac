// One Google calendar connected on two computers of an account.

import { afterAll, afterEach, beforeEach, expect, test } from "vitest";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";
import { startGoogleCalendar } from "../stand-ins/google-calendar.ts";

// The host reads its address while it loads.
const server = await startTestServer();
process.env.ASSISTANT_SERVER_URL = server.url;
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

let home: Household;
let google: Awaited<ReturnType<typeof startGoogleCalendar>>;
beforeEach(async () => {
  home = household(server, startHost);
  google = await startGoogleCalendar();
});
afterEach(async () => {
  await home.close();
  await google[Symbol.asyncDispose]();
});

const SERVER = "google-calendar";
const MAIN = "ann@example.org";
const DAY_MS = 86_400_000;
const day = (days: number) => new Date(Date.now() + days * DAY_MS).toISOString().slice(0, 10);

function deviceWithCalendar(name: string): Promise<Device> {
  const environment = {
    GOOGLE_CALENDAR_OAUTH_CLIENT_ID: "app",
    GOOGLE_CALENDAR_OAUTH_CLIENT_SECRET: "app-secret",
    GOOGLE_STAND_IN_URL: google.url,
  };
  return home.device(name, { environment });
}

const CALENDAR_TYPES = ["calendar-event", "calendar-source", "mirror-lease"];

/** Ids and times of edit: equal twice when nobody wrote anything. */
async function stand({ page }: Device) {
  const lists = await Promise.all(CALENDAR_TYPES.map((type) => page.docsList({ type })));
  return lists
    .flat()
    .map(({ id, title, updatedAt }) => `${id} ${title} ${updatedAt}`)
    .sort();
}

/** What the user reads there; equal on two devices whose calendars agree. */
const events = async ({ page }: Device) =>
  (await page.docsList({ type: "calendar-event" }))
    .map(({ title, data }) => `${String(data.start)} ${title}`)
    .sort();

test("two devices make one event of each, and once they agree nobody writes any more", async () => {
  const devices = [await deviceWithCalendar("laptop"), await deviceWithCalendar("desktop")];
  const [laptop, desktop] = devices as [Device, Device];
  await laptop.page.mcpOAuthConnect(SERVER);
  const planned = { serverId: SERVER, calendarId: MAIN };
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
  // Each reads everything without knowing the other's copies.
  const restore = server.fail(/\/v1\/sync/, { status: 503 }, { times: 1e9 });
  await laptop.page.mcpRemove(SERVER);
  for (const { page } of devices) await page.mcpOAuthConnect(SERVER);
  restore();
  const agree = () =>
    eventually(async () => {
      for (const { page } of devices) await page.syncNow();
      expect(await stand(desktop)).toEqual(await stand(laptop));
    });
  await agree();
  const all = [1, 2, 3, 4, 5].map((n) => `${day(n)}T09:00:00.000Z Stand-up`);
  expect(await events(desktop)).toEqual([...all, `${day(2)} Trip`].sort());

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
  const changed = [`${start} Kick-off`, ...all.slice(1)];
  await eventually(async () => {
    for (const { page } of devices) await page.mcpConnect(SERVER);
    for (const device of devices) expect(await events(device)).toEqual(changed);
  });
  await agree();

  const before = await stand(laptop);
  for (let pass = 0; pass < 3; pass++) {
    for (const { page } of devices) {
      await page.mcpConnect(SERVER);
      await page.syncNow();
    }
  }
  for (const device of devices) expect(await stand(device)).toEqual(before);
});
