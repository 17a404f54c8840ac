// What the event form holds while somebody types, and the rules that keep its start and
// end together. Times in it are local: the user's own clock and calendar.

import { addDaysKey } from "../../../shared/day-keys.ts";
import { fieldsWith } from "../../../shared/document-types.ts";
import type { Document } from "../../../shared/documents.ts";
import {
  bareAllDayData,
  endAsEntered,
  endsBeforeItStarts,
  endWallMs,
  eventOutlastsItsRepeat,
  eventRuleOf,
  MAX_EVENT_INTERVAL,
  withEventRule,
  type EventRule,
} from "../../../shared/event-rules.ts";
import { EVENT_TYPE, type EachEntry, type EventRecur } from "../../../shared/events.ts";
import {
  DAY_MS,
  isDateOnly,
  localDateKey,
  timeMs,
  toLocalNaive,
  toStoredTime,
  type DayKey,
} from "../../../shared/time.ts";
import { deviceClock } from "../../../shared/wall-clock.ts";
import { textOf } from "./layout.ts";

interface EventTimes {
  startDay: DayKey;
  startTime: string;
  /** Of an all-day event the last day itself. */
  endDay: DayKey;
  endTime: string;
}

export interface EventFormState extends EventTimes {
  title: string;
  /** Key of the calendar that a new event goes to. */
  target: string;
  allDay: boolean;
  /** What was typed by hand stays when the start moves, as long as it lies behind it. */
  isEndDayTyped: boolean;
  isEndTimeTyped: boolean;
  /** An end time was typed for an event of one day: it is on the next only while it has to be. */
  wasOneDay: boolean;
  /**
   * Of the event that is edited: its clock times still mean these, in the hour that comes
   * twice when the clocks are set back too.
   */
  stored?: { start: string; end: string };
  /** Switching to all-day took a day off an end at midnight; switching back returns it. */
  endedAtMidnight: boolean;
  location: string;
  notes: string;
  /** What the typed notes began with: others can write into them while they wait as a draft. */
  baseNotes?: string;
  recur: EventRecur | "";
  every: string;
  /** Else it repeats for ever. */
  hasEnd: boolean;
  /** Its last day; empty while one is typed. */
  until: DayKey;
}

export interface EventPayload extends EachEntry<string> {
  title: string;
  start: string;
  notes?: string;
  rule?: EventRule;
}

export type EditScope = "series" | "occurrence";

export function eventFormInit(
  editing: Document | null,
  target: string,
  day: DayKey,
): EventFormState {
  const fresh: EventFormState = {
    title: "",
    target,
    allDay: false,
    startDay: day,
    startTime: "09:00",
    endDay: day,
    endTime: "10:00",
    isEndDayTyped: false,
    isEndTimeTyped: false,
    wasOneDay: false,
    endedAtMidnight: false,
    location: "",
    notes: "",
    recur: "",
    every: "1",
    hasEnd: false,
    until: "",
  };
  if (!editing) return fresh;

  const isLocal = editing.type === EVENT_TYPE;
  const data = isLocal ? bareAllDayData(editing.data) : editing.data;
  const rule = isLocal ? eventRuleOf(data) : undefined;
  const texts: EventFormState = {
    ...fresh,
    title: editing.title,
    location: textOf(data.location),
    notes: editing.body,
    ...(rule && {
      recur: rule.recur,
      every: String(rule.interval),
      hasEnd: rule.until !== undefined,
      until: rule.until ?? "",
    }),
  };
  const [start, end] = [textOf(data.start), textOf(data.end)];
  if (isDateOnly(start)) {
    const lastDay = end ? addDaysKey(end.slice(0, 10), -1) : start;
    return { ...texts, allDay: true, startDay: start, endDay: lastDay };
  }
  const startMs = timeMs(start) || Date.now();
  const [startDay, startTime] = clockOf(startMs);
  const [endDay, endTime] = timeMs(end) ? endClockOf({ start, end }) : [startDay, ""];
  return { ...texts, startDay, startTime, endDay, endTime, stored: { start, end } };
}

export function withAllDay(state: EventFormState, allDay: boolean): EventFormState {
  const endedAtMidnight = allDay && state.endTime === "00:00" && state.endDay > state.startDay;
  const days = endedAtMidnight ? -1 : !allDay && state.endedAtMidnight ? 1 : 0;
  const endDay = days ? addDaysKey(state.endDay, days) : state.endDay;
  return { ...state, allDay, endedAtMidnight, endDay };
}

/**
 * A time passes through others while it is typed, as 11 through 1: each of them counts from
 * how things stood before the first.
 */
export function withTimesOf(state: EventFormState, before: EventTimes): EventFormState {
  const { startDay, startTime, endDay, endTime } = before;
  return { ...state, startDay, startTime, endDay, endTime };
}

export function withFirstDay(state: EventFormState, startDay: DayKey): EventFormState {
  return withEndAfter(state, { ...state, startDay }, state.isEndDayTyped);
}

export function withStartTime(state: EventFormState, startTime: string): EventFormState {
  const isEndTyped = state.isEndTimeTyped || state.isEndDayTyped;
  const moved = withEndAfter(state, { ...state, startTime }, isEndTyped);
  const isDayTooLong =
    state.wasOneDay && !state.isEndDayTyped && endOf(moved) - startOf(moved) > DAY_MS;
  return isDayTooLong ? { ...moved, endDay: moved.startDay } : moved;
}

