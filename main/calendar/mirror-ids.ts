// Names that every device works out alike, so that the copies two devices make of one
// event become one document when they meet.

import { createHash } from "node:crypto";
import type { RemoteCalendar } from "../../shared/calendar.ts";

/** In the form of a UUID. */
export function stableDocId(namespace: string, key: string): string {
  const digits = createHash("sha1").update(`${namespace}\0${key}`, "utf8").digest("hex");
  const variant = ((parseInt(digits.charAt(16), 16) & 3) | 8).toString(16);
  return [
    digits.slice(0, 8),
    digits.slice(8, 12),
    `8${digits.slice(13, 16)}`,
    variant + digits.slice(17, 20),
    digits.slice(20, 32),
  ].join("-");
}

/**
 * Names a calendar account wherever it is connected. The connection's own id would not do:
 * two people's connections to the same service have the same one.
 */
export function calendarSourceKey(calendars: readonly RemoteCalendar[], serverId: string): string {
  const calendar = primaryOf(calendars);
  return calendar ? `cal:${calendar.id.toLowerCase()}` : `server:${serverId}`;
}

/** The calendar that stands for its account. */
export function primaryOf(calendars: readonly RemoteCalendar[]): RemoteCalendar | undefined {
  return calendars.find(({ primary }) => primary) ?? calendars[0];
}
