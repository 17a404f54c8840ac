// Simulates Google Calendar on a local port: its consent page, its tokens, and the parts of its API
// that read and write calendars. It refuses what Google refuses. Series are repeated by a separate
// library, so a wrong rule gives wrong days. Any request can be made to fail, before or after it
// was carried out.

import { randomUUID } from "node:crypto";
import { globSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import type { calendar_v3 } from "@googleapis/calendar";
import rrule from "rrule";
import { googleCalendarConfig } from "../../main/calendar/google/config.ts";

/**
 * Serves sign-in and token requests first, then treats all other requests as API calls, which need
 * a token that was issued here and not yet expired. Each calendar has one map of records, filled
 * by inserts and changed by patches and deletions. A series is stored once and expanded by
 * `occurrences` at every read, so a single occurrence gets its own record only when it is changed
 * or cancelled. Times are compared as instants, but rules are repeated in local time, and the
 * helpers at the end convert between the two. A `Refused` thrown at any depth of `serve` becomes
 * an error answer.
 */
export type GoogleRecord = calendar_v3.Schema$Event;
type Time = calendar_v3.Schema$EventDateTime;

/**
 * A status to answer with. "cut" closes the connection without doing anything, and "lost" does so
 * after carrying out the request.
 */
export type Fault = number | "cut" | "lost" | undefined;

const API = "/calendar/v3";
/**
 * `connectGoogle` stores this value and the server starts out expecting it, so a stored sign-in
 * can be refreshed until a test changes `state.refreshToken`.
 */
const REFRESH_TOKEN = "refresh-1";
const DAY_MS = 86_400_000;

export class Refused extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/**
 * Stores an earlier sign-in in a closed profile, for one workspace or for all. The machine may have
 * no keychain, and then a new sign-in isn't possible.
 */
export function connectGoogle(profile: string, workspaceId = "*"): void {
  // At least one workspace must already have its database, because the folder of the first match
  // receives both files.
  const pattern = `accounts/*/workspaces/${workspaceId}/documents.db`;
  const [documents] = globSync(pattern, { cwd: profile });
  const folder = join(profile, dirname(documents!));
  const value = Buffer.from(REFRESH_TOKEN).toString("base64");
  const credentials = { "google-calendar.refresh": { enc: false, value } };
  writeFileSync(join(folder, "mcp.json"), JSON.stringify([googleCalendarConfig()]));
  writeFileSync(join(folder, "mcp-credentials.json"), JSON.stringify(credentials));
}

/**
 * Resolves once the server is listening. The returned `state`, `calendars`, `events` and
 * `requests` are the live objects, so what a test changes in them counts from the next request.
 */
export async function startGoogleCalendar() {
  const calendars: calendar_v3.Schema$CalendarListEntry[] = [
    { id: "ann@example.org", summary: "ann@example.org", primary: true, accessRole: "owner" },
    { id: "team@group.calendar", summary: "Work", summaryOverride: "Team", accessRole: "writer" },
    { id: "holidays@group.calendar", summary: "Holidays", accessRole: "reader" },
  ];
  /**
   * The events by calendar and id. Occurrences that differ from the rule are stored beside their
   * series.
   */
  const events = new Map<string, Map<string, GoogleRecord>>();
  const requests: { method: string; path: string; body?: GoogleRecord }[] = [];
  const state = {
    /** Decides for each request whether it fails. */
    fault: (_method: string, _path: string): Fault => undefined,
    refreshToken: REFRESH_TOKEN,
    pageSize: 2500,
    user: "agrees" as "agrees" | "declines",
  };
  // Several tokens can be valid at once. The `expires_in` in the answer has no effect here: a
  // token ends only through `expireAccess`.
  const accessTokens = new Set<string>();

  const server = createServer((request, response) => void answer(request, response));
  // Port 0 lets the system pick a free port, so the address is known only after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const target = new URL(request.url!, url);
    let text = "";
    for await (const chunk of request) text += String(chunk);
    const json = (status: number, body?: unknown) =>
      void response
        .writeHead(status, { "content-type": "application/json" })
        .end(body === undefined ? undefined : JSON.stringify(body));

    if (target.pathname === "/o/oauth2/v2/auth") {
      // No page is shown. The browser is sent straight back with `state` unchanged, so that the
      // caller can match the answer to its request.
      const back = new URL(target.searchParams.get("redirect_uri")!);
      back.searchParams.set("state", target.searchParams.get("state")!);
      if (state.user === "agrees") back.searchParams.set("code", "consent");
      else back.searchParams.set("error", "access_denied");
      return void response.writeHead(302, { location: back.href }).end();
    }
    if (target.pathname === "/token") {
      const form = new URLSearchParams(text);
      const isRefresh = form.get("grant_type") === "refresh_token";
      // A test ends the sign-in by changing `state.refreshToken`: the token that the application
      // holds then no longer matches.
      if (isRefresh && form.get("refresh_token") !== state.refreshToken) {
        return json(400, { error: "invalid_grant" });
      }
      const token = randomUUID();
      accessTokens.add(token);
      return json(200, {
        access_token: token,
        expires_in: 3600,
        ...(!isRefresh && { refresh_token: state.refreshToken }),
      });
    }

    // Decoded, because calendar ids contain "@", which may arrive as "%40" and must match the
    // plain ids in `calendars`.
    const path = decodeURIComponent(target.pathname.slice(API.length));
    const body = text ? (JSON.parse(text) as GoogleRecord) : undefined;
    // Recorded before faults and tokens are checked, so failed attempts are listed too. Consent
    // and token requests never get here.
    requests.push({ method: request.method!, path, ...(body && { body }) });
    // "cut" and a status end the request before `serve`, so the data stays unchanged. "lost" is
    // looked at only after `serve` has succeeded; a refused request still gets its error answer.
    const fault = state.fault(request.method!, path);
    if (fault === "cut") return void request.socket.destroy();
    if (typeof fault === "number") {
      return json(fault, { error: { code: fault, message: `Made to fail with ${fault}` } });
    }
    const token = request.headers.authorization?.replace("Bearer ", "");
    if (!token || !accessTokens.has(token)) return json(401, { error: { message: "No token" } });

    try {
      const result = serve(request.method!, path, target.searchParams, body);
      if (fault === "lost") return void request.socket.destroy();
      json(result === undefined ? 204 : 200, result);
    } catch (error) {
      // Only refusals become answers. Other errors are mistakes in this code or in a test and
      // mustn't look like an answer from the API.
      if (!(error instanceof Refused)) throw error;
      json(error.status, { error: { code: error.status, message: error.message } });
    }
  }

  function serve(
    method: string,
    path: string,
    query: URLSearchParams,
    body: GoogleRecord | undefined,
  ): unknown {
    if (path === "/users/me/calendarList") return { items: calendars };
    if (path === "/colors") return { event: { 1: { background: "#a4bdfc" } }, calendar: {} };
    if (path === "/freeBusy") {
      return { calendars: { "ann@example.org": { busy: [{ start: "a", end: "b" }] } } };
    }
    const [calendarId, , eventId, part] = path.split("/").slice(2);
    return serveEvents(method, calendarId!, eventId, part, query, body);
  }

  function serveEvents(
    method: string,
    calendarId: string,
    eventId: string | undefined,
    part: string | undefined,
    query: URLSearchParams,
    body: GoogleRecord | undefined,
  ): unknown {
    const known = calendars.find(
      ({ id, primary }) => id === calendarId || (primary && calendarId === "primary"),
    );
    if (!known) throw new Refused(404, "Not Found");
    // Stored under the calendar's real id, so "primary" and the address lead to the same map.
    const own = events.get(known.id!) ?? new Map<string, GoogleRecord>();
    events.set(known.id!, own);

    if (part === "instances") {
      return page(inWindow(occurrences(own, find(own, eventId!)), query), query);
    }
    if (!eventId && method === "POST") return insert(own, body!);
    if (!eventId) return page(list(own, query), query);

    // This may be an occurrence that was only computed from its series. Storing it below under its
    // id is what makes it an exception, which `occurrences` then prefers to the computed one.
    const event = find(own, eventId);
    if (method === "GET") return event;
    if (method === "DELETE") {
      if (event.status === "cancelled") throw new Refused(410, "Resource has been deleted");
      // The record is kept as cancelled. If it were removed, the rule would produce the deleted
      // occurrence again.
      own.set(eventId, { ...event, status: "cancelled" });
      return undefined;
    }
    // The result is a new object, so a patch that `check` refuses leaves the stored event as it
    // was.
    const changed = merged(event, body!) as GoogleRecord;
    check(changed);
    Object.assign(changed, { start: stored(changed.start!), end: stored(changed.end!) });
    own.set(eventId, changed);
    return changed;
  }

  function insert(own: Map<string, GoogleRecord>, body: GoogleRecord): GoogleRecord {
    const id = body.id ?? randomUUID().replaceAll("-", "");
    if (!/^[a-v0-9]{5,1024}$/.test(id)) throw new Refused(400, "Invalid resource id value.");
    // Deleted events stay in the map, so their ids remain taken. A repeated insert with the same
    // id, such as after a lost answer, ends here instead of making a duplicate.
    if (own.has(id)) throw new Refused(409, "The requested identifier already exists.");
    // The body may replace the default status and `iCalUID`, but `id` comes last so that it equals
    // the map's key.
    const event = { status: "confirmed", iCalUID: `${id}@google.com`, ...body, id };
    check(event);
    Object.assign(event, { start: stored(event.start!), end: stored(event.end!) });
    own.set(id, event);
    return event;
  }

  function list(own: Map<string, GoogleRecord>, query: URLSearchParams): GoogleRecord[] {
    const property = query.get("privateExtendedProperty")?.split("=");
    const isWanted = (event: GoogleRecord) =>
      (!query.has("iCalUID") || event.iCalUID === query.get("iCalUID")) &&
      (!query.has("q") || event.summary?.includes(query.get("q")!)) &&
      (!property || event.extendedProperties?.private?.[property[0]!] === property[1]);
    const all = [...own.values()].filter(isWanted);
    if (query.get("singleEvents") !== "true") {
      return all.filter(({ status }) => status !== "cancelled" || query.has("showDeleted"));
    }
    // Stored exceptions are left out here because `occurrences` returns them with their series;
    // otherwise they would appear twice.
    const single = all
      .filter((event) => !event.recurringEventId && event.status !== "cancelled")
      .flatMap((event) => (event.recurrence?.length ? occurrences(own, event) : [event]));
    return inWindow(single, query).sort((a, b) => startOf(a) - startOf(b));
  }

  function page(items: GoogleRecord[], query: URLSearchParams) {
    // The token is the index of the next item. With 600 events and 250 per page, the tokens are
    // "250" and "500", and the third page has none.
    const from = Number(query.get("pageToken") ?? 0);
    // A test can lower `state.pageSize` to get several pages from a few events.
    const size = Math.min(state.pageSize, Number(query.get("maxResults") ?? 250));
    const next = from + size < items.length ? { nextPageToken: String(from + size) } : {};
    return { items: items.slice(from, from + size), ...next };
  }

  return {
    url,
    state,
    calendars,
    events,
    requests,
    /** All events of a calendar in a period, as the user sees them. */
    shown(from: string, to: string, calendarId = "ann@example.org") {
      // Reads the map directly, so it isn't recorded in `requests`, needs no token and can't be
      // made to fail.
      const query = new URLSearchParams({ singleEvents: "true", timeMin: from, timeMax: to });
      return list(events.get(calendarId) ?? new Map<string, GoogleRecord>(), query);
    },
    expireAccess: () => accessTokens.clear(),
    async [Symbol.asyncDispose]() {
      // `close` waits for open connections, and a client may keep idle ones, so they are ended
      // first.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

function find(own: Map<string, GoogleRecord>, id: string): GoogleRecord {
  const event = own.get(id);
  if (event) return event;
  // "abc12_20250106T080000Z" leads to the series "abc12". An exception has its own record and was
  // already found above.
  const series = own.get(id.replace(/_\d{8}(T\d{6}Z)?$/, ""));
  const occurrence = series?.recurrence && occurrences(own, series).find((one) => one.id === id);
  if (!occurrence) throw new Refused(404, "Not Found");
  return occurrence;
}

function inWindow(events: GoogleRecord[], query: URLSearchParams): GoogleRecord[] {
  const [min, max] = ["timeMin", "timeMax"].map((name) => {
    const value = query.get(name);
    if (value && !/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(Z|[+-]\d\d:\d\d)$/.test(value)) {
      throw new Refused(400, `Bad Request: ${name}`);
    }
    return value ? Date.parse(value) : undefined;
  });
  // An event that only overlaps the period counts, but not one that ends exactly at `timeMin` or
  // starts exactly at `timeMax`. A missing limit leaves that side open.
  return events
    .filter((event) => event.status !== "cancelled" || query.has("showDeleted"))
    .filter((event) => instantOf(event.end!) > (min ?? -Infinity))
    .filter((event) => startOf(event) < (max ?? Infinity));
}

/** Refuses events that Google would refuse. */
function check({ start, end, recurrence }: GoogleRecord): void {
  for (const time of [start, end]) {
    // True if both or neither are set. So a patch that turns a timed event into a whole day must
    // also set `dateTime` to null, or the merged time has both.
    if (!time?.date === !time?.dateTime) throw new Refused(400, "Invalid start or end time.");
    // An offset alone doesn't tell when the clocks change, so later occurrences couldn't be
    // placed.
    if (recurrence?.length && time!.dateTime && !time!.timeZone) {
      throw new Refused(400, "Missing time zone definition for start time.");
    }
  }
  if (!start!.date !== !end!.date) throw new Refused(400, "Start and end must both be days.");
  if (instantOf(end!) < instantOf(start!)) {
    throw new Refused(400, "The specified time range is empty.");
  }
  for (const line of recurrence ?? []) {
    if (!line.startsWith("RRULE:")) continue;
    const ends = line.match(/(UNTIL|COUNT)=[^;]*/g) ?? [];
    const isDayEnd = /UNTIL=\d{8}$/.test(ends[0] ?? "");
    // A rule may have `UNTIL` or `COUNT`, not both. `UNTIL` must be a plain day for whole-day
    // events and have a time for timed ones.
    if (ends.length > 1 || (ends[0]?.startsWith("UNTIL") && isDayEnd !== Boolean(start!.date))) {
      throw new Refused(400, "Invalid recurrence rule.");
    }
  }
}

/** Applies a patch to a record: fields are merged, and null deletes one. */
function merged(old: unknown, patch: unknown): unknown {
  // Arrays are replaced as a whole, so a patch with `recurrence` must contain all its lines.
  if (patch === null || typeof patch !== "object" || Array.isArray(patch)) return patch;
  const result = { ...(old as Record<string, unknown>) };
  for (const [key, value] of Object.entries(patch)) {
    if (value === null) delete result[key];
    else result[key] = merged(result[key], value);
  }
  return result;
}

/** All occurrences of a series, including those that were changed or cancelled. */
export function occurrences(own: Map<string, GoogleRecord>, series: GoogleRecord): GoogleRecord[] {
  const { start, end, recurrence } = series;
  const zone = start!.date ? "UTC" : start!.timeZone!;
  const lengthMs = instantOf(end!) - instantOf(start!);
  // For 09:00 in Berlin in January, the instant is 08:00Z but `first` is 09:00Z. The rule thus
  // stays at 09:00 local time, which is 07:00Z in July.
  const first = start!.date ? Date.parse(start!.date) : wallOf(instantOf(start!), zone);
  // The library only knows UTC. So it gets local times as if they were UTC, and they are converted
  // back.
  const asWall = (stamp: string) =>
    stamp.endsWith("Z")
      ? stampOf(wallOf(instantOfStamp(stamp), zone))
      : `${stamp.slice(0, 8)}${stamp.slice(8) || "T000000"}Z`;
  // Time zone parameters are dropped, since all stamps become local here. In Berlin in January, an
  // `UNTIL` ending in T080000Z becomes T090000Z, and a plain day gets T000000Z.
  const lines = recurrence!.map((line) =>
    line
      .replace(/^(EXDATE|RDATE)[^:]*:/, "$1:")
      .replace(/\b\d{8}(T\d{6}Z?)?\b/g, (stamp) => asWall(stamp)),
  );
  const rules = rrule.rrulestr([`DTSTART:${stampOf(first)}`, ...lines].join("\n"), {
    forceset: true,
  });
  // Rules may be endless, so nothing later than 800 days after the start is generated.
  const walls = rules.between(new Date(first - 1), new Date(first + 800 * DAY_MS), true);

  return walls.map((wall): GoogleRecord => {
    const ms = start!.date ? wall.getTime() : fromWall(wall.getTime(), zone);
    const time = (at: number): Time =>
      start!.date
        ? { date: new Date(at).toISOString().slice(0, 10) }
        : stored({ dateTime: new Date(at).toISOString(), timeZone: zone });
    // Made from the start that the rule gives, in UTC for timed events, so an occurrence keeps its
    // id when it is moved.
    const id = `${series.id}_${start!.date ? stampOf(ms).slice(0, 8) : stampOf(ms)}`;
    const { recurrence: _, ...rest } = series;
    const plain = { start: time(ms), end: time(ms + lengthMs), originalStartTime: time(ms) };
    // An exception replaces the computed occurrence completely, so later changes to the series
    // don't reach it. It's used only as long as the rule still gives its original start.
    return own.get(id) ?? { ...rest, ...plain, id, recurringEventId: series.id };
  });
}

/** Google returns every time with its offset. */
function stored(time: Time): Time {
  if (time.date) return time;
  const ms = instantOf(time);
  const wall = wallOf(ms, time.timeZone ?? "UTC");
  const minutes = Math.abs(wall - ms) / 60_000;
  // A difference of 330 minutes becomes "05" and "30". The sign is added below.
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60].map((value) =>
    String(value).padStart(2, "0"),
  );
  const text = new Date(wall).toISOString().slice(0, 19);
  return { ...time, dateTime: `${text}${wall < ms ? "-" : "+"}${hours}:${rest}` };
}

function startOf(event: GoogleRecord): number {
  return instantOf(event.start!);
}

function instantOf({ date, dateTime, timeZone }: Time): number {
  if (date) return Date.parse(date);
  // An offset in the text decides the instant, even if a time zone is given too.
  if (/(Z|[+-]\d\d:\d\d)$/.test(dateTime!)) return Date.parse(dateTime!);
  if (!timeZone) throw new Refused(400, "Missing time zone definition for start time.");
  return fromWall(Date.parse(`${dateTime}Z`), timeZone);
}

function stampOf(ms: number): string {
  return new Date(ms).toISOString().replace(/[-:]|\.\d+/g, "");
}

function instantOfStamp(stamp: string): number {
  return Date.parse(stamp.replace(/(....)(..)(..)T(..)(..)(..)Z/, "$1-$2-$3T$4:$5:$6Z"));
}

function wallOf(ms: number, zone: string): number {
  // The Swedish format is almost ISO: "2025-01-06 09:00:00". The result is local time read as if
  // it were UTC, so subtracting `ms` gives the zone's offset.
  const text = new Date(ms).toLocaleString("sv-SE", { timeZone: zone });
  return Date.parse(`${text.replace(" ", "T")}Z`);
}

/** The instant of a local time. A time that the clocks skip moves to later. */
function fromWall(wall: number, zone: string): number {
  // Around a clock change, the offsets a day before and a day after differ, and either may be the
  // right one.
  const offsets = [wall - DAY_MS, wall + DAY_MS].map((ms) => wallOf(ms, zone) - ms);
  // A candidate counts only if it converts back to the same local time. When the clocks go back,
  // 02:30 in Berlin fits both 00:30Z and 01:30Z, and the earlier is taken.
  const [found] = offsets.map((offset) => wall - offset).filter((ms) => wallOf(ms, zone) === wall);
  // When the clocks go forward, 02:30 in Berlin fits neither. The earlier offset of one hour gives
  // 01:30Z, which is 03:30 there.
  return found ?? wall - offsets[0]!;
}
