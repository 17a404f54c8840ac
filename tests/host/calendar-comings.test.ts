// A Google calendar is connected and disconnected on two computers of one person, and on the
// computer of somebody who shares the workspace. Each event has to be exactly once wherever it
// belongs, and nowhere else. Set LIVES=first+count to try more seeds.

import { afterAll, expect, test } from "vitest";
import { dedupeCalendarDocs } from "../../shared/calendar-identity.ts";
import { startTestServer } from "../stand-ins/account-server.ts";
import { eventually, household, type Device, type Household } from "../stand-ins/device.ts";
import { startGoogleCalendar } from "../stand-ins/google-calendar.ts";
import { randomFrom } from "../stand-ins/random.ts";

// The host reads its server's address while it loads.
const server = await startTestServer();
process.env.ASSISTANT_SERVER_URL = server.url;
/**
 * Imported here and not at the top, because static imports are loaded before the address is set.
 */
const { startHost } = await import("../../main/host/start.ts");
afterAll(() => server.close());

/**
 * "40+3" runs seeds 40, 41 and 42, and "40" alone runs 40 and 41. Without LIVES the empty piece is
 * filtered out and the defaults give 19 and 20.
 */
const [first = 19, count = 2] = (process.env.LIVES ?? "").split("+").filter(Boolean).map(Number);
const SERVER = "google-calendar";
/**
 * The tests with a fixed course use the first one for new events. The random lives choose between
 * both.
 */
const CALENDARS = ["ann@example.org", "team@group.calendar"];

const environmentOf = (google: { url: string }) => ({
  GOOGLE_CALENDAR_OAUTH_CLIENT_ID: "app",
  GOOGLE_CALENDAR_OAUTH_CLIENT_SECRET: "app-secret",
  GOOGLE_STAND_IN_URL: google.url,
});

async function twoComputers(home: Household, google: { url: string }) {
  const environment = environmentOf(google);
  const laptop = await home.device("laptop", { environment });
  return [laptop, await home.device("desk", { environment })] as const;
}

