// The user's own events, and what the assistant's tools do with them. The tools themselves are in
// main/host/backend/event-tools.ts, because they are for all calendars.

import { addDaysKey, rangeEndMs } from "../../shared/day-keys.ts";
import type {
  Document,
  DocumentData,
  DocumentWriter,
  SyncableStore,
} from "../../shared/documents.ts";
import {
  assertEventFitsItsRepeat,
  bareAllDayData,
  editedSeriesData,
  endAsEntered,
  endsBeforeItStarts,
  eventOverAt,
  eventRuleFromInput,
  eventRuleOf,
  eventsInRange,
  eventTimesSummary,
  isAllDayEvent,
  MAX_LISTED_EVENTS,
  withEventRule,
  withMovedStart,
  type EventRule,
} from "../../shared/event-rules.ts";
import {
  CALENDAR_TYPE,
  eachEntry,
  EVENT_ENTRIES,
  EVENT_RECURS,
  EVENT_TYPE,
  type EventChanges,
  type EventData,
} from "../../shared/events.ts";
import { filled } from "../../shared/json.ts";
import {
  DAY_MS,
  isDateOnly,
  localDateKey,
  readMs,
  timeMs,
  weekdayOf,
  type DayKey,
} from "../../shared/time.ts";
import { withDueDay } from "../../shared/todos.ts";
import type { UiSource, UiView } from "../../shared/ui-views.ts";
import { PluginError } from "../lib/errors.ts";
import { onlyWithWords } from "../tools/closest-titles.ts";
import {
  filledText,
  textOf,
  type DocumentReference,
  type ToolArguments,
} from "../tools/arguments.ts";
import {
  definePlugin,
  parseIsoDate,
  parseIsoInstant,
  parseRangeEnd,
  resolveDoc,
} from "../tools/define-plugin.ts";
import {
  choiceProp,
  flagProp,
  listProp,
  numberProp,
  objectProp,
  textProp,
} from "../tools/value-schemas.ts";
import {
  changeFrom,
  changesFrom,
  cutSeries,
  deleteEvent,
  firstOccurrenceFrom,
  occurrencesNear,
  partOccurrence,
  skipOccurrence,
} from "./event-series.ts";

/**
 * One text property for each entry field. Both schemas spread it, so an entry added to the shared
 * list appears in the two of them.
 */
const entryProps = eachEntry(() => textProp());

/**
 * Describes events as they are stored, not as they are told: the `end` of an all-day event is the
 * day after its last one, so a trip from 28 to 30 December has the end 2026-12-31.
 */
const eventDataSchema = objectProp(["start"], {
  start: textProp("ISO-8601"),
  end: textProp("ISO-8601"),
  ...entryProps,
  recur: choiceProp(EVENT_RECURS, "Repeats from start"),
  recurInterval: numberProp("Every how many of recur's unit; absent is 1"),
  recurUntil: textProp("YYYY-MM-DD, the last day an occurrence may start on"),
  recurSkip: listProp(numberProp(), "Occurrences deleted from the series, by index"),
  seriesOf: textProp("A one-off edited out of a series: the series' id"),
});

/**
 * Mirrored events have no rule for repeating here. `uid` and `serverId` are required because
 * together they tell which event on which connection this is.
 */
const mirrorEventDataSchema = objectProp(["uid", "serverId", "start"], {
  uid: textProp("Source event id"),
  serverId: textProp("MCP connection id it came from"),
  start: textProp("ISO-8601"),
  end: textProp("ISO-8601"),
  ...entryProps,
  calendarId: textProp("Source calendar id (e.g. Google calendar)"),
  calendarName: textProp("Source calendar display name"),
  color: textProp("Source calendar colour (hex)"),
  iCalUID: textProp("Cross-provider identity for dedupe"),
  confirmed: flagProp("User acknowledged this synced event (rendered solid)"),
});

/**
 * Goes by the start, so an event that has already begun is no longer upcoming, even while it
 * lasts.
 */
const upcoming: UiSource = {
  docType: [EVENT_TYPE, CALENDAR_TYPE],
  where: [{ path: "data.start", op: "gte", value: "$now" }],
  orderBy: "data.start",
};

// Screens open the calendar by this view's id, but draw their own calendar.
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
      ...EVENT_ENTRIES.map(
        ({ field: key, label }) => ({ key, label, input: "text", target: "data" }) as const,
      ),
    ],
  },
};

