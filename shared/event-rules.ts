// Repeating events. Only a series' first start is stored; the other occurrences are
// counted from it: number n lies n steps later, at the same time on the wall. A month
// without the day has no occurrence, but uses up its number. Deleted occurrences are
// kept as numbers, so everything here must count the same way, on host and screens.

import { addDaysKey, daysBetweenKeys } from "./day-keys.ts";
import type { Document, DocumentData } from "./documents.ts";
import { EVENT_RECURS, EVENT_TYPE, type EventRecur } from "./events.ts";
import { RecurInputError } from "./repeat-input.ts";
import { daysInMonth, isDateOnly, localDateKey, timeMs, type DayKey } from "./time.ts";

export const EVENT_RECUR_IDS = ["none", ...EVENT_RECURS] as const;
export const MAX_EVENT_INTERVAL = 99;
export const SERIES_FIELD = "seriesOf";
export const OCC_SEP = "::occ::";
/** Numbers looked at for one series in one expansion. */
const MAX_OCCURRENCES = 1000;
/** Most rows an event listing gives. */
export const MAX_LISTED_EVENTS = 500;
/** How far a listing looks on the side that its range leaves open. */
const OPEN_RANGE_MS = 366 * 24 * 60 * 60 * 1000;
/** The shortest that one step of each unit can be. */
const STEP_DAYS: Record<EventRecur, number> = {
  daily: 1,
  weekly: 7,
  monthly: 28,
  yearly: 365,
};

const RULE_FIELDS = ["recur", "recurInterval", "recurUntil", "repeat"];
const DAY_MS = 24 * 60 * 60 * 1000;
const HOUR_MS = 60 * 60 * 1000;

export interface EventRule {
  recur: EventRecur;
  /** 1 to 99. */
  interval: number;
  /** The last day an occurrence may start on. */
  until?: DayKey;
}

/** A refusal in words for the model; trying again cannot cure it. */
class EventRuleError extends Error {
  readonly permanent = true;
}

// ---- Reading and writing a rule

/** The rule, or undefined for an event that does not repeat. */
export function eventRuleOf(data: DocumentData): EventRule | undefined {
  const recur = knownRecur(data.recur) ?? knownRecur(data.repeat);
  if (!recur) return undefined;
  const interval = isInterval(data.recurInterval) ? data.recurInterval : 1;
  const until = data.recurUntil;
  return typeof until === "string" && isDateOnly(until)
    ? { recur, interval, until }
    : { recur, interval };
}

function knownRecur(value: unknown): EventRecur | undefined {
  const text = typeof value === "string" ? value.trim().toLowerCase() : undefined;
  return EVENT_RECURS.find((recur) => recur === text);
}

function isInterval(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= MAX_EVENT_INTERVAL;
}

/** The data with this rule in place of its own; no rule makes it a single event. */
export function withEventRule(data: DocumentData, rule: EventRule | undefined): DocumentData {
  const written = without(data, rule ? RULE_FIELDS : [...RULE_FIELDS, "recurSkip"]);
  if (!rule) return written;
  written.recur = rule.recur;
  if (rule.interval > 1) written.recurInterval = rule.interval;
  if (rule.until !== undefined) written.recurUntil = rule.until;
  return written;
}

/**
 * The data to store after an edit. Deleted occurrences stay deleted only while their
 * numbers still name the same days.
 */
export function editedSeriesData(before: DocumentData, after: DocumentData): DocumentData {
  const edited = without(after, ["recurSkip"]);
  const skipped = skippedOccurrences(before);
  const oldRule = eventRuleOf(before);
  const newRule = eventRuleOf(after);
  const sameDays =
    oldRule !== undefined &&
    oldRule.recur === newRule?.recur &&
    oldRule.interval === newRule.interval &&
    dayOf(before.start) === dayOf(after.start);
  return skipped.length && sameDays ? { ...edited, recurSkip: skipped } : edited;
}

