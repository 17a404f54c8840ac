// The `repeat` argument of the to-do tools. A field that doesn't apply is ignored. If it would
// change what the user gets, it is refused, and the model is told what to write instead.

import { isDateOnly, timeMs, type DayKey } from "./time.ts";
import {
  firstOccurrence,
  FREQS,
  isFreq,
  normalizeRecur,
  type Freq,
  type RecurRule,
} from "./todos.ts";

export const RECUR_FREQ_IDS = ["none", ...FREQS] as const;
export const RECUR_WEEKDAY_IDS = ["sun", "mon", "tue", "wed", "thu", "fri", "sat"] as const;

export interface RepeatInput {
  freq: (typeof RECUR_FREQ_IDS)[number];
  interval?: number;
  weekdays?: (typeof RECUR_WEEKDAY_IDS)[number][];
  monthDay?: number;
  until?: string;
  count?: number;
}

/** Tells the model to write the repeat differently. The same call would only fail again. */
export class RecurInputError extends Error {
  readonly permanent = true;
}

/** The rule the argument asks for, or undefined when it asks for none. */
export function recurFromInput(input: unknown, anchorDay: DayKey): RecurRule | undefined {
  if (input === undefined || input === null || input === "") return undefined;
  if (typeof input !== "object" || Array.isArray(input)) {
    throw new RecurInputError(
      'repeat must be an object like {"freq":"weekly","weekdays":["mon","fri"]}',
    );
  }
  const fields = input as Record<string, unknown>;
  if (Object.keys(fields).length === 0) return undefined;
  const freq = readFreq(fields.freq);
  if (!freq) return undefined;

  const weekdays = [fields.weekdays ?? []].flat().filter((name) => name !== "");

  // "Daily" with five weekdays would repeat on other days than the user meant.
  const named = new Set(weekdays).size;
  if (freq !== "weekly" && named > 0 && named < RECUR_WEEKDAY_IDS.length) {
    throw new RecurInputError(
      `repeat.weekdays goes with freq "weekly" alone; "${freq}" can't be on certain weekdays`,
    );
  }
  const days = weekdays.map(weekdayNumber);
  if (days.includes(-1)) {
    throw new RecurInputError(`repeat.weekdays must be of ${RECUR_WEEKDAY_IDS.join("|")}`);
  }

  const count = readNumber(fields.count, 2);
  const until = readUntil(fields.until);
  const rule = normalizeRecur(
    {
      freq,
      interval: readNumber(fields.interval, 1),
      weekdays: days,
      monthDay: readNumber(fields.monthDay, 1),
      count,
      // Models tend to add an end day to a count. The count is what the user said.
      until: count === undefined ? until : undefined,
    },
    anchorDay,
  );
  if (!rule?.until) return rule;

  const { until: lastDay, ...endless } = rule;
  const first = firstOccurrence(endless, anchorDay);
  if (first !== undefined && first > lastDay) {
    throw new RecurInputError(
      `repeat.until (${lastDay}) is before the first time (${first}); leave it out if there is no end`,
    );
  }
  return rule;
}

function readFreq(value: unknown): Freq | undefined {
  const freq = typeof value === "string" ? value.trim().toLowerCase() : value;
  if (freq === "" || freq === "none") return undefined;
  if (isFreq(freq)) return freq;
  throw new RecurInputError(
    `repeat.freq must be one of ${RECUR_FREQ_IDS.join("|")}, got "${String(value)}"`,
  );
}

function readUntil(value: unknown): DayKey | undefined {
  const text = typeof value === "string" ? value.trim() : "";
  if (text === "") return undefined;
  if (isDateOnly(text)) return text;
  const day = text.slice(0, 10);
  if (isDateOnly(day) && !Number.isNaN(timeMs(text))) return day;
  throw new RecurInputError(`repeat.until must be a YYYY-MM-DD date, got "${text}"`);
}

function readNumber(value: unknown, least: number): number | undefined {
  const whole = Math.floor(Number(value));
  return Number.isFinite(whole) && whole >= least ? whole : undefined;
}

/** The weekday's number. For an unknown name it is -1, which no rule accepts. */
function weekdayNumber(name: unknown): number {
  const start = String(name).slice(0, 3).toLowerCase();
  return RECUR_WEEKDAY_IDS.findIndex((id) => id === start);
}

/** A stored rule in the form of the argument, to show it to the model. */
export function recurToInput(rule: RecurRule): RepeatInput {
  const { freq, interval, weekdays, monthDay, until, count } = rule;
  const weekdayIds =
    Array.isArray(weekdays) && weekdays.flatMap((day) => RECUR_WEEKDAY_IDS[day] ?? []);
  return {
    freq,
    ...(interval !== undefined && interval !== 1 && { interval }),
    ...(freq === "weekly" && weekdayIds && { weekdays: weekdayIds }),
    ...(freq !== "weekly" && monthDay !== undefined && { monthDay }),
    until,
    count,
  };
}
