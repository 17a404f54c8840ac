// What merging alone gets wrong in planning data. Two new lists of deleted occurrences can't
// both stay; an item that somebody moves is a new one, without the tick that it gets meanwhile;
// the start of one device with the end of another, or the hour with the minute, is a time that
// nobody set.
//
// Each device that took part puts it right, apart from the others and perhaps much later. So
// it chooses among values that somebody set, the same ones from either side, and never takes
// an item away: of one that is there twice, two devices may each take away another.

import { isDeepStrictEqual } from "node:util";
import type { DocumentData } from "../../../shared/documents.ts";
import { editedSeriesData, skippedOccurrences } from "../../../shared/event-rules.ts";
import { CALENDAR_TYPE, EVENT_TYPE } from "../../../shared/events.ts";
import { isRecord } from "../../../shared/json.ts";
import { LIST_TYPE } from "../../../shared/lists.ts";
import { alignItems } from "../../../shared/text-diff.ts";
import { isOpen, TODO_TYPE } from "../../../shared/todos.ts";
import type { Sides } from "./crdt-document.ts";

const JOINS: Record<string, (merged: DocumentData, sides: Sides) => DocumentData> = {
  [EVENT_TYPE]: joinEvent,
  // Each device that reads a calendar may write the copy; only the title is put right.
  [CALENDAR_TYPE]: (merged) => merged,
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
  const alarm = isTurnedOff ? { ...timed, status: "disabled" } : timed;
  // Whoever watches it finds the next time anew.
  return alarm.status === "ringing" ? alarm : withFieldsOf(alarm, {}, ["nextFireAt"]);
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
  return isNew && done && isOpen({ data: merged })
    ? withFieldsOf(merged, done, ["status", "completedAt"])
    : merged;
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

/**
 * Occurrences that either side deleted or edited apart; those that one brought back are not.
 * Numbers of other days, from before the series was changed, would hide what nobody deleted.
 */
function joinSkips(merged: DocumentData, sides: Sides): DocumentData {
  const skipsOf = (data: DocumentData) =>
    new Set(skippedOccurrences(editedSeriesData(data, merged)));
  const [base, mine, theirs] = [skipsOf(sides.base), skipsOf(sides.mine), skipsOf(sides.theirs)];
  const skips = mine
    .intersection(theirs)
    .union(mine.difference(base))
    .union(theirs.difference(base));
  const recurSkip = [...skips].sort((a, b) => a - b);
  if (isDeepStrictEqual(recurSkip, skippedOccurrences(merged))) return merged;
  return withFieldsOf(merged, recurSkip.length ? { recurSkip } : {}, ["recurSkip"]);
}

/** An item that one side has moved still gets the tick and the words of the other. */
function joinList(merged: DocumentData, { base, mine, theirs }: Sides): DocumentData {
  const items = itemsOf(merged);
  const texts = new Set(items.map(({ text }) => text));
  const before = onlyItems(base);
  const [here, there] = [whatBecame(base, mine), whatBecame(base, theirs)];
  const joined = items.map((item) => {
    const [was, one, other] = [before, here, there].map((known) => known.get(item.text));
    if (!was || !one || !other) return item;
    const text = one.text === was.text ? other.text : one.text;
    const done = isDone(one) === isDone(was) ? isDone(other) : isDone(one);
    return {
      ...item,
      ...(!texts.has(text) && { text }),
      ...(done !== isDone(item) && { done }),
    };
  });
  return items.length > 0 ? { ...merged, items: joined } : merged;
}

const isDone = ({ done }: DocumentData): boolean => done === true;

type Item = DocumentData & { text: string };

/** Unexpected items are left alone, and those beside them. */
const itemsOf = ({ items }: DocumentData): Item[] =>
  Array.isArray(items) && items.every(isItem) ? items : [];

const isItem = (item: unknown): item is Item => isRecord(item) && typeof item.text === "string";

type Items = Map<string, Item | undefined>;

/** By their texts; undefined when several have the same. */
function onlyItems(data: DocumentData): Items {
  const found: Items = new Map();
  for (const item of itemsOf(data)) found.set(item.text, found.has(item.text) ? undefined : item);
  return found;
}

/** The items of a side by the texts that they had before. */
function whatBecame(base: DocumentData, side: DocumentData): Items {
  const found = onlyItems(side);
  const [before, after] = [itemsOf(base), itemsOf(side)];
  const known = new Set(before.map(({ text }) => text));
  if (before.every(({ text }) => found.has(text))) return found;
  const textsOf = (items: Item[]) => items.map(({ text }) => text);
  for (const [from, to] of alignItems(textsOf(before), textsOf(after))) {
    const { text } = before[from]!;
    if (!found.has(text) && !known.has(after[to]!.text)) found.set(text, after[to]);
  }
  return found;
}