test("a computer that connected while the last other one left has its events again at once", async () => {
  await using google = await startGoogleCalendar();
  const home = household(server, startHost);
  try {
    const [laptop, desk] = await twoComputers(home, google);
    await laptop.page.mcpOAuthConnect(SERVER);
    const start = new Date(Date.now() + 3_600_000).toISOString();
    const event = { serverId: SERVER, calendarId: CALENDARS[0]!, title: "Dinner", start };
    await laptop.page.calendarCreate(event);
    // The desk isn't connected yet and has the event from the laptop through the sync.
    await eventually(async () => expect(await desk.titles("calendar-event")).toEqual(["Dinner"]));

    const fault = { status: 503 };
    // Concerns only the desk's requests to the account server. Google can still be reached, so the
    // desk is able to connect while its line is down. Calling mend ends the fault.
    const mend = server.fail(/\/v1\//, fault, { times: 1e9, device: desk.deviceId });
    await desk.page.mcpOAuthConnect(SERVER);
    // The laptop can't know that the desk has connected, so from its side the last connection is
    // ending.
    await laptop.page.mcpRemove(SERVER);
    // Sends the removal off before the desk is back, so that the desk comes upon it when its line
    // is mended.
    await laptop.page.syncNow();
    mend();
    await eventually(async () => {
      // The laptop has to show the event too, although it is no longer connected itself.
      for (const device of [desk, laptop]) {
        await device.page.syncNow();
        expect(await device.titles("calendar-event")).toEqual(["Dinner"]);
      }
    });
  } finally {
    await home.close();
  }
});

test("what a computer brought while the others took its calendar for ended goes as well", async () => {
  await using google = await startGoogleCalendar();
  const home = household(server, startHost);
  try {
    const [laptop, desk] = await twoComputers(home, google);
    // The laptop has a second turn so that what the desk sends in this round reaches it in the
    // same round.
    const sync = async () => {
      for (const { page } of [laptop, desk, laptop]) await page.syncNow();
    };
    await laptop.page.mcpOAuthConnect(SERVER);
    // Lets the desk learn of the laptop's connection before its line goes down.
    await sync();

    const fault = { status: 503 };
    const mend = server.fail(/\/v1\//, fault, { times: 1e9, device: desk.deviceId });
    await desk.page.mcpOAuthConnect(SERVER);
    const start = new Date(Date.now() + 3_600_000).toISOString();
    const event = { serverId: SERVER, calendarId: CALENDARS[0]!, title: "Dinner", start };
    // Made without a line, so the laptop can't count this event among those to remove when it
    // disconnects.
    await desk.page.calendarCreate(event);
    await laptop.page.mcpRemove(SERVER);
    // Still without a line. Both the desk's connection and its end are news to the laptop once the
    // line is back.
    await desk.page.mcpRemove(SERVER);
    mend();
    await eventually(async () => {
      await sync();
      for (const device of [laptop, desk]) {
        expect(await device.titles("calendar-event")).toEqual([]);
        // An empty list of titles isn't enough: no calendar may be left waiting either.
        expect(await device.page.mcpPendingCalendars()).toEqual([]);
      }
    });
  } finally {
    await home.close();
  }
});

test("a connection that ends unasked takes its events along", async () => {
  await using google = await startGoogleCalendar();
  const home = household(server, startHost);
  try {
    const [laptop, desk] = await twoComputers(home, google);
    const start = new Date(Date.now() + 3_600_000).toISOString();
    // Signs in again each time, even if a connection exists. The second call thereby puts another
    // account in the place of the first.
    const connectWith = async (title: string, calendarId: string) => {
      await laptop.page.mcpOAuthConnect(SERVER);
      await laptop.page.calendarCreate({ serverId: SERVER, calendarId, title, start });
    };
    // The list has to match exactly, so events of the earlier account may not linger beside the
    // new ones.
    const expectEverywhere = (titles: string[]) =>
      eventually(async () => {
        for (const each of [laptop, desk]) {
          expect(await each.titles("calendar-event")).toEqual(titles);
        }
      });
    await connectWith("Dinner", CALENDARS[0]!);
    await expectEverywhere(["Dinner"]);

    // When she is asked to sign in again, she uses her other account.
    const id = "ann@work.example";
    google.calendars.splice(0, Infinity, { id, summary: id, primary: true, accessRole: "owner" });
    await connectWith("Meeting", id);
    await expectEverywhere(["Meeting"]);

    // The workspace is loaded again from the other computer, without its connections.
    await laptop.page.workspaceSetPassword({ newPassword: "plum" });
    await laptop.page.workspaceLock();
    // Tried again until the password set on the laptop has reached the desk.
    await eventually(() => desk.page.workspaceUnlock({ id: "default", password: "plum" }));
    await desk.page.workspaceRemovePassword({ currentPassword: "plum" });
    // The laptop still has the workspace locked. Fetching it succeeds as unlocked once the desk's
    // removal of the password has arrived.
    await eventually(async () =>
      expect(await laptop.page.workspaceFetchAnew("default")).toMatchObject({ locked: false }),
    );
    await expectEverywhere([]);
    await eventually(async () => {
      const { warning } = await desk.page.workspaceState();
      // If there is no warning yet, the empty text fails the check in the ordinary way and it is
      // tried again.
      expect(warning ?? "").toContain("not connected on any device");
    });
  } finally {
    await home.close();
  }
});

// Each seed is a test of its own and can be run alone through LIVES. The long limit is for the
// many rounds of syncing.
for (let seed = first; seed < first + count; seed++) {
  test(`a calendar that comes and goes, life ${seed}`, { timeout: 600_000 }, async () => {
    await using google = await startGoogleCalendar();
    const environment = environmentOf(google);
    // The seed is part of the addresses, so lives on the same server don't meet each other's
    // accounts. The cast is needed because map returns a list of unknown length, not a pair.
    const [ann, ben] = ["ann", "ben"].map((name) =>
      household(server, startHost, `${name}-${seed}@home.example`),
    ) as [ReturnType<typeof household>, ReturnType<typeof household>];
    const laptop = await ann.device("laptop", { environment });
    const desk = await ann.device("desk", { environment });
    const tablet = await ben.device("tablet", { environment });
    const devices = [laptop, desk, tablet];
    await share(laptop, desk, tablet, `ben-${seed}@home.example`);

    const random = randomFrom(seed);
    const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
    const connected = new Set<Device>();
    const titles: string[] = [];
    const deeds: string[] = [];
    // Holds the devices whose line is down, each with the function that restores it.
    const mends = new Map<Device, () => void>();
    const nameOf = (device: Device) => ["laptop", "desk", "tablet"][devices.indexOf(device)];

    const check = async () => {
      // All lines are mended first, since a device without one could not come to the same state as
      // the others.
      for (const mend of mends.values()) mend();
      mends.clear();
      // One connected device is enough for all events ever made, even those made by a device that
      // has disconnected since. With no connection left there must be none.
      const expected = connected.size > 0 ? [...titles].sort() : [];
      await eventually(async () => {
        for (const { page } of devices) await page.syncNow();
        // The first round of syncing brings each device what the others did, then the connected
        // ones turn to the calendar, and the second round spreads what they found.
        for (const device of connected) await device.page.mcpConnect(SERVER);
        for (const { page } of devices) await page.syncNow();
        for (const { page } of devices) {
          const writableTargets = await page.calendarTargets();
          const { defaultCalendarHome } = await page.settingsGet();
          const documents = await page.docsList({ type: "calendar-event" });
          const shown = dedupeCalendarDocs(documents, {
            defaultHome: defaultCalendarHome,
            writableTargets,
          });
          // Both sides are sorted as text, so "Event 10" comes before "Event 2" in either.
          expect(shown.map(({ title }) => title).sort()).toEqual(expected);
          // The comparison above would hide a double that dedupeCalendarDocs drops. Counting the
          // stored documents finds it.
          expect(documents).toHaveLength(expected.length);
        }
      });
    };

    try {
      for (let step = 0; step < 24; step++) {
        const device = pick(devices);
        const { page, deviceId } = device;
        // One number decides. A connected device disconnects below 0.35 and makes an event below
        // 0.65, and one that isn't connected connects below 0.7. After that, either loses its line
        // below 0.8 if it has one. Whatever is left restores the line and syncs.
        const deed = random();
        if (connected.has(device) && deed < 0.35) {
          deeds.push(`${nameOf(device)} disconnects`);
          await page.mcpRemove(SERVER);
          connected.delete(device);
        } else if (connected.has(device) && deed < 0.65) {
          const title = `Event ${step}`;
          deeds.push(`${nameOf(device)} makes ${title}`);
          // Each step has an hour of its own: step 3 starts four hours from now. No two events
          // share both title and time.
          const start = new Date(Date.now() + (step + 1) * 3_600_000).toISOString();
          const calendarId = pick(CALENDARS);
          await page.calendarCreate({ serverId: SERVER, calendarId, title, start });
          titles.push(title);
        } else if (!connected.has(device) && deed < 0.7) {
          deeds.push(`${nameOf(device)} connects`);
          await page.mcpOAuthConnect(SERVER);
          connected.add(device);
        } else if (deed < 0.8 && !mends.has(device)) {
          deeds.push(`${nameOf(device)} loses its line`);
          const fault = { status: 503 };
          mends.set(device, server.fail(/\/v1\//, fault, { times: 1e9, device: deviceId }));
        } else {
          deeds.push(`${nameOf(device)} has its line and syncs`);
          // Does nothing if the line was never down, so this branch is also a plain sync.
          mends.get(device)?.();
          mends.delete(device);
          await page.syncNow();
        }
        // Checks after steps 7, 15 and 23, so the last step is covered as well.
        if (step % 8 === 7) await check();
      }
    } catch (error) {
      // A seed alone says little, so the message lists all deeds up to the failure. The original
      // error is kept as the cause.
      throw new Error(`life ${seed}:\n${deeds.join("\n")}`, { cause: error });
    } finally {
      for (const home of [ann, ben]) await home.close();
    }
  });
}

/** Brings all three people into one workspace. */
async function share(laptop: Device, desk: Device, tablet: Device, email: string): Promise<void> {
  const made = await laptop.page.workspaceCreate({ name: "Home", shared: true });
  const { activeId } = made as { activeId: string };
  await laptop.page.sharedWorkspaceInvite(activeId, email);
  // The invitation takes a while to arrive. As long as there is none, the expectation throws and
  // eventually asks again.
  const invite = await eventually(async () => {
    const [found] = await tablet.page.sharedWorkspaceInvites();
    expect(found).toBeDefined();
    return found!;
  });
  await tablet.page.sharedWorkspaceAccept(invite.id);
  const joined = await eventually(async () => {
    // Both the inviting and the invited computer take a turn in each attempt, before the tablet's
    // list is read.
    for (const { page } of [laptop, tablet]) await page.sharedWorkspaceReconcile();
    const list = await tablet.page.workspacesList();
    const found = list.find(({ shared }) => shared?.status === "active");
    expect(found).toBeDefined();
    return found!;
  });
  // The tablet uses the id from its own list. The desk belongs to the same person as the laptop
  // and uses the laptop's id, trying until the workspace has reached it.
  await tablet.page.workspaceSwitch(joined.id);
  await eventually(() => desk.page.workspaceSwitch(activeId));
}
