// The agent's calendar: the tools over the user's own events. An application with
// connected calendars keeps their names and schemas and puts bodies of its own in place.

import type { Document, DocumentData } from "../../shared/documents.ts";
import {
  assertEventFitsItsRepeat,
  assertStartIsTheSeries,
  editedSeriesData,
  EVENT_RECUR_IDS,
  eventRuleFromInput,
  eventRuleOf,
  eventRuleSummary,
  eventSeriesSummary,
  eventsInRange,
  MAX_EVENT_INTERVAL,
  MAX_LISTED_EVENTS,
  seriesMemberIds,
  withEventRule,
  withMovedStart,
  type EventRule,
} from "../../shared/event-rules.ts";
import { CALENDAR_TYPE, EVENT_RECURS, EVENT_TYPE, type EventData } from "../../shared/events.ts";
import { RecurInputError } from "../../shared/repeat-input.ts";
import { timeMs } from "../../shared/time.ts";
import type { UiSource, UiView } from "../../shared/ui-views.ts";
import { PluginError } from "../lib/errors.ts";
import {
  filledText,
  limitOf,
  referenceOf,
  textOf,
  type ToolArguments,
} from "../tools/arguments.ts";
import {
  createCommonFields,
  createCommonProps,
  definePlugin,
  docRefProps,
  isoDateTimeDesc,
  parseIsoDate,
  parseIsoInstant,
  resolveDoc,
  summarize,
} from "../tools/define-plugin.ts";

const eventDataSchema = {
  type: "object",
  properties: {
    start: { type: "string", description: "ISO-8601" },
    end: { type: "string", description: "ISO-8601" },
    location: { type: "string" },
    recur: { type: "string", enum: EVENT_RECURS, description: "Repeats from start" },
    recurInterval: {
      type: "number",
      description: "Every how many of recur's unit; absent is 1",
    },
    recurUntil: {
      type: "string",
      description: "YYYY-MM-DD, the last day an occurrence may start on",
    },
    recurSkip: {
      type: "array",
      items: { type: "number" },
      description: "Occurrences deleted from the series, by index",
    },
    seriesOf: {
      type: "string",
      description: "A one-off edited out of a series: the series' id",
    },
  },
  required: ["start"],
};

const mirrorEventDataSchema = {
  type: "object",
  properties: {
    uid: { type: "string", description: "Source event id" },
    serverId: { type: "string", description: "MCP connection id it came from" },
    start: { type: "string", description: "ISO-8601" },
    end: { type: "string", description: "ISO-8601" },
    location: { type: "string" },
    calendarId: { type: "string", description: "Source calendar id (e.g. Google calendar)" },
    calendarName: { type: "string", description: "Source calendar display name" },
    color: { type: "string", description: "Source calendar colour (hex)" },
    iCalUID: { type: "string", description: "Cross-provider identity for dedupe" },
    confirmed: {
      type: "boolean",
      description: "User acknowledged this synced event (rendered solid)",
    },
  },
  required: ["uid", "serverId", "start"],
};

const EVENT_RULE_TOOL_PROPS = {
  recur: {
    type: "string",
    enum: EVENT_RECUR_IDS,
    description:
      'How the event repeats, from its start: daily, weekly (the start\'s weekday), monthly (the start\'s day of the month) or yearly (the start\'s date). "none" (the default) is a one-off. No other rhythm is supported — no several weekdays, no "second Tuesday".',
  },
  recur_every: {
    type: "integer",
    minimum: 1,
    maximum: MAX_EVENT_INTERVAL,
    description:
      'Repeat every N of recur\'s unit: 2 with "weekly" is every other week. Default 1. Needs recur.',
  },
  recur_until: {
    type: "string",
    description:
      "YYYY-MM-DD: the last day an occurrence may fall on (inclusive). Omit to repeat forever. Needs recur.",
  },
};

export const EVENT_LIST_SERIES_NOTE =
  " With a range, a repeating event is listed once per occurrence (looking a year past `from` when there is no `to`, and a year before `to` when there is no `from`), each with the series' id and its recur, a later occurrence also with series_start and series_end, the series' own times; with no range, once. truncated: true means more events follow the last one listed: ask again from its start.";
