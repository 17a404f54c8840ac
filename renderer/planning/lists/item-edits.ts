// The assistant and other devices change the same items. So each change is applied to what is
// stored at that moment, and finds its item by the text.

import type { ListItem } from "../../../shared/lists.ts";
import { tidyLines } from "./lists.ts";

/** Returns undefined if there is nothing to change. */
export type ItemEdit = (items: readonly ListItem[]) => ListItem[] | undefined;

const isSameText = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

/** The present position of the item that was shown at `index`; -1 if it no longer exists. */
function placeOf(items: readonly ListItem[], shown: ListItem, index: number): number {
  const isIt = (item: ListItem | undefined) => item && item.text === shown.text;
  return isIt(items[index]) ? index : items.findIndex(isIt);
}

export function setDone(shown: ListItem, index: number, done: boolean): ItemEdit {
  return (items) => {
    const at = placeOf(items, shown, index);
    if (at < 0 || Boolean(items[at]!.done) === done) return undefined;
    return items.with(at, { ...items[at]!, done });
  };
}

/** Adds an item. If it exists and is ticked, it is unticked instead. */
export function addItem(text: string): ItemEdit {
  const tidy = tidyLines(text);
  return (items) => {
    const at = items.findIndex((item) => isSameText(item.text, tidy));
    if (!tidy || (at >= 0 && !items[at]!.done)) return undefined;
    return at < 0
      ? [...items, { text: tidy, done: false }]
      : items.with(at, { ...items[at]!, done: false });
  };
}

export function deleteItem(shown: ListItem, index: number): ItemEdit {
  return (items) => {
    const at = placeOf(items, shown, index);
    return at < 0 ? undefined : items.toSpliced(at, 1);
  };
}

/** The items after one was renamed; undefined if that isn't allowed. */
function withNewText(
  items: readonly ListItem[],
  at: number,
  newText: string,
): ListItem[] | undefined {
  const text = tidyLines(newText);
  if (!text || at < 0 || text === items[at]!.text) return undefined;
  if (items.some((item, index) => index !== at && isSameText(item.text, text))) return undefined;
  return items.with(at, { ...items[at]!, text });
}

/** If others have renamed or deleted it, the new text becomes an item of its own. */
export function editItem(shown: ListItem, index: number, newText: string): ItemEdit {
  const was = shown.text;
  const text = tidyLines(newText);
  return (items) => {
    const edited = withNewText(items, placeOf(items, shown, index), newText);
    if (edited) return edited;
    const isThere = (item: ListItem) => item.text === was || isSameText(item.text, text);
    if (!text || text === was || items.some(isThere)) return undefined;
    return items.toSpliced(index, 0, { ...shown, text });
  };
}

export const clearChecked: ItemEdit = (items) => {
  const open = items.filter(({ done }) => !done);
  return open.length < items.length ? open : undefined;
};

/** Moves an item to the place of another. The positions are those on the screen. */
export function moveItem(shown: readonly ListItem[], from: number, to: number): ItemEdit {
  const [moved, target] = [shown[from], shown[to]];
  return (items) => {
    if (!moved || !target || from === to) return undefined;
    const [at, goal] = [placeOf(items, moved, from), placeOf(items, target, to)];
    if (at < 0 || goal < 0 || at === goal) return undefined;
    return items.toSpliced(at, 1).toSpliced(goal, 0, items[at]!);
  };
}