function without(data: DocumentData, fields: readonly string[]): DocumentData {
  return Object.fromEntries(Object.entries(data).filter(([field]) => !fields.includes(field)));
}

/** The numbers of deleted occurrences, ascending. */
export function skippedOccurrences(data: DocumentData): number[] {
  if (!Array.isArray(data.recurSkip)) return [];
  const numbers = data.recurSkip.filter((n): n is number => Number.isInteger(n) && n >= 0);
  return [...new Set(numbers)].sort((a, b) => a - b);
}

// ---- A rule as a tool call gives it

/** The unit, or undefined for "none"; throws on anything else. */
function eventRecurFromInput(value: unknown): EventRecur | undefined {
  const text = typeof value === "string" ? value.trim().toLowerCase() : value;
  if (!isGiven(text) || text === "none") return undefined;
  const recur = knownRecur(text);
  if (recur) return recur;
  throw new RecurInputError(
    `recur must be one of ${EVENT_RECUR_IDS.join("|")}, got ${JSON.stringify(value)}`,
  );
}

export function eventRuleFromInput(
  input: { recur?: unknown; every?: unknown; until?: unknown },
  start: string,
): EventRule | undefined {
  const { every, until } = input;
  const recur = eventRecurFromInput(input.recur);
  if (!recur) {
    if (!isGiven(every) && !isGiven(until)) return undefined;
    throw new RecurInputError(
      `recur_every and recur_until need a recur (${EVENT_RECURS.join("|")})`,
    );
  }
  const interval = isGiven(every) ? readInterval(every) : 1;
  if (!isGiven(until)) return { recur, interval };
  return { recur, interval, until: readUntil(until, dayOf(start)) };
}

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null && value !== "";
}

function readInterval(every: unknown): number {
  const interval = typeof every === "string" ? Number(every.trim()) : every;
  if (isInterval(interval)) return interval;
  throw new RecurInputError(
    `recur_every must be a whole number from 1 to ${MAX_EVENT_INTERVAL}, got ${JSON.stringify(every)}`,
  );
}

function readUntil(until: unknown, startDay: DayKey | undefined): DayKey {
  const day = typeof until === "string" ? until.trim().slice(0, 10) : "";
  if (!isDateOnly(day) || Number.isNaN(timeMs(day))) {
    throw new RecurInputError(
      `recur_until must be a date (YYYY-MM-DD), got ${JSON.stringify(until)}`,
    );
  }
  if (startDay !== undefined && startDay > day) {
    throw new RecurInputError(
      `recur_until (${day}) must not be before the event's start (${startDay})`,
    );
  }
  return day;
}

// ---- Start and end

export function isAllDayEvent(data: DocumentData): boolean {
  return data.allDay === true || (typeof data.start === "string" && isDateOnly(data.start));
}

/**
 * An all-day entry with days for start and end, whatever mixture it was stored as; it
 * ends at least a day after it starts. The same object when nothing had to change.
 */
export function bareAllDayData<Data extends DocumentData>(data: Data): Data {
  const { start, end } = data as DocumentData;
  if (typeof start !== "string" || !isAllDayEvent(data)) return data;
  if (isDateOnly(start) && (typeof end !== "string" || end === "" || isDateOnly(end))) return data;

  const firstDay = dayOf(start);
  if (firstDay === undefined) return data;
  const lastDay = dayOf(end);
  const closing =
    typeof end === "string" && isDateOnly(end) ? end : addDaysKey(lastDay ?? firstDay, 1);
  return { ...data, start: firstDay, end: closing > firstDay ? closing : addDaysKey(firstDay, 1) };
}

export function bareAllDayEvent(document: Document): Document {
  if (document.type !== EVENT_TYPE) return document;
  const data = bareAllDayData(document.data);
  return data === document.data ? document : { ...document, data };
}

