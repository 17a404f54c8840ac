// To-dos, and when a repeating one comes back. Host and screens must agree on the day: it names the
// next to-do, so two devices that create it meet in one document.

import {
  addDaysKey,
  DAY_NAMES,
  dayParts,
  daysBetweenKeys,
  MONTH_NAMES,
  monthDayKey,
  weekdayOfKey,
} from "./day-keys.ts";
import type { Document, DocumentData, DocumentInput } from "./documents.ts";
import type { ShareConfig } from "./sharing.ts";
import { DAY_MS, isDateOnly, localDateKey, timeMs, toLocalNaive, type DayKey } from "./time.ts";
import { deviceClock, meantWallMs, skippedTimeOf, type SkippedTime } from "./wall-clock.ts";
import { isRecord } from "./json.ts";

export const TODO_TYPE = "todo";
export const TAG_SHARE_TYPE = "tagShare";

export const PRIORITIES = ["low", "medium", "high"] as const;
export type Priority = (typeof PRIORITIES)[number];
export const HIGHEST_FIRST = PRIORITIES.toReversed();

export const FREQS = ["daily", "weekly", "monthly", "yearly"] as const;
export type Freq = (typeof FREQS)[number];

export type TodoData = SkippedTime & {
  status: "open" | "done";
  /** A day, or a time as documents store it. */
  due?: string;
  priority?: Priority;
  /** The to-do's place within its priority, set by hand on screen. */
  order?: number;
  completedAt?: string;
  /** The rule of a repeating to-do; every to-do of the series has it. */
  recur?: RecurRule;
  /** Shared by the instances of one series: the id of the first. */
  seriesId?: string;
  /** Number within the series, from 0. */
  seriesIndex?: number;
};

export type RecurRule = {
  freq: Freq;
  /** Repeats every this many days, weeks, months or years; 1 when absent. */
  interval?: number;
  /** Weekly: 0 is Sunday, ascending. */
  weekdays?: number[];
  /** Monthly and yearly; a shorter month uses its last day. */
  monthDay?: number;
  until?: DayKey;
  count?: number;
  /** The first occurrence: weeks, months and years are counted from it. */
  anchor?: DayKey;
};

export type RepeatScope = "occurrence" | "series";

/** The people with whom a tag is shared. There is one such document for each space and tag. */
export type TagShareData = ShareConfig & { tag: string };

export interface NextInstance extends SkippedTime {
  day: DayKey;
  seriesIndex: number;
  due: string;
}

export interface SeriesDeletePlan {
  /** To-dos of the series that are still open, and are deleted. */
  remove: string[];
  /** To-dos of the series that are done. They stay as history, without the rule. */
  strip: string[];
}

export function dueDayKey(due: string): DayKey {
  if (isDateOnly(due)) return due;
  const ms = timeMs(due);
  return Number.isNaN(ms) ? due.slice(0, 10) : localDateKey(ms);
}

/** Moves a due date to another day, at the same time of day. */
export function withDueDay(due: string, day: DayKey): string {
  const ms = isDateOnly(due) ? Number.NaN : timeMs(due);
  if (Number.isNaN(ms)) return day;

  const days = daysBetweenKeys(localDateKey(ms), day);
  const moved = new Date(deviceClock.instantOf(deviceClock.wallAt(ms) + days * DAY_MS));
  if (/z|[+-]\d\d:\d\d$/i.test(due)) return moved.toISOString();
  return `${day}T${toLocalNaive(moved).slice(11, 16)}`;
}

/** The rule as stored, or undefined for a to-do that does not repeat. */
export function recurOf(data: { recur?: unknown }): RecurRule | undefined {
  const rule = data.recur;
  if (!isRecord(rule) || !isFreq(rule.freq)) return undefined;
  // Guests write rules too, and an object in place of a text would break the screen.
  const { weekdays, monthDay, until, count, anchor } = rule;
  const values = [weekdays, monthDay, until, count, anchor].flat();
  return values.some((value) => value && typeof value === "object")
    ? undefined
    : (rule as RecurRule);
}

function endsBefore(rule: RecurRule, day: DayKey): boolean {
  return rule.until !== undefined && day > rule.until;
}

