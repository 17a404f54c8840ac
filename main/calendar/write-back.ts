// The servers' tools take their arguments in two styles, told apart by the name: "create-event"
// needs a calendar, local times with their time zone and repeat rules; "create_event" needs little
// more than a title and times.

import type {
  CalendarTarget,
  RemoteEventCreate,
  RemoteEventRef,
  RemoteEventUpdate,
} from "../../shared/calendar.ts";
import { addDaysKey } from "../../shared/day-keys.ts";
import {
  DAY_MS,
  deviceTimeZone,
  HOUR_MS,
  isDateOnly,
  MINUTE_MS,
  timeMs,
  toLocalIso,
  toLocalNaive,
} from "../../shared/time.ts";
import type { EachEntry } from "../../shared/events.ts";
import { parseJson, recordOf } from "../../shared/json.ts";
import type { Connections, McpConnectionLike } from "../connections/types.ts";
import { PluginError } from "../lib/errors.ts";
import type { NormalizedEvent } from "./mirror-documents.ts";
import { basicUtc, googleInstanceId, seriesIdOf } from "./google/recurrence.ts";
import {
  canListCalendars,
  CREATE_TOOLS,
  firstText,
  isCalendarServer,
  listCalendars,
  parseCalendarEvents,
  resolveTool,
} from "./calendar-servers.ts";

const UPDATE_TOOLS = ["update_event", "update-event"] as const;
const DELETE_TOOLS = ["delete_event", "delete-event"] as const;

/**
 * The server part needs at least one character, and the end is anchored, so "create_events"
 * doesn't match.
 */
const CALENDAR_WRITE_TOOL = /^mcp__.+__(create|update|delete)[-_]event$/;

export function isMcpCalendarWriteTool(toolName: string): boolean {
  return CALENDAR_WRITE_TOOL.test(toolName);
}

type EventToCreate = Omit<RemoteEventCreate, "calendarId"> & { calendarId?: string };

/** Returns the event as the server will list it, if known; for a series, its first occurrence. */
export async function createRemoteEvent(
  host: Connections,
  input: EventToCreate,
  { allowDuplicates = false } = {},
): Promise<{ id?: string; event?: NormalizedEvent }> {
  const connection = requireCalendar(host, input.serverId);
  const tool = resolveTool(connection, CREATE_TOOLS) as string;
  const { label } = connection.config;
  // The arguments for "create_event" have no place for notes or a repeat. Without this check they
  // would be dropped silently and the event made without them.
  if (!isHyphenStyle(tool) && (input.notes || input.recur)) {
    throw new PluginError(
      `${label} takes events without notes and without a repeat. Leave them out, or choose another calendar.`,
    );
  }
  const args = createArgs(tool, input);
  // The flag is sent only if the tool's schema declares it; otherwise the event is created without
  // it.
  if (allowDuplicates && takes(connection, tool, "allowDuplicates")) args.allowDuplicates = true;
  const answer = await connection.callTool(tool, args);
  const id = createdEventId(answer);
  // An answer without an id isn't an error: the call went through, but the caller can't tell which
  // event it made.
  return id === undefined ? {} : { id, event: listedEvent(id, input, answer) };
}

/**
 * Later spreads win: the input comes first, then whatever the server reported about the event,
 * then the id. If the answer holds no readable event, the input alone describes it.
 */
function listedEvent(id: string, input: EventToCreate, answer: unknown): NormalizedEvent {
  const { start, recur, ...fields } = input;
  const [made] = parseCalendarEvents([recordOf(recordOf(answer).event)]) ?? [];
  const time = isDateOnly(start) ? { date: start } : { dateTime: start };
  // A server lists each occurrence of a series under its own id, so the series id from the answer
  // wouldn't match. The first occurrence's id is worked out from the series id, the start and the
  // time zone.
  return {
    ...fields,
    start,
    ...made,
    id: recur ? googleInstanceId(id, time, deviceTimeZone()) : id,
  };
}

function takes({ tools }: McpConnectionLike, toolName: string, argument: string): boolean {
  const schema = tools.find(({ name }) => name === toolName)?.inputSchema;
  return Object.hasOwn(recordOf(recordOf(schema).properties), argument);
}