/** Where an event without an end is taken to end: a day, or an hour, later. */
function impliedEventEnd(start: string): string {
  if (isDateOnly(start)) return addDaysKey(start, 1);
  const ms = timeMs(start);
  return Number.isNaN(ms) ? start : new Date(ms + HOUR_MS).toISOString();
}

/** The data with another start; the end moves along, so the length stays. */
export function withMovedStart(data: DocumentData, newStart: string): DocumentData {
  const moved = { ...bareAllDayData(data) };
  const { start: oldStart, end } = moved;
  moved.start = newStart;
  if (isDateOnly(newStart)) moved.allDay = true;
  else delete moved.allDay;

  const oldMs = readMs(oldStart);
  const endMs = readMs(end);
  const newMs = readMs(newStart);
  if (oldMs === undefined || endMs === undefined || newMs === undefined) return moved;

  const wasDay = isDateOnly(oldStart as string);
  if (wasDay !== isDateOnly(newStart)) moved.end = impliedEventEnd(newStart);
  else if (wasDay)
    moved.end = addDaysKey(newStart, daysBetweenKeys(oldStart as string, end as string));
  else moved.end = new Date(newMs + endMs - oldMs).toISOString();
  return moved;
}

/** The moment after which nothing of the entry is left to come. */
export function eventOverAt(data: DocumentData): number | undefined {
  const startMs = readMs(data.start);
  if (startMs === undefined) return undefined;
  const endMs = readMs(data.end);
  if (!isAllDayEvent(data)) return Math.max(startMs, endMs ?? startMs);

  const startDayOver = laterOnCalendar(startOfDay(startMs), 1) - 1;
  if (endMs === undefined) return startDayOver;
  return Math.max(startDayOver, isDateOnly(data.end as string) ? endMs - 1 : endMs);
}

/** Undefined for anything but a readable time. */
function readMs(value: unknown): number | undefined {
  const ms = typeof value === "string" ? timeMs(value) : Number.NaN;
  return Number.isNaN(ms) ? undefined : ms;
}

/** The local day of a stored time. */
function dayOf(value: unknown): DayKey | undefined {
  if (typeof value === "string" && isDateOnly(value)) return value;
  const ms = readMs(value);
  return ms === undefined ? undefined : localDateKey(ms);
}

// ---- Checks on a series

/** Whether one occurrence would still run when the next begins. */
export function eventOutlastsItsRepeat(data: DocumentData): boolean {
  const rule = eventRuleOf(data);
  const { start, end } = bareAllDayData(data);
  const startMs = readMs(start);
  const endMs = readMs(end);
  if (!rule || startMs === undefined || endMs === undefined) return false;
  return endMs > laterOnCalendar(startMs, STEP_DAYS[rule.recur] * rule.interval);
}

export function assertEventFitsItsRepeat(data: DocumentData): void {
  const start = String(data.start);
  if (eventOutlastsItsRepeat(data)) {
    throw new EventRuleError(
      "This would make every occurrence last longer than the repeat. start and end are the series' " +
        `own times, not one occurrence's: it starts ${start}.`,
    );
  }
  const until = eventRuleOf(data)?.until;
  const startDay = dayOf(bareAllDayData(data).start);
  if (until !== undefined && startDay !== undefined && startDay > until) {
    throw new EventRuleError(
      `start (${start}) must not be after the repeat's last day (${until}).`,
    );
  }
}

/**
 * Refuses a new start that is probably one occurrence's: the model saw the occurrence
 * in a listing and means to move it alone.
 */
export function assertStartIsTheSeries(stored: DocumentData, newStart: string): void {
  const nextDay = nextOccurrenceDay(stored);
  const newDay = dayOf(newStart);
  if (nextDay === undefined || newDay === undefined || newDay < nextDay) return;
  throw new EventRuleError(
    `${newStart} is on or past this series' next occurrence, and start is the series' own time, ` +
      "not one occurrence's: this would lose every occurrence before it and move the rest. " +
      "To change one occurrence, the user does that in the Calendar. To begin the series later " +
      "instead, ask the user first: it means deleting the series, along with any occurrences " +
      "edited out of it, and creating it again.",
  );
}

