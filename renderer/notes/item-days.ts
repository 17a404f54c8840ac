// Lines like "13. Mai" and "20. Mai" are read as a numbered list, which counts by itself and would
// show the 13th and the 14th. So such an item gets its own number.

import type { ListItem, Root } from "mdast";
import { visit } from "unist-util-visit";
import { dayAt } from "../../shared/list-numbers.ts";

export function remarkItemDays(tree: Root, source: { toString: () => string }): void {
  const text = source.toString();
  visit(tree, "listItem", (item) => {
    const value = dayAt(text, item.position!.start.offset!);
    if (value) item.data = { hProperties: { value } };
  });
}

export const numberOf = ({ data }: ListItem): number | null =>
  Number(data?.hProperties?.["value"]) || null;
