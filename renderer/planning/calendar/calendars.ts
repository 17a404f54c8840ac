// The calendars in the list beside the events.

import { canWriteCalendarEvent } from "../../../shared/calendar-identity.ts";
import type { CalendarHome, CalendarTarget } from "../../../shared/calendar.ts";
import type { Document } from "../../../shared/documents.ts";
import { EVENT_TYPE } from "../../../shared/events.ts";
import { textOf } from "../../../shared/json.ts";
import { tagColor } from "../../lib/tags.ts";

/**
 * Contains no "::", so `parseTargetKey` reads it back as local.
 */
const LOCAL_KEY = "local";
const LOCAL_COLOR = "var(--accent)";

export interface SidebarCalendar {
  key: string;
  name: string;
  color: string;
  editable: boolean;
  /** The calendar is connected only on other devices of this user. */
  isElsewhere?: boolean;
}

export interface CreateTarget {
  /** Identifies the server and the calendar, see `targetKey`. */
  key: string;
  name: string;
  color: string;
}

export function targetKey(home: CalendarHome): string {
  return home.kind === "local" ? LOCAL_KEY : `${home.serverId}::${home.calendarId}`;
}

/** Splits a key into server and calendar. The calendar's id may contain the separator too. */
export function parseTargetKey(key: string): CalendarHome {
  // The first separator counts: "s1::a::b" gives server "s1" and calendar "a::b", so a server's id
  // must not contain "::" itself. No separator (-1) or nothing before it (0) means local.
  const at = key.indexOf("::");
  if (at <= 0) return { kind: "local" };
  return { kind: "mcp", serverId: key.slice(0, at), calendarId: key.slice(at + 2) };
}

/** Only accepts a colour. Otherwise others could add a style here that loads a picture. */
function shownColor(color: unknown, key: string): string {
  // The pattern has to match the whole text, so a colour name followed by a `url(...)` fails too.
  return /^(#[\da-f]{3,8}|[a-z]+|(rgb|hsl)a?\([\d\s.,%/]+\))$/i.test(textOf(color))
    ? textOf(color)
    : tagColor(key);
}

/**
 * Unlike the result of `targetKey`, this has no server in front, so the two kinds of key can't be
 * compared.
 */
export function calKey({ type, data }: Pick<Document, "type" | "data">): string {
  if (type === EVENT_TYPE) return LOCAL_KEY;
  return textOf(data.calendarId) || textOf(data.serverId) || "calendar";
}

export function calendarsFrom(
  documents: readonly Pick<Document, "type" | "data">[],
  targets: readonly CalendarTarget[],
  elsewhere: readonly string[] = [],
): SidebarCalendar[] {
  const connected = new Map<string, SidebarCalendar>();
  for (const document of documents) {
    const key = calKey(document);
    // The first document of a calendar supplies its name, colour and rights, and later ones are
    // skipped. Local events need no entry, because their calendar is put first in the list even
    // without documents.
    if (document.type === EVENT_TYPE || connected.has(key)) continue;
    const { calendarName, color, sourceKey } = document.data;
    connected.set(key, {
      key,
      name: textOf(calendarName) || "Calendar",
      color: shownColor(color, key),
      editable: canWriteCalendarEvent(targets, document.data),
      ...(elsewhere.includes(textOf(sourceKey)) && { isElsewhere: true }),
    });
  }
  const byName = [...connected.values()].sort((a, b) => a.name.localeCompare(b.name));
  return [{ key: LOCAL_KEY, name: "Personal", color: LOCAL_COLOR, editable: true }, ...byName];
}

export function createTargets(targets: readonly CalendarTarget[]): CreateTarget[] {
  // The fallback colour comes from the calendar's id, as in `calendarsFrom` for documents that
  // have one, so both lists show the same colour.
  const connected = writable(targets).map(({ key, id, name, color }) => ({
    key,
    name,
    color: shownColor(color, id),
  }));
  return [...connected, { key: LOCAL_KEY, name: "Personal", color: LOCAL_COLOR }];
}

const writable = (targets: readonly CalendarTarget[]) =>
  targets.flatMap(({ serverId, calendars }) =>
    calendars.map((calendar) => ({
      ...calendar,
      key: targetKey({ kind: "mcp", serverId, calendarId: calendar.id }),
    })),
  );

export function defaultTarget(home: CalendarHome, targets: readonly CalendarTarget[]): string {
  if (home.kind === "local") return LOCAL_KEY;
  const calendars = writable(targets);
  // The saved calendar wins, then the first one marked primary, then the first of all. If the
  // saved one is gone, another connected calendar takes its place, and the local one only if none
  // is left.
  const chosen =
    calendars.find(({ key }) => key === targetKey(home)) ??
    calendars.find(({ primary }) => primary) ??
    calendars[0];
  return chosen?.key ?? LOCAL_KEY;
}