/** Returns the event's id. If a series was cut in two, it is the id of the new part. */
export async function updateRemoteEvent(
  host: Connections,
  input: RemoteEventUpdate,
): Promise<string> {
  const connection = requireCalendar(host, input.serverId);
  const tool = resolveTool(connection, UPDATE_TOOLS);
  if (!tool) throw new Error(`Server "${input.serverId}" has no update-event tool`);
  // This must come before the call: a tool that doesn't know the argument might change a single
  // occurrence where more was asked for.
  if (input.reach) requireReach(connection, tool, "modificationScope");
  const answer = await connection.callTool(tool, updateArgs(tool, input));
  // An answer that names no event means that the id is still the one passed in.
  return createdEventId(answer) ?? input.eventId;
}

export async function deleteRemoteEvent(host: Connections, event: RemoteEventRef): Promise<void> {
  const connection = requireCalendar(host, event.serverId);
  const tool = resolveTool(connection, DELETE_TOOLS);
  if (!tool) throw new Error(`Server "${event.serverId}" has no delete-event tool`);
  // The check applies to a whole series too, although deleting one sends only the series id and no
  // date.
  if (event.reach) requireReach(connection, tool, "futureStartDate");
  await connection.callTool(tool, deleteArgs(tool, event));
}

function requireReach(connection: McpConnectionLike, tool: string, argument: string): void {
  if (takes(connection, tool, argument)) return;
  throw new PluginError(
    `${connection.config.label} changes one time of a series at once. The user can change the series in that calendar itself.`,
  );
}

function requireCalendar(host: Connections, serverId: string): McpConnectionLike {
  const connection = host.get(serverId);
  // An unknown server id gives the same error as a lost connection, since there is no status to
  // read.
  if (connection?.status !== "connected") {
    throw new Error(`Calendar server "${serverId}" is not connected`);
  }
  if (!isCalendarServer(connection)) throw new Error(`Server "${serverId}" is not a calendar`);
  return connection;
}

// ---- Calendars that can be written to

export function writableCalendarTargets(
  host: Connections,
  sourceKeyOf: (serverId: string) => string | undefined = () => undefined,
): Promise<CalendarTarget[]> {
  const servers = host
    .list()
    .filter((connection) => connection.status === "connected" && isCalendarServer(connection));
  // The targets keep the order of the servers. If one of them is rejected, the whole result is.
  return Promise.all(
    servers.map(async (connection) => {
      const target = await targetOf(connection);
      const sourceKey = sourceKeyOf(target.serverId);
      return { ...target, ...(sourceKey && { sourceKey }) };
    }),
  );
}

async function targetOf(connection: McpConnectionLike): Promise<CalendarTarget> {
  const serverId = connection.config.id;
  const listed = await listCalendars(connection);
  if (listed.length) return { serverId, calendars: listed.filter(({ readOnly }) => !readOnly) };
  return {
    serverId,
    calendars: [{ id: "primary", name: "Primary", primary: true }],
    ...(canListCalendars(connection) && { standIn: true }),
  };
}

export function defaultCalendarOf(target: CalendarTarget | undefined): string | undefined {
  if (!target || target.standIn) return undefined;
  return target.calendars.find(({ primary }) => primary)?.id;
}

// ---- Arguments of the servers' tools

function isHyphenStyle(toolName: string): boolean {
  return toolName.includes("-");
}

/** Fields that are undefined aren't sent. */
type EventArguments = EachEntry<unknown> & Record<string, unknown>;

export function createArgs(toolName: string, input: EventToCreate): EventArguments {
  const { calendarId, title, start, end, location, notes } = input;
  const { recur, recurInterval, recurUntil } = input;
  // This style gets the times exactly as they were passed in, without conversion and without a
  // default end.
  if (!isHyphenStyle(toolName)) return { title, start, end, location };
  return {
    calendarId,
    summary: title,
    start: wallClock(start),
    end: end ? wallClock(end) : withDefaultEnd(start),
    timeZone: deviceTimeZone(),
    location,
    description: notes,
    ...(recur && { recurrence: [rruleOf(recur, recurInterval, recurUntil, isDateOnly(start))] }),
  };
}

/**
 * Unlike for a new event, a missing end isn't filled in, so moving only the start sends no end. An
 * empty location is sent and clears the place.
 */
