// Tells calendars apart, in the same way on every device.

import type { RemoteCalendar } from "../../shared/calendar.ts";
import type { McpServerConfig } from "../../shared/connections.ts";
import { stableDocId } from "../lib/stable-ids.ts";

export interface ConnectedHere {
  /** The account that owns the connection; empty while signed out. */
  accountId: string;
  /** The id of this installation, which stays the same through every sign-in. */
  installId: string;
}

/** If no calendar's id tells which account this is, the server's address has to. */
export function calendarSourceKey(
  calendars: readonly RemoteCalendar[],
  config: McpServerConfig,
  here: ConnectedHere,
): string {
  const id = primaryOf(calendars)?.id ?? "";
  if (id.includes("@") || id.length >= TELLING_LENGTH) return `cal:${id.toLowerCase()}`;
  // The address may contain a secret, and everybody in a shared workspace can read the key.
  return `server:${stableDocId("calendar-server", placeOf(config, here))}`;
}

/** Shorter ids are mostly names such as "home" or "1", which many accounts have. */
const TELLING_LENGTH = 16;

/**
 * A program or a server on this computer is a different one on each computer, and a server with a
 * sign-in shows the calendar of the account.
 */
function placeOf({ id, transport, auth }: McpServerConfig, here: ConnectedHere): string {
  const url = transport.type === "http" ? URL.parse(transport.url) : null;
  if (transport.type !== "http" || !url || LOCAL_HOST.test(url.hostname)) {
    return `${here.installId} ${id}`;
  }
  const isOpen = (auth?.kind ?? "none") === "none" && !transport.headers;
  return isOpen ? url.href : `${url.href} ${here.accountId} ${id}`;
}

const LOCAL_HOST = /^(localhost|.*\.local|127\..*|\[::1\])$/;

/** The main calendar, which represents its account. */
export function primaryOf(calendars: readonly RemoteCalendar[]): RemoteCalendar | undefined {
  return calendars.find(({ primary }) => primary) ?? calendars[0];
}
