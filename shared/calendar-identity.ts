// One event may be stored once for each connected calendar that shows it. These rules tell which
// copy to show. Host and screens must pick the same one.

import type { CalendarHome, CalendarTarget } from "./calendar.ts";
import type { Document } from "./documents.ts";
import { EVENT_TYPE } from "./events.ts";
import { filled } from "./json.ts";
import { isDateOnly, timeMs } from "./time.ts";

/** This id is used for all calendars of a server that couldn't list them. */
const STAND_IN = "primary";

/** Another stored copy of a shown event. */
export interface EventAlias {
  id: string;
  serverId?: string;
  calendarId?: string;
}

export type DedupedEvent = Document & { aliases?: EventAlias[] };

export interface CalendarPreference {
  defaultHome?: CalendarHome;
  writableTargets?: readonly CalendarTarget[];
}

export function canWriteCalendarEvent(
  targets: readonly CalendarTarget[],
  event: { serverId?: unknown; calendarId?: unknown; sourceKey?: unknown },
): boolean {
  const target = targets.find(({ serverId }) => serverId && serverId === event.serverId);
  if (!target) return false;
  // On another device the same server id may stand for another server, so the account counts too.
  const { sourceKey = event.sourceKey } = target;
  if (!event.calendarId) return !event.sourceKey || event.sourceKey === sourceKey;
  return target.calendars.some(({ id }) => id === event.calendarId || id === STAND_IN);
}

/** A server that couldn't list its calendars just now keeps those it had before. */
export function mergeWriteTargets(
  known: readonly CalendarTarget[],
  answer: readonly CalendarTarget[],
): CalendarTarget[] {
  return answer.map(
    (target) =>
      (target.standIn && known.find(({ serverId }) => serverId === target.serverId)) || target,
  );
}

/** The list to remember: the merged one, and servers that are still connected but didn't answer. */
export function rememberedWriteTargets(
  known: readonly CalendarTarget[],
  merged: readonly CalendarTarget[],
  listed: readonly string[],
): CalendarTarget[] {
  const answered = new Set(merged.map(({ serverId }) => serverId));
  const silent = known.filter(
    ({ serverId }) => !answered.has(serverId) && listed.includes(serverId),
  );
  return [...merged, ...silent];
}

export function answeredInFull(answer: readonly CalendarTarget[]): boolean {
  return !answer.some((target) => target.standIn);
}

/** Mirrored documents with the same key are copies of one event. */
function calendarIdentityKey(document: Document): string {
  const { title, data } = document;
  const start = instantKey(filled(data.start));
  const iCalUID = filled(data.iCalUID);
  // The occurrences of a series share the id and differ in their start.
  if (iCalUID) return `ical:${iCalUID.toLowerCase()}|${start}`;
  return `fp:${title.trim().toLowerCase()}|${start}|${instantKey(filled(data.end))}`;
}

function instantKey(value: string | undefined): string {
  if (!value || isDateOnly(value)) return value ?? "";
  const ms = timeMs(value);
  return Number.isNaN(ms) ? value : String(ms);
}

/** How much the user would rather see this copy than another; the highest wins. */
function preferenceScore(document: Document, preference: CalendarPreference): number {
  const { defaultHome, writableTargets } = preference;
  const serverId = filled(document.data.serverId);
  const calendarId = filled(document.data.calendarId);
  const writable =
    writableTargets !== undefined && canWriteCalendarEvent(writableTargets, document.data);
  // Somebody who was once in the workspace can have left a copy that leads to another event.
  const isOwn = writableTargets?.some(
    (target) =>
      target.sourceKey &&
      target.serverId === serverId &&
      target.sourceKey === document.data.sourceKey,
  );
  const score = (writable ? 50 : 0) + (isOwn ? 400 : 0);

  if (defaultHome?.kind !== "mcp" || defaultHome.serverId !== serverId) return score;
  if (defaultHome.calendarId === (calendarId ?? STAND_IN)) return score + 300;
  // On another device, the connection with this id may belong to somebody else's account.
  const hasAnswered = writableTargets?.some((target) => target.serverId === serverId);
  return !hasAnswered || writable ? score + 200 : score;
}

/** Keeps one document for each event, ordered by start. It lists the event's other copies. */
export function dedupeCalendarDocs(
  documents: readonly Document[],
  preference: CalendarPreference = {},
): DedupedEvent[] {
  // Most events are the user's own, and those have no copies.
  const mirrored = documents.filter(({ type }) => type !== EVENT_TYPE);
  const groups = [...Map.groupBy(mirrored, calendarIdentityKey).values()];
  const copiesOf = new Map(groups.map((copies) => [copies[0], copies]));
  return documents
    .flatMap((document): { event: DedupedEvent; startMs: number }[] => {
      const copies = document.type === EVENT_TYPE ? [document] : copiesOf.get(document);
      if (!copies) return [];
      const event = preferredCopy(copies, preference);
      const startMs = timeMs(filled(event.data.start) ?? "");
      return [{ event, startMs: Number.isNaN(startMs) ? Infinity : startMs }];
    })
    .sort((a, b) => (a.startMs === b.startMs ? 0 : a.startMs - b.startMs))
    .map(({ event }) => event);
}

function preferredCopy(copies: Document[], preference: CalendarPreference): DedupedEvent {
  if (copies.length === 1) return copies[0]!;
  const score = (copy: Document) => preferenceScore(copy, preference);
  const [best, ...others] = copies.toSorted((a, b) => score(b) - score(a));
  return { ...best!, aliases: others.map(aliasOf) };
}

function aliasOf({ id, data }: Document): EventAlias {
  const serverId = filled(data.serverId);
  const calendarId = filled(data.calendarId);
  return { id, ...(serverId && { serverId }), ...(calendarId && { calendarId }) };
}
