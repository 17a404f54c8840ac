// Only the fields that are used here. Everything else in a record is passed on unchanged.

/** Either a day (`date`), or an instant or local time (`dateTime`). */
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
  /** Lines as in RFC 5545. Only the event that represents a whole series has them. */
  recurrence?: string[] | null;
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
  /** The name that the user has given to the calendar. */
  summaryOverride?: string | null;
  accessRole?: string | null;
}

/** The arguments of a tool call, which haven't been checked against the schema. */
export type ToolInput = Record<string, unknown>;
