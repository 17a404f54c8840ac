// The tools are named like those of calendar servers, so that callers can treat them all alike.

import type { JsonSchema } from "../../../shared/agent.ts";
import type { McpToolInfo } from "../../connections/types.ts";
import { choiceProp, flagProp, listProp, objectProp, textProp } from "../../tools/value-schemas.ts";

/**
 * An object schema that accepts any keys, so what belongs inside is told, if at all, only by the
 * description. Without a description the key is left out altogether, rather than being present
 * with the value undefined.
 */
const anyObject = (description?: string): JsonSchema => ({
  type: "object",
  additionalProperties: true,
  ...(description && { description }),
});

/**
 * The label becomes the start of the description, so time("Start") reads "Start:
 * '2026-01-01T10:00:00' (read in timeZone), ...". The property is text even when it carries a zone
 * of its own: that form is a JSON object written into the string, and the receiver has to parse
 * it. Because an end date is exclusive, an all-day event on 1 January alone ends on '2026-01-02'.
 */
const time = (label: string) =>
  textProp(
    `${label}: '2026-01-01T10:00:00' (read in timeZone), or '2026-01-01' for all-day (an end date is exclusive). For a zone on this field alone, a JSON object: '{"dateTime": "2026-01-01T10:00:00", "timeZone": "America/Los_Angeles"}'.`,
  );

/**
 * Takes one calendar or several, for the two tools that read events across calendars. They still
 * call the property calendarId, so code that reads it must expect both a string and an array
 * there.
 */
const calendarIds: JsonSchema = {
  anyOf: [textProp(), listProp(textProp())],
  description:
    "Calendar ids or names: 'primary', an e-mail-style calendar id, a calendar name such as 'Work', or an array of them. Defaults to the primary calendar.",
};
/**
 * No tool lists this as required, so a call may come without it.
 */
const calendarId = textProp("Calendar id; 'primary' for the main calendar.");
const eventId = textProp();
const timeZone = textProp("IANA zone, e.g. America/Los_Angeles. Defaults to this device's zone.");
/**
 * The window is required by get-freebusy alone. Listing and searching events may be called with
 * one bound or with none.
 */
const timeMin = textProp("Start of the window, ISO 8601 ('2026-01-01T00:00:00').");
const timeMax = textProp("End of the window, ISO 8601 ('2026-01-31T23:59:59').");
/**
 * The choices are the same wherever Google may send emails, but the default isn't: deleting tells
 * all guests, responding tells none. That is why the description is passed in.
 */
const updates = (description: string) => choiceProp(["all", "externalOnly", "none"], description);
const sendUpdates = updates("Who Google emails about the change.");
const calendarsToCheck = listProp(
  textProp(),
  "Calendars to check for overlaps; defaults to the target.",
);
/**
 * Needed with thisEventOnly, but the schema can't say so, as it marks a property as required
 * either for the whole tool or not at all. The description of update-event states the condition in
 * words.
 */
const originalStartTime = textProp("The occurrence's original start, for thisEventOnly.");
/**
 * Shared by the guests of an event and by respond-to-event, so that both accept the same answers.
 */
const responses = ["accepted", "declined", "tentative", "needsAction"];

/**
 * Spread into create-event, into each item of create-events and into update-event, so a field
 * added here appears in all three. Nothing is marked as required here, because an update passes
 * just the fields that change; create-event and create-events name their own required ones. As
 * timeZone and sendUpdates are included, an item of create-events can override the values given
 * for the whole call. A key listed after the spread replaces the one from here, while a key listed
 * before it is replaced.
 */
const eventFields: Record<string, JsonSchema> = {
  summary: textProp("Title."),
  description: textProp(),
  location: textProp(),
  timeZone,
  attendees: listProp(
    objectProp(["email"], {
      email: textProp(),
      displayName: textProp(),
      optional: flagProp(),
      responseStatus: choiceProp(responses),
      comment: textProp(),
      additionalGuests: { type: "integer" },
    }),
    "Guests.",
  ),
  colorId: textProp("Event colour id; see list-colors."),
  reminders: objectProp(
    [],
    {
      useDefault: flagProp(),
      overrides: listProp(
        objectProp([], { method: choiceProp(["email", "popup"]), minutes: { type: "integer" } }),
      ),
    },
    "Reminders: { useDefault: false, overrides: [{ method: 'popup' | 'email', minutes: 10 }] }.",
  ),
  recurrence: listProp(textProp(), "RFC 5545 rules, e.g. ['RRULE:FREQ=WEEKLY;COUNT=5']."),
  transparency: choiceProp(
    ["opaque", "transparent"],
    "'opaque' blocks time; 'transparent' shows as free.",
  ),
  visibility: choiceProp(["default", "public", "private", "confidential"]),
  guestsCanInviteOthers: flagProp(),
  guestsCanModify: flagProp(),
  guestsCanSeeOtherGuests: flagProp(),
  anyoneCanAddSelf: flagProp(),
  conferenceData: anyObject(
    "Add a Google Meet link with { createRequest: { requestId: '<unique>', conferenceSolutionKey: { type: 'hangoutsMeet' } } }.",
  ),
  extendedProperties: anyObject("{ private: {k: v}, shared: {k: v} }."),
  attachments: listProp(
    objectProp([], { fileUrl: textProp(), title: textProp(), mimeType: textProp() }),
  ),
  sendUpdates,
};

