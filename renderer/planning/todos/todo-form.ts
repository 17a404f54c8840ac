/*
 * Turns a stored to-do into the fields of a form, and the edited fields back into data to store.
 * The caller keeps the state from when the form opened and passes it in again, as comparing the
 * two shows what the user changed; the rest comes from what is stored now. Checking a repeat and
 * saving it both build a draft rule from the fields first, then look for its first day. The
 * functions return new objects and store nothing themselves.
 */
import { dayParts, monthDayKey } from "../../../shared/day-keys.ts";
import type { Document } from "../../../shared/documents.ts";
import { textOf } from "../../../shared/json.ts";
import {
  isDateOnly,
  localDateKey,
  timeMs,
  toStoredTime,
  type DayKey,
} from "../../../shared/time.ts";
import {
  dueDayKey,
  firstOccurrence,
  normalizeRecur,
  recurOf,
  withDueDay,
  withoutRecur,
  type Freq,
  type Priority,
  type RecurRule,
  type TodoData,
} from "../../../shared/todos.ts";
import { timeOf } from "./order.ts";

/**
 * Numbers are kept as text, so that a field can be empty or half typed. They are only converted
 * when a rule is drafted or checked.
 */
export interface TodoFormState {
  title: string;
  dueDay: DayKey;
  /** Empty if the to-do is due on the whole day. */
  time: string;
  priority: Priority;
  freq: Freq | "none";
  interval: string;
  /** 0 is Sunday. */
  weekdays: readonly number[];
  /** For a monthly or yearly repeat. 31 means the last day of the month. */
  monthDay: string;
  /** For a yearly repeat, from 1. */
  month: string;
  ends: "never" | "on" | "after";
  /**
   * Stays filled when `ends` changes; the draft rule uses it only for "on", as it uses `count`
   * only for "after".
   */
  until: DayKey;
  count: string;
  tags: readonly string[];
  newTag: string;
  notes: string;
}

export function todoFormInit(editing: Document<TodoData> | null): TodoFormState {
  const data: Partial<TodoData> = editing?.data ?? {};
  const rule = recurOf(data);
  const dueDay = dayOf(textOf(data.due));
  // The rule's own day of the month comes last and wins: with day 31 and a due date of 28
  // February, the form shows 31.
  return {
    title: editing?.title ?? "",
    dueDay,
    time: timeOf(textOf(data.due)),
    priority: data.priority ?? "medium",
    freq: rule?.freq ?? "none",
    interval: String(rule?.interval ?? 1),
    weekdays: rule?.weekdays ?? [],
    ...monthDayOf(rule?.anchor ?? dueDay),
    ...(rule?.monthDay && { monthDay: String(rule.monthDay) }),
    ends: rule?.until ? "on" : rule?.count ? "after" : "never",
    until: rule?.until ?? "",
    count: String(rule?.count ?? 10),
    tags: editing?.tags ?? [],
    newTag: "",
    notes: editing?.body ?? "",
  };
}

const weekdayOf = (dueDay: DayKey) => new Date(timeMs(dueDay || localDateKey())).getDay();

function monthDayOf(dueDay: DayKey): Pick<TodoFormState, "month" | "monthDay"> {
  const { month, day } = dayParts(dueDay || localDateKey());
  return { month: String(month), monthDay: String(day) };
}

/**
 * A weekly repeat needs at least one weekday, so it takes that of the due day, or today's.
 * Weekdays chosen earlier are kept.
 */
export function withFrequency(state: TodoFormState, freq: Freq | "none"): TodoFormState {
  if (freq !== "weekly" || state.weekdays.length) return { ...state, freq };
  return { ...state, freq, weekdays: [weekdayOf(state.dueDay)] };
}

/** If the days of a new repeat came from the due date, they follow it. */
export function withDueDayOf(state: TodoFormState, dueDay: DayKey): TodoFormState {
  // Compares with the old due day, before it is replaced. [2] becomes "2" and can match, while
  // "1,3" can't, so several chosen days stay.
  const follows =
    state.freq === "weekly" && String(state.weekdays) === `${weekdayOf(state.dueDay)}`;
  const { month, monthDay } = monthDayOf(state.dueDay);
  // Both have to match. If the user chose another day or month, neither field is touched.
  const isMonthDay = state.month === month && state.monthDay === monthDay;
  return {
    ...state,
    dueDay,
    ...(follows && { weekdays: [weekdayOf(dueDay)] }),
    ...(isMonthDay && monthDayOf(dueDay)),
  };
}

function dayOf(due: string | undefined): DayKey {
  if (!due) return "";
  if (isDateOnly(due)) return due;
  // A due date with a time belongs to the local day. One that can't be read counts as no due day.
  const ms = timeMs(due);
  return Number.isNaN(ms) ? "" : localDateKey(ms);
}

function draftRule(state: TodoFormState): RecurRule | undefined {
  const { freq, weekdays, month, ends, until } = state;
  if (freq === "none") return undefined;
  // "900" becomes 365, and "", "0" or "-3" become 1. An interval of 1 is left out of the rule.
  const interval = Math.min(365, Math.max(1, Number(state.interval) || 1));
  // The weekdays are sorted and the properties have a fixed order, because rules are compared as
  // JSON. Clicking the same days in another order is no change.
  return {
    freq,
    ...(interval !== 1 && { interval }),
    ...(freq === "weekly" && weekdays.length && { weekdays: [...weekdays].sort((a, b) => a - b) }),
    ...((freq === "monthly" || freq === "yearly") && { monthDay: Number(state.monthDay) }),
    // For a yearly repeat, the month comes from its first day.
    ...(freq === "yearly" && { anchor: monthDayKey(2000, Number(month) - 1, 1) }),
    ...(ends === "on" && until && { until }),
    ...(ends === "after" && { count: Math.max(1, Number(state.count) || 1) }),
  };
}

