// Changes are shown before the host has answered, so that items can be ticked quickly.

import { useState } from "react";
import { itemsOf, type ListData } from "../../../shared/lists.ts";
import { useDocs } from "../../lib/use-docs.ts";
import type { ItemEdit } from "./item-edits.ts";
import { changeItems, type ItemChange } from "./list-changes.ts";
import type { ListDoc } from "./lists.ts";

/**
 * An edit that is already shown but not yet answered by the host.
 */
interface Pending {
  id: string;
  edit: ItemEdit;
}

export function useLists() {
  const { docs, loaded, error, refresh, show } = useDocs<Partial<ListData>>("list");
  const [pending, setPending] = useState<readonly Pending[]>([]);

  // Waiting edits are replayed in order on the newest documents at each render, so two quick ticks
  // in one list both show.
  const lists = docs.map((doc) => pending.filter(({ id }) => id === doc.id).reduce(withEdit, doc));

  const change = async (list: ListDoc, itemChange: ItemChange): Promise<void> => {
    const mine: Pending = { id: list.id, edit: itemChange.edit };
    setPending((known) => [...known, mine]);
    try {
      const doc = await changeItems(list, itemChange);
      if (doc) show(doc);
    } finally {
      // Runs after a failure too, which takes the edit off the screen while the error goes on to
      // the caller. Comparing by identity removes just this edit, even if the list has others
      // waiting.
      setPending((known) => known.filter((other) => other !== mine));
    }
  };
  return { lists, loaded, error, refresh, change };
}

/**
 * An edit that changes nothing leaves the list object itself in place.
 */
function withEdit(list: ListDoc, { edit }: Pending): ListDoc {
  const items = edit(itemsOf(list.data));
  return items ? { ...list, data: { ...list.data, items } } : list;
}