/**
 * An edit reads undefined as "leave it" and an empty text as "remove it", so the two must stay
 * distinct on their way through here.
 */
export function entriesArg(input: ToolArguments): EventChanges {
  const { start, end } = input;
  return { start: textOf(start), end: textOf(end), ...eachEntry((field) => textOf(input[field])) };
}

export function eventRuleArg(input: ToolArguments, start = ""): EventRule | undefined {
  const { recur, recur_every: every, recur_until: until } = input;
  return eventRuleFromInput({ recur, every, until }, start);
}

/**
 * Turns what was entered into what is stored: 28 to 30 December as bare days becomes an all-day
 * event with the end 2026-12-31. The times are checked only once the rule is in place, because the
 * length must also fit the repeat.
 */
export function newEventData(entered: EventChanges, rule?: EventRule) {
  const { start = "", end } = entered;
  const times: EventData = { start: parseIsoDate(start, "start") };
  if (end) times.end = storedEnd(enteredEnd(end, start), times.start);
  if (isDateOnly(times.start)) times.allDay = true;
  const data = withEventRule({ ...times, ...eachEntry((field) => filled(entered[field])) }, rule);
  assertTimes(data);
  return data as EventData;
}

/**
 * First completes the given times with what the stored event knows, then moves the start, then
 * sets the end, then the other entries. The start comes before the end because moving it takes the
 * old end along, which a given end then replaces.
 */
export function editedEventData(stored: DocumentData, entered: EventChanges): DocumentData {
  // "On the 13th instead" keeps the time of day, even if the model gives the 13th as the end, too.
  const { start: day = "", end: lastDay } = entered;
  const isNewDay = isDateOnly(day) && day !== localDateKey(readMs(stored.start));
  // An event from 10:00 to 10:30 on the 30th, given the 31st as start and end, becomes 10:00 to
  // 10:30 on the 31st: the end is dropped here and follows the start. Given its own day twice, it
  // isn't moved and becomes all-day instead.
  const isMoved = isNewDay && day === lastDay && !isAllDayEvent(stored);
  const changes = isMoved ? { ...entered, end: undefined } : entered;
  const givenStart = changes.start && onDay(changes.start, stored.start);
  // True if the start came with a day of its own, as `onDay` then returns it unchanged. An end
  // that is only an hour belongs to that day. Otherwise the stored event decides the day of the
  // end.
  const hasNewDay = givenStart && givenStart === changes.start;
  const givenEnd =
    changes.end &&
    (hasNewDay ? onDay(changes.end, givenStart) : endOnDay(changes.end, stored, givenStart));
  const start = givenStart ? parseIsoDate(givenStart, "start") : undefined;
  const end = givenEnd && enteredEnd(givenEnd, givenStart);
  // Works on a copy, because the stored data is needed unchanged for the comparison at the end.
  let data: DocumentData = { ...bareAllDayData(stored) };
  if (start !== undefined) {
    // "On Thursday instead" keeps the time of day. For a whole day, models also give the last day.
    const isDayAlone = isDateOnly(start) && !isDateOnly(end ?? "") && !isAllDayEvent(data);
    const newStart = isDayAlone ? withDueDay(String(data.start), start) : start;
    data = withMovedStart(data, newStart);
  }
  // The steps above pass an empty end through as it is, so it arrives here and removes the stored
  // one, while undefined leaves it alone.
  if (end === "") delete data.end;
  else if (end !== undefined) {
    // A bare day for an event with hours means another last day at the same hour: 10:30 on the
    // 30th becomes 10:30 on the 31st. Without a stored end there is no hour to keep, so the day
    // counts as a whole.
    const isDayAlone = isDateOnly(end) && !isAllDayEvent(data) && typeof data.end === "string";
    data.end = isDayAlone
      ? withDueDay(data.end as string, end)
      : storedEnd(end, String(data.start));
  }
  for (const { field } of EVENT_ENTRIES) {
    if (changes[field] !== undefined) data[field] = changes[field];
    if (changes[field] === "") delete data[field];
  }

  // A change of the place or another entry alone must not be refused because of times that the
  // call didn't touch.
  if (start !== undefined || end !== undefined) assertTimes(data);
  return editedSeriesData(stored, data);
}

