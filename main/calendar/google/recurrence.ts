// Changes the repeat rules of series. Days are counted in the series' own time zone, where the
// clocks may change and a day isn't always 24 hours.

import { addDaysKey } from "../../../shared/day-keys.ts";
import { DAY_MS } from "../../../shared/time.ts";
import { wallClockMs } from "../../../shared/wall-clock.ts";
import { PluginError } from "../../lib/errors.ts";
import type { GoogleTime } from "./types.ts";
import { instantMs, naiveMs, utcText, wallText, zonedInstant } from "./zones.ts";

const RULE = "RRULE:";
const WEEKDAYS = ["SU", "MO", "TU", "WE", "TH", "FR", "SA"];

/** The instant as repeat rules write it: "20260701T140000Z". */
export function basicUtc(ms: number): string {
  return new Date(ms).toISOString().replace(/[-:]|\.\d+/g, "");
}

/** The id of an occurrence. Google makes it from the day or time that the rule gives. */
export function googleInstanceId(seriesId: string, originalStart: GoogleTime, zone: string) {
  const { date } = originalStart;
  const ms = instantMs(originalStart, zone);
  if (Number.isNaN(ms)) throw new PluginError("originalStartTime must be a date or a time");
  return `${seriesId}_${date ? date.replaceAll("-", "") : basicUtc(ms)}`;
}

const INSTANCE_END = /_\d{8}(T\d{6}Z)?$/;

export function isInstanceId(id: string): boolean {
  return INSTANCE_END.test(id);
}

export function seriesIdOf(id: string): string {
  return id.replace(INSTANCE_END, "");
}

/** Ends a series before the occurrence at `from`. */
export function truncateRecurrence(rules: readonly string[], from: GoogleTime, zone: string) {
  if (!rules.some((rule) => rule.startsWith(RULE))) {
    throw new PluginError("No RRULE found in recurrence rules");
  }
  return rules.map((rule) => {
    if (!rule.startsWith(RULE)) return rule;
    const until = from.date
      ? addDaysKey(from.date, -1).replaceAll("-", "")
      : basicUtc(lastBefore(rule, from, zone));
    return withEnd(rule, `UNTIL=${until}`);
  });
}

function lastBefore(rule: string, from: GoogleTime, zone: string): number {
  // With several occurrences a day, one may be at any time of the day before.
  if (/FREQ=(HOURLY|MINUTELY|SECONDLY)|BYHOUR=|BYMINUTE=/.test(rule)) {
    return instantMs(from, zone) - 1000;
  }
  const slot = slotOf(from, zone);
  return Date.parse(zonedInstant(wallText(slot.wallMs - DAY_MS), slot.zone));
}

function withEnd(rule: string, end: string): string {
  const parts = rule.slice(RULE.length).split(";");
  return RULE + [...parts.filter((part) => !/^(UNTIL|COUNT)=/.test(part)), end].join(";");
}

/** How many occurrences the series has in total; undefined if the rule has no count. */
export function countOf(rules: readonly string[]): number | undefined {
  const count = rules.map((rule) => /^RRULE:.*\bCOUNT=(\d+)/.exec(rule)?.[1]).find(Boolean);
  return count === undefined ? undefined : Number(count);
}

export function withCount(rules: readonly string[], count: number): string[] {
  return rules.map((rule) => (rule.startsWith(RULE) ? withEnd(rule, `COUNT=${count}`) : rule));
}

/** The start of an occurrence in the time zone of its series. */
export interface Slot {
  /** The local time, stored as if it were UTC. */
  wallMs: number;
  isDay: boolean;
  zone: string;
}

export function slotOf(time: GoogleTime, zone: string): Slot {
  const ownZone = time.timeZone || zone;
  const ms = instantMs(time, ownZone);
  if (Number.isNaN(ms)) throw new PluginError(`"${time.dateTime ?? time.date}" is not a time`);
  const isDay = Boolean(time.date);
  return { wallMs: isDay ? ms : wallClockMs(ms, ownZone), isDay, zone: ownZone };
}

/** Converts a time that was given in another time zone to that of the series. */
export function slotIn(time: GoogleTime, readIn: string, zone: string): Slot {
  if (time.date) return slotOf(time, zone);
  const ms = instantMs(time, readIn);
  return slotOf({ dateTime: Number.isNaN(ms) ? time.dateTime : utcText(ms) }, zone);
}

/** The time in Google's form. It includes the time zone, which a series needs. */
export function timeOf({ wallMs, isDay, zone }: Slot): GoogleTime {
  if (isDay) return { date: wallText(wallMs).slice(0, 10) };
  return { dateTime: wallText(wallMs), timeZone: zone };
}

/** A Monday meeting that moves to Tuesday repeats on Tuesdays and still skips cancelled dates. */
export function movedRecurrence(rules: readonly string[], from: Slot, to: Slot): string[] {
  if (from.wallMs === to.wallMs && from.isDay === to.isDay && from.zone === to.zone) {
    return [...rules];
  }
  return rules.map((rule) => {
    if (rule.startsWith(RULE)) return movedRule(rule, from, to);
    const [name = ""] = rule.split(/[;:]/, 1);
    const moved = datesOf(rule).map((date) => movedStamp(dayOf(date, from), from, to));
    return `${name}${to.isDay ? ";VALUE=DATE" : ""}:${moved.join(",")}`;
  });
}

