// What merging alone gets wrong in planning data. Two new lists of deleted occurrences can't
// both stay, and an item that somebody moves is a new one: moved twice it is there twice, and
// what another device did to the old one is lost.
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
import type { Sides } from "./crdt-document.ts";

export const JOINED_TYPES: readonly string[] = [EVENT_TYPE, LIST_TYPE];

/** Undefined when the merged data is right as it is. */
export function joinedData(
  type: string,
  merged: DocumentData,
  sides: Sides,
): DocumentData | undefined {
  const joined = type === EVENT_TYPE ? joinSkips(merged, sides) : joinList(merged, sides);
  return isDeepStrictEqual(joined, merged) ? undefined : joined;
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
