// Merges two versions of a list's items. An item is identified by its text, and by what this was
// changed to.

import { isDeepStrictEqual } from "node:util";
import type { DocumentData } from "../../../shared/documents.ts";
import { alignItems, longestRise } from "../../../shared/text-diff.ts";
import { counted, joinName } from "./merged-texts.ts";

export type Item = DocumentData & { text: string };

/** The items in order, with names that are the same on both sides. */
type Items = Map<string, Item>;

export function mergeItems(before: Item[], here: Item[], there: Item[]): Item[] {
  const base: Items = new Map(before.map((item, at) => [`was ${at}`, item]));
  const [one, other] = [named(before, here), named(before, there)];

  const names = [...one.keys()];
  const movedHere = movedItems(base, one);
  const movedThere = movedItems(base, other);
  let previous: string | undefined;
  for (const name of other.keys()) {
    const at = names.indexOf(name);
    // If both sides have moved an item, it stays where the first side has put it.
    if (at < 0 || (movedThere.has(name) && !movedHere.has(name))) {
      if (at >= 0) names.splice(at, 1);
      names.splice(previous === undefined ? 0 : names.indexOf(previous) + 1, 0, name);
    }
    previous = name;
  }

  const merged = names.flatMap((name) => joinItem(base.get(name), one.get(name), other.get(name)));
  // An item may be there twice: one side has added it, and the other has changed another item to
  // the same text.
  const [mine, theirs] = [here, there].map((items) => counted(items.map(wordsOf)));
  const places = placesAmongLike(merged);
  return merged.filter((item, at) => {
    const words = wordsOf(item);
    return places[at]! <= Math.max(1, mine!.get(words) ?? 0, theirs!.get(words) ?? 0);
  });
}

/** 1 for the first item with its words, 2 for the next one with the same, and so on. */
function placesAmongLike(items: Item[]): number[] {
  const counts = new Map<string, number>();
  return items.map((item) => {
    const count = (counts.get(wordsOf(item)) ?? 0) + 1;
    counts.set(wordsOf(item), count);
    return count;
  });
}

/** Some phones begin each item with a capital, so case doesn't count. */
const wordsOf = ({ text }: Item): string => text.toLowerCase();

function named(before: Item[], items: Item[]): Items {
  const names: (string | undefined)[] = items.map(() => undefined);
  const places = Map.groupBy(items.keys(), (at) => items[at]!.text);
  const changed = before.flatMap(({ text }, at) => {
    const place = places.get(text)?.shift();
    if (place === undefined) return [at];
    names[place] = `was ${at}`;
    return [];
  });
  const free = [...items.keys()].filter((at) => names[at] === undefined);
  // With a completely new text, it is only the same item if all others have stayed in place.
  const isInPlace = (from: number, to: number) =>
    before.length === items.length && changed[from] === free[to];
  const were = changed.map((at) => wordsOf(before[at]!));
  const are = free.map((at) => wordsOf(items[at]!));
  const reworded = alignItems(
    were,
    are,
    (from, to) => isInPlace(from, to) || haveCommonWord(were[from]!, are[to]!),
  );
  for (const [from, to] of reworded) names[free[to]!] = `was ${changed[from]}`;
  const among = placesAmongLike(items);
  return new Map(items.map((item, at) => [names[at] ?? `new ${among[at]} ${wordsOf(item)}`, item]));
}

function haveCommonWord(one: string, other: string): boolean {
  const [words, others] = [one, other].map((text) => new Set(text.match(/[\p{L}\p{N}]+/gu)));
  return !words!.isDisjointFrom(others!);
}

/** The smallest set of items whose moving explains the new order. */
function movedItems(base: Items, side: Items): Set<string> {
  const places = new Map([...side.keys()].map((name, at) => [name, at]));
  const kept = [...base.keys()].filter((name) => places.has(name));
  const rise = longestRise(kept.map((name, at) => [at, places.get(name)!] as const));
  const still = new Set(rise.map(([at]) => kept[at]!));
  return new Set(kept.filter((name) => !still.has(name)));
}

function joinItem(was?: Item, one?: Item, other?: Item): Item[] {
  if (!one || !other) {
    const only = (one ?? other)!;
    // If one side has deleted an item and the other has changed its text, it stays.
    return !was || only.text !== was.text ? [only] : [];
  }
  // If both have added the same item, it is only ticked if both have ticked it.
  const base = was ?? { text: one.text, done: true };
  const joined: DocumentData = {};
  for (const key of new Set([...Object.keys(one), ...Object.keys(other)])) {
    const value = isDeepStrictEqual(one[key], base[key]) ? other[key] : one[key];
    if (value !== undefined) joined[key] = value;
  }
  const text = joinName(base.text, one.text, other.text);
  const texts = text === undefined ? [one.text, other.text] : [text];
  return texts.map((text) => ({ ...joined, text }));
}
