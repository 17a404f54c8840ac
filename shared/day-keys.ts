// Arithmetic on day keys, "2024-03-01". It counts on the calendar and not in hours, so the short
// and long days of a daylight-saving change are days like any other.

import { DAY_MS, daysInMonth, isDateOnly, timeMs, writeDayKey, type DayKey } from "./time.ts";

export const DAY_NAMES = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"] as const;
export const MONTH_NAMES = [
  "Jan",
  "Feb",
  "Mar",
  "Apr",
  "May",
  "Jun",
  "Jul",
  "Aug",
  "Sep",
  "Oct",
  "Nov",
  "Dec",
] as const;

/** Local midnight of the day. */
export function fromKey(key: DayKey): Date {
  const { year, month, day } = dayParts(key);
  return new Date(year, month - 1, day);
}

/** `month` counts from 1. Missing parts are those of the first day of 1970. */
export function dayParts(key: DayKey): { year: number; month: number; day: number } {
  const [year, month, day] = key.split("-").map(Number);
  return { year: year || 1970, month: month || 1, day: day || 1 };
}

export function addDaysKey(key: DayKey, days: number): DayKey {
  return keyOfDayNumber(dayNumber(key) + days);
}

/** The end of a range. If the text names a day, that whole day is included. NaN without a time. */
export function rangeEndMs(text: string): number {
  const end = text.trim();
  const ms = timeMs(end);
  return isDateOnly(end) && !Number.isNaN(ms) ? timeMs(addDaysKey(end, 1)) : ms;
}

/** Negative when `b` is the earlier day. */
export function daysBetweenKeys(a: DayKey, b: DayKey): number {
  return dayNumber(b) - dayNumber(a);
}

/** 0 is Sunday. */
export function weekdayOfKey(key: DayKey): number {
  return new Date(dayNumber(key) * DAY_MS).getUTCDay();
}

/** `monthIndex` may lie outside the year. A day that the month lacks becomes its last one. */
export function monthDayKey(year: number, monthIndex: number, day: number): DayKey {
  const wholeYear = year + Math.floor(monthIndex / 12);
  const month = (((monthIndex % 12) + 12) % 12) + 1;
  return writeDayKey(wholeYear, month, Math.min(day, daysInMonth(wholeYear, month)));
}

// Days since 1970, counted in UTC, where every day has 24 hours.
function dayNumber(key: DayKey): number {
  const { year, month, day } = dayParts(key);
  return Date.UTC(year, month - 1, day) / DAY_MS;
}

function keyOfDayNumber(number: number): DayKey {
  const date = new Date(number * DAY_MS);
  return writeDayKey(date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate());
}

export interface MonthWeeks {
  year: number;
  /** 0 is January. */
  month: number;
  /** Rows of seven, Sunday first: the days by number, empty before the first and after the last. */
  weeks: (number | undefined)[][];
}

/** `month` counts from 0. */
export function calendarMonth(year: number, month: number): MonthWeeks {
  const lead = weekdayOfKey(monthDayKey(year, month, 1));
  const length = daysInMonth(year, month + 1);
  const weeks = Array.from({ length: Math.ceil((lead + length) / 7) }, (_, week) =>
    Array.from({ length: 7 }, (_, weekday) => {
      const day = week * 7 + weekday - lead + 1;
      return day >= 1 && day <= length ? day : undefined;
    }),
  );
  return { year, month, weeks };
}
