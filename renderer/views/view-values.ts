// Finds the documents for a plugin's screen and turns their values into text. Plugins may describe
// anything, so nothing here throws: what can't be read is empty or doesn't match.

import type { Document } from "../../shared/documents.ts";
import { dateLabel, momentLabel } from "../lib/time-labels.ts";
import { localDateKey, readMs, type DayKey } from "../../shared/time.ts";
import type {
  UiChart,
  UiFilter,
  UiFormatter,
  UiPath,
  UiSource,
  UiTemplate,
} from "../../shared/ui-views.ts";

/**
 * "{data.due|countdown}" gives the path "data.due" and the formatter "countdown". Neither part may
 * contain a brace or a bar, so "{}" and "{a|b|c}" don't match and stay in the text as written.
 */
const TEMPLATE_RE = /\{([^{}|]+)(?:\|([^{}|]+))?\}/g;
/**
 * Has no "g" flag, because `test` would then remember its position and could miss a match in the
 * next call.
 */
const TICKING_RE = /\|\s*(?:countdown|elapsed)\s*\}/;

/** The value at a path such as "data.items.0". A number means an element of a list. */
export function getPath(doc: Document, path: UiPath): unknown {
  let value: unknown = doc;
  for (const step of path.split(".")) {
    // Only own properties count, so "data.constructor" finds nothing. Elements of an array are own
    // properties under "0", "1" and so on, and so is its "length".
    if (typeof value !== "object" || value === null || !Object.hasOwn(value, step)) {
      return undefined;
    }
    value = (value as Record<string, unknown>)[step];
  }
  return value;
}

export function renderTemplate(template: UiTemplate, doc: Document, nowMs: number): string {
  // The replacement is a function, so a "$&" within a value is inserted as it is. Missing values
  // become "", and after the trim a template of nothing else is "" too, which lets callers leave
  // out the element.
  return template
    .replace(TEMPLATE_RE, (_, path: string, formatter?: string) =>
      formatValue(getPath(doc, path.trim()), formatter?.trim(), nowMs),
    )
    .trim();
}

/** Whether the text changes with time, such as a countdown. */
export function templateTicks(template: UiTemplate | undefined): boolean {
  return template !== undefined && TICKING_RE.test(template);
}

type Formatter = (value: unknown, nowMs: number) => string;

/**
 * Reads the time for the formatters of instants, so they only ever see a valid number; an
 * unreadable value becomes "".
 */
const ofInstant =
  (format: (ms: number, nowMs: number) => string): Formatter =>
  (value, nowMs) => {
    const ms = readMs(value);
    return ms === undefined ? "" : format(ms, nowMs);
  };
const ofList =
  (format: (list: readonly unknown[]) => string): Formatter =>
  (value) =>
    Array.isArray(value) ? format(value) : "";

/**
 * With a time 90 seconds ahead, `countdown` gives "in 1m 30s"; 90 seconds after it, "1m 30s
 * overdue". `elapsed` stays at "0s" until its time has come.
 */
const FORMATTERS: Record<UiFormatter, Formatter> = {
  date: ofInstant(dateLabel),
  datetime: ofInstant(momentLabel),
  time: ofInstant((ms) => new Date(ms).toLocaleTimeString(undefined, { timeStyle: "short" })),
  relative: ofInstant(relative),
  countdown: ofInstant((ms, nowMs) =>
    ms >= nowMs ? `in ${duration(ms - nowMs)}` : `${duration(nowMs - ms)} overdue`,
  ),
  elapsed: ofInstant((ms, nowMs) => duration(nowMs - ms)),
  count: ofList((list) => String(list.length)),
  progress: ofList((list) => {
    // Items can be null or plain values, hence the `?.`. Only a `done` of exactly true counts: two
    // of three gives "2/3".
    const done = list.filter((item) => (item as { done?: unknown } | null)?.done === true);
    return `${done.length}/${list.length}`;
  }),
  tags: ofList((list) => list.map((tag) => `#${plainText(tag)}`).join(" ")),
};

function formatValue(value: unknown, formatter: string | undefined, nowMs: number): string {
  if (formatter === undefined) return plainText(value);
  // An unknown formatter gives "" rather than the raw value. The check for own keys keeps names
  // such as "toString" from finding an inherited function.
  return Object.hasOwn(FORMATTERS, formatter)
    ? FORMATTERS[formatter as UiFormatter](value, nowMs)
    : "";
}

/**
 * Lists are joined at each depth, and null inside them leaves an empty place: [1, null, "a"]
 * becomes "1, , a". Numbers, booleans and objects appear as JSON.
 */
export function plainText(value: unknown): string {
  if (value === undefined || value === null) return "";
  if (Array.isArray(value)) return value.map(plainText).join(", ");
  return typeof value === "string" ? value : JSON.stringify(value);
}

