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
  /** Numbers of the occurrences deleted from the series; 0 is its own start. */
  recurSkip?: number[];
  /** The time zone whose clock and calendar the repeat follows; without it the device's own. */
  recurZone?: string;
  /** On a single event that was edited out of a series: the series' id. */
  seriesOf?: string;
  /** Older name of `recur`. */
  repeat?: EventRecur;
};

export type MirrorEventData = {
  /** The event's id on its server. */
  uid: string;
  /** The connection it came from. */
  serverId: string;
  /** The calendar account, the same on every device. Copies from before it existed lack it. */
  sourceKey?: string;
  start: string;
  end?: string;
  location?: string;
  calendarId?: string;
  calendarName?: string;
  color?: string;
  /** The same event has it on every calendar that shows it. */
  iCalUID?: string;
  /** The user has acknowledged it. */
  confirmed?: boolean;
  /** The account whose connection wrote the copy. */
  accountId?: string;
};
