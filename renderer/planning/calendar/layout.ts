// Where events are placed in the month, the week and the agenda.

import { addDaysKey, fromKey, weekdayOfKey } from "../../../shared/day-keys.ts";
import type { Document } from "../../../shared/documents.ts";
import { expandEventRecurrences } from "../../../shared/event-rules.ts";
import { textOf } from "../../../shared/json.ts";
import { isDateOnly, localDateKey, readMs, type DayKey } from "../../../shared/time.ts";
import { shortDay, timeOfDay } from "../../lib/time-labels.ts";

export const LANE_H = 20;
export const MONTH_HDR = 22;
export const MONTH_MAX_LANES = 4;
export const HOUR_PX = 44;

const ASSUMED_LENGTH_MS = 45 * 60_000;
const MIN_BLOCK_PX = 22;
const MAX_DAYS = 366;
const DAY_START = 8;
const DAY_END = 20;
const MIN_HOURS = 4;

type Entry = Pick<Document, "id" | "type" | "data">;

/** The start in epoch milliseconds; infinite if there is none, so that the event comes last. */
export function startMs({ data }: Entry): number {
  return readMs(data.start) ?? Infinity;
}

const endMs = ({ data }: Entry): number | undefined => readMs(data.end);

export function isAllDay({ data }: Entry): boolean {
  return isDateOnly(textOf(data.start));
}

export function isConfirmed({ type, data }: Entry): boolean {
  return type === "calendar-event" && data.confirmed === true;
}

export function timeLabel(entry: Entry): string {
  return timeOfDay(startMs(entry));
}

/** The events with all occurrences from the month before `anchor` to the third month after it. */
export function expandAround(entries: readonly Document[], anchor: Date): Document[] {
  const [year, month] = [anchor.getFullYear(), anchor.getMonth()];
  return expandEventRecurrences(
    entries,
    new Date(year, month - 1, 1),
    new Date(year, month + 4, 0, 23, 59, 59),
  );
}

/** The stored end of an all-day event is the day after its last. */
export function eventDayKeys(entry: Entry): DayKey[] {
  const start = startMs(entry);
  if (start === Infinity) return [];
  const first = localDateKey(start);
  const end = endMs(entry);
  if (end === undefined) return [first];

  // An event that ends at midnight belongs only to the day before.
  const last = isAllDay(entry)
    ? addDaysKey(localDateKey(end), -1)
    : localDateKey(Math.max(start, end - 1));
  const days = [first];
  while (days.length < MAX_DAYS && (days.at(-1) as DayKey) < last) {
    days.push(addDaysKey(days.at(-1) as DayKey, 1));
  }
  return days;
}

export function entriesIn(entries: readonly Document[], first: DayKey, last: DayKey) {
  // Most events are far away, and calculating the days of thousands takes long.
  const fromMs = fromKey(first).getTime();
  const toMs = fromKey(addDaysKey(last, 1)).getTime();
  const dayKeys = new Map<string, readonly DayKey[]>();
  const within = entries.filter((entry) => {
    const start = startMs(entry);
    if (start >= toMs || (start < fromMs && (endMs(entry) ?? start) < fromMs)) return false;
    const days = eventDayKeys(entry);
    if (days.length === 0 || days[0]! > last || days.at(-1)! < first) return false;
    dayKeys.set(entry.id, days);
    return true;
  });
  return { within, dayKeys };
}

/** The part of an event that is in one row of seven days. */
export interface WeekSegment<Doc = Document> {
  doc: Doc;
  startCol: number;
  endCol: number;
  /** Whether the event begins or ends in this row. */
  isStart: boolean;
  isEnd: boolean;
  multiDay: boolean;
  lane: number;
}

/** Sorted by first day, and then the longer first. Each gets the first lane where it fits. */
export function packWeekSegs<Doc extends Entry>(
  entries: readonly Doc[],
  columns: readonly (DayKey | undefined)[],
  dayKeys: ReadonlyMap<string, readonly DayKey[]>,
): WeekSegment<Doc>[] {
  const segments = entries.flatMap((doc): WeekSegment<Doc>[] => {
    const days = dayKeys.get(doc.id) ?? [];
    const covered = columns.map((day) => day !== undefined && days.includes(day));
    const startCol = covered.indexOf(true);
    if (startCol < 0) return [];
    const endCol = covered.lastIndexOf(true);
    return [
      {
        doc,
        startCol,
        endCol,
        isStart: columns[startCol] === days[0],
        isEnd: columns[endCol] === days.at(-1),
        multiDay: days.length > 1,
        lane: 0,
      },
    ];
  });
  segments.sort(
    (a, b) =>
      a.startCol - b.startCol ||
      b.endCol - b.startCol - (a.endCol - a.startCol) ||
      compareStarts(a.doc, b.doc),
  );
  const lastColumns: number[] = [];
  for (const segment of segments) {
    const free = lastColumns.findIndex((last) => last < segment.startCol);
    segment.lane = free < 0 ? lastColumns.length : free;
    lastColumns[segment.lane] = segment.endCol;
  }
  return segments;
}

