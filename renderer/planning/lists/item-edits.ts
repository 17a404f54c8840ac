// Changes to the items of a list. The assistant, other devices and quick fingers change them
// too, so an edit is made on whatever items are stored by then, and finds its item by text.
// Taking an edit back undoes what it did and leaves the rest.

import type { ListItem } from "../../../shared/lists.ts";
import { tidyLines } from "./lists.ts";

/** An item after an edit, and where it stood before it; undefined for a new one. */
interface Kept {
  item: ListItem;
  from?: number;
}

/** Undefined when there is nothing to do. */
export type ItemEdit = (items: readonly ListItem[]) => Kept[] | undefined;

const isSameText = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

const keepAll = (items: readonly ListItem[]): Kept[] => items.map((item, from) => ({ item, from }));

/** Where the item shown at `index` stands; -1 when it is gone. */
function placeOf(items: readonly ListItem[], shown: ListItem, index: number): number {
  const isIt = (item: ListItem | undefined) => item && item.text === shown.text;
  return isIt(items[index]) ? index : items.findIndex(isIt);
}

export function setDone(shown: ListItem, index: number, done: boolean): ItemEdit {
  return (items) => {
    const at = placeOf(items, shown, index);
    if (at < 0 || Boolean(items[at]!.done) === done) return undefined;
    return keepAll(items).with(at, { item: { ...items[at]!, done }, from: at });
  };
}

/** One that is there already, and ticked, is wanted again. */
export function addItem(text: string): ItemEdit {
  const tidy = tidyLines(text);
  return (items) => {
    const at = items.findIndex((item) => isSameText(item.text, tidy));
    if (!tidy || (at >= 0 && !items[at]!.done)) return undefined;
    const kept = keepAll(items);
    return at < 0
      ? [...kept, { item: { text: tidy, done: false } }]
      : kept.with(at, { item: { ...items[at]!, done: false }, from: at });
  };
}

export function deleteItem(shown: ListItem, index: number): ItemEdit {
  return (items) => {
    const at = placeOf(items, shown, index);
    return at < 0 ? undefined : keepAll(items).toSpliced(at, 1);
  };
}

/** The items with one renamed; undefined when that is refused. */
function retextItem(
  items: readonly ListItem[],
  at: number,
  newText: string,
): ListItem[] | undefined {
  const text = tidyLines(newText);
  if (!text || at < 0 || text === items[at]!.text) return undefined;
  if (items.some((item, index) => index !== at && isSameText(item.text, text))) return undefined;
  return items.with(at, { ...items[at]!, text });
}

/** What was typed stands beside the item when others have renamed or deleted that meanwhile. */
export function editItem(shown: ListItem, index: number, newText: string): ItemEdit {
  const was = shown.text;
  const text = tidyLines(newText);
  return (items) => {
    const edited = retextItem(items, placeOf(items, shown, index), newText);
    if (edited) return keepAll(edited);
    const isThere = (item: ListItem) => item.text === was || isSameText(item.text, text);
    if (!text || text === was || items.some(isThere)) return undefined;
    return keepAll(items).toSpliced(index, 0, { item: { ...shown, text } });
  };
}

export const clearChecked: ItemEdit = (items) => {
  const open = keepAll(items).filter(({ item }) => !item.done);
  return open.length < items.length ? open : undefined;
};

/** To the place of another item, as both were shown. */
export function moveItem(shown: readonly ListItem[], from: number, to: number): ItemEdit {
  const [moved, target] = [shown[from], shown[to]];
  return (items) => {
    if (!moved || !target || from === to) return undefined;
    const [at, goal] = [placeOf(items, moved, from), placeOf(items, target, to)];
    if (at < 0 || goal < 0 || at === goal) return undefined;
    const kept = keepAll(items);
    return kept.toSpliced(at, 1).toSpliced(goal, 0, kept[at]!);
  };
}

export const itemsAfter = (kept: readonly Kept[]): ListItem[] => kept.map(({ item }) => item);

/** The items of now without what the edit did to those before it. */
export function takeBack(
  before: readonly ListItem[],
  kept: readonly Kept[],
  now: readonly ListItem[],
): ListItem[] {
  const left = new Set(now.keys());
  const takeFrom = (text: string) => {
    const at = [...left].find((index) => now[index]!.text === text);
    if (at !== undefined) left.delete(at);
    return at;
  };
  /** What the edit left of each item, and where that stands now. */
  const edited = new Map<number, { item: ListItem; at: number | undefined }>();
  for (const { item, from } of kept) {
    const at = takeFrom(item.text);
    if (from !== undefined) edited.set(from, { item, at });
  }

  const result: { item: ListItem; at?: number }[] = [];
  for (const [from, item] of before.entries()) {
    const after = edited.get(from);
    if (!after) {
      // Deleted by the edit, unless somebody has written it anew.
      const isBack = [...left].some((at) => isSameText(now[at]!.text, item.text));
      if (!isBack) result.push({ item });
    } else if (after.at !== undefined) {
      result.push({ item: withFieldsBefore(now[after.at]!, item, after.item), at: after.at });
    }
  }
  // What others have added since stays behind the item it stands behind.
  for (const at of left) {
    const above = result.findLastIndex((placed) => placed.at !== undefined && placed.at < at);
    const isOnTop = above < 0 && result.some((placed) => placed.at !== undefined);
    result.splice(isOnTop || above >= 0 ? above + 1 : result.length, 0, { item: now[at]!, at });
  }
  return result.map(({ item }) => item);
}

function withFieldsBefore(now: ListItem, before: ListItem, edited: ListItem): ListItem {
  const next = { ...now } as Record<string, unknown>;
  for (const [key, value] of Object.entries(before)) {
    if (value !== (edited as Record<string, unknown>)[key]) next[key] = value;
  }
  return next as ListItem;
}