/** The length stays, by the clock on the wall; or the end does, while the start is not behind it. */
function withEndAfter(
  before: EventFormState,
  moved: EventFormState,
  isEndTyped: boolean,
): EventFormState {
  const [start, end, newStart] = [startOf(before), endOf(before), startOf(moved)];
  if (Number.isNaN(newStart) || (isEndTyped && newStart <= end)) return moved;
  const lengthMs = Math.max(0, end - start) || 0;
  const [endDay = "", endTime = ""] = new Date(newStart + lengthMs).toISOString().split("T");
  const hasEnd = !moved.allDay && before.endTime !== "";
  return { ...moved, endDay, ...(hasEnd && { endTime: endTime.slice(0, 5) }) };
}

/**
 * An end lies on the start's day or the next, unless a day was typed: behind the start, and as
 * near as can be to where it was.
 */
export function withEndTime(state: EventFormState, endTime: string): EventFormState {
  const typed = { ...state, endTime, isEndTimeTyped: true };
  const isLong = Math.abs(endOf(state) - startOf(state)) >= DAY_MS;
  if (!endTime || state.isEndDayTyped || isLong) return typed;
  const moveOf = (ended: EventFormState) => Math.abs(endOf(ended) - endOf(state)) || 0;
  const [nearest = typed] = [state.startDay, addDaysKey(state.startDay, 1)]
    .map((endDay) => ({ ...typed, endDay }))
    .filter((ended) => endOf(ended) >= startOf(ended))
    .sort((a, b) => moveOf(a) - moveOf(b));
  return { ...nearest, wasOneDay: state.wasOneDay || state.endDay === state.startDay };
}

// As if they were UTC times; NaN while one is typed.
const startOf = ({ allDay, startDay, startTime }: EventFormState) =>
  Date.parse(allDay ? startDay : `${startDay}T${startTime}Z`);
const endOf = ({ allDay, startDay, endDay, endTime }: EventFormState) =>
  Date.parse(allDay ? endDay : `${endDay || startDay}T${endTime}Z`);

export function eventFormTimes(
  state: EventFormState,
): Pick<EventPayload, "start" | "end"> | undefined {
  const { allDay, startDay, startTime, endDay, endTime } = state;
  if (!startDay || (!allDay && !startTime)) return undefined;
  if (allDay) return { start: startDay, end: addDaysKey(endDay || startDay, 1) };
  const { stored } = state;
  const typed = `${startDay}T${startTime}`;
  const isStartLeft = stored && clockOf(timeMs(stored.start)).join("T") === typed;
  const start = isStartLeft ? stored.start : (toStoredTime(typed) ?? typed);
  if (!endTime) return { start, end: undefined };
  const typedEnd = `${endDay || startDay}T${endTime}`;
  const isEndLeft = stored && timeMs(stored.end) && endClockOf(stored).join("T") === typedEnd;
  return { start, end: isEndLeft ? stored.end : (endAsEntered(typed, typedEnd) ?? typedEnd) };
}

/** What to write; a text when something typed has to be put right, nothing while it is unfinished. */
export function eventPayload(
  state: EventFormState,
  scope: EditScope,
): EventPayload | string | undefined {
  const title = state.title.trim();
  const times = eventFormTimes(state);
  if (!title || !times) return undefined;
  if (endsBeforeItStarts(times)) return "The event can't end before it starts.";

  let rule: EventRule | undefined;
  if (state.recur && scope === "series") {
    const interval = Number(state.every);
    if (
      !state.every ||
      !Number.isInteger(interval) ||
      interval < 1 ||
      interval > MAX_EVENT_INTERVAL
    ) {
      return `"Every" must be a whole number from 1 to ${MAX_EVENT_INTERVAL}.`;
    }
    if (state.hasEnd && !state.until) return "The day on which the repeat ends is missing.";
    if (state.until && state.until < state.startDay) {
      return "The repeat can't end before the event starts.";
    }
    rule = { recur: state.recur, interval, ...(state.until && { until: state.until }) };
    if (eventOutlastsItsRepeat(withEventRule(times, rule))) {
      return "A repeating event can't last longer than the gap between its repeats.";
    }
  }
  const location = state.location.trim() || undefined;
  return { title, ...times, location, notes: state.notes.trim() || undefined, rule };
}

/** What the form would write of an event that was left as it is. */
export function openedPayload(event: Document, scope: EditScope): EventPayload | undefined {
  const payload = eventPayload(eventFormInit(event, "", ""), scope);
  return typeof payload === "object" ? payload : undefined;
}

/** What the user has changed since the form was opened; of what belongs together all or nothing. */
export function changedFields(payload: EventPayload, opened: Document): string[] {
  const before = openedPayload(opened, "series");
  if (!before) return Object.keys(payload);
  return Object.entries(payload)
    .filter(([field, value]) => !isSame(value, before[field as keyof EventPayload]))
    .flatMap(([field]) => fieldsWith(EVENT_TYPE, field));
}

export const isSame = (one: unknown, other: unknown) =>
  JSON.stringify(one) === JSON.stringify(other);

/** As it was typed, also where the clocks skip it. */
function endClockOf({ start, end }: { start: string; end: string }): [day: DayKey, time: string] {
  const wallMs = endWallMs(end, timeMs(start));
  if (wallMs === deviceClock.wallAt(timeMs(end))) return clockOf(timeMs(end));
  const wall = new Date(wallMs).toISOString();
  return [wall.slice(0, 10), wall.slice(11, 16)];
}

function clockOf(ms: number): [day: DayKey, time: string] {
  return [localDateKey(ms), toLocalNaive(ms).slice(11, 16)];
}
