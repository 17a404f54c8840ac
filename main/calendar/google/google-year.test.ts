// A year in a calendar. Its owner plans here and on the phone, a partner's calendar shows some of
// the same events, one calendar disappears, and every fifth request fails.

import { expect, test } from "vitest";
import { DAY_MS } from "../../../shared/time.ts";
import { connectionsOf } from "../../../tests/stand-ins/calendar-server.ts";
import { startGoogleCalendar, type Fault } from "../../../tests/stand-ins/google-calendar.ts";
import { randomFrom } from "../../../tests/stand-ins/random.ts";
import { DocumentStore } from "../../documents/document-store.ts";
import { CalendarFacade } from "../calendar-facade.ts";
import { CalendarMirror } from "../calendar-mirror.ts";
import { GoogleCalendarConnection } from "./google-calendar.ts";

const OWN = "ann@example.org";
const PARTNER = "ben@example.org";
const GONE = "holidays@group.calendar";
const FAULTS: Fault[] = [429, 500, 503, "cut", "lost"];
/**
 * One test runs per seed, from 1 up to this number. The random choices of a year come from its
 * seed, which is part of the test's title.
 */
const YEARS = Number(process.env.CALENDAR_YEARS ?? 2);

/**
 * Pauses end at once, whatever their length, and nothing periodic runs by itself. Time passes only
 * where the test raises nowMs.
 */
const instant = {
  after: (_: number, run: () => void) => (setImmediate(run), () => {}),
  every: () => () => {},
};