/**
 * Compares two rules without their ends. Two missing rules are the same, one missing rule is a
 * difference.
 */
function sameRhythm(form: RecurRule | undefined, stored: RecurRule | undefined): boolean {
  if (!form || !stored) return form === stored;
  const key = (rule: RecurRule) => JSON.stringify(withEndOf(rule, { freq: rule.freq }));
  return key(form) === key(stored);
}

/**
 * Unlike `sameRhythm`, this also notices another end.
 */
export function hasOtherRepeat(state: TodoFormState, opened: TodoFormState): boolean {
  return JSON.stringify(draftRule(state)) !== JSON.stringify(draftRule(opened));
}

/** An unchanged repeat is always accepted. */
export function repeatProblem(
  state: TodoFormState,
  opened: TodoFormState | null,
): string | undefined {
  const rule = draftRule(state);
  // These are compared as typed, since the draft leaves out an empty end day and turns an empty
  // count into 1. The due day is included because moving it can put the first day after the end.
  const fields = ["dueDay", "ends", "until", "count"] as const;
  const isUnchanged =
    opened &&
    sameRhythm(rule, draftRule(opened)) &&
    fields.every((field) => state[field] === opened[field]);
  if (!rule || isUnchanged) return undefined;
  if (state.ends === "on" && !state.until) return "The day on which the repeat ends is missing.";
  // Written as a negation so that text which isn't a number is caught too.
  if (state.ends === "after" && !(Number(state.count) >= 1)) {
    return "The number of times it repeats is missing.";
  }
  // Weekly on Monday from Tuesday, 3 March to 5 March has no first day, as the next Monday is the
  // 9th.
  if (!firstOf(rule, state.dueDay || localDateKey()))
    return "The repeat can't end before its first day.";
  return undefined;
}

/** The due date to store. If there is only a repeat or a time, the to-do begins today. */
function dueOf(state: TodoFormState, today: DayKey): string | undefined {
  const day = state.dueDay || (state.freq !== "none" || state.time ? today : "");
  if (!day) return undefined;
  if (!state.time) return day;
  const text = `${day}T${state.time}`;
  return toStoredTime(text) ?? text;
}

/** Only the user's changes are written. A new title doesn't reopen a to-do completed meanwhile. */
export function todoDataFrom(
  state: TodoFormState,
  opened: TodoFormState | null,
  stored: TodoData,
  id: string,
  today = localDateKey(),
): TodoData {
  // For a new to-do, all fields count as changed.
  const changed = (field: keyof TodoFormState) => !opened || opened[field] !== state[field];
  const next: TodoData = { ...stored };

  // Compares with what is stored now: if another device already set the same priority, the order
  // stays.
  if (changed("priority") || !stored.priority) {
    next.priority = state.priority;
    // The to-do moves to another group, so its place in the old one means nothing.
    if (stored.priority !== state.priority) delete next.order;
  }
  const hasNewDue = changed("dueDay") || changed("time");
  if (hasNewDue) {
    const due = dueOf(state, today);
    if (due) next.due = due;
    else delete next.due;
  }

  const rule = draftRule(state);
  const storedRule = recurOf(stored);
  // Compares with the opened form and not with what is stored, so a repeat changed elsewhere
  // doesn't look like the user's change.
  const isSameRhythm = opened !== null && sameRhythm(rule, draftRule(opened));
  // The user left the repeat alone and none is stored now, so one that was removed meanwhile
  // doesn't come back.
  if (isSameRhythm && !storedRule) return withoutRecur(next);
  // Moving the due day moves only this to-do. If the day was cleared, the code goes on and starts
  // the repeat again from today.
  if (isSameRhythm && storedRule && next.due && (!changed("dueDay") || state.dueDay !== "")) {
    const hasNewEnd = changed("ends") || changed("until") || changed("count");
    // Takes only the end from the form and the rest, such as the weekdays, from the stored rule.
    return rule && hasNewEnd ? { ...next, recur: withEndOf(storedRule, rule) } : next;
  }
  if (!rule) return withoutRecur(next);

  const start = next.due ? dueDayKey(next.due) : today;
  const first = firstOf(rule, start);
  // The first day becomes the anchor, in place of the draft's one in the year 2000 for yearly
  // repeats.
  const anchored = first && normalizeRecur({ ...rule, anchor: first }, first);
  if (!anchored) return withoutRecur(next);
  // An existing series keeps its id and index. A new one is named after this to-do and starts at
  // 0.
  return {
    ...next,
    due: next.due ? withDueDay(next.due, first) : first,
    recur: anchored,
    seriesId: next.seriesId ?? id,
    seriesIndex: next.seriesIndex ?? 0,
  };
}

/**
 * Removes both kinds of end before adding the new one, so a rule that changes from a count to a
 * day doesn't keep the two.
 */
function withEndOf(stored: RecurRule, { until, count }: RecurRule): RecurRule {
  const { until: _, count: _count, ...endless } = stored;
  return { ...endless, ...(until && { until }), ...(count && { count }) };
}

function firstOf(rule: RecurRule, start: DayKey): DayKey | undefined {
  const normal = normalizeRecur(rule, start);
  return normal && firstOccurrence(normal, start);
}