export function relative(ms: number, nowMs: number): string {
  const away = Math.abs(ms - nowMs);
  // Each unit is rounded on its own, and the largest that reaches 2 is used, so no singular is
  // needed. 36 hours round to "2 days", but 35 stay "35 hours"; 89 minutes stay "89 min", and less
  // than 90 seconds is "now".
  const [minutes, hours, days] = [60_000, 3_600_000, 86_400_000].map((unit) =>
    Math.round(away / unit),
  ) as [number, number, number];
  const amount =
    days >= 2
      ? `${days} days`
      : hours >= 2
        ? `${hours} hours`
        : minutes >= 2
          ? `${minutes} min`
          : undefined;
  if (!amount) return "now";
  return ms > nowMs ? `in ${amount}` : `${amount} ago`;
}

export function duration(ms: number): string {
  // Negative spans count as 0. 3,725,000 ms are 3725 seconds and give "1h 02m 05s"; hours aren't
  // split into days, so a full day is "24h 00m 00s".
  const total = Math.max(0, Math.floor(ms / 1000));
  const [hours, minutes, seconds] = [
    Math.floor(total / 3600),
    Math.floor(total / 60) % 60,
    total % 60,
  ];
  const padded = (n: number) => String(n).padStart(2, "0");
  if (hours) return `${hours}h ${padded(minutes)}m ${padded(seconds)}s`;
  return minutes ? `${minutes}m ${padded(seconds)}s` : `${seconds}s`;
}

/** Compares two values. Returns NaN if they have no order. */
export function compare(a: unknown, b: unknown): number {
  if (typeof a === "number" && typeof b === "number") return a - b;
  // Strings are compared by code unit, which puts ISO times of the same form and zone in order of
  // time.
  if (typeof a === "string" && typeof b === "string") return a < b ? -1 : a > b ? 1 : 0;
  return Number.NaN;
}

export function matchesFilter(doc: Document, filter: UiFilter, nowMs: number): boolean {
  const value = getPath(doc, filter.path);
  // "$now" becomes a UTC string with milliseconds, so `lt` and `gte` compare it as text with the
  // stored value.
  const wanted = filter.value === "$now" ? new Date(nowMs).toISOString() : filter.value;
  switch (filter.op) {
    case "eq":
      return value === wanted;
    case "neq":
      // Also true if the field is missing.
      return value !== wanted;
    case "exists":
      // Zero and false count as existing; an empty string doesn't.
      return !isBlank(value);
    case "not-exists":
      return isBlank(value);
    case "lt":
      // Comparisons with NaN are false, so a missing value or one of another type matches neither
      // `lt` nor `gte`.
      return compare(value, wanted) < 0;
    case "gte":
      return compare(value, wanted) >= 0;
    default:
      return false;
  }
}

function isBlank(value: unknown): boolean {
  return value === undefined || value === null || value === "";
}

/** The documents for a component. Those without a value to sort by always come last. */
export function queryDocs(docs: readonly Document[], source: UiSource, nowMs: number): Document[] {
  const { where, orderBy, direction, limit } = source;
  // `filter` returns a new array, so the sort below doesn't reorder the caller's documents.
  const found = docs.filter((doc) =>
    (where ?? []).every((filter) => matchesFilter(doc, filter, nowMs)),
  );
  if (orderBy) {
    const sign = direction === "desc" ? -1 : 1;
    found.sort((a, b) => {
      const [first, second] = [getPath(a, orderBy), getPath(b, orderBy)];
      const missing =
        Number(first === undefined || first === null) -
        Number(second === undefined || second === null);
      // `sign` leaves `missing` alone, which keeps documents without a value at the end in
      // descending order too. If both lack one or can't be compared, NaN falls through to 0 and
      // they keep their order.
      return missing || sign * compare(first, second) || 0;
    });
  }
  return limit === undefined ? found : found.slice(0, limit);
}

export interface ChartGroup {
  label: string;
  count: number;
}

/** The groups of a chart: first those that are always shown, then the others as they occur. */
export function chartGroups(
  docs: readonly Document[],
  chart: UiChart,
  nowMs: number,
): ChartGroup[] {
  // A Map keeps the order of insertion, so entering the declared groups first, with 0, fixes both
  // their place and their presence.
  const counts = new Map((chart.groups ?? []).map((label) => [label, 0]));
  for (const doc of queryDocs(docs, chart.source, nowMs)) {
    const value = getPath(doc, chart.groupBy);
    // Blank values go to `emptyGroup`, or aren't counted if the chart has none. Labels are text,
    // so 3 and "3" fall into one group.
    const label = isBlank(value) ? chart.emptyGroup : plainText(value);
    if (label !== undefined) counts.set(label, (counts.get(label) ?? 0) + 1);
  }
  return [...counts].map(([label, count]) => ({ label, count }));
}

/** The documents by the local day on which they begin. */
export function docsByDay(docs: readonly Document[], startField: UiPath): Map<DayKey, Document[]> {
  const days = new Map<DayKey, Document[]>();
  for (const doc of docs) {
    const ms = readMs(getPath(doc, startField));
    if (ms === undefined) continue;
    const day = localDateKey(ms);
    // Appending keeps the order of `docs` within each day, so the calendar shows entries as the
    // source sorts them.
    days.set(day, [...(days.get(day) ?? []), doc]);
  }
  return days;
}