/** The day of the first occurrence after the series' own start, deleted or not. */
export function nextOccurrenceDay(data: DocumentData): DayKey | undefined {
  const rule = eventRuleOf(data);
  const baseMs = readMs(bareAllDayData(data).start);
  if (!rule || baseMs === undefined) return undefined;
  for (let n = 1; n < MAX_OCCURRENCES; n++) {
    const startMs = nthStart(baseMs, rule, n);
    if (startMs !== undefined) return localDateKey(startMs);
  }
  return undefined;
}

// ---- Occurrences

/** The id of the series that an occurrence row belongs to. */
export function masterEventId(id: string): string {
  return id.split(OCC_SEP, 1)[0] ?? id;
}

export function isEventOccurrence(id: string): boolean {
  return id.includes(OCC_SEP);
}

/** The events that were edited out of a series; they are deleted with it. */
export function seriesMemberIds(documents: readonly Document[], seriesId: string): string[] {
  return documents
    .filter(({ type, data }) => type === EVENT_TYPE && data[SERIES_FIELD] === seriesId)
    .map(({ id }) => id);
}

/**
 * Every document, each followed by its later occurrences that start in the range or
 * still run as it begins. The documents themselves come whatever their dates.
 */
export function expandEventRecurrences(
  documents: readonly Document[],
  from: number | Date,
  to: number | Date,
): Document[] {
  return documents.flatMap((document) => {
    const event = bareAllDayEvent(document);
    const rule = event.type === EVENT_TYPE ? eventRuleOf(event.data) : undefined;
    if (!rule) return [event];
    const occurrences = occurrencesBetween(event, rule, Number(from), Number(to));
    return skippedOccurrences(event.data).includes(0) ? occurrences : [event, ...occurrences];
  });
}

function occurrencesBetween(
  event: Document,
  rule: EventRule,
  fromMs: number,
  toMs: number,
): Document[] {
  const { start, end } = event.data;
  const baseMs = readMs(start);
  if (baseMs === undefined) return [];
  const allDay = isDateOnly(start as string);
  const endMs = readMs(end);
  const durationMs = endMs === undefined ? 0 : endMs - baseMs;
  const spanDays =
    endMs === undefined ? 0 : daysBetweenKeys(localDateKey(baseMs), localDateKey(endMs));

  // One that began before the range may still be running when it starts.
  const stepMs = STEP_DAYS[rule.recur] * rule.interval * DAY_MS;
  const reachMs = fromMs - Math.min(Math.max(durationMs, 0), stepMs);
  const skipped = new Set(skippedOccurrences(event.data));
  const stored = (ms: number) => (allDay ? localDateKey(ms) : new Date(ms).toISOString());

  const rows: Document[] = [];
  const first = firstIndex(baseMs, reachMs, rule);
  for (let n = first; n < first + MAX_OCCURRENCES; n++) {
    const startMs = nthStart(baseMs, rule, n);
    if (startMs === undefined) continue;
    if (!(startMs <= toMs)) break;
    if (rule.until !== undefined && localDateKey(startMs) > rule.until) break;
    if (skipped.has(n)) continue;

    const closeMs = allDay ? laterOnCalendar(startMs, spanDays) : startMs + durationMs;
    if (startMs < fromMs && (startMs < reachMs || closeMs <= fromMs)) continue;
    const data: DocumentData = { ...event.data, start: stored(startMs) };
    if (endMs !== undefined) data.end = stored(closeMs);
    rows.push({ ...event, id: `${event.id}${OCC_SEP}${n}`, data });
  }
  return rows;
}