/** "At 18:00 instead" keeps the day. */
function onDay(given: string, time: unknown): string {
  // With a stored day of 30 December, "9:30" becomes "2026-12-30T09:30". Anything but an hour with
  // minutes is returned exactly as given, and the caller compares the two to see whether a day was
  // named.
  const [, hour, minute] = /^T?(\d{1,2}):(\d\d)$/.exec(given.trim()) ?? [];
  return hour ? `${localDateKey(readMs(time))}T${hour.padStart(2, "0")}:${minute}` : given;
}

// An event of several days keeps its last day. One that lasts a night may end on either day, so the
// first possible one is taken.
function endOnDay(given: string, stored: DocumentData, newStart: string | undefined): string {
  // For an event from 22:00 to 2:00, "23:30" is possible on the first evening and stays there.
  // "3:00" would be before the start, so it goes to the next day.
  const onFirstDay = onDay(given, stored.start);
  const [startMs, overMs] = [timeMs(stored.start), eventOverAt(stored) ?? 0];
  const isOnFirstDay =
    overMs - startMs < DAY_MS && timeMs(onFirstDay) >= timeMs(newStart || stored.start);
  // One millisecond is taken off because an end at midnight belongs to the day before. Without a
  // usable end after the start there is no last day to keep, and the first day is used.
  return isOnFirstDay || !(overMs > startMs) ? onFirstDay : onDay(given, localDateKey(overMs - 1));
}

/**
 * The parser is called only so that it refuses an unreadable end. The text as entered is passed
 * on, since whether it is a bare day still matters.
 */
function enteredEnd(end: string, start = ""): string {
  return endAsEntered(start, parseIsoDate(end, "end") && end) ?? end;
}

/** People name the last day of an event, but its stored end is the day after. */
function storedEnd(end: string, start: string): string {
  // An event with an hour can't end on a bare day, so its last day is taken to the midnight after
  // it: the 30th becomes the beginning of the 31st.
  if (!isDateOnly(start)) {
    return isDateOnly(end) ? parseIsoInstant(addDaysKey(end, 1), "end") : end;
  }
  // For a trip from 28 December, an end of 30 December at 0:00 loses a millisecond, falls on the
  // 29th and is stored as the 30th, so the last day is the 29th. An end equal to the start is left
  // alone, or it would land on the day before.
  const isMidnight = !isDateOnly(end) && timeMs(end) > timeMs(start);
  return addDaysKey(isDateOnly(end) ? end : localDateKey(timeMs(end) - Number(isMidnight)), 1);
}

function assertTimes(data: DocumentData): void {
  if (endsBeforeItStarts(data)) throw new PluginError("end must not be before start");
  assertEventFitsItsRepeat(data);
}

export function listedEvents(
  events: readonly Document[],
  range: { from?: string | undefined; to?: string | undefined; limit: number },
) {
  // A missing bound stays undefined and isn't replaced by a date, because `eventsInRange` treats
  // an open range differently: without any bound a series is listed once.
  const from = range.from ? timeMs(parseIsoInstant(range.from, "from")) : undefined;
  const to = range.to ? parseRangeEnd(range.to, "to") : undefined;
  const rows = eventsInRange(events, from, to)
    .map((event) => ({ event, startMs: startMsOrLast(event) }))
    .sort((a, b) => a.startMs - b.startMs)
    .map(({ event }) => event);
  // The caller's limit can lower the maximum but not raise it. `total` is counted before the cut.
  // If nothing is cut, `cut` is false and spreading it adds no field.
  const limit = Math.min(range.limit, MAX_LISTED_EVENTS);
  const cut = rows.length > limit && ({ truncated: true, total: rows.length } as const);
  return { rows: rows.slice(0, limit), ...cut };
}

/**
 * Finds the event that a call names. If the call names a day, the event on that day is meant. That
 * finds the right one when a calendar stores each occurrence separately, and then part of the title
 * is enough, even to delete it.
 */
