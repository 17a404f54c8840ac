// Repeating events. Only a series' first start is stored; occurrence number n is n steps later, at
// the same time of day in the series' own time zone. A month without the day has no occurrence, but
// uses up its number. Deleted occurrences are kept as numbers, so host and screens must count
// alike.

import { addDaysKey, daysBetweenKeys } from "./day-keys.ts";
import type { Document, DocumentData } from "./documents.ts";
import { EVENT_RECURS, EVENT_TYPE, type EventRecur } from "./events.ts";
import { RecurInputError } from "./repeat-input.ts";
import {
  DAY_MS,
  daysInMonth,
  deviceTimeZone,
  HOUR_MS,
  isDateOnly,
  localDateKey,
  readMs,
  timeMs,
  toStoredTime,
  weekdayOf,
  type DayKey,
} from "./time.ts";
import { deviceClock, meantWallMs, wallClocks, type WallClock } from "./wall-clock.ts";

export const EVENT_RECUR_IDS = ["none", ...EVENT_RECURS] as const;
export const MAX_EVENT_INTERVAL = 99;
export const SERIES_FIELD = "seriesOf";
export const OCC_SEP = "::occ::";
/** How many occurrences of one series are looked at when it is listed. */
const MAX_OCCURRENCES = 1000;
export const MAX_LISTED_EVENTS = 500;
/** How far a listing looks on the side that its range leaves open. */
const OPEN_RANGE_MS = 366 * DAY_MS;
/** The fewest days that one step of each unit can take. */
const STEP_DAYS: Record<EventRecur, number> = {
  daily: 1,
  weekly: 7,
  monthly: 28,
  yearly: 365,
};

const RULE_FIELDS = ["recur", "recurInterval", "recurUntil", "repeat"];
/** Fields that only a repeating event has, besides its rule. */
const SERIES_FIELDS = ["recurSkip", "recurZone"];

export interface EventRule {
  recur: EventRecur;
  /** 1 to 99. */
  interval: number;
  /** The last day an occurrence may start on. */
  until?: DayKey;
}

// ---- Reading and writing a rule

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
  if (!rule) return without(data, [...RULE_FIELDS, ...SERIES_FIELDS]);
  const written = without(data, RULE_FIELDS);
  written.recur = rule.recur;
  if (rule.interval > 1) written.recurInterval = rule.interval;
  if (rule.until !== undefined) written.recurUntil = rule.until;
  // A series keeps the zone it was made in.
  if (!eventRuleOf(data) && !isAllDayEvent(data)) written.recurZone = deviceTimeZone();
  return written;
}

/** The data to store after an edit. Occurrences that were deleted from the series stay deleted. */
export function editedSeriesData(before: DocumentData, after: DocumentData): DocumentData {
  const isAllDay = isAllDayEvent(after);
  const edited = without(after, isAllDay ? SERIES_FIELDS : ["recurSkip"]);
  if (!eventRuleOf(after)) return edited;
  if (isAllDayEvent(before) && !isAllDay) edited.recurZone = deviceTimeZone();
  const crossed = overMidnightAtHome(before, edited);
  const data: DocumentData = { ...edited, ...crossed };
  const { start, recurZone } = data;
  const recurSkip = movedSkips(crossed ? { ...before, start, recurZone } : before, data);
  return recurSkip.length ? { ...data, recurSkip } : data;
}

/**
 * While the user travels, a new hour may be on another day in the series' own time zone. Returns
 * what else has to change, so that each occurrence stays on the day on which the user sees it.
 */
function overMidnightAtHome(before: DocumentData, after: DocumentData): DocumentData | undefined {
  const [old, edited] = [seriesOf(before), seriesOf(after)];
  if (!old || !edited || isAllDayEvent(before) || isAllDayEvent(after)) return undefined;
  const isNewHour =
    dayOf(before.start) === dayOf(after.start) && Math.abs(edited.wall - old.wall) < DAY_MS;
  if (!isNewHour || dayNumber(edited.wall) === dayNumber(old.wall)) return undefined;

  // No rule can say "the day before the 1st", and many months have no 31st.
  const isMonthEnd = edited.rule.recur === "monthly" && new Date(edited.wall).getUTCDate() >= 28;
  const wall = isMonthEnd ? deviceClock.wallAt(timeMs(after.start)) : edited.wall;
  const { until } = edited.rule;
  const days = dayNumber(wall) - dayNumber(old.wall);
  return {
    ...(isMonthEnd && { recurZone: deviceTimeZone() }),
    ...(until && until === old.rule.until && { recurUntil: addDaysKey(until, days) }),
  };
}

