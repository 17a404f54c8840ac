// The hour is kept as the user sees it: a timer's hours, or an hour of the 12- or 24-hour clock.

import type { AlarmData } from "../../../shared/alarms.ts";
import type { Document } from "../../../shared/documents.ts";
import { clamp, to12, to24, WEEKDAY_NUMBERS, type DayHalf } from "./clock-text.ts";

export type Mode = "timer" | "alarm";

export interface Composer {
  mode: Mode;
  /**
   * The range depends on the other fields: 0 to 99 for a timer, 0 to 23 on the 24-hour clock,
   * otherwise 1 to 12 together with ampm. A 0 can also stand here while the user is typing.
   */
  hour: number;
  minute: number;
  second: number;
  /**
   * Counts only for an alarm on the 12-hour clock. On the 24-hour clock it may hold an old value.
   */
  ampm: DayHalf;
  label: string;
  silent: boolean;
  days: number[];
  use24h: boolean;
  /** The sounds that the user has chosen. The others are those used last. */
  sounds: Partial<Record<Mode, string>>;
  /**
   * The alarm that is being edited, or null for a new timer or alarm.
   */
  editingAlarmId: string | null;
}

export interface Preset {
  /**
   * For an alarm this is an hour of the 24-hour clock, such as 21 for 9 PM. It is converted when
   * the preset is applied.
   */
  hour: number;
  minute: number;
  label: string;
  label24?: string;
}

export const PRESETS: Readonly<Record<Mode, readonly Preset[]>> = {
  timer: [
    { label: "5 min", hour: 0, minute: 5 },
    { label: "10 min", hour: 0, minute: 10 },
    { label: "15 min", hour: 0, minute: 15 },
    { label: "25 min", hour: 0, minute: 25 },
    { label: "1 hour", hour: 1, minute: 0 },
    { label: "1h 30m", hour: 1, minute: 30 },
  ],
  alarm: [
    { label: "7:00 AM", label24: "07:00", hour: 7, minute: 0 },
    { label: "7:30 AM", label24: "07:30", hour: 7, minute: 30 },
    { label: "8:00 AM", label24: "08:00", hour: 8, minute: 0 },
    { label: "9:00 AM", label24: "09:00", hour: 9, minute: 0 },
    { label: "12:00 PM", label24: "12:00", hour: 12, minute: 0 },
    { label: "9:00 PM", label24: "21:00", hour: 21, minute: 0 },
  ],
};

export const NEW_COMPOSER: Composer = {
  mode: "timer",
  hour: 0,
  minute: 0,
  second: 0,
  ampm: "AM",
  label: "Timer",
  silent: false,
  days: WEEKDAY_NUMBERS,
  use24h: false,
  sounds: {},
  editingAlarmId: null,
};

export function timerLengthMs({ hour, minute, second }: Composer): number {
  return (hour * 3600 + minute * 60 + second) * 1000;
}

/**
 * Gives the time with a 24-hour hour, whichever clock the form uses. It also brings half-typed
 * values into range: an hour of 0 on the 12-hour clock counts as 1.
 */
export function alarmTime(composer: Composer): Pick<AlarmData, "hour" | "minute" | "second"> {
  const { hour, minute, second, ampm, use24h } = composer;
  return {
    hour: use24h ? clamp(hour, 0, 23) : to24(hour, ampm),
    minute: clamp(minute, 0, 59),
    second: clamp(second, 0, 59),
  };
}

export function withMode(composer: Composer, mode: Mode): Composer {
  // Changing the mode gives up an edit, as the id is dropped. The clock format, the silent setting
  // and the chosen sounds carry over.
  const next = { ...composer, mode, editingAlarmId: null, second: 0 };
  return mode === "timer"
    ? { ...next, hour: 0, minute: 0, label: "Timer" }
    : { ...next, hour: 7, minute: 30, ampm: "AM", label: "Wake up", days: WEEKDAY_NUMBERS };
}

export function withClockFormat(composer: Composer, use24h: boolean): Composer {
  const next = { ...composer, use24h };
  // The time is read from the old composer, because its hour is still written for the old clock,
  // and then set on the new one: 6 PM becomes 18, and 18 becomes 6 PM. A timer's hours don't
  // depend on the clock.
  return composer.mode === "alarm" ? withHour(next, alarmTime(composer).hour) : next;
}

export function withPreset(composer: Composer, { hour, minute }: Preset): Composer {
  return { ...withHour(composer, hour), minute, second: 0 };
}

export function cleared(composer: Composer): Composer {
  // For an alarm, 0 means midnight, so the 12-hour clock shows 12 AM. The label and the days stay.
  return { ...withHour(composer, 0), minute: 0, second: 0 };
}

export function withAlarm(composer: Composer, { id, title, data }: Document<AlarmData>): Composer {
  const { hour, minute, second, days } = data;
  // The mode must be set before the hour is. If the form was on a timer, withHour would otherwise
  // store 18 as it is, even on the 12-hour clock.
  const next = { ...composer, mode: "alarm" as const, editingAlarmId: id, label: title };
  return { ...withHour(next, hour), minute, second, days };
}

/** Sets the hour that was typed. 18 always means six in the evening, even on the 12-hour clock. */
export function withTypedHour(composer: Composer, hour: number): Composer {
  // Up to 12 the chosen half stays, so a 7 typed while PM is set means 7 PM.
  return hour > 12 ? withHour(composer, hour) : { ...composer, hour };
}

/** Sets an hour of the 24-hour clock, or the hours of a timer. */
function withHour(composer: Composer, hour: number): Composer {
  return composer.mode === "timer" || composer.use24h
    ? { ...composer, hour }
    : { ...composer, ...to12(hour) };
}