export function findEvent(
  store: Pick<SyncableStore, "get" | "list">,
  reference: DocumentReference & { scope?: unknown },
  types: readonly string[] = [EVENT_TYPE],
): Document {
  const { id, title, scope } = reference;
  const meantMs = readMs(scope);
  // An id needs no day to be found, so this way is only for titles.
  if (!id && title && meantMs !== undefined) {
    const day = localDateKey(meantMs);
    // Events with the full title come first. Only if there are none are the others searched by the
    // words of the title, and then just among those of that day.
    const titled = types.flatMap((type) => store.list({ type, title }));
    const events = titled.length ? titled : types.flatMap((type) => store.list({ type }));
    // The range also returns events that began earlier and still last. The filter on the start
    // keeps only those that begin on the day meant.
    const thatDay = eventsInRange(events, timeMs(day), rangeEndMs(day));
    const found = onlyWithWords(
      title,
      thatDay.filter((event) => dayOf(event) === day),
    );
    // Reads the stored event, since the one found may carry the times of a single occurrence. If
    // nothing fits, the search by title below takes over.
    const event = found && store.get(found.id);
    if (event) return event;
  }
  // A series that was changed from a day on has become two, and the day tells which is meant.
  const fromDay = fromDayOf(scope);
  // Without a "from" day the present moment counts, so of two events with the same title the one
  // that still has times to come can be preferred.
  const fromMs = fromDay ? timeMs(fromDay) : Date.now();
  const isToCome = (event: Document) => eventsInRange([event], fromMs, undefined).length > 0;
  return resolveDoc(store, types, reference, "event", isToCome);
}

/** The day if a call means all occurrences from then on. */
export function fromDayOf(scope: unknown): DayKey | undefined {
  // "from 2027-02-02" gives that day, and an hour after it is dropped. A scope without "from"
  // gives undefined, so callers can tell the two kinds apart.
  const [, said] = /^from\s+(\S+)/i.exec(filledText(scope) ?? "") ?? [];
  return said && localDateKey(timeMs(parseIsoInstant(said, "scope")));
}

/** The first occurrence from the day on, and whether nothing of the series comes before it. */
function restFrom(series: Document, day: DayKey): { first: Document; isAll: boolean } {
  const first = firstOccurrenceFrom(series, day);
  const earliest = firstOccurrenceFrom(series, dayOf(series));
  // Compares occurrences instead of days. If a weekly series began on 7 January and that day was
  // deleted, both searches from the 10th and from the start find the 14th, so the whole series is
  // meant.
  if (first) return { first, isAll: first.id === earliest?.id };
  throw new PluginError(`"${series.title}" has no time from ${day} on. Nothing was changed.`);
}

/**
 * The day in the zone of the device: a start at 18:00 UTC on 3 May is on the 4th in Tokyo.
 */
const dayOf = ({ data }: Document) => localDateKey(timeMs(data.start));

/**
 * The one occurrence that a call is about, found by its day; undefined for the whole event. In a
 * listing each occurrence has the id of its series, so a call must say when it means all of them.
 */
export function singleMeant(event: Document, scope: unknown): Document | undefined {
  const said = filledText(scope);
  if (!eventRuleOf(event.data) || said === "series") return undefined;
  const meantMs = readMs(said);
  // If the scope names no day, this is today, so the refusal below suggests the times closest to
  // now.
  const day = localDateKey(meantMs);
  // The nearest comes first, so only that one has to be compared with the day. The other two are
  // for the message.
  const near = occurrencesNear(event, day).slice(0, 3);
  if (meantMs !== undefined && near[0] && dayOf(near[0]) === day) return near[0];
  // They are sorted by distance until here; the message lists them by date.
  const days = near.map(dayOf).sort();
  throw new PluginError(
    `"${event.title}" repeats${meantMs === undefined ? "" : `, but not on ${day}`}. Call this again ` +
      `with scope: the day of the one time meant (${days.map((each) => `${weekdayOf(each)} ${each}`).join(", ")} …), ` +
      `"from ${day}" for all from that day on, or "series" for all of them. An additional time is an event_create.`,
  );
}

export interface EventEdit extends EventChanges {
  new_title?: string;
  /** Added to the event's notes, which the model may not have read. */
  notes?: string;
  /** For a repeating event: the day of one occurrence, "from" and a day, or "series". */
  scope?: string;
}

