// The agent's calendar: the tools over the user's own events. An application with
// connected calendars keeps their names and schemas and puts bodies of its own in place.

import { addDaysKey } from "../../shared/day-keys.ts";
import type { Document, DocumentData } from "../../shared/documents.ts";
import {
  assertEventFitsItsRepeat,
  assertStartIsTheSeries,
  bareAllDayData,
  editedSeriesData,
  endsBeforeItStarts,
  EVENT_RECUR_IDS,
  eventRuleFromInput,
  eventRuleOf,
  eventRuleSummary,
  eventsInRange,
  eventTimesSummary,
  isAllDayEvent,
  MAX_EVENT_INTERVAL,
  MAX_LISTED_EVENTS,
  withEventRule,
  withMovedStart,
  type EventRule,
} from "../../shared/event-rules.ts";
import { CALENDAR_TYPE, EVENT_RECURS, EVENT_TYPE, type EventData } from "../../shared/events.ts";
import { RecurInputError } from "../../shared/repeat-input.ts";
import { isDateOnly, localDateKey, timeMs } from "../../shared/time.ts";
import { withDueDay } from "../../shared/todos.ts";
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
  parseRangeEnd,
  resolveDoc,
  summarize,
} from "../tools/define-plugin.ts";
import { deleteEvent } from "./event-series.ts";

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
  " What has begun before `from` and still lasts is listed too; an all-day event's end is its last day. With a range, a repeating event is listed once per occurrence (looking a year past `from` when there is no `to`, and a year before `to` when there is no `from`), each with the series' id and its recur, a later occurrence also with series_start and series_end, the series' own times; with no range, once. truncated: true means that there are more, `total` in all: ask again with a higher limit, or for a shorter range.";
export const EVENT_DELETE_SERIES_NOTE =
  ' A repeating event goes as a whole, and only with scope "series"; one occurrence alone is deleted by the user, in the Calendar.';
export const EVENT_UPDATE_SERIES_NOTE =
  " On a repeating event this acts on the whole series; to change one occurrence, the user does that in the Calendar. Its start and end are the series' own times (series_start and series_end on a listed occurrence), never one occurrence's, and moving them moves every occurrence, so a start on or past its next occurrence is refused. Given start with no end, on any event, the end moves with it and the length stays.";