export const EVENT_WRITE_SERIES_NOTE =
  " On a repeating event this acts on the whole series; to change or delete one occurrence, the user does that in the Calendar.";
export const EVENT_UPDATE_SERIES_NOTE = `${EVENT_WRITE_SERIES_NOTE} Its start and end are the series' own times (series_start and series_end on a listed occurrence), never one occurrence's, and moving them moves every occurrence, so a start on or past its next occurrence is refused. Given start with no end, on any event, the end moves with it and the length stays.`;

const isoDateTimeProp = { type: "string", description: isoDateTimeDesc };

const upcoming: UiSource = {
  docType: [EVENT_TYPE, CALENDAR_TYPE],
  where: [{ path: "data.start", op: "gte", value: "$now" }],
  orderBy: "data.start",
};

// Screens open the calendar by this view's id and draw their own in its place.
const eventsView: UiView = {
  id: "events",
  docType: EVENT_TYPE,
  label: "Calendar",
  icon: "🗓️",
  accent: "teal",
  widget: {
    components: [
      {
        kind: "list",
        source: { ...upcoming, limit: 3 },
        itemSummary: "{data.start|relative}",
        heading: "Upcoming",
      },
    ],
  },
  view: {
    components: [
      {
        kind: "calendar",
        source: { docType: [EVENT_TYPE, CALENDAR_TYPE] },
        startField: "data.start",
        endField: "data.end",
      },
      {
        kind: "list",
        source: upcoming,
        itemSummary: "{data.start|datetime} {data.location}",
        onPress: "edit",
        heading: "Upcoming",
      },
    ],
  },
  form: {
    fields: [
      { key: "title", label: "Event", input: "text", target: "title", required: true },
      { key: "start", label: "Start", input: "datetime", target: "data", required: true },
      { key: "end", label: "End", input: "datetime", target: "data" },
      { key: "location", label: "Location", input: "text", target: "data" },
    ],
  },
};

function eventSummary(event: Document) {
  const { start, end, location } = event.data as EventData;
  return summarize(event, {
    start,
    ...(end && { end }),
    ...(location && { location }),
    ...eventRuleSummary(eventRuleOf(event.data)),
    ...eventSeriesSummary(event.data),
  });
}

/** The rule that a tool's arguments ask for. */
export function eventRuleArg(input: ToolArguments, start: string): EventRule | undefined {
  const { recur, recur_every: every, recur_until: until } = input;
  try {
    return eventRuleFromInput({ recur, every, until }, start);
  } catch (error) {
    if (error instanceof RecurInputError) throw new PluginError(error.message);
    throw error;
  }
}

export function assertEndNotBeforeStart(data: DocumentData): void {
  const { start, end } = data as EventData;
  if (end && timeMs(end) < timeMs(start)) throw new PluginError("end must not be before start");
}

/** A stored event's data with new times and place, checked; an empty text clears. */
export function editedEventData(
  stored: DocumentData,
  changes: { start?: string; end?: string; location?: string },
): DocumentData {
  const { start, end, location } = changes;
  if (start !== undefined) assertStartIsTheSeries(stored, start);
  const data = start === undefined ? { ...stored } : withMovedStart(stored, start);

  if (end === "") delete data.end;
  else if (end !== undefined) data.end = end;
  if (location === "") delete data.location;
  else if (location !== undefined) data.location = location;

  assertEndNotBeforeStart(data);
  if (start !== undefined || end !== undefined) assertEventFitsItsRepeat(data);
  return editedSeriesData(stored, data);
}

