// Long work in slices, each one commit, so that the application answers between them.

import { nextTurn } from "../../lib/async.ts";
import type { EngineContext } from "./context.ts";

export const SLICE_MS = 15;

/** `work` reports its own failures and can be repeated. */
export async function inSlices<Item>(
  engine: EngineContext,
  items: Item[],
  work: (item: Item) => void,
): Promise<void> {
  for (let next = 0; next < items.length && !engine.isClosed;) {
    const first = next;
    const until = performance.now() + SLICE_MS;
    try {
      engine.database.quickTransaction(() => {
        do work(items[next++]!);
        while (next < items.length && performance.now() < until);
      });
    } catch (error) {
      // Nothing can be written. Trying again at once would keep a core busy until the disk is back.
      if (next === first) throw error;
      // The whole slice was taken back. Done one by one, the items that fail report it.
      for (const item of items.slice(first, next)) work(item);
    }
    if (next < items.length) await nextTurn();
  }
}