/** A valid rule made from fields that may be wrong; undefined when they name no frequency. */
export function normalizeRecur(raw: unknown, anchorDay: DayKey): RecurRule | undefined {
  if (!isRecord(raw) || !isFreq(raw.freq)) return undefined;
  const { freq, until } = raw;
  const interval = intervalOf(raw);
  const anchor = typeof raw.anchor === "string" && raw.anchor !== "" ? raw.anchor : anchorDay;

  const rule: RecurRule = { freq };
  if (interval !== 1) rule.interval = interval;
  if (freq === "weekly") rule.weekdays = weekdaysFrom(raw.weekdays) ?? [weekdayOfKey(anchor)];
  if (freq === "monthly" || freq === "yearly") {
    rule.monthDay = isFrom(raw.monthDay, 1, 31) ? Math.floor(raw.monthDay) : dayParts(anchor).day;
  }
  if (typeof until === "string" && isDateOnly(until)) rule.until = until;
  if (isFinite(raw.count) && raw.count >= 1) rule.count = Math.floor(raw.count);
  rule.anchor = anchor;
  return rule;
}

function weekdaysFrom(value: unknown): number[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const days = value.filter((day) => isFrom(day, 0, 6)).map(Math.floor);
  return days.length ? [...new Set(days)].sort((a, b) => a - b) : undefined;
}

/** The first day on which the rule falls from `from` on; undefined after the rule's end. */
export function occurrenceOnOrAfter(rule: RecurRule, from: DayKey): DayKey | undefined {
  // Day keys end with the year 9999. A search for a later day would never end.
  if (!isDateOnly(from)) return undefined;
  const anchor = rule.anchor !== undefined && isDateOnly(rule.anchor) ? rule.anchor : from;
  const search = { daily: dailyDay, weekly: weeklyDay, monthly: monthlyDay, yearly: monthlyDay };
  const day = search[rule.freq](rule, anchor, from > anchor ? from : anchor);
  return day !== undefined && isDateOnly(day) && !endsBefore(rule, day) ? day : undefined;
}

/** The first day of a new series: "every fourth Monday" begins with the next Monday. */
export function firstOccurrence(rule: RecurRule, from: DayKey): DayKey | undefined {
  return occurrenceOnOrAfter({ ...rule, interval: 1 }, from);
}

// Each search goes straight to the block, month or year that holds the start: a rule
// from years ago costs no more than a new one.

type DaySearch = (rule: RecurRule, anchor: DayKey, start: DayKey) => DayKey | undefined;

const dailyDay: DaySearch = (rule, anchor, start) => {
  const interval = intervalOf(rule);
  return addDaysKey(anchor, Math.ceil(daysBetweenKeys(anchor, start) / interval) * interval);
};

const weeklyDay: DaySearch = (rule, anchor, start) => {
  const weekdays = weekdaysFrom(rule.weekdays) ?? [weekdayOfKey(anchor)];
  const firstSunday = addDaysKey(anchor, -weekdayOfKey(anchor));
  const blockDays = 7 * intervalOf(rule);
  const block = Math.max(0, Math.floor(daysBetweenKeys(firstSunday, start) / blockDays));
  // All days of the first block may lie before the start. The second block has one for certain.
  return [block, block + 1]
    .flatMap((number) => weekdays.map((day) => addDaysKey(firstSunday, number * blockDays + day)))
    .find((day) => day >= start);
};

const monthlyDay: DaySearch = (rule, anchor, start) => {
  const first = dayParts(anchor);
  const at = dayParts(start);
  const months = intervalOf(rule) * (rule.freq === "yearly" ? 12 : 1);
  const passed = (at.year - first.year) * 12 + at.month - first.month;
  const step = Math.max(0, Math.floor(passed / months));
  return [step, step + 1]
    .map((n) => monthDayKey(first.year, first.month - 1 + n * months, rule.monthDay ?? first.day))
    .find((day) => day >= start);
};

function intervalOf({ interval }: { interval?: unknown }): number {
  return isFinite(interval) ? Math.max(1, Math.floor(interval)) : 1;
}

/** The instance after this one, or undefined when the series has ended. */
export function nextInstance(todo: DocumentData, today: DayKey): NextInstance | undefined {
  const rule = recurOf(todo);
  if (!rule || isLastInstance(todo)) return undefined;

  const due = typeof todo.due === "string" && todo.due !== "" ? todo.due : undefined;
  const dueKey = due === undefined ? today : meantDayKey(due, todo);
  const dueDay = isDateOnly(dueKey) ? dueKey : today;
  // From the later day on: an overdue to-do brings back one successor, not a backlog.
  const day = occurrenceOnOrAfter(rule, addDaysKey(dueDay > today ? dueDay : today, 1));
  if (day === undefined) return undefined;
  return {
    day,
    seriesIndex: seriesIndexOf(todo) + 1,
    ...(due === undefined ? { due: day } : dueOn(day, due, todo)),
  };
}

