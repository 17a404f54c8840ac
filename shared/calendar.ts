// Where events can live: the application's own calendar, or one of a connected server.

import type { EventChanges } from "./events.ts";

export type CalendarHome =
  { kind: "local" } | { kind: "mcp"; serverId: string; calendarId: string };

export interface RemoteCalendar {
  id: string;
  name: string;
  color?: string;
  primary?: boolean;
  /** The user may look at it and not write to it. */
  readOnly?: boolean;
}

/** A connected calendar server with the calendars the user may write to. */
export interface CalendarTarget {
  serverId: string;
  /** The calendar account behind it, as its events name it; known once they were read. */
  sourceKey?: string;
  calendars: RemoteCalendar[];
  /** The server could list calendars and listed none just now. */
  standIn?: boolean;
}

export interface RemoteEventRef {
  serverId: string;
  calendarId: string;
  eventId: string;
  /** Of a series, where the event is one of its times: all, or those from this start on. */
  reach?: "series" | { from: string };
}

export interface RemoteEventCreate extends EventChanges {
  serverId: string;
  calendarId: string;
  title: string;
  start: string;
  notes?: string;
  recur?: string;
  recurInterval?: number;
  recurUntil?: string;
}

export interface RemoteEventUpdate extends RemoteEventRef, EventChanges {
  title?: string;
}