/**
 * The numbers of the deleted occurrences after an edit. They are counted from the new start, or
 * found by their days if the series now repeats differently.
 */
export function movedSkips(before: DocumentData, after: DocumentData): number[] {
  const skipped = skippedOccurrences(before);
  const [oldRule, rule] = [eventRuleOf(before), eventRuleOf(after)];
  if (!skipped.length || !oldRule || !rule) return [];
  const { recur, interval } = rule;
  const isSameRhythm = recur === oldRule.recur && interval === oldRule.interval;
  const [old, edited] = [seriesOf(before), seriesOf(after)];
  if (!old || !edited) return isSameRhythm ? skipped : [];
  if (isSameRhythm) {
    const steps = wholeSteps(rule, old.wall, edited.wall);
    return skipped.map((n) => n - steps).filter((n) => n >= 0);
  }
  return skipped.flatMap((n) => {
    const wall = nthWall(old.wall, oldRule, n);
    if (wall === undefined) return [];
    const periods = periodsBetween(recur, edited.wall, wall);
    const number = periods / interval;
    const isSameDay = dayOfWall(nthWall(edited.wall, rule, number)) === dayOfWall(wall);
    return number >= 0 && Number.isInteger(number) && isSameDay ? [number] : [];
  });
}

function without(data: DocumentData, fields: readonly string[]): DocumentData {
  return Object.fromEntries(Object.entries(data).filter(([field]) => !fields.includes(field)));
}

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
    // For an event that comes once, models often fill in "every 1" without a unit.
    if (!(Number(every) > 1) && !isGiven(until)) return undefined;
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

/** Gives an all-day event days as start and end. Returns the same object if nothing changes. */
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

/** The end to store. A start that the clocks skip moves on, and so does an end that it reaches. */
export function endAsEntered(start: string, end: string): string | undefined {
  const startMs = timeMs(start);
  const lengthMs = Date.parse(`${end}Z`) - Date.parse(`${start}Z`);
  if (isDateOnly(end)) return toStoredTime(end);
  const endMs = readMs(end);
  if (lengthMs > 0 && !(Number(endMs) > startMs)) return new Date(startMs + lengthMs).toISOString();
  return endMs === undefined ? undefined : endText(endMs, Date.parse(`${end}Z`));
}

/**
 * An end that the clocks skip is written with the offset from before the change. It is the same
 * instant, and it tells later occurrences that they end at 2:00 and not at 3:00.
 */
function endText(ms: number, wallMs: number, clock = deviceClock): string {
  const isSkipped = clock.wallAt(ms) > wallMs && clock.instantOf(wallMs) === ms;
  if (!isSkipped) return new Date(ms).toISOString();
  const offset = new Date(Math.abs(wallMs - ms)).toISOString().slice(11, 16);
  return new Date(wallMs).toISOString().replace("Z", (wallMs < ms ? "-" : "+") + offset);
}

export function endWallMs(end: string, startMs: number, clock = deviceClock): number {
  const [, skippedTime] = /^(.+)[+-]\d\d:\d\d$/.exec(end) ?? [];
  const wallMs = meantWallMs(timeMs(end), { skippedTime }, clock);
  // A start in the skipped hour has moved on, and so does an end that it would reach.
  return skippedTime && wallMs <= clock.wallAt(startMs) ? clock.wallAt(timeMs(end)) : wallMs;
}

