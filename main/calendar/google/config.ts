/*
 * Makes the settings for a Google Calendar connection and tells such settings from others by the
 * start of their URL, whatever their id and label.
 */
import type { McpServerConfig } from "../../../shared/connections.ts";
import {
  GOOGLE_CALENDAR_ID,
  GOOGLE_CALENDAR_SCOPE,
} from "../../connections/google-calendar-auth.ts";

export const GOOGLE_CALENDAR_API = "https://www.googleapis.com/calendar/v3";

export function googleCalendarConfig(
  id = GOOGLE_CALENDAR_ID,
  label = "Google Calendar",
): McpServerConfig {
  return {
    id,
    label,
    // Only identifies this kind of connection. It isn't the address of a tool server.
    transport: { type: "http", url: `${GOOGLE_CALENDAR_API}/` },
    auth: { kind: "oauth", scopes: [GOOGLE_CALENDAR_SCOPE] },
  };
}

/**
 * The slash keeps out URLs that merely begin alike, such as one that goes on with v3beta.
 */
export function isGoogleCalendarConfig({ transport }: McpServerConfig): boolean {
  return transport.type === "http" && transport.url.startsWith(`${GOOGLE_CALENDAR_API}/`);
}
