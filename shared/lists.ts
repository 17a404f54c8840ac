// Checklists as documents hold them.

import type { ShareConfig } from "./sharing.ts";

export const LIST_TYPE = "list";

export type ListItem = {
  /** May hold several lines; the first is its head. */
  text: string;
  done: boolean;
};

export type ListData = {
  items: ListItem[];
  /** Place among the lists on screen. */
  order?: number;
  /** An emoji shown for the list. */
  icon?: string;
  share?: ShareConfig;
};
