// When an alarm goes off next, and what becomes of a dismissed ring. Each day's instant is built
// anew from that day's date, so that an alarm keeps its hour across daylight-saving changes.

import type { Document } from "./documents.ts";
import type { RingAudience } from "./ring.ts";
import { stopTimer, type TimerData } from "./timers.ts";

export const ALARM_TYPE = "alarm";

export type AlarmStatus = "enabled" | "disabled" | "ringing";

export type AlarmData = RingAudience & {
  status: AlarmStatus;
  /** Local time of day. */
  hour: number;
  minute: number;
  second: number;
  /** Weekdays it repeats on, 0 = Sunday, rising; empty means once. */
  days: number[];
  /** When the alarm rings next or, while it rings, when it began to. */
  nextFireAt?: string;
  /** A chime id; absent means each device's last-used one. */
  sound?: string;
};

/** Like "6:30". What isn't a number counts as 0, because a script may have written anything. */
export function clockOf({ hour, minute }: { hour?: unknown; minute?: unknown }): string {
  const [hours, minutes] = [hour, minute].map((part) => Math.trunc(Number(part)) || 0);
  return `${hours}:${String(minutes).padStart(2, "0")}`;
}

/** If an alarm is set again while it rings, the search begins this much later, after the ring. */
export const AFTER_RING_MS = 1000;

/** The next instant after `fromMs` at which the clock shows this time on one of these days. */
export function computeNextFireAt(
  hour: number,
  minute: number,
  second: number,
  days: readonly number[],
  fromMs: number = Date.now(),
): string {
  const from = new Date(fromMs);
  for (let offset = 0; offset <= 8; offset++) {
    const day = from.getDate() + offset;
    const time = new Date(from.getFullYear(), from.getMonth(), day, hour, minute, second);
    if (!(time.getTime() > fromMs)) continue;
    // If the clocks skip 23:30, `time` is already on the next day, so its weekday would be wrong.
    const weekday = (from.getDay() + offset) % 7;
    if (days.length === 0 || days.includes(weekday)) return time.toISOString();
  }
  // Permanent: asking again with the same data cannot help.
  throw Object.assign(new Error("could not compute next fire time"), { permanent: true });
}

/** Whether the instant has the alarm's time of day, also where the clocks skip that time. */
export function isAlarmTime(instant: string, { hour, minute, second }: AlarmData): boolean {
  const at = new Date(instant);
  return at.getTime() === new Date(at).setHours(hour, minute, second);
}

/** The longest possible wait for the alarm's next ring, in whatever time zone it was set. */
export function longestWaitMs(days: readonly number[] | undefined): number {
  const [first = 0, ...rest] = [...new Set(days)].sort((a, b) => a - b);
  const following = days?.length ? [...rest, first + 7] : [1];
  const gaps = following.map((day, at) => day - (at === 0 ? first : (following[at - 1] ?? 0)));
  const clockChangeHours = 2;
  return (Math.max(...gaps) * 24 + clockChangeHours) * 3_600_000;
}

type AlarmTime = Pick<AlarmData, "hour" | "minute" | "second" | "days" | "sound">;

function timeOf({ hour, minute, second, days, sound }: AlarmTime): AlarmTime {
  return { hour, minute, second, days, ...(sound !== undefined && { sound }) };
}

export function alarmOff(alarm: AlarmTime): AlarmData {
  return { status: "disabled", ...timeOf(alarm) };
}

/** Turns the alarm on. If it is ringing, it skips the instant that just fired. */
export function alarmOn(alarm: AlarmTime & { status?: AlarmStatus }, nowMs: number): AlarmData {
  const { hour, minute, second, days, status } = alarm;
  const fromMs = nowMs + (status === "ringing" ? AFTER_RING_MS : 0);
  const nextFireAt = computeNextFireAt(hour, minute, second, days, fromMs);
  return { status: "enabled", ...timeOf(alarm), nextFireAt };
}

/** After its ring, a one-time alarm is off, and a repeating one waits for its next time. */
export function alarmAfterRing(data: AlarmData, nowMs: number): AlarmData {
  if (!data.days?.length) return alarmOff(data);
  try {
    return alarmOn({ ...data, status: "ringing" }, nowMs);
  } catch {
    // Another client wrote a time that never occurs. Only turning the alarm off ends its ring.
    return alarmOff(data);
  }
}

export type RingDismissal = { type: "timer"; data: TimerData } | { type: "alarm"; data: AlarmData };

/** The data after the ring is dismissed; null if the ring has already ended. */
export function ringDismissal(doc: Document, nowMs: number = Date.now()): RingDismissal | null {
  if (doc.type === "timer") {
    const timer = doc.data as TimerData;
    if (timer.status === "done") return null;
    const { completedAt } = timer;
    const data = { ...stopTimer(timer, nowMs), ...(completedAt && { completedAt }) };
    return { type: "timer", data };
  }
  if (doc.type === "alarm") {
    const alarm = doc.data as AlarmData;
    if (alarm.status === "disabled") return null;
    return { type: "alarm", data: alarmAfterRing(alarm, nowMs) };
  }
  return null;
}