export const eventsPlugin = definePlugin(
  {
    id: "events",
    name: "Events",
    version: "0.1.0",
    description: "Calendar events with time and location",
  },
  [
    { type: EVENT_TYPE, description: "A calendar event.", dataSchema: eventDataSchema },
    {
      type: CALENDAR_TYPE,
      description: "A calendar event mirrored from a connected calendar MCP server (read-only).",
      dataSchema: mirrorEventDataSchema,
    },
  ],
  [
    {
      name: "event_create",
      description:
        "Create a calendar event on the default calendar home. On desktop, when a calendar MCP is connected, this writes to that home (see Settings). Prefer this over raw mcp__*__create-event tools.",
      inputSchema: {
        type: "object",
        properties: {
          title: { type: "string" },
          start: isoDateTimeProp,
          end: isoDateTimeProp,
          location: { type: "string" },
          notes: { type: "string", description: "Optional markdown details" },
          ...EVENT_RULE_TOOL_PROPS,
          ...createCommonProps,
        },
        required: ["title", "start"],
      },
      run(input, { store }) {
        const title = textOf(input.title);
        if (!title) throw new PluginError("an event needs a title");
        const start = parseIsoDate(textOf(input.start) ?? "", "start");
        const end = textOf(input.end) || undefined;
        const location = textOf(input.location) || undefined;
        const times: EventData = { start };
        if (end) times.end = parseIsoDate(end, "end");
        if (location) times.location = location;
        assertEndNotBeforeStart(times);
        const data = withEventRule(times, eventRuleArg(input, start));
        assertEventFitsItsRepeat(data);

        const body = textOf(input.notes);
        const common = createCommonFields(input);
        return eventSummary(store.create({ type: EVENT_TYPE, title, body, data, ...common }));
      },
    },
    {
      name: "event_list",
      description: `List calendar events from every connected calendar (local + synced), optionally within a time range, ordered by start time. Duplicates across sources appear once.${EVENT_LIST_SERIES_NOTE}`,
      inputSchema: {
        type: "object",
        properties: {
          from: {
            type: "string",
            description: `${isoDateTimeDesc}; only events starting at/after this`,
          },
          to: {
            type: "string",
            description: `${isoDateTimeDesc}; only events starting before this`,
          },
          limit: { type: "number", description: `Default 50, at most ${MAX_LISTED_EVENTS}` },
        },
      },
      run(input, { store }) {
        const bound = (name: "from" | "to") => {
          const text = textOf(input[name]);
          return text ? timeMs(parseIsoInstant(text, name)) : undefined;
        };
        const rows = eventsInRange(store.list({ type: EVENT_TYPE }), bound("from"), bound("to"))
          .map((event) => ({ event, startMs: startMsOrLast(event) }))
          .sort((a, b) => a.startMs - b.startMs);
        const limit = Math.min(limitOf(input.limit, 50), MAX_LISTED_EVENTS);
        return {
          events: rows.slice(0, limit).map(({ event }) => eventSummary(event)),
          ...(rows.length > limit && { truncated: true }),
        };
      },
    },
    {
      name: "event_update",
      description: `Update a calendar event's title, times, or location, by id or title. Works for local events and synced events — writes back to that event's source calendar.${EVENT_UPDATE_SERIES_NOTE}`,
      inputSchema: {
        type: "object",
        properties: {
          ...docRefProps,
          new_title: { type: "string" },
          start: isoDateTimeProp,
          end: { type: "string", description: `${isoDateTimeDesc}; empty string clears it` },
          location: { type: "string", description: "Empty string clears it" },
        },
      },
      run(input, { store }) {
        const event = resolveDoc(store, EVENT_TYPE, referenceOf(input), "event");
        const start = filledText(input.start);
        const end = textOf(input.end);
        const data = editedEventData(event.data, {
          start: start === undefined ? undefined : parseIsoDate(start, "start"),
          end: end ? parseIsoDate(end, "end") : end,
          location: textOf(input.location),
        });
        return eventSummary(store.update(event.id, { data, title: filledText(input.new_title) }));
      },
    },
    {
      name: "event_delete",
      description: `Delete a calendar event by id or title. Works for local events and synced events — deletes from that event's source calendar.${EVENT_WRITE_SERIES_NOTE}`,
      inputSchema: { type: "object", properties: docRefProps },
      run(input, { store }) {
        const event = resolveDoc(store, EVENT_TYPE, referenceOf(input), "event");
        const members = seriesMemberIds(store.list({ type: EVENT_TYPE }), event.id);
        for (const id of [event.id, ...members]) store.delete(id);
        return {
          deleted: event.id,
          title: event.title,
          ...(members.length && { also_deleted: members }),
        };
      },
    },
  ],
  { views: [eventsView] },
);

function startMsOrLast(event: Document): number {
  const ms = timeMs(String(event.data.start));
  return Number.isNaN(ms) ? Number.MAX_VALUE : ms;
}
