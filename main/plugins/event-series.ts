// What is done to a repeating event: the tools, the calendar screen and the calendars' own
// facade all do it here.

import { addDaysKey, daysBetweenKeys } from "../../shared/day-keys.ts";
import type { Document, DocumentInput, DocumentWriter } from "../../shared/documents.ts";
import {
  dayInSeries,
  eventRuleOf,
  expandEventRecurrences,
  masterEventId,
  occurrenceIndex,
  ORIGIN_FIELD,
  SERIES_FIELD,
  seriesMemberIds,
  singleEventId,
  skippedOccurrences,
  withEventRule,
} from "../../shared/event-rules.ts";
import { EVENT_TYPE } from "../../shared/events.ts";
import { DAY_MS, localDateKey, timeMs, type DayKey } from "../../shared/time.ts";

/** The occurrences within a year of the day, the nearest first. */
export function occurrencesNear(series: Document, day: DayKey): Document[] {
  const [dayMs, yearMs] = [timeMs(day), 366 * DAY_MS];
  const daysFrom = ({ data }: Document) =>
    Math.abs(daysBetweenKeys(day, localDateKey(timeMs(data.start))));
  return expandEventRecurrences([series], dayMs - yearMs, dayMs + yearMs).sort(
    (a, b) => daysFrom(a) - daysFrom(b),
  );
}

/** Deletes an event; a series goes with what was edited out of it, which this names. */
export function deleteEvent(store: DocumentWriter, id: string): string[] {
  const members = seriesMemberIds(store.list({ type: EVENT_TYPE }), id);
  for (const each of [id, ...members]) store.delete(each);
  return members;
}

/** Takes one occurrence out of its series, by the id of its row. */
export function skipOccurrence(store: DocumentWriter, rowId: string): void {
  const series = seriesWith(store, rowId);
  const skips = new Set([...skippedOccurrences(series.data), occurrenceIndex(rowId)]);
  const recurSkip = [...skips].sort((a, b) => a - b);
  store.update(series.id, { data: { ...series.data, recurSkip } });
}

/** Makes an occurrence an event of its own, unless somebody has done so already. */
export function partOccurrence(store: DocumentWriter, occurrence: Document): Document {
  skipOccurrence(store, occurrence.id);
  const id = singleEventId(occurrence);
  const { type, title, body, tags, space } = occurrence;
  const data = withEventRule(occurrence.data, undefined);
  const fields = {
    [SERIES_FIELD]: masterEventId(occurrence.id),
    [ORIGIN_FIELD]: { title, body, data },
  };
  return (
    store.get(id) ??
    store.create({ id, type, title, body, tags, space, data: { ...data, ...fields } })
  );
}

/** The first occurrence on a day or after it. */
export function firstOccurrenceFrom(series: Document, day: DayKey): Document | undefined {
  const fromMs = timeMs(day);
  // February 29 can be eight years away.
  const reachMs = 8 * 366 * DAY_MS * (eventRuleOf(series.data)?.interval ?? 1);
  return expandEventRecurrences([series], fromMs, fromMs + reachMs).find(
    ({ data }) => timeMs(data.start) >= fromMs,
  );
}

/**
 * Ends a series before `first`, its first occurrence from a day on; it may go on from there as
 * `rest`. What was edited out of it from that day on, which this names, goes over to the rest,
 * or with it.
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
  return { ...(next && { next }), members };
}

function seriesWith(store: DocumentWriter, rowId: string): Document {
  const series = store.get(masterEventId(rowId));
  if (!series) throw new Error("It is no longer there: somebody has deleted it.");
  return series;
}