/** The end for a new start: the event lasts as long as before, by the clock on the wall. */
function movedEnd(startMs: number, end: string, newStartMs: number): string {
  const lengthMs = endWallMs(end, startMs) - deviceClock.wallAt(startMs);
  const wallMs = deviceClock.wallAt(newStartMs) + lengthMs;
  return endText(deviceClock.instantOf(wallMs), wallMs);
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
  const isDay = isDateOnly(newStart);
  if (!wasDay) {
    moved.end = isDay ? addDaysKey(newStart, 1) : movedEnd(oldMs, end as string, newMs);
    return moved;
  }
  const days = daysBetweenKeys(oldStart as string, end as string);
  const endDay = addDaysKey(localDateKey(newMs), days);
  // A conference of three days that begins at nine still lasts three days.
  if (isDay) moved.end = endDay;
  else moved.end = new Date(days > 1 ? timeMs(endDay) : newMs + HOUR_MS).toISOString();
  return moved;
}

export function endsBeforeItStarts({ start, end }: { start?: unknown; end?: unknown }): boolean {
  const [startMs, endMs] = [readMs(start), readMs(end)];
  if (startMs === undefined || endMs === undefined) return false;
  // The end of a whole day is the day after it.
  return isDateOnly(String(start)) ? endMs <= startMs : endMs < startMs;
}

/** For a series, this is the end of its own first occurrence. */
export function eventOverAt(data: DocumentData): number | undefined {
  const startMs = readMs(data.start);
  if (startMs === undefined) return undefined;
  const endMs = readMs(data.end);
  if (!isAllDayEvent(data)) return Math.max(startMs, endMs ?? startMs);

  const startDayOver = timeMs(addDaysKey(localDateKey(startMs), 1)) - 1;
  if (endMs === undefined) return startDayOver;
  return Math.max(startDayOver, isDateOnly(data.end as string) ? endMs - 1 : endMs);
}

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
  const stepMs = STEP_DAYS[rule.recur] * rule.interval * DAY_MS;
  return endMs > deviceClock.instantOf(deviceClock.wallAt(startMs) + stepMs);
}

export function assertEventFitsItsRepeat(data: DocumentData): void {
  const start = String(data.start);
  if (eventOutlastsItsRepeat(data)) {
    throw new RecurInputError(
      "This would make every occurrence last longer than the repeat. start and end are the series' " +
        `own times, not one occurrence's: it starts ${start}.`,
    );
  }
  const until = eventRuleOf(data)?.until;
  if (until !== undefined && dayInSeries(data, data.start) > until) {
    throw new RecurInputError(
      `start (${start}) must not be after the repeat's last day (${until}).`,
    );
  }
}

/** The day of a time, as the series counts it: in the time zone that the series was made in. */
export function dayInSeries(data: DocumentData, time: unknown): DayKey {
  const ms = readMs(time);
  const wall = ms === undefined ? undefined : seriesOf(data)?.clock.wallAt(ms);
  return dayOfWall(wall) ?? "";
}

