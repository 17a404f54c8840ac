// How times are written, read and shown. A time text is a day ("2024-03-01"), a local time without
// a zone (what the model is asked to write) or an instant with its zone. Documents hold a day
// unchanged and every other time as a UTC instant.

export type Moment = Date | number;
export type DayKey = string;

export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;
/** The length of a day without a clock change. */
export const DAY_MS = 24 * HOUR_MS;

const STORED = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}\.\d{3}Z$/;
const DATE_ONLY = /^(\d{4})-(\d{2})-(\d{2})$/;
const NAIVE = /^(\d{4})-(\d{2})-(\d{2})[T ](\d{2}):(\d{2})(?::(\d{2})(?:\.(\d{1,9}))?)?$/;
const ZONED = /^\d{4}-\d{2}-\d{2}[Tt ]\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:[Zz]|[+-]\d{2}:?\d{2})$/;

/** Epoch milliseconds. NaN for what names no time, as one wrong time must not break a screen. */
export function timeMs(text: unknown): number {
  if (typeof text !== "string") return Number.NaN;
  // Screens read thousands of times in this form, so it has a quick way.
  if (STORED.test(text)) return Date.parse(text);
  const trimmed = text.trim();

  const day = DATE_ONLY.exec(trimmed);
  if (day) return wallTimeMs(day);

  const naive = NAIVE.exec(trimmed);
  if (naive) return wallTimeMs(naive);

  if (!ZONED.test(trimmed)) return Number.NaN;
  return Date.parse(
    trimmed
      .toUpperCase()
      .replace(" ", "T")
      .replace(/([+-]\d{2})(\d{2})$/, "$1:$2"),
  );
}

/** Like timeMs, but undefined for what names no time. */
export function readMs(text: unknown): number | undefined {
  const ms = timeMs(text);
  return Number.isNaN(ms) ? undefined : ms;
}

// If the clocks skip a time, the offset from before is used. If it comes twice, the first one
// counts.
function wallTimeMs(fields: RegExpExecArray): number {
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0] = fields
    .slice(1, 7)
    .map((field) => Number(field ?? 0));
  if (month < 1 || month > 12 || day < 1 || day > daysInMonth(year, month)) return Number.NaN;
  if (hour > 23 || minute > 59 || second > 59) return Number.NaN;

  const milliseconds = Number((fields[7] ?? "").padEnd(3, "0").slice(0, 3));
  const date = new Date(year, month - 1, day, hour, minute, second, milliseconds);
  // The constructor would take a year below 100 as one after 1900.
  if (year < 100) date.setFullYear(year, month - 1, day);
  return date.getTime();
}

/** `month` counts from 1. */
export function daysInMonth(year: number, month: number): number {
  if (month === 2) return (year % 4 === 0 && year % 100 !== 0) || year % 400 === 0 ? 29 : 28;
  return [4, 6, 9, 11].includes(month) ? 30 : 31;
}

export function isDateOnly(text: string): boolean {
  return DATE_ONLY.test(text);
}

export function hasZone(text: string): boolean {
  return ZONED.test(text);
}

/** The form documents hold, or undefined for a text that names no time. */
export function toStoredTime(text: string): string | undefined {
  const trimmed = text.trim();
  const instant = toUtcInstant(trimmed);
  return instant !== undefined && isDateOnly(trimmed) ? trimmed : instant;
}

/** Like toStoredTime, but a day becomes the instant of its local midnight. */
export function toUtcInstant(text: string): string | undefined {
  const ms = timeMs(text);
  return Number.isNaN(ms) ? undefined : new Date(ms).toISOString();
}

function toDate(value: Moment | string): Date {
  return new Date(typeof value === "string" ? timeMs(value) : value);
}

/** Local wall-clock time without a zone: "2024-03-01T09:15:00". */
export function toLocalNaive(value: Moment | string): string {
  const date = toDate(value);
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(":");
  return `${localDateKey(date)}T${time}`;
}

/** Local wall-clock time with its offset; empty for an invalid moment. */
export function toLocalIso(moment: Moment): string {
  const date = new Date(moment);
  return Number.isNaN(date.getTime()) ? "" : toLocalNaive(date) + localOffset(date);
}

/** Local time minus UTC: "+02:00". */
export function localOffset(moment: Moment = Date.now()): string {
  const minutes = Math.trunc(-new Date(moment).getTimezoneOffset());
  const size = Math.abs(minutes);
  return `${minutes < 0 ? "-" : "+"}${twoDigits(Math.floor(size / 60))}:${twoDigits(size % 60)}`;
}

export function localDateKey(moment: Moment = Date.now()): DayKey {
  const date = new Date(moment);
  return writeDayKey(date.getFullYear(), date.getMonth() + 1, date.getDate());
}

/** `month` counts from 1. */
export function writeDayKey(year: number, month: number, day: number): DayKey {
  return `${String(year).padStart(4, "0")}-${twoDigits(month)}-${twoDigits(day)}`;
}

/** The weekday, "Wed". With it a model notices that it has miscounted a date. */
export function weekdayOf(time: unknown): string | undefined {
  const date = new Date(timeMs(time));
  return Number.isNaN(date.getTime()) ? undefined : date.toDateString().slice(0, 3);
}

export function deviceTimeZone(): string {
  try {
    return Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC";
  } catch {
    return "UTC";
  }
}

/** For the model: "Sunday, June 21, 2026 at 9:05 AM GMT+2 (Europe/Berlin)". */
export function localNowLabel(moment: Moment = Date.now()): string {
  let label: string;
  try {
    label = new Intl.DateTimeFormat("en-US", {
      weekday: "long",
      month: "long",
      day: "numeric",
      year: "numeric",
      hour: "numeric",
      minute: "2-digit",
      timeZoneName: "short",
    }).format(moment);
  } catch {
    label = toLocalIso(moment);
  }
  return `${label} (${deviceTimeZone()})`;
}

function twoDigits(value: number): string {
  return String(value).padStart(2, "0");
}
