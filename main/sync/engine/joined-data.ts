// What merging alone gets wrong in planning data. Two new lists of deleted occurrences can't
// both stay; an item that somebody moves is a new one: moved twice it is there twice, and what
// another device did to the old one is lost; the start of one device with the end of another,
// or the hour with the minute, is a time that nobody set.
//
// Each device that took part puts it right, at the same moment and apart from the others. So
// it may only delete, and set whole values: doing that twice is like doing it once.

import { isDeepStrictEqual } from "node:util";
import type { DocumentData } from "../../../shared/documents.ts";
import { skippedOccurrences } from "../../../shared/event-rules.ts";
import { EVENT_TYPE } from "../../../shared/events.ts";
import { isRecord } from "../../../shared/json.ts";
import { LIST_TYPE } from "../../../shared/lists.ts";
import { alignItems } from "../../../shared/text-diff.ts";
import { isOpen, TODO_TYPE } from "../../../shared/todos.ts";
import type { Sides } from "./crdt-document.ts";

const JOINS: Record<string, (merged: DocumentData, sides: Sides) => DocumentData> = {
  [EVENT_TYPE]: joinEvent,
  [LIST_TYPE]: joinList,
  alarm: joinAlarm,
  timer: joinTimer,
  [TODO_TYPE]: joinTodo,
};

/** Undefined when the merged data is right as it is. */
export function joinedData(
  type: string,
  merged: DocumentData,
  sides: Sides,
): DocumentData | undefined {
  const joined = JOINS[type]?.(merged, sides) ?? merged;
  return isDeepStrictEqual(joined, merged) ? undefined : joined;
}

export const isJoined = (type: string): boolean => Object.hasOwn(JOINS, type);

function joinEvent(merged: DocumentData, sides: Sides): DocumentData {
  const timed = withWhole(["start", "end", "allDay"], merged, sides);
  return joinSkips(withWhole(["recur", "recurInterval", "recurUntil"], timed, sides), sides);
}

function joinAlarm(merged: DocumentData, sides: Sides): DocumentData {
  const { mine, theirs } = sides;
  const isOff = ({ status }: DocumentData) => status === "disabled";
  const repeats = Array.isArray(merged.days) && merged.days.length > 0;
  // Only somebody who wants it quiet turns a repeating one off; a ring elsewhere turned it on.
  const isTurnedOff = repeats && !isOff(sides.base) && (isOff(mine) || isOff(theirs));
  const timed = withWhole(["hour", "minute", "second"], merged, sides);
  if (timed === merged && (!isTurnedOff || isOff(merged))) return merged;
  // Whoever watches it finds the next time anew.
  const { nextFireAt, ...alarm } = isTurnedOff ? { ...timed, status: "disabled" } : timed;
  return alarm.status === "ringing" ? { ...alarm, nextFireAt } : alarm;
}

/** Somebody paused it or gave it more time; a device that had not heard of that let it ring. */
function joinTimer(merged: DocumentData, { base, mine, theirs }: Sides): DocumentData {
  const [rung, other] = mine.status === "ringing" ? [mine, theirs] : [theirs, mine];
  const isCounting = other.status === "paused" || other.status === "running";
  const isAsBefore = other.status === base.status && other.endsAt === base.endsAt;
  if (rung.status !== "ringing" || !isCounting || isAsBefore) return merged;
  const fields = ["status", "durationMs", "endsAt", "remainingMs", "completedAt", "quiet"];
  return withFieldsOf(merged, other, fields);
}

/**
 * The next instance of a repeating to-do can be made on both sides, and merging keeps the data
 * of one. Where the other is done, it would have to be done again.
 */
function joinTodo(merged: DocumentData, { base, mine, theirs }: Sides): DocumentData {
  const isNew = Object.keys(base).length === 0;
  const done = [mine, theirs].find((side) => !isOpen({ data: side }));
  return isNew && done && isOpen({ data: merged }) ? done : merged;
}