/** The day of the first occurrence after the series' own start, deleted or not. */
export function nextOccurrenceDay(data: DocumentData): DayKey | undefined {
  const series = seriesOf(data);
  if (!series) return undefined;
  for (let n = 1; n < MAX_OCCURRENCES; n++) {
    const wall = nthWall(series.wall, series.rule, n);
    if (wall !== undefined) return localDateKey(series.clock.instantOf(wall));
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

/** Which occurrence a row is; 0 is the series' own start. */
export function occurrenceIndex(id: string): number {
  const index = Number(id.split(OCC_SEP)[1] ?? 0);
  return Number.isInteger(index) && index >= 0 ? index : 0;
}

/** Contains the occurrence's own time, so two people who edit it get the same document. */
export const singleEventId = ({ id, data }: Document): string =>
  `${masterEventId(id)}:${String(data.start)}`;

/** The occurrence as it was in its series, so that edits by several people can be merged. */
export const ORIGIN_FIELD = "seriesOrigin";

/** The events that were edited out of a series; they are deleted with it. */
export function seriesMemberIds(documents: readonly Document[], seriesId: string): string[] {
  return documents
    .filter(({ type, data }) => type === EVENT_TYPE && data[SERIES_FIELD] === seriesId)
    .map(({ id }) => id);
}

/** Each document, followed by its later occurrences that start or still run in the range. */
export function expandEventRecurrences(
  documents: readonly Document[],
  from: number | Date,
  to: number | Date,
): Document[] {
  const clocks = wallClocks();
  return documents.flatMap((document) => {
    const event = bareAllDayEvent(document);
    const series = event.type === EVENT_TYPE ? seriesOf(event.data, clocks) : undefined;
    if (!series) return [event];
    const occurrences = occurrencesBetween(event, series, Number(from), Number(to));
    return skippedOccurrences(event.data).includes(0) ? occurrences : [event, ...occurrences];
  });
}

interface Series {
  rule: EventRule;
  /** The series' own start, on the wall clock of its time zone. */
  wall: number;
  clock: WallClock;
}

/** Undefined for an event that does not repeat, or has no readable start. */
function seriesOf(data: DocumentData, clocks = wallClocks()): Series | undefined {
  const rule = eventRuleOf(data);
  if (!rule) return undefined;
  const { start } = bareAllDayData(data);
  const startMs = readMs(start);
  if (startMs === undefined) return undefined;
  // All-day events are on the same day everywhere.
  if (isDateOnly(start as string)) {
    return { rule, wall: Date.parse(`${String(start)}T00:00:00Z`), clock: deviceClock };
  }
  const clock = clocks(typeof data.recurZone === "string" ? data.recurZone : undefined);
  return { rule, wall: clock.wallAt(startMs), clock };
}

function occurrencesBetween(
  event: Document,
  { rule, wall: baseWall, clock }: Series,
  fromMs: number,
  toMs: number,
): Document[] {
  const { start, end } = event.data;
  const allDay = isDateOnly(start as string);
  const endMs = readMs(end);
  // Counted on the wall clock: a night shift ends at six even when the clocks change.
  const lengthMs =
    endMs === undefined
      ? 0
      : allDay
        ? daysBetweenKeys(start as string, localDateKey(endMs)) * DAY_MS
        : endWallMs(end as string, timeMs(start), clock) - baseWall;

  // An occurrence that began before the range may still be running when it starts.
  const stepMs = STEP_DAYS[rule.recur] * rule.interval * DAY_MS;
  const reach = clock.wallAt(fromMs) - Math.min(Math.max(lengthMs, 0), stepMs);
  const skipped = new Set(skippedOccurrences(event.data));
  const stored = (ms: number) => (allDay ? localDateKey(ms) : new Date(ms).toISOString());

  const rows: Document[] = [];
  const periods = periodsBetween(rule.recur, baseWall, reach);
  // Begins a little early rather than miss an occurrence.
  const first = Math.max(1, Math.floor(periods / rule.interval) - 1);
  for (let n = first; n < first + MAX_OCCURRENCES; n++) {
    const wall = nthWall(baseWall, rule, n);
    if (wall === undefined) continue;
    const startMs = clock.instantOf(wall);
    if (!(startMs <= toMs)) break;
    if (rule.until !== undefined && (dayOfWall(wall) ?? "") > rule.until) break;
    if (skipped.has(n)) continue;

    // Counted from the actual start, which may have moved out of the hour that the clocks skip.
    const closeWall = clock.wallAt(startMs) + lengthMs;
    const closeMs = clock.instantOf(closeWall);
    if (startMs < fromMs && (wall < reach || closeMs <= fromMs)) continue;
    const data: DocumentData = { ...event.data, start: stored(startMs) };
    if (endMs !== undefined)
      data.end = allDay ? stored(closeMs) : endText(closeMs, closeWall, clock);
    rows.push({ ...event, id: `${event.id}${OCC_SEP}${n}`, data });
  }
  return rows;
}

/** The whole steps of the rule between two times; negative when the second is earlier. */
function wholeSteps({ recur, interval }: EventRule, from: number, to: number): number {
  if (to < from) return 0 - wholeSteps({ recur, interval }, to, from);
  const days = dayNumber(to) - dayNumber(from);
  if (recur === "daily" || recur === "weekly") {
    return Math.floor(days / (STEP_DAYS[recur] * interval));
  }
  const isShort = new Date(to).getUTCDate() < new Date(from).getUTCDate();
  const months = periodsBetween("monthly", from, to) - Number(isShort);
  return Math.floor(months / (interval * (recur === "yearly" ? 12 : 1)));
}

/** How many calendar days, weeks, months or years lie between two times. Weeks begin on Sunday. */
function periodsBetween(recur: EventRecur, from: number, to: number): number {
  if (recur === "daily") return dayNumber(to) - dayNumber(from);
  // The first day of 1970 was a Thursday.
  if (recur === "weekly") {
    const weekOf = (wall: number) => Math.floor((dayNumber(wall) + 4) / 7);
    return weekOf(to) - weekOf(from);
  }
  const [a, b] = [new Date(from), new Date(to)];
  const years = b.getUTCFullYear() - a.getUTCFullYear();
  return recur === "yearly" ? years : years * 12 + b.getUTCMonth() - a.getUTCMonth();
}

const dayNumber = (wall: number) => Math.floor(wall / DAY_MS);

function dayOfWall(wall: number | undefined): DayKey | undefined {
  return wall === undefined ? undefined : new Date(wall).toISOString().slice(0, 10);
}

/** Undefined when the month lacks the day. */
function nthWall(baseWall: number, rule: EventRule, n: number): number | undefined {
  const steps = n * rule.interval;
  if (rule.recur === "daily") return baseWall + steps * DAY_MS;
  if (rule.recur === "weekly") return baseWall + steps * 7 * DAY_MS;

  const base = new Date(baseWall);
  const months = base.getUTCMonth() + steps * (rule.recur === "yearly" ? 12 : 1);
  const year = base.getUTCFullYear() + Math.floor(months / 12);
  const month = months % 12;
  const day = base.getUTCDate();
  if (day > daysInMonth(year, month + 1)) return undefined;
  return Date.UTC(year, month, day) + (baseWall - dayNumber(baseWall) * DAY_MS);
}

/** Occurrences have their series' id and times too. Without a range, each event comes once. */
export function eventsInRange(
  documents: readonly Document[],
  fromMs?: number,
  toMs?: number,
): Document[] {
  if (fromMs === undefined && toMs === undefined) return documents.map(bareAllDayEvent);

  const series = new Map(documents.map((document) => [document.id, document]));
  const from = fromMs ?? Number(toMs) - OPEN_RANGE_MS;
  const to = toMs ?? Number(fromMs) + OPEN_RANGE_MS;
  return expandEventRecurrences(documents, from, to)
    .filter(({ data }) => {
      const startMs = readMs(data.start);
      if (startMs === undefined || (toMs !== undefined && startMs >= toMs)) return false;
      return fromMs === undefined || startMs >= fromMs || (eventOverAt(data) ?? 0) > fromMs;
    })
    .map((row) => {
      const master = isEventOccurrence(row.id) && series.get(masterEventId(row.id));
      return master ? underSeries(row, bareAllDayData(master.data)) : row;
    });
}

function underSeries(row: Document, series: DocumentData): Document {
  const data = { ...row.data };
  if (series.start !== undefined) data.seriesStart = series.start;
  if (series.end !== undefined) data.seriesEnd = series.end;
  return { ...row, id: masterEventId(row.id), data };
}

// ---- How a listing describes a series

export function eventRuleSummary(rule: EventRule | undefined): DocumentData {
  if (!rule) return {};
  return {
    recur: rule.recur,
    ...(rule.interval > 1 && { recur_every: rule.interval }),
    recur_until: rule.until,
  };
}

/** The times as people say them: an all-day event ends on its last day. */
export function eventTimesSummary(event: DocumentData): DocumentData {
  const { start, end, seriesStart, seriesEnd } = bareAllDayData(event);
  const lastDay = (time: unknown) =>
    typeof time === "string" && isDateOnly(time) ? addDaysKey(time, -1) : time;
  return {
    day: weekdayOf(start),
    start,
    ...(end ? { end: typeof start === "string" && isDateOnly(start) ? lastDay(end) : end } : {}),
    series_start: seriesStart,
    ...(seriesEnd !== undefined && { series_end: lastDay(seriesEnd) }),
  };
}