/** The day that is meant: if the clocks skip 23:30, the stored time is on the next day. */
function meantDayKey(due: string, todo: SkippedTime): DayKey {
  const ms = isDateOnly(due) ? Number.NaN : timeMs(due);
  const meantMs = meantWallMs(ms, todo);
  const wasSkipped = meantMs < deviceClock.wallAt(ms);
  return wasSkipped ? new Date(meantMs).toISOString().slice(0, 10) : dueDayKey(due);
}

/** The due date of a later to-do in the series, at the same time of day. */
function dueOn(day: DayKey, due: string, todo: SkippedTime): SkippedTime & { due: string } {
  const ms = isDateOnly(due) ? Number.NaN : timeMs(due);
  if (Number.isNaN(ms)) return { due: day };
  const meantMs = meantWallMs(ms, todo);
  const wallMs = Date.parse(day) + (meantMs - Math.floor(meantMs / DAY_MS) * DAY_MS);
  const wasSkipped = meantMs !== deviceClock.wallAt(ms);
  return {
    due: wasSkipped ? new Date(deviceClock.instantOf(wallMs)).toISOString() : withDueDay(due, day),
    ...skippedTimeOf(wallMs),
  };
}

export function seriesIndexOf(todo: DocumentData): number {
  return isFinite(todo.seriesIndex) ? todo.seriesIndex : 0;
}

/** The last to-do of its series: nothing follows it. */
export function asLastInstance<Data extends DocumentData>(todo: Data): Data {
  const rule = recurOf(todo);
  return rule ? { ...todo, recur: { ...rule, count: seriesIndexOf(todo) + 1 } } : todo;
}

export function isLastInstance(todo: DocumentData): boolean {
  const count = recurOf(todo)?.count;
  return count !== undefined && seriesIndexOf(todo) + 1 >= count;
}

/** Id of every instance but the first, which keeps the id it was created with. */
function instanceId(seriesId: string, day: DayKey): string {
  return `${seriesId}:${day}`;
}

/** The first to-do of a series has the series' own id, and the ids of the others begin with it. */
export function seriesIdIn(id: string): string {
  return id.split(":")[0]!;
}

/**
 * The series of a to-do that repeats. Anybody can name the series of somebody else in a to-do that
 * they share, so it only counts if the id belongs to it.
 */
export function seriesIdOf({ id, data }: Pick<Document, "id" | "data">): string | undefined {
  const { seriesId } = data;
  if (!recurOf(data) || typeof seriesId !== "string" || seriesId === "") return undefined;
  return id === seriesId || id.startsWith(`${seriesId}:`) ? seriesId : id;
}

export function isOpen(todo: Pick<Document, "data">): boolean {
  return todo.data.status !== "done";
}

/** The next to-do, stored or new. Undefined when another one is open, or the series has ended. */
export function successorOf(
  todo: Document,
  series: readonly Document[],
  documentOf: (id: string) => Document | undefined,
  today: DayKey,
): Document | (DocumentInput & { id: string }) | undefined {
  const seriesId = seriesIdOf(todo);
  const others = series.filter(({ id }) => id !== todo.id);
  if (!seriesId || others.some(isOpen)) return undefined;

  // The series goes on from its latest to-do, also when an earlier one is done again.
  const latest = others.reduce(
    (last, other) => (seriesIndexOf(other.data) > seriesIndexOf(last.data) ? other : last),
    todo,
  );
  const anchor = newAnchor(latest);
  const data = latest.data as TodoData;
  const recur = anchor ? { ...data.recur!, anchor } : data.recur;
  // If the latest one was only moved a little earlier, its original day still counts as done.
  const had = [...others, ...(anchor ? [] : [latest])].map(ownDay);
  let next = nextInstance({ ...data, recur }, [today, ...had].sort().at(-1)!);
  // If the next day already has its to-do and that one is done, the day after is tried.
  while (next) {
    const taken = documentOf(instanceId(seriesId, next.day));
    if (!taken) break;
    if (taken.id !== todo.id && isOpen(taken)) return taken;
    next = nextInstance({ ...data, recur }, next.day);
  }
  if (!next) return undefined;

  // The latest one may be shared with other people, or be private while this one isn't.
  const { title, body, space, tags } = todo;
  const { priority } = todo.data as TodoData;
  const { day, ...place } = next;
  const made: TodoData = {
    status: "open",
    ...place,
    ...(priority && { priority }),
    recur,
    seriesId,
  };
  return { id: instanceId(seriesId, day), type: TODO_TYPE, title, body, space, tags, data: made };
}