const LAST_DAY = "of an all-day event the last day itself (28 to 30 December ends 12-30)";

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
  const { location } = event.data as EventData;
  return summarize(event, {
    ...eventTimesSummary(event.data),
    ...(location && { location }),
    ...eventRuleSummary(eventRuleOf(event.data)),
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

/** As a call gives them; an empty end or location clears it. */
export interface EventFields {
  start?: string | undefined;
  end?: string | undefined;
  location?: string | undefined;
}

/** The data of a new event, checked. */
export function newEventData({ start = "", end, location }: EventFields, rule?: EventRule) {
  const times: EventData = { start: parseIsoDate(start, "start") };
  if (end) times.end = storedEnd(parseIsoDate(end, "end"), times.start);
  if (isDateOnly(times.start)) times.allDay = true;
  if (location) times.location = location;
  const data = withEventRule(times, rule);
  assertTimes(data);
  return data as EventData;
}

/** A stored event's data with what a call changes, checked. */
export function editedEventData(stored: DocumentData, changes: EventFields): DocumentData {
  const { location } = changes;
  const start = changes.start ? parseIsoDate(changes.start, "start") : undefined;
  const end = changes.end ? parseIsoDate(changes.end, "end") : changes.end;
  let data: DocumentData = { ...bareAllDayData(stored) };
  if (start !== undefined) {
    // "On Thursday instead" leaves the hour. Whoever means whole days names the last one too.
    const isDayAlone = isDateOnly(start) && !isDateOnly(end ?? "") && !isAllDayEvent(data);
    const newStart = isDayAlone ? withDueDay(String(data.start), start) : start;
    assertStartIsTheSeries(data, newStart);
    data = withMovedStart(data, newStart);
  }
  if (end === "") delete data.end;
  else if (end !== undefined) {
    const isDayAlone = isDateOnly(end) && !isAllDayEvent(data) && typeof data.end === "string";
    data.end = isDayAlone
      ? withDueDay(data.end as string, end)
      : storedEnd(end, String(data.start));
  }
  if (location === "") delete data.location;
  else if (location !== undefined) data.location = location;

  if (start !== undefined || end !== undefined) assertTimes(data);
  return editedSeriesData(stored, data);
}

/** People name the last day; what is stored is the end of it. */
function storedEnd(end: string, start: string): string {
  if (!isDateOnly(start)) {
    return isDateOnly(end) ? parseIsoInstant(addDaysKey(end, 1), "end") : end;
  }
  const isMidnight = !isDateOnly(end) && timeMs(end) > timeMs(start);
  return addDaysKey(isDateOnly(end) ? end : localDateKey(timeMs(end) - Number(isMidnight)), 1);
}

function assertTimes(data: DocumentData): void {
  if (endsBeforeItStarts(data)) throw new PluginError("end must not be before start");
  assertEventFitsItsRepeat(data);
}

/** What a listing gives, by start. */
export function listedEvents(
  events: readonly Document[],
  range: { from?: string | undefined; to?: string | undefined; limit: number },
) {
  const from = range.from ? timeMs(parseIsoInstant(range.from, "from")) : undefined;
  const to = range.to ? parseRangeEnd(range.to, "to") : undefined;
  const rows = eventsInRange(events, from, to)
    .map((event) => ({ event, startMs: startMsOrLast(event) }))
    .sort((a, b) => a.startMs - b.startMs)
    .map(({ event }) => event);
  const limit = Math.min(range.limit, MAX_LISTED_EVENTS);
  const cut = rows.length > limit && ({ truncated: true, total: rows.length } as const);
  return { rows: rows.slice(0, limit), ...cut };
}

/** One occurrence has the id of its series: deleting that must be meant. */
export function assertDeletable(event: Document, scope: unknown): void {
  if (!eventRuleOf(event.data) || filledText(scope) === "series") return;
  throw new PluginError(
    `"${event.title}" repeats. To delete all of its occurrences, call this again with scope ` +
      '"series". To delete a single one, the user clicks it in the Calendar.',
  );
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
          start: { type: "string", description: `${isoDateTimeDesc}; a bare date is all day` },
          end: { type: "string", description: `${isoDateTimeDesc}; ${LAST_DAY}` },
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
        const start = textOf(input.start) ?? "";
        const times = { start, end: textOf(input.end), location: textOf(input.location) };
        const data = newEventData(times, eventRuleArg(input, start));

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
            description: `${isoDateTimeDesc}; leaves out what is over by then`,
          },
          to: {
            type: "string",
            description: `${isoDateTimeDesc}; only events starting before this, or on it if it is a bare date`,
          },
          limit: { type: "number", description: `Default 50, at most ${MAX_LISTED_EVENTS}` },
        },
      },
      run(input, { store }) {
        const { rows, ...rest } = listedEvents(store.list({ type: EVENT_TYPE }), {
          from: textOf(input.from),
          to: textOf(input.to),
          limit: limitOf(input.limit, 50),
        });
        return { events: rows.map(eventSummary), ...rest };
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
          start: {
            type: "string",
            description: `${isoDateTimeDesc}; a bare date alone moves the event to that day and keeps its time, bare dates as start and end make it all-day`,
          },
          end: {
            type: "string",
            description: `${isoDateTimeDesc}; ${LAST_DAY}; empty string clears it`,
          },
          location: { type: "string", description: "Empty string clears it" },
        },
      },
      run(input, { store }) {
        const event = resolveDoc(store, EVENT_TYPE, referenceOf(input), "event");
        const data = editedEventData(event.data, {
          start: filledText(input.start),
          end: textOf(input.end),
          location: textOf(input.location),
        });
        return eventSummary(store.update(event.id, { data, title: filledText(input.new_title) }));
      },
    },
    {
      name: "event_delete",
      description: `Delete a calendar event by id or title. Works for local events and synced events — deletes from that event's source calendar.${EVENT_DELETE_SERIES_NOTE}`,
      inputSchema: {
        type: "object",
        properties: {
          ...docRefProps,
          scope: {
            type: "string",
            enum: ["series"],
            description: "Needed to delete a repeating event: all of its occurrences go",
          },
        },
      },
      run(input, { store }) {
        const event = resolveDoc(store, EVENT_TYPE, referenceOf(input), "event");
        assertDeletable(event, input.scope);
        const members = deleteEvent(store, event.id);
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
