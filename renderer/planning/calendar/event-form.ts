// What the event form holds while somebody types, and the rules that keep its start and
// end together. Times in it are local: the user's own clock and calendar.

import { addDaysKey, daysBetweenKeys } from "../../../shared/day-keys.ts";
import type { Document } from "../../../shared/documents.ts";
import {
  bareAllDayData,
  eventOutlastsItsRepeat,
  eventRuleOf,
  MAX_EVENT_INTERVAL,
  withEventRule,
  type EventRule,
} from "../../../shared/event-rules.ts";
import { EVENT_TYPE, type EventRecur } from "../../../shared/events.ts";
import {
  isDateOnly,
  localDateKey,
  timeMs,
  toLocalNaive,
  toStoredTime,
  type DayKey,
} from "../../../shared/time.ts";
import { textOf } from "./layout.ts";

interface EventTimes {
  startDay: DayKey;
  startTime: string;
  /** Of an all-day event the last day itself. */
  endDay: DayKey;
  endTime: string;
  /** The start time pushed the end past midnight; an end typed before midnight brings it back. */
  isEndPushed: boolean;
}

export interface EventFormState extends EventTimes {
  title: string;
  /** Key of the calendar that a new event goes to. */
  target: string;
  allDay: boolean;
  /** Switching to all-day took a day off an end at midnight; switching back returns it. */
  endedAtMidnight: boolean;
  location: string;
  notes: string;
  recur: EventRecur | "";
  every: string;
  /** Else it repeats for ever. */
  hasEnd: boolean;
  /** Its last day; empty while one is typed. */
  until: DayKey;
}

export interface EventPayload {
  title: string;
  start: string;
  end?: string;
  location?: string;
  notes?: string;
  rule?: EventRule;
}

export type EditScope = "series" | "occurrence";

const HALF_HOUR_MS = 30 * 60_000;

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
    isEndPushed: false,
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
  const [endDay, endTime] = clockOf(timeMs(end) || startMs + HALF_HOUR_MS);
  return { ...texts, startDay, startTime, endDay, endTime };
}

export function withAllDay(state: EventFormState, allDay: boolean): EventFormState {
  const endedAtMidnight = allDay && state.endTime === "00:00" && state.endDay > state.startDay;
  const days = endedAtMidnight ? -1 : !allDay && state.endedAtMidnight ? 1 : 0;
  const endDay = days ? addDaysKey(state.endDay, days) : state.endDay;
  return { ...state, allDay, endedAtMidnight, endDay };
}

/**
 * A start passes through others while it is typed, as 11 through 1: the end follows each of
 * them from where it stood before the first.
 */
export function withTimesOf(state: EventFormState, before: EventTimes): EventFormState {
  const { startDay, startTime, endDay, endTime, isEndPushed } = before;
  return { ...state, startDay, startTime, endDay, endTime, isEndPushed };
}

/** A timed event keeps its length in days, an all-day one never ends before it starts. */
export function withFirstDay(state: EventFormState, startDay: DayKey): EventFormState {
  const moved = { ...state, startDay };
  if (!startDay) return moved;
  if (state.allDay) return state.endDay < startDay ? { ...moved, endDay: startDay } : moved;
  const days = state.startDay && state.endDay ? daysBetweenKeys(state.startDay, state.endDay) : 0;
  return { ...moved, endDay: addDaysKey(startDay, days) };
}

/** The end moves along only when the start would pass it. */
export function withStartTime(state: EventFormState, startTime: string): EventFormState {
  const moved = { ...state, startTime };
  const at = (day: string, time: string) => timeMs(`${day}T${time}`);
  const endMs = at(state.endDay, state.endTime);
  const startMs = at(state.startDay, startTime);
  if (!(startMs > endMs)) return moved;
  const lengthMs = Math.max(0, endMs - at(state.startDay, state.startTime)) || 0;
  const [endDay, endTime] = clockOf(startMs + lengthMs);
  return { ...moved, endDay, endTime, isEndPushed: state.endDay < endDay };
}

export function withEndTime(state: EventFormState, endTime: string): EventFormState {
  const { startDay, startTime, isEndPushed } = state;
  if (!isEndPushed || !endTime) return { ...state, endTime };
  return { ...state, endTime, endDay: addDaysKey(startDay, endTime > startTime ? 0 : 1) };
}

export function eventFormTimes(
  state: EventFormState,
): Pick<EventPayload, "start" | "end"> | undefined {
  const { allDay, startDay, startTime, endDay, endTime } = state;
  if (!startDay || (!allDay && !startTime)) return undefined;
  if (allDay) return { start: startDay, end: addDaysKey(endDay || startDay, 1) };
  const stored = (day: string, time: string) => {
    const text = `${day}T${time}`;
    return toStoredTime(text) ?? text;
  };
  const start = stored(startDay, startTime);
  return endTime ? { start, end: stored(endDay || startDay, endTime) } : { start };
}

function endsBeforeItStarts({ start, end }: Pick<EventPayload, "start" | "end">): boolean {
  if (!end) return false;
  return isDateOnly(start) ? end <= start : timeMs(end) < timeMs(start);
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
  const location = state.location.trim();
  const notes = state.notes.trim();
  return {
    title,
    ...times,
    ...(location && { location }),
    ...(notes && { notes }),
    ...(rule && { rule }),
  };
}

/**
 * The payload for a series as it is stored now: what the user left alone since the form was
 * opened on `opened` is as others have made it meanwhile.
 */
export function payloadOnto(payload: EventPayload, opened: Document, stored: Document) {
  const [before, now] = [opened, stored].map((doc) =>
    eventPayload(eventFormInit(doc, "", ""), "series"),
  );
  if (typeof before !== "object" || typeof now !== "object") return payload;
  const merged = { ...payload };
  const groups: (keyof EventPayload)[][] = [
    ["title"],
    ["start", "end"],
    ["location"],
    ["notes"],
    ["rule"],
  ];
  for (const fields of groups) {
    const isLeft = fields.every(
      (field) => JSON.stringify(payload[field]) === JSON.stringify(before[field]),
    );
    for (const field of isLeft ? fields : []) Object.assign(merged, { [field]: now[field] });
  }
  return merged;
}

function clockOf(ms: number): [day: DayKey, time: string] {
  return [localDateKey(ms), toLocalNaive(ms).slice(11, 16)];
}
