/*
 * Turns times, durations and sets of weekdays into text, and converts hours between the 12- and
 * the 24-hour clock. Days are numbers from 0 for Sunday to 6 for Saturday. Functions that print a
 * time take the hour in 24-hour form and convert it only for display.
 */
import type { Document } from "../../../shared/documents.ts";
import { timeMs } from "../../../shared/time.ts";
import type { TimerData } from "../../../shared/timers.ts";

export type DayHalf = "AM" | "PM";

/**
 * The position is the day's number, so the order must match the number lists below.
 */
export const DAY_LABELS = ["Su", "Mo", "Tu", "We", "Th", "Fr", "Sa"] as const;
export const DAY_TITLES = [
  "Sunday",
  "Monday",
  "Tuesday",
  "Wednesday",
  "Thursday",
  "Friday",
  "Saturday",
] as const;
export const WEEKDAY_NUMBERS = [1, 2, 3, 4, 5];
export const WEEKEND = [0, 6];
export const EVERYDAY = [0, 1, 2, 3, 4, 5, 6];

const two = (n: number) => String(n).padStart(2, "0");

/** A duration such as "0:25:00", rounded up to full seconds. */
export function formatHMS(ms: number): string {
  // 1,499,001 ms count as 1500 seconds and give "0:25:00". Math.max passes NaN on, and the last
  // part turns it into 0.
  const total = Math.max(0, Math.ceil(ms / 1000)) || 0;
  return `${Math.floor(total / 3600)}:${two(Math.floor(total / 60) % 60)}:${two(total % 60)}`;
}

export function to12(h24: number): { hour: number; ampm: DayHalf } {
  // Hours 0 and 12 both leave no remainder and become 12, so 0 is 12 AM and 12 is 12 PM.
  return { hour: h24 % 12 || 12, ampm: h24 >= 12 ? "PM" : "AM" };
}

export function to24(h12: number, ampm: DayHalf): number {
  // The remainder turns 12 into 0 before the half is added: 12 AM gives 0, 12 PM gives 12 and 6 PM
  // gives 18. An hour of 0 is raised to 1 first.
  return (clamp(h12, 1, 12) % 12) + (ampm === "PM" ? 12 : 0);
}

export function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(max, value));
}

/** A time such as "7:30 AM" or "07:30". Seconds are shown only if they aren't 0. */
export function formatAlarmTime(
  h24: number,
  minute: number,
  second: number,
  use24h: boolean,
): string {
  const rest = second ? `${two(minute)}:${two(second)}` : two(minute);
  const { hour, ampm } = to12(h24);
  return use24h ? `${two(h24)}:${rest}` : `${hour}:${rest} ${ampm}`;
}

export function formatAlarmDays(days: readonly number[]): string {
  // The checks go by the list's length, so a day must not be in it twice.
  const has = (wanted: readonly number[]) => wanted.every((day) => days.includes(day));
  if (days.length === 0) return "Once";
  if (days.length === 7) return "Every day";
  if (days.length === 5 && has(WEEKDAY_NUMBERS)) return "Weekdays";
  if (days.length === 2 && has(WEEKEND)) return "Weekend";
  if (days.length === 1) return DAY_TITLES[days[0]!] ?? "";
  return days
    .toSorted((a, b) => a - b)
    .map((day) => DAY_LABELS[day])
    .join(" ");
}

/** The time after this duration, such as "~7:05 PM". */
export function endsHint(ms: number, use24h: boolean, nowMs: number = Date.now()): string {
  const end = new Date(nowMs + ms);
  return `~${formatAlarmTime(end.getHours(), end.getMinutes(), 0, use24h)}`;
}

/**
 * Returns the stored text of the earliest end, or undefined if no timer qualifies. On a tie the
 * first one stays.
 */
export function soonestRunningEndsAt(docs: readonly Document<TimerData>[]): string | undefined {
  let soonest: string | undefined;
  for (const { data } of docs) {
    // An unreadable end has to be skipped: comparisons with NaN are false, so as the first
    // candidate it would never be replaced.
    if (data.status !== "running" || !data.endsAt || Number.isNaN(timeMs(data.endsAt))) continue;
    if (soonest === undefined || timeMs(data.endsAt) < timeMs(soonest)) soonest = data.endsAt;
  }
  return soonest;
}