/** A number at or a little before the first occurrence that can matter. */
function firstIndex(baseMs: number, reachMs: number, rule: EventRule): number {
  if (reachMs <= baseMs) return 1;
  const base = new Date(baseMs);
  const reach = new Date(reachMs);
  const units = {
    daily: () => daysBetweenKeys(localDateKey(base), localDateKey(reach)),
    weekly: () => daysBetweenKeys(localDateKey(base), localDateKey(reach)) / 7,
    monthly: () => monthsBetween(base, reach),
    yearly: () => monthsBetween(base, reach) / 12,
  };
  return Math.max(1, Math.floor(units[rule.recur]() / rule.interval) - 1);
}

function monthsBetween(a: Date, b: Date): number {
  return (b.getFullYear() - a.getFullYear()) * 12 + b.getMonth() - a.getMonth();
}

/** Undefined when the month lacks the day. */
function nthStart(baseMs: number, rule: EventRule, n: number): number | undefined {
  const steps = n * rule.interval;
  if (rule.recur === "daily") return laterOnCalendar(baseMs, steps);
  if (rule.recur === "weekly") return laterOnCalendar(baseMs, steps * 7);

  const base = new Date(baseMs);
  const months = base.getMonth() + steps * (rule.recur === "yearly" ? 12 : 1);
  const year = base.getFullYear() + Math.floor(months / 12);
  const month = months % 12;
  if (base.getDate() > daysInMonth(year, month + 1)) return undefined;
  return atWallTimeOf(base, year, month, base.getDate());
}

/** So many days later at the same time on the wall. */
function laterOnCalendar(ms: number, days: number): number {
  const date = new Date(ms);
  return atWallTimeOf(date, date.getFullYear(), date.getMonth(), date.getDate() + days);
}

// The platform moves a time that a daylight-saving change skips forward by the gap.
function atWallTimeOf(time: Date, year: number, month: number, day: number): number {
  const [hours, minutes, seconds] = [time.getHours(), time.getMinutes(), time.getSeconds()];
  return new Date(year, month, day, hours, minutes, seconds, time.getMilliseconds()).getTime();
}

function startOfDay(ms: number): number {
  return new Date(ms).setHours(0, 0, 0, 0);
}

/**
 * The events that start from `fromMs` on and before `toMs`, each occurrence under its
 * series' id with the series' own times beside it. Without a bound: every stored event
 * once.
 */
export function eventsInRange(
  documents: readonly Document[],
  fromMs?: number,
  toMs?: number,
): Document[] {
  if (fromMs === undefined && toMs === undefined) return documents.map(bareAllDayEvent);

  const from = fromMs ?? Number(toMs) - OPEN_RANGE_MS;
  const to = toMs ?? Number(fromMs) + OPEN_RANGE_MS;
  return documents.flatMap((document) => {
    const series = bareAllDayData(document.data);
    return expandEventRecurrences([document], from, to)
      .filter(({ data }) => {
        const startMs = readMs(data.start);
        if (startMs === undefined) return false;
        return (
          (fromMs === undefined || startMs >= fromMs) && (toMs === undefined || startMs < toMs)
        );
      })
      .map((row) => (isEventOccurrence(row.id) ? underSeries(row, series) : row));
  });
}

function underSeries(row: Document, series: DocumentData): Document {
  const data = { ...row.data };
  if (series.start !== undefined) data.seriesStart = series.start;
  if (series.end !== undefined) data.seriesEnd = series.end;
  return { ...row, id: masterEventId(row.id), data };
}

// ---- What a listing says of a series

export function eventRuleSummary(rule: EventRule | undefined): DocumentData {
  if (!rule) return {};
  return {
    recur: rule.recur,
    ...(rule.interval > 1 && { recur_every: rule.interval }),
    ...(rule.until !== undefined && { recur_until: rule.until }),
  };
}

/** The series' own times, for a row that eventsInRange made of an occurrence. */
export function eventSeriesSummary(data: DocumentData): DocumentData {
  return {
    ...(typeof data.seriesStart === "string" && { series_start: data.seriesStart }),
    ...(typeof data.seriesEnd === "string" && { series_end: data.seriesEnd }),
  };
}