/** The day for which a to-do was made. The first one has it in its rule, the others in their id. */
function ownDay({ id, data }: Document): DayKey {
  const days = [recurOf(data)?.anchor ?? "", id.split(":").at(-1)!];
  return days.filter(isDateOnly).sort().at(-1) ?? "";
}

/** A to-do that was moved at least a whole step earlier begins the series anew. */
function newAnchor(todo: Document): DayKey | undefined {
  const { due } = todo.data as TodoData;
  const rule = recurOf(todo.data);
  const own = ownDay(todo);
  if (!rule || !due || !own || dueDayKey(due) >= own) return undefined;
  const dueDay = dueDayKey(due);
  // A yearly to-do keeps its month.
  const { month, day } = dayParts(own);
  const isYearly = rule.freq === "yearly";
  const from = isYearly ? monthDayKey(dayParts(dueDay).year, month - 1, day) : dueDay;
  const first = firstOccurrence({ ...rule, anchor: from }, dueDay);
  return first !== undefined && first < own ? first : undefined;
}

export function planSeriesDelete(
  todos: readonly Pick<Document, "id" | "data">[],
  seriesId: string,
): SeriesDeletePlan {
  const plan: SeriesDeletePlan = { remove: [], strip: [] };
  for (const todo of todos) {
    if (!isRecord(todo.data) || seriesIdOf(todo) !== seriesId) continue;
    (isOpen(todo) ? plan.remove : plan.strip).push(todo.id);
  }
  return plan;
}

export function withoutRecur<Data extends DocumentData>(
  todo: Data,
): Omit<Data, "recur" | "seriesId" | "seriesIndex"> {
  const { recur: _recur, seriesId: _seriesId, seriesIndex: _seriesIndex, ...rest } = todo;
  return rest;
}

const UNITS: Record<Freq, { label: string; many: string }> = {
  daily: { label: "Daily", many: "days" },
  weekly: { label: "Weekly", many: "weeks" },
  monthly: { label: "Monthly", many: "months" },
  yearly: { label: "Yearly", many: "years" },
};

/** "Weekly", "Every 2 weeks". */
export function shortRecurLabel(rule: RecurRule): string {
  const interval = intervalOf(rule);
  const { label, many } = UNITS[rule.freq];
  return interval === 1 ? label : `Every ${interval} ${many}`;
}

/** "Every 2 weeks on Mon, Fri · 5 times". */
export function describeRecur(rule: RecurRule): string {
  let text = shortRecurLabel(rule);
  if (rule.freq === "weekly" && rule.weekdays?.length) {
    const days = [...rule.weekdays].sort((a, b) => a - b);
    text += ` on ${days.map((day) => DAY_NAMES[day] ?? "?").join(", ")}`;
  }
  if (rule.freq === "monthly" && rule.monthDay) text += ` on the ${ordinal(rule.monthDay)}`;
  if (rule.freq === "yearly" && rule.anchor && isDateOnly(rule.anchor)) {
    const { month, day } = dayParts(rule.anchor);
    text += ` on ${MONTH_NAMES[month - 1]} ${rule.monthDay ?? day}`;
  }
  if (rule.count) text += ` · ${rule.count} times`;
  if (rule.until && isDateOnly(rule.until)) {
    const { year, month, day } = dayParts(rule.until);
    text += ` · until ${MONTH_NAMES[month - 1]} ${day}, ${String(year).padStart(4, "0")}`;
  }
  return text;
}

function ordinal(number: number): string {
  const teen = number % 100 >= 11 && number % 100 <= 13;
  const suffix = teen ? "th" : (["th", "st", "nd", "rd"][number % 10] ?? "th");
  return `${number}${suffix}`;
}

export function isFreq(value: unknown): value is Freq {
  return FREQS.some((freq) => freq === value);
}

function isFinite(value: unknown): value is number {
  return Number.isFinite(value);
}

function isFrom(value: unknown, low: number, high: number): value is number {
  return typeof value === "number" && value >= low && value <= high;
}