export function changeOwnEvent(
  store: DocumentWriter,
  event: Document,
  edit: EventEdit,
): { event: Document; note?: string } {
  const title = edit.new_title || event.title;
  const { notes } = edit;
  // An event without notes simply gets the new ones, as any text contains the empty one. If the
  // new text contains the old, it replaces it. Otherwise it is added after a blank line, and with
  // no new notes the old ones remain.
  const body = notes?.includes(event.body)
    ? notes
    : [event.body, notes].filter(Boolean).join("\n\n");
  const isSeries = filledText(edit.scope) === "series";
  // A day given with "from" counts first. "series" with a start after the next occurrence also
  // changes only from a day on, so that past times stay. An event that doesn't repeat ignores
  // both.
  const fromDay = eventRuleOf(event.data)
    ? (fromDayOf(edit.scope) ?? (isSeries ? changesFrom(event.data, edit.start) : undefined))
    : undefined;
  if (fromDay) {
    // Refuses a day after the end of the series before anything is written. The occurrence it
    // finds also gives the old weekday for the note.
    const { first } = restFrom(event, fromDay);
    const { changed, members } = changeFrom(store, event, fromDay, (rest) => {
      const data = editedEventData(rest, edit);
      // `changeFrom` asks for the new data before it writes, so a start that is refused here
      // leaves the series uncut.
      if (timeMs(data.start) >= timeMs(fromDay)) return { title, body, data };
      throw new PluginError(`start must be the first new time, on ${fromDay} or later`);
    });
    // The same id means that nothing came before the day: the series was changed in place, and
    // there is no earlier half to tell about.
    if (changed.id === event.id) return { event: changed };
    const kept = members.map((member) => `${weekdayOf(member.data.start)} ${dayOf(member)}`);
    const isWeekly = eventRuleOf(event.data)?.recur === "weekly";
    const weekday = isWeekly ? `, on ${weekdayOf(first.data.start)}` : "";
    return {
      event: changed,
      note:
        `Before ${fromDay} it stays as it was${weekday} (id ${event.id}).` +
        (kept.length ? ` Changed singly before, and left so: ${kept.join(", ")}.` : ""),
    };
  }

  // A new place or title without a scope applies to the whole series. Once a time is given, a
  // repeating event needs a scope, since a model that moves the next lesson passes the id of the
  // series.
  const isWhole = !edit.start && !edit.end && !filledText(edit.scope);
  const single = isWhole ? undefined : singleMeant(event, edit.scope);
  // The occurrence becomes an event of its own first, and the edit then goes to that one. The
  // series only records the skipped index.
  const meant = single ? partOccurrence(store, single) : event;
  return {
    event: store.update(meant.id, { title, body, data: editedEventData(meant.data, edit) }),
  };
}

export function deleteOwnEvent(store: DocumentWriter, event: Document, scope: unknown) {
  const { id, title } = event;
  const fromDay = fromDayOf(scope);
  const repeats = eventRuleOf(event.data) !== undefined;
  // Such an event lies wholly before the day, so nothing of it is meant. If it is on that day or
  // later, it goes on to the normal deletion below.
  if (fromDay && !repeats && dayOf(event) < fromDay) {
    throw new PluginError(`"${title}" does not repeat, and is on ${dayOf(event)} alone: it stays.`);
  }
  if (fromDay && repeats) {
    // Has to be asked before the cut, which sets a new last day and so changes what the series
    // still has.
    const { first, isAll } = restFrom(event, fromDay);
    const { members } = cutSeries(store, event, { first, day: fromDay });
    // The cut has already deleted the members from that day on. If no occurrence comes before it,
    // the series itself would remain without a time, so it goes, too.
    if (isAll) store.delete(id);
    return {
      deleted: isAll ? id : `from ${fromDay}`,
      title,
      ...(members.length && { also_deleted: members.map((member) => member.id) }),
      ...(!isAll && { note: "Its earlier times stay." }),
    };
  }
  const single = singleMeant(event, scope);
  // The times are read before the deletion, so that the answer can tell the user what is gone.
  const { day, start } = eventTimesSummary((single ?? event).data);
  if (single) {
    skipOccurrence(store, single.id);
    return { deleted: `${String(day)} ${String(start)}`, title, note: "Its other times stay." };
  }
  const members = deleteEvent(store, id);
  return { deleted: id, title, day, start, ...(members.length && { also_deleted: members }) };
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
  [],
  { views: [eventsView] },
);

function startMsOrLast(event: Document): number {
  // An event with an unreadable start goes to the end of the list. A finite number is used because
  // two infinities subtracted give NaN, which is no order to sort by.
  return readMs(event.data.start) ?? Number.MAX_VALUE;
}
