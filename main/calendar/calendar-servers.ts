// Any server that lists and creates events with one of the usual tool names counts as a calendar.

import type { RemoteCalendar } from "../../shared/calendar.ts";
import type { EachEntry } from "../../shared/events.ts";
import { filled, parseJson, recordOf } from "../../shared/json.ts";
import { hasZone } from "../../shared/time.ts";
import type { McpConnectionLike } from "../connections/types.ts";
import { decodeEntities, removeTags } from "../lib/html.ts";
import { withRetry, type RetrySeams } from "../lib/retry.ts";
import { zonedInstant } from "./google/zones.ts";
import type { NormalizedEvent } from "./mirror-documents.ts";

// The names of listing tools; the first one that the server has is used.
export const LIST_TOOLS = ["list_events", "list-events", "get_events"] as const;
export const CREATE_TOOLS = ["create_event", "create-event"] as const;
const LIST_CALENDARS_TOOLS = ["list-calendars", "list_calendars", "get_calendars"] as const;

const MAX_ATTEMPTS = 3;
const FIRST_RETRY_MS = 500;

type WithTools = Pick<McpConnectionLike, "tools">;

export function resolveTool<Name extends string>(
  { tools }: WithTools,
  candidates: readonly Name[],
): Name | undefined {
  // The order of the candidates decides, not the server's own order. A server with get_events and
  // list-events yields list-events, which comes earlier in LIST_TOOLS.
  return candidates.find((candidate) => tools.some(({ name }) => name === candidate));
}

export function listToolName(connection: WithTools): (typeof LIST_TOOLS)[number] | undefined {
  return resolveTool(connection, LIST_TOOLS);
}

export function isCalendarServer(connection: WithTools): boolean {
  return Boolean(listToolName(connection) && resolveTool(connection, CREATE_TOOLS));
}

export function canListCalendars(connection: WithTools): boolean {
  return resolveTool(connection, LIST_CALENDARS_TOOLS) !== undefined;
}

export async function listCalendars(connection: McpConnectionLike): Promise<RemoteCalendar[]> {
  const tool = resolveTool(connection, LIST_CALENDARS_TOOLS);
  if (!tool) return [];
  // This call is tried once, without callToolWithRetry. A failure gives the same empty list as a
  // missing tool, so callers can't tell either from an account without calendars.
  try {
    return parseCalendars(await connection.callTool(tool, {}));
  } catch {
    return [];
  }
}

export function callToolWithRetry(
  connection: McpConnectionLike,
  toolName: string,
  args: Record<string, unknown>,
  seams?: RetrySeams,
): Promise<unknown> {
  // Servers report a passing problem like a permanent one, so the call is repeated in any case.
  const call = () =>
    connection.callTool(toolName, args).catch((error: unknown) => {
      // The new Error itself carries just the message, without the type or extra fields of the
      // original. That one stays reachable through its cause.
      throw new Error(error instanceof Error ? error.message : String(error), { cause: error });
    });
  // MAX_ATTEMPTS includes the first call, so 3 attempts leave 2 retries.
  const retry = { retries: MAX_ATTEMPTS - 1, baseDelayMs: FIRST_RETRY_MS, jitterMs: 0 };
  return withRetry(call, retry, undefined, seams);
}

// ---- Reading answers

export function parseCalendars(result: unknown): RemoteCalendar[] {
  return (listIn(result, "calendars") ?? []).flatMap((entry) => {
    const { id, summary, name, title, backgroundColor, color, primary, accessRole } =
      recordOf(entry);
    if (typeof id !== "string" || !id) return [];
    const shownColor = firstText([backgroundColor, color]);
    // Blank names are skipped before the id steps in: an empty summary with the name "Team" gives
    // "Team". The keys primary and readOnly are present only when true.
    return [
      {
        id,
        name: firstText([summary, name, title].filter(Boolean)) ?? id,
        color: shownColor,
        ...(primary === true && { primary }),
        ...((accessRole === "reader" || accessRole === "freeBusyReader") && { readOnly: true }),
      },
    ];
  });
}

/** The events of an answer; undefined if the answer contains no list. */
export function parseCalendarEvents(result: unknown): NormalizedEvent[] | undefined {
  // An entry that normalizeEvent can't use becomes an empty array here and vanishes, while the
  // other events are kept.
  return listIn(result, "events")?.flatMap((entry) => normalizeEvent(entry) ?? []);
}

export function unreadCalendars(result: unknown): string[] {
  return (listIn(result, "unread") ?? []).flatMap((entry) => {
    const { calendarId } = recordOf(entry);
    return typeof calendarId === "string" ? [calendarId] : [];
  });
}

/** Google stores descriptions as HTML, while others write things like "Bob <bob@example.org>". */
function notesText(description: string): string {
  // Text counts as HTML if it has a closing tag or an opening br, p or li. A mail address in angle
  // brackets is neither, so such text is only trimmed.
  if (!/<\/[a-z][\w-]*>|<(?:br|p|li)[\s/>]/i.test(description)) return description.trim();
  // Line breaks must go in before the tags are removed, or the paragraphs "One" and "Two" would
  // join as "OneTwo".
  const lines = description.replace(/<(br|\/p|\/div|\/li)\b[^>]*>/gi, "\n");
  // Entities are decoded last, so an escaped angle bracket ends up as text and isn't taken for a
  // tag.
  return decodeEntities(removeTags(lines)).trim();
}

function normalizeEvent(raw: unknown): NormalizedEvent | undefined {
  const entry = recordOf(raw);
  const { id, title, summary, calendarId, uid, description } = entry;
  const start = timeOf(entry.start);
  const end = timeOf(entry.end);
  if (typeof id !== "string" || start === undefined) return undefined;
  // A uid that merely repeats the id adds nothing: with id "7" and uid "7", iCalUID stays
  // undefined unless one of the other two fields has text.
  const iCalUID = firstText([entry.iCalUID, entry.icalUID, uid === id ? undefined : uid]);
  const entries: EachEntry<string | undefined> = { location: filled(entry.location) };
  return {
    id,
    title: firstText([title, summary]) ?? "(untitled)",
    start,
    end,
    ...entries,
    ...(typeof description === "string" && { notes: notesText(description) }),
    ...(typeof calendarId === "string" && { calendarId }),
    iCalUID,
  };
}

/** The time as text. Some servers give local times with the time zone beside them. */
function timeOf(value: unknown): string | undefined {
  const { dateTime, date, timeZone } = recordOf(value);
  // A local 09:00 with a zone beside it goes through zonedInstant. If dateTime already has a zone,
  // timeZone is ignored and the text is returned unchanged.
  if (typeof dateTime === "string" && typeof timeZone === "string" && !hasZone(dateTime)) {
    return zonedInstant(dateTime, timeZone);
  }
  return firstText([value, dateTime, date]);
}

/** The list in an answer, wherever the server puts it. */
function listIn(result: unknown, field: string): unknown[] | undefined {
  const answer = typeof result === "string" ? parseJson(result) : result;
  // The places are tried in this order. An empty array counts as found, so the search ends there.
  const lists = [answer, recordOf(answer)[field], recordOf(recordOf(answer).data)[field]];
  return lists.find((list) => Array.isArray(list)) as unknown[] | undefined;
}

/**
 * An empty string counts as text and ends the search, which is why parseCalendars filters the
 * names first.
 */
export function firstText(values: readonly unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === "string");
}
