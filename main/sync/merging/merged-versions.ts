// Merges two versions of a document as a careful person would do it. Every device does this
// separately. So the result must not depend on clocks, devices or the order in which changes
// arrive.

import { isDeepStrictEqual } from "node:util";
import { rulesOf } from "../../../shared/document-types.ts";
import type { DocumentData } from "../../../shared/documents.ts";
import { ORIGIN_FIELD } from "../../../shared/event-rules.ts";
import { isRecord } from "../../../shared/json.ts";
import { withSameChange } from "../../../shared/sets.ts";
import type { CrdtDocShape } from "./crdt-shape.ts";
import { joinedData } from "./joined-data.ts";
import { mergeItems, type Item } from "./merged-items.ts";
import { joinName, mergeBodies, mergeNames, wordsOf } from "./merged-texts.ts";

export const EMPTY: CrdtDocShape = {
  ...{ space: "", type: "", title: "", body: "", data: {}, tags: [], createdAt: "" },
  deleted: false,
};

export interface Versions {
  base: CrdtDocShape;
  one: CrdtDocShape;
  other: CrdtDocShape;
  /** The CRDT library's own merge, which decides what can't be joined. By default, `other` does. */
  plainly?: CrdtDocShape;
}

export function mergeVersions(versions: Versions): CrdtDocShape {
  const { one, other, plainly = other } = versions;
  const base = originOf(versions) ?? versions.base;
  const type = chosen(base.type, one.type, other.type, plainly.type);
  // If two devices have made the next to-do of a series, a tag that only one of them has may have
  // been removed on the other. If it stayed, others could get what is private.
  const isNextOfBoth = !base.type && one.data.seriesId !== undefined;
  const tagsBefore = isNextOfBoth ? [...one.tags, ...other.tags] : base.tags;
  return {
    ...plainly,
    type,
    space: chosen(base.space, one.space, other.space, plainly.space),
    title: versions.plainly
      ? mergeNames(base.title, one.title, other.title)
      : (joinName(base.title, one.title, other.title) ?? other.title),
    body: mergeBodies(base.body, one.body, other.body),
    data: mergeData(type, base.data, one.data, other.data, versions.plainly?.data),
    tags: withSameChange(one.tags, tagsBefore, other.tags).sort(),
    deleted: isGone({ base, one, other }),
  };
}

/** If two people change the same date of a series, both create this event from the series' data. */
function originOf({ base, one, other }: Versions): CrdtDocShape | undefined {
  const origin = one.data[ORIGIN_FIELD];
  if (base.type || !isRecord(origin) || !isDeepStrictEqual(origin, other.data[ORIGIN_FIELD])) {
    return undefined;
  }
  const { title, body, data } = origin;
  const isWhole = typeof title === "string" && typeof body === "string" && isRecord(data);
  return isWhole ? { ...base, title, body, data } : undefined;
}

function chosen<Value>(base: Value, one: Value, other: Value, plainly: Value): Value {
  if (isDeepStrictEqual(one, other) || isDeepStrictEqual(other, base)) return one;
  if (isDeepStrictEqual(one, base)) return other;
  return isDeepStrictEqual(plainly, one) ? one : other;
}

/** A deletion only concerns what its user saw, not what somebody else wrote meanwhile. */
function isGone({ base, one, other }: Versions): boolean {
  if (one.deleted === other.deleted) return one.deleted;
  if (base.deleted) return false;
  return !hasNewWords(base, one.deleted ? other : one);
}

export function hasNewWords(base: CrdtDocShape, version: CrdtDocShape): boolean {
  if (!rulesOf(version.type).holdsWords) return false;
  const wordsIn = ({ body, data }: CrdtDocShape) =>
    wordsOf(
      [body.replace(LIST_MARKS, ""), ...itemsIn(data.items).map(({ text }) => text)].join("\n"),
    );
  return !wordsIn(version).isSubsetOf(wordsIn(base));
}

/** Ticking an item or changing its number adds no text. */
const LIST_MARKS = /^[ \t]*(?:[-*+] \[[ xX]\]|\d+[.)])/gm;

function mergeData(
  type: string,
  base: DocumentData,
  one: DocumentData,
  other: DocumentData,
  plainly?: DocumentData,
): DocumentData {
  const merged: DocumentData = {};
  for (const key of new Set([...Object.keys(one), ...Object.keys(other)])) {
    const value =
      isItems(one[key]) && isItems(other[key])
        ? mergeItems(itemsIn(base[key]), one[key], other[key])
        : chosen(base[key], one[key], other[key], (plainly ?? other)[key]);
    if (value !== undefined) merged[key] = value;
  }
  return joinedData(type, merged, { base, mine: one, theirs: other, theirsWin: !plainly });
}

/** A list with items of an unexpected form is left alone. */
const isItems = (value: unknown): value is Item[] => Array.isArray(value) && value.every(isItem);
const itemsIn = (value: unknown): Item[] => (isItems(value) ? value : []);
const isItem = (item: unknown): item is Item => isRecord(item) && typeof item.text === "string";
