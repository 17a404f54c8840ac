// Does long work in steps, each in its own transaction, so that the application can react.

import { nextTurn } from "../../lib/async.ts";
import type { EngineContext } from "./context.ts";

export const SLICE_MS = 15;

/** `work` must report its own failures and may be called again for the same item. */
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
      // Nothing can be written. Trying again at once would only keep the processor busy.
      if (next === first) throw error;
      // The whole step was undone. One by one, the items that fail are reported.
      for (const item of items.slice(first, next)) work(item);
    }
    if (next < items.length) await nextTurn();
  }
}
