// Calendar entries as documents hold them: the user's own, and copies of those on a
// connected calendar server.

import type { DayKey } from "./time.ts";

export const EVENT_TYPE = "event";
/** Written by the calendar mirror alone. */
export const CALENDAR_TYPE = "calendar-event";

export const EVENT_RECURS = ["daily", "weekly", "monthly", "yearly"] as const;
export type EventRecur = (typeof EVENT_RECURS)[number];

export type EventData = {
  /** A day for an all-day entry, else an instant. */
  start: string;
  /** All-day: the day after the last one. */
  end?: string;
  allDay?: boolean;
  location?: string;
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

/**
 * What each field belongs to. Merging takes all times, and all of a repeat's rule, from one
 * version. Entries also have to be in forms, in tools and on connected calendars.
 */
const PART_OF = {
  start: "times",
  end: "times",
  allDay: "times",
  location: "entry",
  recur: "rule",
  recurInterval: "rule",
  recurUntil: "rule",
  recurZone: "rule",
  recurSkip: "series",
  seriesOf: "series",
  repeat: "series",
} as const satisfies Record<keyof EventData, "times" | "entry" | "rule" | "series">;

type EventField = keyof typeof PART_OF;

type EventEntry = {
  [Field in EventField]: (typeof PART_OF)[Field] extends "entry" ? Field : never;
}[EventField];

const fieldsOf = (part: string) =>
  (Object.keys(PART_OF) as EventField[]).filter((field) => PART_OF[field] === part);

export const EVENT_WHOLES = [fieldsOf("times"), fieldsOf("rule")];
export const EVENT_ENTRIES = fieldsOf("entry") as EventEntry[];

/** What people enter besides title and notes. An empty text clears its field. */
export type EventChanges = Partial<Record<"start" | "end" | EventEntry, string>>;
/** Names every field, even if it is undefined, so that code passing them on forgets none. */
export type EachEntry<Value> = Record<keyof EventChanges, Value | undefined>;

export type MirrorEventData = {
  /** The event's id on its server. */
  uid: string;
  /** The connection it came from. */
  serverId: string;
  /** The calendar account, which is the same on every device. Old copies lack it. */
  sourceKey?: string;
  start: string;
  end?: string;
  location?: string;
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
