// Calendar entries as documents hold them: the user's own, and copies of those on a
// connected calendar server.

import type { DayKey } from "./time.ts";

export const EVENT_TYPE = "event";
/** Written by the calendar mirror alone. */
export const CALENDAR_TYPE = "calendar-event";

export const EVENT_RECURS = ["daily", "weekly", "monthly", "yearly"] as const;
export type EventRecur = (typeof EVENT_RECURS)[number];

/**
 * The texts that people enter about an event besides its title and notes. The form, the popover,
 * the assistant's tools and scripts have whatever is listed here.
 */
export const EVENT_ENTRIES = [{ field: "location", label: "Location", sign: "📍" }] as const;
type EventEntry = (typeof EVENT_ENTRIES)[number]["field"];
export type EachEntry<Value> = Record<EventEntry, Value>;

/** Makes a record with a value for every entry, so that code which passes them on forgets none. */
export function eachEntry<Value>(valueOf: (field: EventEntry) => Value): EachEntry<Value> {
  const values = EVENT_ENTRIES.map(({ field }) => [field, valueOf(field)]);
  return Object.fromEntries(values) as EachEntry<Value>;
}

/** An empty text clears its field. */
export type EventChanges = Partial<EachEntry<string>> & { start?: string; end?: string };

export type EventData = Partial<EachEntry<string>> & {
  /** A day for an all-day entry, else an instant. */
  start: string;
  /** All-day: the day after the last one. */
  end?: string;
  allDay?: boolean;
  /** The event repeats from its start; event-rules.ts reads these. */
  recur?: EventRecur;
  recurInterval?: number;
  /** The last day an occurrence may start on. */
  recurUntil?: DayKey;
  /** Numbers of the occurrences deleted from the series; 0 is the first one. */
  recurSkip?: number[];
  /** The time zone in which the series repeats; when absent, the device's own. */
  recurZone?: string;
  /** For a single event that was edited out of a series: the id of that series. */
  seriesOf?: string;
  /** An older name of `recur`. */
  repeat?: EventRecur;
};

/** Merging takes all times, and all of a repeat's rule, from one version. Others are merged alone. */
const PART_OF: Record<Exclude<keyof EventData, EventEntry>, "times" | "rule" | "alone"> = {
  start: "times",
  end: "times",
  allDay: "times",
  recur: "rule",
  recurInterval: "rule",
  recurUntil: "rule",
  recurZone: "rule",
  recurSkip: "alone",
  seriesOf: "alone",
  repeat: "alone",
};

const fieldsOf = (part: string) =>
  Object.entries(PART_OF).flatMap(([field, its]) => (its === part ? [field] : []));

export const EVENT_WHOLES = [fieldsOf("times"), fieldsOf("rule")];

export type MirrorEventData = Partial<EachEntry<string>> & {
  /** The event's id on its server. */
  uid: string;
  /** The connection it came from. */
  serverId: string;
  /** The calendar account, which is the same on every device. Old copies lack it. */
  sourceKey?: string;
  start: string;
  end?: string;
  calendarId?: string;
  calendarName?: string;
  color?: string;
  /** The event's id in every calendar that shows it. */
  iCalUID?: string;
  /** The user has acknowledged it. */
  confirmed?: boolean;
  /** The account whose connection wrote the copy. */
  accountId?: string;
};
