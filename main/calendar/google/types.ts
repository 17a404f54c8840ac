// The parts of Google's records that the adapter reads and writes. Everything else in a
// record is passed on as it came.

/** A day ("date"), or an instant or wall time ("dateTime"). */
export interface GoogleTime {
  date?: string | null;
  dateTime?: string | null;
  timeZone?: string | null;
}

export interface GoogleAttendee {
  email?: string | null;
  self?: boolean | null;
  organizer?: boolean | null;
  responseStatus?: string | null;
  comment?: string | null;
}

export interface GoogleEvent {
  id?: string | null;
  status?: string | null;
  summary?: string | null;
  start?: GoogleTime | null;
  end?: GoogleTime | null;
  /** RFC 5545 lines; only the event that stands for a whole series has them. */
  recurrence?: string[] | null;
  /** The series that an occurrence belongs to. */
  recurringEventId?: string | null;
  originalStartTime?: GoogleTime | null;
  attendees?: GoogleAttendee[] | null;
  iCalUID?: string | null;
  htmlLink?: string | null;
  extendedProperties?: { private?: Record<string, string | null> | null } | null;
}

export interface GoogleCalendarRow {
  id?: string | null;
  summary?: string | null;
  /** The user's own name for it. */
  summaryOverride?: string | null;
  accessRole?: string | null;
}

/** What a tool call may give: nothing has held it against the schema. */
export type ToolInput = Record<string, unknown>;