export interface LanePlacement {
  index: number;
  count: number;
}

/** Overlapping events are side by side, and each group has as many lanes as it needs. */
export function packLanes(entries: readonly Entry[]): Map<string, LanePlacement> {
  const placements = new Map<string, LanePlacement>();
  let group: LanePlacement[] = [];
  let laneEnds: number[] = [];

  for (const entry of entries.toSorted(compareStarts)) {
    const start = startMs(entry);
    // Short events are drawn longer than they last, so they also need the space below.
    const drawnEnd = start + (MIN_BLOCK_PX / HOUR_PX) * 3_600_000;
    const end = Math.max(drawnEnd, endMs(entry) ?? start + ASSUMED_LENGTH_MS);
    if (start >= Math.max(...laneEnds)) {
      group = [];
      laneEnds = [];
    }
    const free = laneEnds.findIndex((laneEnd) => laneEnd <= start);
    const index = free < 0 ? laneEnds.length : free;
    laneEnds[index] = end;
    const placement = { index, count: 0 };
    group.push(placement);
    for (const member of group) member.count = laneEnds.length;
    placements.set(entry.id, placement);
  }
  return placements;
}

/** The hours that the week shows: the working day, and more if there are events outside it. */
export function shownHours(entries: readonly Entry[]): { first: number; end: number } {
  let [first, end] = [DAY_START, DAY_END];
  for (const entry of entries) {
    const startHour = new Date(startMs(entry)).getHours();
    first = Math.min(first, startHour);
    end = Math.max(end, Math.floor(endHour(entry) ?? startHour) + 1);
  }
  return { first, end: Math.min(24, Math.max(end, first + MIN_HOURS)) };
}

export function blockPlace(entry: Entry, firstHour: number): { top: number; height: number } {
  const top = hoursInto(startMs(entry), firstHour) * HOUR_PX;
  const end = endHour(entry);
  const height =
    end === undefined
      ? (ASSUMED_LENGTH_MS / 3_600_000) * HOUR_PX
      : (end - firstHour) * HOUR_PX - top;
  return { top, height: Math.max(MIN_BLOCK_PX, height) };
}

/** The hour in which an event of one day ends. Midnight counts as hour 24. */
function endHour(entry: Entry): number | undefined {
  const end = endMs(entry);
  if (end === undefined) return undefined;
  return hoursInto(end, 0) || (end > startMs(entry) ? 24 : 0);
}

/** The hours since `firstHour` as the clock shows them, even on a day when the clocks change. */
export function hoursInto(ms: number, firstHour: number): number {
  const date = new Date(ms);
  return date.getHours() + date.getMinutes() / 60 - firstHour;
}

/** The first day is Sunday. */
export function weekDays(day: DayKey): DayKey[] {
  const sunday = addDaysKey(day, -weekdayOfKey(day));
  return Array.from({ length: 7 }, (_, i) => addDaysKey(sunday, i));
}

/** The coming events by day. Those that began earlier and aren't over are listed under today. */
export function agendaDays(entries: readonly Document[], today: DayKey) {
  const todayMs = fromKey(today).getTime();
  const dayOf = (entry: Entry) => localDateKey(Math.max(startMs(entry), todayMs));
  const upcoming = entries
    .filter((entry) => {
      const start = startMs(entry);
      return start !== Infinity && (start >= todayMs || (endMs(entry) ?? start) > todayMs);
    })
    .sort(compareStarts);
  const days = Map.groupBy(upcoming, dayOf);
  return [...days].map(([day, dayEntries]) => ({ day, entries: dayEntries }));
}

/** If the event began on an earlier day, there is no start. */
export function agendaTime(entry: Entry, day: DayKey): string {
  if (isAllDay(entry)) return "all-day";
  if (localDateKey(startMs(entry)) >= day) return timeLabel(entry);
  const end = endMs(entry) ?? 0;
  return end >= fromKey(addDaysKey(day, 1)).getTime() ? "all-day" : `– ${timeOfDay(end)}`;
}

/** "until Fri, Jan 8" if the event ends on a later day; otherwise empty. */
export function lastDayLabel(entry: Entry, day: DayKey): string {
  const last = eventDayKeys(entry).at(-1) ?? day;
  return last > day ? `until ${shortDay(fromKey(last))}` : "";
}

function compareStarts(a: Entry, b: Entry): number {
  const [first, second] = [startMs(a), startMs(b)];
  return first === second ? 0 : first < second ? -1 : 1;
}
