// The event form, and how start and end stay consistent. Times are in the user's own time zone.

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
import { eachEntry, EVENT_TYPE, type EachEntry, type EventRecur } from "../../../shared/events.ts";
import { textOf } from "../../../shared/json.ts";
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

interface EventTimes {
  startDay: DayKey;
  startTime: string;
  /** For an all-day event, its last day. */
  endDay: DayKey;
  endTime: string;
}

export interface EventFormState extends EventTimes, EachEntry<string> {
  title: string;
  target: string;
  allDay: boolean;
  /** The last day was typed, and stays when the start moves, unless it would be before it. */
  isEndDayTyped: boolean;
  isEndTimeTyped: boolean;
  /** The event was on one day when its end was typed, and only ends on the next if it has to. */
  wasOneDay: boolean;
  /** When the clocks are set back, an hour comes twice. The stored times say which one is meant. */
  stored?: { start: string; end: string };
  /** Becoming an all-day event took a day from its end. Switching back adds it again. */
  endedAtMidnight: boolean;
  notes: string;
  /** The notes when the user began to type. Others may change them while the draft is waiting. */
  baseNotes?: string;
  recur: EventRecur | "";
  every: string;
  /** If false, the event repeats forever. */
  hasEnd: boolean;
  /** The last day of the repeat; empty while the user is typing it. */
  until: DayKey;
}

export interface EventPayload extends EachEntry<string | undefined> {
  title: string;
  start: string;
  end: string | undefined;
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
    ...eachEntry((field) => textOf(editing?.data[field])),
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
 * A time has other values while it is typed, such as 1 on the way to 11. So the end is always
 * calculated from the times before typing.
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

/** The event keeps its length on the clock. A typed end stays unless the start is after it. */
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

/** Unless the last day was typed, the event ends as close as possible to the old end. */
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

// The start as if it were UTC; NaN while it is being typed.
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
  const isStartUnchanged = stored && clockOf(timeMs(stored.start)).join("T") === typed;
  const start = isStartUnchanged ? stored.start : (toStoredTime(typed) ?? typed);
  if (!endTime) return { start, end: undefined };
  const typedEnd = `${endDay || startDay}T${endTime}`;
  const isEndUnchanged = stored && timeMs(stored.end) && endClockOf(stored).join("T") === typedEnd;
  return { start, end: isEndUnchanged ? stored.end : (endAsEntered(typed, typedEnd) ?? typedEnd) };
}

/** A text says what to correct; undefined means that the form isn't complete yet. */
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
  const entries = eachEntry((field) => state[field].trim() || undefined);
  return { title, ...times, ...entries, notes: state.notes.trim() || undefined, rule };
}

/** What the form would save if nothing were changed. */
export function openedPayload(event: Document, scope: EditScope): EventPayload | undefined {
  const payload = eventPayload(eventFormInit(event, "", ""), scope);
  return typeof payload === "object" ? payload : undefined;
}

/** Fields that only make sense together count as one. */
export function changedFields(payload: EventPayload, opened: Document): string[] {
  const before = openedPayload(opened, "series");
  if (!before) return Object.keys(payload);
  return Object.entries(payload)
    .filter(([field, value]) => !isSame(value, before[field as keyof EventPayload]))
    .flatMap(([field]) => fieldsWith(EVENT_TYPE, field));
}

export const isSame = (one: unknown, other: unknown) =>
  JSON.stringify(one) === JSON.stringify(other);

/** The end as the user typed it, even if the clocks skip this time. */
function endClockOf({ start, end }: { start: string; end: string }): [day: DayKey, time: string] {
  const wallMs = endWallMs(end, timeMs(start));
  if (wallMs === deviceClock.wallAt(timeMs(end))) return clockOf(timeMs(end));
  const wall = new Date(wallMs).toISOString();
  return [wall.slice(0, 10), wall.slice(11, 16)];
}

function clockOf(ms: number): [day: DayKey, time: string] {
  return [localDateKey(ms), toLocalNaive(ms).slice(11, 16)];
}
