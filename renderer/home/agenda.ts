import type { Document } from "../../shared/documents.ts";
import { EVENT_TYPE } from "../../shared/events.ts";
import { eventOverAt, expandEventRecurrences, isAllDayEvent } from "../../shared/event-rules.ts";
import { DAY_MS, isDateOnly, timeMs } from "../../shared/time.ts";
import { shortDay, timeOfDay } from "../lib/time-labels.ts";

const AGENDA_DAYS = 14;
const AGENDA_LIMIT = 12;
const LOOK_AHEAD_DAYS = [14, 366];

export interface AgendaDay {
  dayMs: number;
  events: Document[];
}

export interface NextUp {
  event: Document;
  allDay: boolean;
  startMs: number;
  /** The day under which the event is listed. If it has already begun, that is today. */
  dayMs: number;
}

/** The local midnight this many days after the day of `ms`. */
export function midnight(ms: number, days = 0): number {
  const date = new Date(ms);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).getTime();
}

export function startOf(event: Document): number {
  return timeMs(event.data.start);
}

export function endOf(event: Document): number {
  return timeMs(event.data.end);
}

/** When the event ends. Includes the day if the time alone could be understood as another day. */
export function endLabel(event: Document): string {
  const endMs = endOf(event);
  if (Number.isNaN(endMs)) return "";
  const isLong = endMs - startOf(event) >= DAY_MS;
  return (isLong ? `${shortDay(endMs)} · ` : "") + timeOfDay(endMs);
}

/** The events of the next days, grouped by day. Events that have already begun are listed today. */
export function homeAgenda(events: readonly Document[], nowMs: number): AgendaDay[] {
  const today = midnight(nowMs);
  const until = midnight(nowMs, AGENDA_DAYS);

  const rows = expandEventRecurrences(events, midnight(nowMs, -1), until)
    .map((event) => ({ event, startMs: startOf(event) }))
    .filter(({ event, startMs }) => startMs < until && (eventOverAt(event.data) ?? 0) > nowMs)
    // The day is calculated only now, because few of the thousands of events are left.
    .map((row) => ({ ...row, dayMs: Math.max(today, midnight(row.startMs)) }))
    .sort(
      (a, b) =>
        a.dayMs - b.dayMs ||
        a.startMs - b.startMs ||
        Number(isAllDayEvent(b.event.data)) - Number(isAllDayEvent(a.event.data)) ||
        a.event.title.localeCompare(b.event.title),
    )
    .slice(0, AGENDA_LIMIT);

  return [...Map.groupBy(rows, (row) => row.dayMs)].map(([dayMs, dayRows]) => ({
    dayMs,
    events: dayRows.map((row) => row.event),
  }));
}

/** Prefers events with a time to all-day ones, and confirmed to unconfirmed ones. */
export function nextUpEvent(events: readonly Document[], nowMs: number): NextUp | undefined {
  let best: NextUp | undefined;
  for (const days of LOOK_AHEAD_DAYS) {
    const until = midnight(nowMs, days + 1) - 1;
    best = undefined;
    for (const event of expandEventRecurrences(events, midnight(nowMs, -1), until)) {
      const next = upcoming(event, nowMs);
      if (next && (!best || compareNextUp(next, best) < 0)) best = next;
    }
    if (best && best.startMs <= until) return best;
  }
  return best;
}

function upcoming(event: Document, nowMs: number): NextUp | undefined {
  const startMs = startOf(event);
  if (Number.isNaN(startMs)) return undefined;
  const allDay = isDateOnly(event.data.start as string);
  if (allDay ? lastDayOver(event) < nowMs : startMs < nowMs) return undefined;
  return { event, allDay, startMs, dayMs: Math.max(midnight(nowMs), midnight(startMs)) };
}

function lastDayOver(event: Document): number {
  const { end } = event.data;
  const endMs = endOf(event);
  const hasLastDay = typeof end === "string" && isDateOnly(end) && endMs > startOf(event);
  return (hasLastDay ? endMs : midnight(startOf(event), 1)) - 1;
}

function compareNextUp(a: NextUp, b: NextUp): number {
  return (
    a.dayMs - b.dayMs ||
    Number(a.allDay) - Number(b.allDay) ||
    Number(isConfirmed(b.event)) - Number(isConfirmed(a.event)) ||
    a.startMs - b.startMs
  );
}

function isConfirmed({ type, data }: Document): boolean {
  return type === EVENT_TYPE || data.confirmed === true;
}

/** The day as text: "Today", "Tomorrow", or "Monday, Mar 2". */
export function dayLabel(dayMs: number, nowMs: number): string {
  if (dayMs === midnight(nowMs)) return "Today";
  if (dayMs === midnight(nowMs, 1)) return "Tomorrow";
  return new Date(dayMs).toLocaleDateString([], {
    weekday: "long",
    month: "short",
    day: "numeric",
  });
}