for (let seed = 1; seed <= YEARS; seed++) {
  test(`year ${seed}: no event stands twice, none is lost, none vanishes when saved`, async () => {
    const random = randomFrom(seed);
    const chance = (share: number) => random() < share;
    const oneOf = <T>(all: readonly T[]) => all[Math.floor(random() * all.length)]!;
    let nowMs = Date.parse("2026-01-05T12:00:00Z");

    await using google = await startGoogleCalendar();
    google.calendars.push({ id: PARTNER, summary: "Ben", accessRole: "reader" });
    const own = new Map();
    const partners = new Map();
    google.events.set(OWN, own).set(PARTNER, partners);
    let isCalm = true;
    // The missing calendar fails even in calm times. Other requests fail one time in five, and
    // only while isCalm is false.
    google.state.fault = (_, path) => {
      // What happens to a meeting also happens in the calendars of its guests.
      for (const id of partners.keys()) partners.set(id, own.get(id));
      if (path.includes(GONE)) return 404;
      return !isCalm && chance(0.2) ? oneOf(FAULTS) : undefined;
    };
    // Keeps the path and query of a request but sends it to the local server.
    const send: typeof fetch = (input, init) => {
      const { pathname, search } = new URL(input);
      return fetch(google.url + pathname + search, init);
    };
    // The token is declared further down. That works because the function reads it only when
    // called, which is first needed by connect.
    const tokens = { accessToken: async () => token };
    const answer = await fetch(`${google.url}/token`, { method: "POST", body: "grant_type=code" });
    const { access_token: token } = (await answer.json()) as { access_token: string };
    const connection = new GoogleCalendarConnection({
      id: "google-calendar",
      label: "Google Calendar",
      tokens,
      fetch: send,
      seams: { now: () => nowMs, timers: instant },
    });
    await connection.connect();
    const store = new DocumentStore(":memory:");
    const host = connectionsOf([connection]);
    const mirror = new CalendarMirror({
      store,
      host,
      identity: () => ({ deviceId: "laptop", accountId: "ann", installId: "laptop" }),
      onError: () => {},
      now: () => nowMs,
      timers: instant,
    });
    const facade = new CalendarFacade({
      store,
      host,
      settings: {
        get: () => ({
          defaultCalendarHome: { kind: "mcp", serverId: "google-calendar", calendarId: OWN },
        }),
        update: () => {},
      },
      sourceKeyOf: mirror.sourceKeyOf,
      connectedElsewhere: () => [],
      resync: (serverId, written) => mirror.follow(serverId, written),
      onDocsChanged: () => {},
      onError: () => {},
    });
    await mirror.syncAllCalendars();

    /** Repeats a call after a failure, as everybody does. */
    const persist = async <T>(act: () => Promise<T>): Promise<T> => {
      // Attempts 0 to 20 are made, so the 21st failure is thrown. A failed attempt may already
      // have changed something, and the checks after each deed show whether the repeat left a
      // second copy.
      for (let attempt = 0; ; attempt++) {
        try {
          return await act();
        } catch (error) {
          if (attempt === 20) throw error;
        }
      }
    };
    const shown = () => store.list({ type: "calendar-event" });
    /** When each event should begin, by title. */
    const wanted = new Map<string, string>();
    // Gives a pair for every copy with that title, so a single expected pair rules out duplicates
    // and also a copy taken from the partner's calendar.
    const seen = (title: string) =>
      shown()
        .filter((copy) => copy.title === title)
        .map(({ data }) => [data.start, data.calendarId]);
    // A day from 3 days ago to 726 days ahead, so many events lie beyond the range that isNear
    // checks.
    const aTime = () =>
      new Date(nowMs + Math.floor(random() * 730 - 3) * DAY_MS).toISOString().slice(0, 10);

    for (let week = 0; week < 52; week++) {
      nowMs += 7 * DAY_MS;
      isCalm = false;
      for (let turn = 0; turn < 5; turn++) {
        // A change needs the id of a stored copy, so wanted events that the store doesn't show
        // can't be picked.
        const known = [...wanted.keys()].filter((title) => seen(title).length > 0);
        const deed = oneOf(["create", "create", "move", "delete", "elsewhere"]);
        if (deed === "create" || known.length === 0) {
          const [title, start] = [`Event ${seed}-${week}-${turn}`, aTime()];
          await persist(() => facade.create({ title, start, notes: `About ${title}` }));
          wanted.set(title, start);
          expect(seen(title), `${title} created for ${start}`).toEqual([[start, OWN]]);
          continue;
        }
        const title = oneOf(known);
        const copy = shown().find((each) => each.title === title)!;
        if (deed === "move") {
          const start = aTime();
          await persist(() => facade.update({ id: copy.id, start }));
          wanted.set(title, start);
          expect(seen(title), `${title} moved to ${start}`).toEqual([[start, OWN]]);
        } else if (deed === "delete") {
          await persist(() => facade.delete({ id: copy.id }));
          wanted.delete(title);
          expect(seen(title), `${title} deleted`).toEqual([]);
        } else if (chance(0.5)) {
          // The partner's copy comes either first or last.
          const id = copy.data.uid as string;
          partners.set(id, own.get(id));
        } else {
          // Deleted without the facade, as on the phone. The store learns of it only through a
          // later sync.
          own.delete(copy.data.uid);
          partners.delete(copy.data.uid);
          wanted.delete(title);
        }
      }
      // The order changes weekly, so the result must not depend on which calendar is read first.
      google.calendars.reverse();
      // This pass may fail in part, and its result isn't checked. The calm pass three minutes
      // later has to repair whatever it left.
      await mirror.syncAllCalendars();

      isCalm = true;
      nowMs += 3 * 60_000;
      await mirror.syncAllCalendars();
      const isNear = (start: string) => {
        const ms = Date.parse(start) - nowMs;
        return ms > -30 * DAY_MS && ms < 364 * DAY_MS;
      };
      const near = [...wanted].filter(([, start]) => isNear(start)).sort();
      const here = shown().map((event): [string, string] => [
        event.title,
        event.data.start as string,
      ]);
      // Comparing sorted lists finds missing, surplus and doubled events alike. Only the near
      // range counts here, while the server's own events are compared below whatever their date.
      expect(here.filter(([, start]) => isNear(start)).sort(), `week ${week}`).toEqual(near);
      const there = [...own.values()].filter(({ status }) => status !== "cancelled");
      expect(there.map(({ summary }) => summary).sort()).toEqual([...wanted.keys()].sort());
      // Nothing has changed since the last pass, so a true here would mean that the mirror
      // rewrites events without need.
      expect(await mirror.syncAllCalendars(), "a quiet pass changes nothing").toBe(false);
    }
    // The 404 has lasted all year, so the connection must still name this calendar although the
    // others work.
    expect(connection.error).toContain("Holidays");
  });
}
