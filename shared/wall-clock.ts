// Date and time as calendar and clock show them in a time zone. They are stored as if they were a
// UTC time, so they can be added up without regard to clock changes.

import { DAY_MS, deviceTimeZone } from "./time.ts";

export interface WallClock {
  /** What calendar and clock show at an instant. */
  wallAt(ms: number): number;
  /** A time that the clocks skip moves on by the gap. One that comes twice means the first. */
  instantOf(wallMs: number): number;
}

export const deviceClock: WallClock = {
  wallAt(ms) {
    const date = new Date(ms);
    const [year, month, day] = [date.getFullYear(), date.getMonth(), date.getDate()];
    const time = [date.getHours(), date.getMinutes(), date.getSeconds()] as const;
    return Date.UTC(year, month, day, ...time, date.getMilliseconds());
  },
  instantOf(wallMs) {
    const wall = new Date(wallMs);
    const [year, month, day] = [wall.getUTCFullYear(), wall.getUTCMonth(), wall.getUTCDate()];
    const time = [wall.getUTCHours(), wall.getUTCMinutes(), wall.getUTCSeconds()] as const;
    return new Date(year, month, day, ...time, wall.getUTCMilliseconds()).getTime();
  },
};

// When the clocks skip a time that repeats, this keeps it ("2027-03-28T02:30:00.000"). Without it,
// 2:30 would stay 3:30 for good.
export type SkippedTime = { skippedTime?: string };

/** Empty when the clocks don't skip this time on this device. */
export function skippedTimeOf(wallMs: number): SkippedTime {
  if (deviceClock.wallAt(deviceClock.instantOf(wallMs)) === wallMs) return {};
  return { skippedTime: new Date(wallMs).toISOString().slice(0, -1) };
}

/** The wall-clock time that is meant: a skipped one, until somebody sets another. */
export function meantWallMs(ms: number, { skippedTime }: SkippedTime, clock = deviceClock): number {
  const wallMs = typeof skippedTime === "string" ? Date.parse(`${skippedTime}Z`) : Number.NaN;
  return !Number.isNaN(wallMs) && clock.instantOf(wallMs) === ms ? wallMs : clock.wallAt(ms);
}

/** Only for one piece of work, as the device may change its time zone. */
export function wallClocks(): (zone: string | undefined) => WallClock {
  let here: string | undefined;
  return (zone) => {
    if (zone === undefined || zone === (here ??= deviceTimeZone())) return deviceClock;
    return clockOf(zone);
  };
}

const clocks = new Map<string, WallClock>();

/** The clock of a time zone; the device's own if the platform doesn't know the zone. */
function clockOf(zone: string): WallClock {
  let clock = clocks.get(zone);
  if (!clock) {
    clock = isZone(zone) ? zoneClock(zone) : deviceClock;
    clocks.set(zone, clock);
  }
  return clock;
}

function isZone(zone: string): boolean {
  try {
    return !Number.isNaN(wallClockMs(0, zone));
  } catch {
    return false;
  }
}

function zoneClock(zone: string): WallClock {
  // Asking the platform is slow: once for each day, and for each time only when the clock
  // changes on that day.
  const offsets = new Map<number, number>();
  const askOffset = (ms: number) => wallClockMs(ms, zone) - Math.floor(ms / 1000) * 1000;
  const atStartOf = (day: number) => {
    let offset = offsets.get(day);
    if (offset === undefined) offsets.set(day, (offset = askOffset(day * DAY_MS)));
    return offset;
  };
  const offsetAt = (ms: number) => {
    const day = Math.floor(ms / DAY_MS);
    const offset = atStartOf(day);
    return offset === atStartOf(day + 1) ? offset : askOffset(ms);
  };
  return {
    wallAt: (ms) => ms + offsetAt(ms),
    instantOf(wallMs) {
      const [before, after] = [offsetAt(wallMs - DAY_MS), offsetAt(wallMs + DAY_MS)];
      const late = wallMs - after;
      const isOnlyAfter = offsetAt(wallMs - before) !== before && offsetAt(late) === after;
      return isOnlyAfter ? late : wallMs - before;
    },
  };
}

const formats = new Map<string, Intl.DateTimeFormat>();

/** Throws for a zone that the platform does not know. */
function formatFor(zone: string): Intl.DateTimeFormat {
  let format = formats.get(zone);
  if (!format) {
    format = new Intl.DateTimeFormat("en-US", {
      timeZone: zone,
      hourCycle: "h23",
      year: "numeric",
      month: "numeric",
      day: "numeric",
      hour: "numeric",
      minute: "numeric",
      second: "numeric",
    });
    formats.set(zone, format);
  }
  return format;
}

/** What a clock in the zone shows, to the second. Throws if the platform doesn't know the zone. */
export function wallClockMs(ms: number, zone: string): number {
  const fields: Record<string, number> = {};
  for (const { type, value } of formatFor(zone).formatToParts(ms)) fields[type] = Number(value);
  const { year = 0, month = 1, day = 1, hour = 0, minute = 0, second = 0 } = fields;
  return Date.UTC(year, month - 1, day, hour, minute, second);
}
