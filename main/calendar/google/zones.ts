import { deviceTimeZone, hasZone, isDateOnly, timeMs, toLocalIso } from "../../../shared/time.ts";
import { wallClockMs } from "../../../shared/wall-clock.ts";
import type { GoogleTime } from "./types.ts";

const WALL_TIME = /^(\d{4}-\d{2}-\d{2})T(\d{2}:\d{2})(?::(\d{2}))?/;

/** The date and time in the text as if they were UTC; NaN if the text is no local time. */
export function naiveMs(text: string): number {
  const parts = WALL_TIME.exec(text);
  return parts ? Date.parse(`${parts[1]}T${parts[2]}:${parts[3] ?? "00"}Z`) : Number.NaN;
}

/** The time as text: "2026-07-01T14:00:00Z". */
export function utcText(ms: number): string {
  return new Date(ms).toISOString().replace(/\.\d+Z$/, "Z");
}

/** A local time that was stored as if it were UTC, as text: "2026-07-01T14:00:00". */
export function wallText(ms: number): string {
  return utcText(ms).slice(0, -1);
}

/** The instant of a local time in a zone. A text that isn't a local time is returned unchanged. */
export function zonedInstant(naive: string, zone: string): string {
  const target = naiveMs(naive);
  if (Number.isNaN(target)) return naive;
  try {
    let guess = target;
    for (let round = 0; round < 2; round++) guess += target - wallClockMs(guess, zone);
    return utcText(guess);
  } catch {
    return utcText(timeMs(wallText(target)));
  }
}

/** "Z", or an offset such as "+05:30". */
function zoneOffset(ms: number, zone: string): string {
  const minutes = offsetMinutes(ms, zone);
  if (minutes === 0) return "Z";
  const size = Math.abs(minutes);
  const [hours, rest] = [Math.floor(size / 60), size % 60].map((value) =>
    String(value).padStart(2, "0"),
  );
  return `${minutes < 0 ? "-" : "+"}${hours}:${rest}`;
}

function offsetMinutes(ms: number, zone: string): number {
  return Math.round((wallClockMs(ms, zone) - Math.floor(ms / 1000) * 1000) / 60_000);
}

/** A time of a call in Google's form. `zone` counts where the time names none itself. */
export function boundIn(value: string, zone: string): string {
  if (hasZone(value)) return withColon(value);
  return zonedInstant(isDateOnly(value) ? `${value}T00:00:00` : value, zone);
}

/** The same for a call without a time zone: this device's own counts. */
export function toRfc3339(value: string): string {
  if (hasZone(value)) return withColon(value);
  return toLocalIso(timeMs(value)) || value;
}

/** Adds the colon to an offset, because Google refuses "+0200". */
function withColon(value: string): string {
  return value.replace(/([+-]\d{2})(\d{2})$/, "$1:$2");
}

/** The time in milliseconds; NaN if there is none. A day counts from its midnight in UTC. */
export function instantMs(time: GoogleTime | null | undefined, zone: string): number {
  if (time?.dateTime) {
    const { dateTime } = time;
    return timeMs(hasZone(dateTime) ? dateTime : zonedInstant(dateTime, time.timeZone || zone));
  }
  return time?.date ? Date.parse(`${time.date}T00:00:00Z`) : Number.NaN;
}

const weekdays = new Map<string, Intl.DateTimeFormat>();

/** Throws for an unknown time zone or an invalid time. */
function weekday(ms: number, zone: string): string {
  let format = weekdays.get(zone);
  if (!format) {
    format = new Intl.DateTimeFormat("en-US", { timeZone: zone, weekday: "long" });
    weekdays.set(zone, format);
  }
  return format.format(ms);
}

export function dayOfWeek(time: GoogleTime | null | undefined, zone: string): string | undefined {
  try {
    return time?.date
      ? weekday(Date.parse(`${time.date}T12:00:00Z`), "UTC")
      : weekday(instantMs(time, zone), time?.timeZone || zone);
  } catch {
    return undefined;
  }
}

/** Throws for an unknown time zone. */
export function currentTime(zone = deviceTimeZone(), now = Date.now()) {
  const offset = zoneOffset(now, zone);
  const year = new Date(now).getUTCFullYear();
  const [january, july] = [0, 6].map((month) => offsetMinutes(Date.UTC(year, month), zone));
  const wall = wallClockMs(now, zone);
  return {
    currentTime: wallText(wall) + offset,
    timezone: zone,
    offset,
    // Summer time is the half of the year in which the clock is ahead, also south of the equator.
    isDST: january !== july && offsetMinutes(now, zone) === Math.max(january!, july!),
    dayOfWeek: weekday(now, zone),
  };
}
