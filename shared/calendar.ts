// Where events can live: the application's own calendar, or one of a connected server.

import type { EventChanges } from "./events.ts";

export type CalendarHome =
  { kind: "local" } | { kind: "mcp"; serverId: string; calendarId: string };

export interface RemoteCalendar {
  id: string;
  name: string;
  color?: string;
  primary?: boolean;
  readOnly?: boolean;
}

/** A connected calendar server with the calendars the user may write to. */
export interface CalendarTarget {
  serverId: string;
  /** The calendar account behind the server, as its events name it; known once events were read. */
  sourceKey?: string;
  calendars: RemoteCalendar[];
  /** The server has calendars but couldn't list them just now. */
  standIn?: boolean;
}

export interface RemoteEventRef {
  serverId: string;
  calendarId: string;
  eventId: string;
  /** For an event that repeats: change all occurrences, or those from this start on. */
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
