import type { Document } from "../../../shared/documents.ts";
import { itemsOf, type ListData } from "../../../shared/lists.ts";
import { hashOf } from "../../../shared/text.ts";

export type ListDoc = Document<Partial<ListData>>;

export interface Progress {
  total: number;
  done: number;
  pct: number;
  allDone: boolean;
}

export function progressOf(list: ListDoc): Progress {
  const items = itemsOf(list.data);
  const total = items.length;
  const done = items.filter((item) => item.done).length;
  const pct = total ? Math.round((done / total) * 100) : 0;
  return { total, done, pct, allDone: total > 0 && done === total };
}

export function orderOf({ data }: ListDoc): number | undefined {
  return typeof data.order === "number" ? data.order : undefined;
}

/** Lists that the user has placed come first, then the others by age. */
export function inColumnOrder(lists: readonly ListDoc[]): ListDoc[] {
  return lists.toSorted((a, b) => {
    const [first, second] = [orderOf(a), orderOf(b)];
    if (first !== undefined && second !== undefined) return first - second;
    if (first !== undefined || second !== undefined) return first === undefined ? 1 : -1;
    return a.createdAt < b.createdAt ? -1 : a.createdAt > b.createdAt ? 1 : 0;
  });
}

/** The place below all lists that the user has placed; undefined if there are none. */
export function bottomOrder(lists: readonly ListDoc[]): number | undefined {
  const orders = lists.flatMap((list) => orderOf(list) ?? []);
  return orders.length ? Math.max(...orders) + 1 : undefined;
}

const LIST_PALETTE = ["teal", "blue", "purple", "red", "amber", "green"];
const LIST_ICONS = ["📃", "🛒", "🎒", "📦", "🧹", "🥬", "🧾", "🎁", "🧺", "✅"];

export function listColor({ id }: ListDoc): string {
  return `var(--tok-${LIST_PALETTE[hashOf(id) % LIST_PALETTE.length]})`;
}

export function listIcon({ id, data }: ListDoc): string {
  if (typeof data.icon === "string" && data.icon.trim()) return data.icon;
  return LIST_ICONS[hashOf(id) % LIST_ICONS.length]!;
}

/** The first line of a text, which serves as its name, and the rest. */
export function itemLines(text: string): { head: string; rest: string } {
  const end = text.indexOf("\n");
  return end < 0
    ? { head: text, rest: "" }
    : { head: text.slice(0, end), rest: text.slice(end + 1) };
}

export function tidyLines(text: string): string {
  return text
    .replace(/\r\n?/g, "\n")
    .replace(/[ \t]+$/gm, "")
    .trim();
}

export function copyName(title: string): string {
  const { head, rest } = itemLines(title);
  return `${head} copy${rest && `\n${rest}`}`;
}

export const named = (text: string): string => `“${itemLines(text).head}”`;

export interface RowIds {
  texts: readonly string[];
  ids: readonly string[];
  /** How many ids were given out so far. The next one has this number. */
  made: number;
}

/** The row ids after a change. Each row stays with its text, or otherwise in its place. */
export function sameRows(before: RowIds, texts: readonly string[]): RowIds {
  const unused = Map.groupBy(before.ids, (_, at) => before.texts[at]!);
  const moved = texts.map((text) => unused.get(text)?.shift());
  const free = new Set([...unused.values()].flat());
  let { made } = before;
  const ids = moved.map((id, at) => {
    if (id) return id;
    const here = before.ids[at];
    return here && free.delete(here) ? here : `row-${made++}`;
  });
  return { texts, ids, made };
}