/**
 * Puts a tool's parts into the form that connections use. With `required` left out, each property
 * is optional, and an empty `properties` describes a tool without arguments.
 */
function tool(
  name: string,
  description: string,
  properties: Record<string, JsonSchema>,
  required: string[] = [],
): McpToolInfo {
  // Whether a tool changes anything is derived from its name alone: "get-freebusy" counts as
  // reading, "respond-to-event" doesn't. A new tool that writes must therefore not start with
  // "get-", "list-" or "search-", and one that reads but is called "find-events" would count as
  // writing.
  const onlyReads = /^(get|list|search)-/.test(name);
  return { name, description, inputSchema: objectProp(required, properties), onlyReads };
}

/**
 * Each entry is one string such as 'team=blue'. The same schema serves private and shared
 * properties; the name of the argument decides which of the two is searched.
 */
const filters = listProp(textProp(), "key=value filters.");

/**
 * Limits such as 50 events in a call or three months of free/busy time stand in the descriptions
 * only. The schemas don't carry them, so a call that exceeds them still fits its schema.
 */
export const GOOGLE_CALENDAR_TOOLS: readonly McpToolInfo[] = [
  tool(
    "list-calendars",
    "List every Google calendar this account can see, with its colour, time zone and which is primary.",
    {},
  ),
  tool(
    "list-events",
    "List events across one or more calendars in a time window. Recurring events are expanded into individual occurrences (each with its own id and the series' recurringEventId).",
    {
      calendarId: calendarIds,
      timeMin,
      timeMax,
      timeZone,
      privateExtendedProperty: filters,
      sharedExtendedProperty: filters,
    },
  ),
  tool(
    "search-events",
    "Free-text search (title, description, location, attendees) across calendars in a time window.",
    { calendarId: calendarIds, query: textProp(), timeMin, timeMax, timeZone },
    ["query"],
  ),
  tool("get-event", "Fetch one event by id.", { calendarId, eventId }, ["eventId"]),
  tool(
    "list-colors",
    "The colour ids available for events and calendars, with their hex values.",
    {},
  ),
  tool(
    "create-event",
    "Create an event. Refuses an exact duplicate of an existing event unless allowDuplicates is true, and reports overlapping events as conflicts.",
    {
      calendarId,
      eventId: textProp("Optional custom id (base32hex: a-v, 0-9; 5-1024 chars)."),
      start: time("Start"),
      end: time(
        "End (defaults to an hour after a timed start, or the next day for an all-day one)",
      ),
      ...eventFields,
      eventType: choiceProp(["default", "focusTime", "outOfOffice", "workingLocation"]),
      focusTimeProperties: anyObject(),
      outOfOfficeProperties: anyObject(),
      workingLocationProperties: anyObject(),
      calendarsToCheck,
      duplicateSimilarityThreshold: {
        type: "number",
        description: "0-1; matches above it are reported. Default 0.7.",
      },
      allowDuplicates: flagProp("Create even when an exact duplicate exists."),
    },
    ["summary", "start"],
  ),
  tool(
    "create-events",
    "Create up to 50 events in one call. Top-level calendarId / timeZone / sendUpdates are defaults each event can override.",
    {
      calendarId,
      timeZone,
      sendUpdates,
      events: listProp(
        objectProp(["summary", "start"], {
          calendarId,
          start: time("Start"),
          end: time("End"),
          ...eventFields,
        }),
      ),
    },
    ["events"],
  ),
  tool(
    "update-event",
    "Change an event; only the fields you pass are modified. For a recurring event, modificationScope picks 'thisEventOnly' (needs originalStartTime), 'thisAndFollowing' (needs futureStartDate) or 'all'.",
    {
      calendarId,
      eventId,
      start: time("New start"),
      end: time("New end"),
      ...eventFields,
      modificationScope: choiceProp(["thisEventOnly", "thisAndFollowing", "all"]),
      originalStartTime,
      futureStartDate: textProp("First occurrence to change, for thisAndFollowing."),
      checkConflicts: flagProp("Report overlaps when the time changes (default true)."),
      calendarsToCheck,
    },
    ["eventId"],
  ),
  tool(
    "delete-event",
    "Delete an event.",
    {
      calendarId,
      eventId,
      futureStartDate: textProp(
        "Of a recurring event: the first occurrence to delete, with all that follow.",
      ),
      sendUpdates: updates("Who is told it was cancelled (default all)."),
    },
    ["eventId"],
  ),
  tool(
    "get-freebusy",
    "Busy intervals for calendars over a window of at most three months.",
    {
      calendars: listProp(objectProp(["id"], { id: textProp() })),
      timeMin,
      timeMax,
      timeZone,
      groupExpansionMax: { type: "integer" },
      calendarExpansionMax: { type: "integer" },
    },
    ["calendars", "timeMin", "timeMax"],
  ),
  tool(
    "get-current-time",
    "The current date and time, with offset and weekday, in a zone (default this device's).",
    { timeZone },
  ),
  tool(
    "respond-to-event",
    "RSVP to an invitation: accepted, declined, tentative or needsAction, with an optional note.",
    {
      calendarId,
      eventId,
      response: choiceProp(responses),
      comment: textProp(),
      modificationScope: choiceProp(["thisEventOnly", "all"]),
      originalStartTime,
      sendUpdates: updates("Who Google emails about the response (default none)."),
    },
    ["eventId", "response"],
  ),
];
