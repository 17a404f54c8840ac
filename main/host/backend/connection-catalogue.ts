// The connectors that the connections screen offers by name.

import type { McpCatalogEntry } from "../../../shared/connections.ts";
import { googleCalendarConfig } from "../../calendar/google/config.ts";

export const MCP_CATALOG: McpCatalogEntry[] = [
  {
    key: "google-calendar",
    label: "Google Calendar",
    source: "curated",
    description:
      "Click Connect to sign in with Google. The assistant can then read and manage your calendars.",
    oauthFlow: "google-calendar",
    template: googleCalendarConfig(),
  },
  {
    // This entry has no template: nobody has published a server under the known name, so whoever
    // takes that name would have their code run here. Name an exact, reviewed version first.
    key: "apple-calendar",
    label: "Apple Calendar",
    source: "curated",
    description:
      "macOS Calendar via a community EventKit MCP. Requires macOS Calendar permission for the app that launches the server. Recurring events expand correctly through EventKit. Grant access in System Settings → Privacy & Security → Calendars.",
  },
];

export const catalogueHere = (): McpCatalogEntry[] =>
  MCP_CATALOG.filter(({ key }) => key !== "apple-calendar" || process.platform === "darwin");
