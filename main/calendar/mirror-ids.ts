// Names that every device works out alike, so that the copies two devices make of one
// event become one document when they meet.

import { createHash } from "node:crypto";
import type { RemoteCalendar } from "../../shared/calendar.ts";
import type { McpServerConfig } from "../../shared/connections.ts";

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

export interface ConnectedHere {
  /** Whose connection it is; empty while signed out. */
  accountId: string;
  /** Stays the same through every sign-in. */
  installId: string;
}

/**
 * Names a calendar account wherever it is connected. Neither the connection's own id nor a
 * calendar called "primary" says which one it is: then the place of the server does.
 */
export function calendarSourceKey(
  calendars: readonly RemoteCalendar[],
  config: McpServerConfig,
  here: ConnectedHere,
): string {
  const id = primaryOf(calendars)?.id ?? "";
  if (id.includes("@") || id.length >= TELLING_LENGTH) return `cal:${id.toLowerCase()}`;
  // An address may hold a secret, and everybody in a shared workspace reads the key.
  return `server:${stableDocId("calendar-server", placeOf(config, here))}`;
}

/** Shorter ids than this are names such as "home" or "1". */
const TELLING_LENGTH = 16;

/** A program, or a server on this computer, is another one on each; a sign-in leads to one's own calendar. */
function placeOf({ id, transport, auth }: McpServerConfig, here: ConnectedHere): string {
  const url = transport.type === "http" ? URL.parse(transport.url) : null;
  if (transport.type !== "http" || !url || LOCAL_HOST.test(url.hostname)) {
    return `${here.installId} ${id}`;
  }
  const isOpen = (auth?.kind ?? "none") === "none" && !transport.headers;
  return isOpen ? url.href : `${url.href} ${here.accountId} ${id}`;
}

const LOCAL_HOST = /^(localhost|.*\.local|127\..*|\[::1\])$/;

/** The calendar that stands for its account. */
export function primaryOf(calendars: readonly RemoteCalendar[]): RemoteCalendar | undefined {
  return calendars.find(({ primary }) => primary) ?? calendars[0];
}