/** Of fields that make sense only together, and were changed on both sides, one side's. */
function withWhole(
  fields: readonly string[],
  merged: DocumentData,
  { base, mine, theirs }: Sides,
): DocumentData {
  const isSame = (one: DocumentData, other: DocumentData, of = fields) =>
    of.every((field) => isDeepStrictEqual(one[field], other[field]));
  const isDisputed = fields.some(
    (field) =>
      !isSame(mine, theirs, [field]) &&
      !isSame(mine, base, [field]) &&
      !isSame(theirs, base, [field]),
  );
  if (!isDisputed || isSame(merged, mine) || isSame(merged, theirs)) return merged;

  const textOfFields = (side: DocumentData) => JSON.stringify(fields.map((field) => side[field]));
  const [first, second] =
    textOfFields(mine) < textOfFields(theirs) ? [mine, theirs] : [theirs, mine];
  const winner = isSame(merged, second, fields.slice(0, 1)) ? second : first;
  return withFieldsOf(merged, winner, fields);
}

function withFieldsOf(
  data: DocumentData,
  source: DocumentData,
  fields: readonly string[],
): DocumentData {
  const next = { ...data };
  for (const field of fields) {
    if (source[field] === undefined) delete next[field];
    else next[field] = source[field];
  }
  return next;
}

/** Occurrences that either side deleted or edited apart; those that one brought back are not. */
function joinSkips(merged: DocumentData, sides: Sides): DocumentData {
  const [base, mine, theirs] = [sides.base, sides.mine, sides.theirs].map(
    (data) => new Set(skippedOccurrences(data)),
  ) as [Set<number>, Set<number>, Set<number>];
  const skips = mine
    .intersection(theirs)
    .union(mine.difference(base))
    .union(theirs.difference(base));
  const { recurSkip: _, ...rest } = merged;
  return skips.size ? { ...rest, recurSkip: [...skips].sort((a, b) => a - b) } : rest;
}

function joinList(merged: DocumentData, sides: Sides): DocumentData {
  const [items, base, mine, theirs] = [merged, sides.base, sides.mine, sides.theirs].map(itemsOf);
  if (!items || !base || !mine || !theirs) return merged;

  const seen = new Map<string, number>();
  const joined = items.flatMap((item) => {
    const text = textOf(item);
    const [was, here, there] = [base, mine, theirs].map((side) => withText(side, text));
    const most = Math.max(here!.length, there!.length);
    const place = seen.get(text) ?? 0;
    seen.set(text, place + 1);
    // Words that neither side had are those of both.
    if (most > 0 && place >= most) return [];
    if (was!.length !== 1 || most !== 1) return [item];

    const [before, one, other] = [was![0]!, here![0], there![0]];
    if (one && other) return [withEditsOf(item, before, one, other)];
    const isOnlyMoved = isDeepStrictEqual(one ?? other, before);
    return isOnlyMoved && isDeleted(before, base, one ? theirs : mine) ? [] : [item];
  });
  return { ...merged, items: joined };
}

function itemsOf({ items }: DocumentData): DocumentData[] | undefined {
  return Array.isArray(items) && items.every(isRecord) ? items : undefined;
}

const textOf = ({ text }: DocumentData): string => (typeof text === "string" ? text : "");

const withText = (items: readonly DocumentData[], text: string): DocumentData[] =>
  items.filter((item) => textOf(item) === text);

/** Where only one side changed a field, its value counts. */
function withEditsOf(
  item: DocumentData,
  before: DocumentData,
  one: DocumentData,
  other: DocumentData,
): DocumentData {
  const next = { ...item };
  for (const key of Object.keys({ ...before, ...one, ...other })) {
    const isSame = isDeepStrictEqual(one[key], before[key]);
    if (!isSame && !isDeepStrictEqual(other[key], before[key])) continue;
    const value = isSame ? other[key] : one[key];
    if (value === undefined) delete next[key];
    else next[key] = value;
  }
  return next;
}

/** Rather than given other words. */
function isDeleted(
  item: DocumentData,
  base: readonly DocumentData[],
  side: readonly DocumentData[],
): boolean {
  return !alignItems(base.map(textOf), side.map(textOf)).has(base.indexOf(item));
}