export function excludedBefore(rules: readonly string[], first: Slot): number {
  return rules
    .filter((rule) => rule.startsWith("EXDATE"))
    .flatMap((rule) => datesOf(rule))
    .filter((date) => dayOf(date, first) < dayNumber(first.wallMs)).length;
}

function datesOf(rule: string): string[] {
  return /:(.*)$/.exec(rule)?.[1]?.split(",") ?? [];
}

function dayNumber(ms: number): number {
  return Math.floor(ms / DAY_MS);
}

/** The day of a date in a rule, in the time zone of the series. */
function dayOf(stamp: string, { zone }: Slot): number {
  return dayNumber(wallOf(stamp, zone));
}

function wallOf(stamp: string, zone: string): number {
  const text = stamp.replace(
    /^(\d{4})(\d{2})(\d{2})(?:T(\d{2})(\d{2})(\d{2})(Z)?)?$/,
    (_, ...parts: (string | undefined)[]) => {
      const [year, month, day, hour = "00", minute = "00", second = "00"] = parts;
      return `${year}-${month}-${day}T${hour}:${minute}:${second}`;
    },
  );
  const ms = naiveMs(text);
  return stamp.endsWith("Z") ? wallClockMs(ms, zone) : ms;
}

/** The new date of the occurrence that was on that day, as rules write it. */
function movedStamp(day: number, from: Slot, to: Slot): string {
  const newDay = day + dayNumber(to.wallMs) - dayNumber(from.wallMs);
  const wallMs = newDay * DAY_MS + (to.wallMs % DAY_MS);
  if (to.isDay) return basicUtc(wallMs).slice(0, 8);
  return basicUtc(Date.parse(zonedInstant(wallText(wallMs), to.zone)));
}

function movedRule(rule: string, from: Slot, to: Slot): string {
  const parts = rule
    .slice(RULE.length)
    .split(";")
    .map((part) => part.split("=") as [string, string]);
  const frequency = parts.find(([name]) => name === "FREQ")?.[1];
  const days = dayNumber(to.wallMs) - dayNumber(from.wallMs);
  // Weeks are counted from their first day, so that day has to move too.
  const weekStart = ["WKST", "MO"] as [string, string];
  const isSkipping = frequency === "WEEKLY" && parts.some(([name]) => name === "INTERVAL");
  if (days && isSkipping && !parts.some(([name]) => name === "WKST")) parts.push(weekStart);

  const moved = parts.map(([name, value]): [string, string] => {
    if (name === "UNTIL") return [name, movedUntil(value, from, to)];
    return [name, days === 0 ? value : movedPart(name, value, frequency, days, to)];
  });
  return RULE + moved.map((part) => part.join("=")).join(";");
}

/** The new end of the rule. The end is the last day on which an occurrence can start. */
function movedUntil(until: string, from: Slot, to: Slot): string {
  const wallMs = wallOf(until, from.zone);
  const endsBefore = until.length > 8 && wallMs % DAY_MS < from.wallMs % DAY_MS;
  return movedStamp(dayNumber(wallMs) - (endsBefore ? 1 : 0), from, to);
}

function movedPart(
  name: string,
  value: string,
  frequency: string | undefined,
  days: number,
  to: Slot,
): string {
  const date = new Date(to.wallMs);
  const isSingle = !value.includes(",");
  if ((name === "BYDAY" && frequency === "WEEKLY") || name === "WKST") {
    const shifted = (day: string) => WEEKDAYS[(WEEKDAYS.indexOf(day) + (days % 7) + 7) % 7];
    return value.split(",").map(shifted).join(",");
  }
  const place = /^([+-]?\d+)[A-Z]{2}$/.exec(value)?.[1];
  if (name === "BYDAY" && place) {
    return `${placeInMonth(Number(place), date)}${WEEKDAYS[date.getUTCDay()]}`;
  }
  if (name === "BYMONTHDAY" && isSingle && !value.startsWith("-")) return `${date.getUTCDate()}`;
  if (name === "BYMONTH" && isSingle) return `${date.getUTCMonth() + 1}`;
  if (!name.startsWith("BY")) return value;
  throw new PluginError(
    "It isn't clear on which days this series repeats once it has moved. Give its new recurrence as well.",
  );
}

/** The last Friday of a month stays the last of its weekday, if the new day is one too. */
function placeInMonth(place: number, date: Date): number {
  const day = date.getUTCDate();
  const days = new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 0)).getUTCDate();
  return place < 0 && day + 7 > days ? -1 : Math.ceil(day / 7);
}

export function exceptionDates(starts: readonly GoogleTime[], zone: string): string[] {
  return starts.map((start) =>
    start.date
      ? `EXDATE;VALUE=DATE:${start.date.replaceAll("-", "")}`
      : `EXDATE:${basicUtc(instantMs(start, zone))}`,
  );
}
