// Changes to repeating events, for the assistant's tools, the calendar screen and connected
// calendars.

import { addDaysKey, daysBetweenKeys, weekdayOfKey } from "../../shared/day-keys.ts";
import type {
  Document,
  DocumentData,
  DocumentInput,
  DocumentPatch,
  DocumentWriter,
} from "../../shared/documents.ts";
import {
  dayInSeries,
  editedSeriesData,
  eventRuleOf,
  expandEventRecurrences,
  masterEventId,
  nextOccurrenceDay,
  occurrenceIndex,
  ORIGIN_FIELD,
  SERIES_FIELD,
  seriesMemberIds,
  singleEventId,
  skippedOccurrences,
  withEventRule,
} from "../../shared/event-rules.ts";
import { EVENT_TYPE } from "../../shared/events.ts";
import { DAY_MS, localDateKey, readMs, timeMs, type DayKey } from "../../shared/time.ts";

export function occurrencesNear(series: Document, day: DayKey): Document[] {
  const [dayMs, yearMs] = [timeMs(day), 366 * DAY_MS];
  const daysFrom = ({ data }: Document) =>
    Math.abs(daysBetweenKeys(day, localDateKey(timeMs(data.start))));
  return expandEventRecurrences([series], dayMs - yearMs, dayMs + yearMs).sort(
    (a, b) => daysFrom(a) - daysFrom(b),
  );
}

/** Deletes an event and those edited out of its series, and returns the ids of the latter. */
export function deleteEvent(store: DocumentWriter, id: string): string[] {
  const members = seriesMemberIds(store.list({ type: EVENT_TYPE }), id);
  for (const each of [id, ...members]) store.delete(each);
  return members;
}

export function skipOccurrence(store: DocumentWriter, rowId: string): void {
  const series = seriesWith(store, rowId);
  const skips = new Set([...skippedOccurrences(series.data), occurrenceIndex(rowId)]);
  const recurSkip = [...skips].sort((a, b) => a - b);
  store.update(series.id, { data: { ...series.data, recurSkip } });
}

/** Makes an occurrence an event of its own, unless somebody has done that already. */
export function partOccurrence(store: DocumentWriter, occurrence: Document): Document {
  skipOccurrence(store, occurrence.id);
  const id = singleEventId(occurrence);
  // This is no new event: the user has had it in the calendar since the series was made.
  const { type, title, body, tags, space, createdAt } = occurrence;
  const data = withEventRule(occurrence.data, undefined);
  const fields = {
    [SERIES_FIELD]: masterEventId(occurrence.id),
    [ORIGIN_FIELD]: { title, body, data },
  };
  return (
    store.get(id) ??
    store.create({ id, type, title, body, tags, space, createdAt, data: { ...data, ...fields } })
  );
}

export function firstOccurrenceFrom(series: Document, day: DayKey): Document | undefined {
  const fromMs = timeMs(day);
  // An event on February 29 may not repeat for eight years.
  const reachMs = 8 * 366 * DAY_MS * (eventRuleOf(series.data)?.interval ?? 1);
  return expandEventRecurrences([series], fromMs, fromMs + reachMs).find(
    ({ data }) => timeMs(data.start) >= fromMs,
  );
}

/**
 * From which day a series changes when it gets a new start. If the new start is after the next
 * occurrence, what comes before stays. The old time is replaced in the whole week, month or year of
 * the new start, as far as it isn't past: "his birthday is on the 4th" must not leave one on the
 * 3rd.
 */
export function changesFrom(series: DocumentData, start: unknown): DayKey | undefined {
  const [startMs, next] = [readMs(start), nextOccurrenceDay(series)];
  const recur = eventRuleOf(series)?.recur;
  if (startMs === undefined || !next || !recur) return undefined;
  const day = localDateKey(startMs);
  if (day < next) return undefined;
  const periodStart = {
    daily: day,
    weekly: addDaysKey(day, -weekdayOfKey(day)),
    monthly: `${day.slice(0, 7)}-01`,
    yearly: `${day.slice(0, 4)}-01-01`,
  }[recur];
  const today = localDateKey();
  return periodStart >= today ? periodStart : today < day ? today : day;
}

/** Changes a series from a day on. What was before that day stays, as a series of its own. */
export function changeFrom(
  store: DocumentWriter,
  series: Document,
  day: DayKey,
  edit: (rest: DocumentData) => DocumentPatch,
): { changed: Document; members: Document[] } {
  const first = firstOccurrenceFrom(series, day);
  // Moves the deleted occurrences to the new start, so each keeps its day.
  const patch = edit(first ? editedSeriesData(series.data, first.data) : series.data);
  const isAll =
    first && first.id === firstOccurrenceFrom(series, localDateKey(timeMs(series.data.start)))?.id;
  if (isAll) return { changed: store.update(series.id, patch), members: [] };
  const { type, title, body, tags, space, createdAt } = series;
  const rest = { type, title, body, tags, space, createdAt, ...patch };
  // The series had already ended before that day.
  if (!first) return { changed: store.create(rest), members: [] };
  const { next, members } = cutSeries(store, series, { first, day }, rest);
  return { changed: next!, members };
}

/**
 * Ends a series before `first`, its first occurrence from `day` on. With `rest`, a new series
 * continues from there. Events that were edited out of the old series from that day on move to the
 * new one, or are deleted if there is none; they are returned.
 */
export function cutSeries(
  store: DocumentWriter,
  series: Document,
  { first, day }: { first: Document; day: DayKey },
  rest?: DocumentInput,
): { next?: Document; members: Document[] } {
  const recurUntil = addDaysKey(dayInSeries(series.data, first.data.start), -1);
  store.update(series.id, { data: { ...series.data, recurUntil } });
  const next = rest && store.create(rest);
  const members = store
    .list({ type: EVENT_TYPE })
    .filter(({ data }) => data[SERIES_FIELD] === series.id && timeMs(data.start) >= timeMs(day));
  for (const { id, data } of members) {
    if (next) store.update(id, { data: { ...data, [SERIES_FIELD]: next.id } });
    else store.delete(id);
  }
  return { next, members };
}

function seriesWith(store: DocumentWriter, rowId: string): Document {
  const series = store.get(masterEventId(rowId));
  if (!series) throw new Error("It is no longer there: somebody has deleted it.");
  return series;
}
