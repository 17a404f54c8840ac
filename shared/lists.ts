// Checklists as documents hold them.

import { isRecord } from "./json.ts";
import type { ShareConfig } from "./sharing.ts";

export const LIST_TYPE = "list";

export type ListItem = {
  /** May hold several lines; the first is its head. */
  text: string;
  done: boolean;
};

export type ListData = {
  items: ListItem[];
  /** The list's place among the lists on screen. */
  order?: number;
  /** An emoji shown for the list. */
  icon?: string;
  share?: ShareConfig;
};

/** The items of a list. Scripts often write an item as plain text. */
export function itemsOf({ items }: { items?: unknown }): ListItem[] {
  if (!Array.isArray(items)) return [];
  return items.flatMap((item: unknown) => {
    if (typeof item === "string") return { text: item, done: false };
    if (!isRecord(item)) return [];
    const { text } = item;
    const hasText = typeof text === "string" || typeof text === "number";
    return { done: false, ...item, text: hasText ? String(text) : "" };
  });
}