export function updateArgs(toolName: string, input: RemoteEventUpdate): EventArguments {
  const { calendarId, eventId, title, start, end, location, reach } = input;
  if (!isHyphenStyle(toolName)) return { id: eventId, title, start, end, location };
  return {
    calendarId,
    eventId,
    timeZone: deviceTimeZone(),
    summary: title,
    start: start && wallClock(start),
    end: end && wallClock(end),
    location,
    ...(reach === "series" && { modificationScope: "all" }),
    ...(typeof reach === "object" && {
      modificationScope: "thisAndFollowing",
      futureStartDate: reach.from,
    }),
  };
}

function deleteArgs(
  toolName: string,
  { calendarId, eventId, reach }: RemoteEventRef,
): Record<string, unknown> {
  if (!isHyphenStyle(toolName)) return { id: eventId };
  // The event id may be that of one occurrence, so a whole series is deleted through the series id
  // derived from it. With a start date, the occurrence's id is kept and the date says from where
  // on to delete.
  if (reach === "series") return { calendarId, eventId: seriesIdOf(eventId) };
  return { calendarId, eventId, ...(reach && { futureStartDate: reach.from }) };
}

/** A day stays as it is; any other time is converted to this device's time zone. */
function wallClock(value: string): string {
  const ms = timeMs(value);
  // A text that can't be read as a time is passed on unchanged.
  return isDateOnly(value) || Number.isNaN(ms) ? value : wallText(ms);
}

/** When the clocks are set back, an hour comes twice. Only the offset tells the two apart. */
function wallText(ms: number): string {
  const offsetMs = (atMs: number) => new Date(atMs).getTimezoneOffset() * MINUTE_MS;
  // getTimezoneOffset falls as local time moves ahead of UTC: in Berlin it is -120 in summer and
  // -60 in winter. Comparing a day later with a day earlier gives +60 minutes around the autumn
  // change, -60 around the spring one and 0 otherwise.
  const setBackMs = offsetMs(ms + DAY_MS) - offsetMs(ms - DAY_MS);
  // The time is in the repeated hour if the change lies within that distance of it. On 31 October
  // 2027 in Berlin, 00:30Z has 23:30Z in summer time before it and 01:30Z in winter time after it,
  // so it gets an offset. For 02:00Z both sides are in winter time, so it gets none.
  const comesTwice = setBackMs > 0 && offsetMs(ms - setBackMs) !== offsetMs(ms + setBackMs);
  return comesTwice ? toLocalIso(ms) : toLocalNaive(ms);
}

function withDefaultEnd(start: string): string {
  if (isDateOnly(start)) return addDaysKey(start, 1);
  const ms = timeMs(start);
  // The hour is added to the instant and not to the local text, so it stays a real hour across a
  // clock change: 01:30 on the spring night in Berlin ends at 03:30.
  return Number.isNaN(ms) ? start : wallText(ms + HOUR_MS);
}

export function rruleOf(
  recur: string,
  interval: number | undefined,
  until: string | undefined,
  allDay: boolean,
): string {
  const parts = [`RRULE:FREQ=${recur.toUpperCase()}`];
  // Repeating at every step is the default of a repeat rule, so only larger intervals are written
  // out.
  if (interval && interval > 1) parts.push(`INTERVAL=${interval}`);
  // Only a plain day sets a limit. With any other text the rule has no end.
  if (until && isDateOnly(until)) {
    // UNTIL is inclusive, so the local day's last second keeps an occurrence late on that day. The
    // time has no offset and is therefore read on the device's clock before it is converted to
    // UTC.
    const lastSecond = basicUtc(timeMs(`${until}T23:59:59`));
    parts.push(`UNTIL=${allDay ? until.replaceAll("-", "") : lastSecond}`);
  }
  return parts.join(";");
}

export function createdEventId(result: unknown): string | undefined {
  const answer = recordOf(typeof result === "string" ? parseJson(result) : result);
  // The event may be nested under "event" or be the answer itself. The second check is for null,
  // whose type is "object" as well.
  const event = typeof answer.event === "object" && answer.event ? recordOf(answer.event) : answer;
  return firstText([event.id, event.eventId]);
}
