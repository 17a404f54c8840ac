// Finds edits that no engine has noticed: from the time before the account existed, from the time
// when the user was signed out, or after a failed capture. A document that is missing in the store
// counts as deleted, and is then deleted on every device. So it must be certain that somebody has
// really deleted it.

import { captureDeletion, captureFound, isUnknown } from "./capture.ts";
import type { EngineContext } from "./context.ts";
import { inSlices } from "./slices.ts";
import { isDeletedHere, updateStore } from "./store-writes.ts";

/** Postpones this until the log has been read, which may be in a later run. */
export function oweSweep(engine: EngineContext): void {
  engine.sweepOwed = true;
  engine.database.setMeta("sweepOwed", "1");
}

export async function sweep(engine: EngineContext): Promise<void> {
  // Edits during this search are captured when they are made.
  engine.sweepOwed = false;
  try {
    await reconcile(engine);
    if (!engine.isClosed) engine.database.deleteMeta("sweepOwed");
  } catch (error) {
    engine.sweepOwed = true;
    throw error;
  }
}

export async function reconcile(engine: EngineContext): Promise<void> {
  const { database, store } = engine;
  // No pause without need: an edit during it would count as one of the newest state, before the
  // search below has found out whether the store has an older one.
  if (database.behindIds({ unknown: false }).length > 0) {
    await updateStore(engine, { isLogRead: false });
  }
  if (database.behindIds({ unknown: true }).length === 0) store.dropMarks?.();

  const present = new Set(storeIds(engine));
  await captureEach(engine, present, (id) => {
    const document = store.get(id);
    if (!document || engine.isExcluded(document) || isUnknown(engine, id)) return;
    captureFound(engine, document, { isSweep: true });
  });

  const missing = new Set(database.stateIds({ living: true })).difference(present);
  await captureEach(engine, missing, (id) => {
    if (store.get(id) || database.behind(id) !== undefined) return;
    if (isDeletedHere(engine, id)) captureDeletion(engine, id);
    else database.setBehind(id, []);
  });
  await updateStore(engine, { isLogRead: true });
  if (!engine.isClosed) database.setMeta("storeId", store.storeId());
}

export function retryCaptures(engine: EngineContext): Promise<void> {
  return captureAgain(engine, engine.uncaptured);
}

/** Documents that are neither in this database nor in the log are new. */
export function captureUnknown(engine: EngineContext): Promise<void> {
  return captureAgain(engine, engine.unknown);
}

function captureAgain(engine: EngineContext, waiting: Set<string>): Promise<void> {
  return captureEach(engine, waiting, (id) => {
    waiting.delete(id);
    const document = engine.store.get(id);
    if (!document) captureDeletion(engine, id);
    else if (!engine.isExcluded(document)) captureFound(engine, document, { isSweep: true });
  });
}

/** In steps, because there may be years of notes. The next sync tries those that fail again. */
function captureEach(
  engine: EngineContext,
  ids: Iterable<string>,
  capture: (id: string) => void,
): Promise<void> {
  return inSlices(engine, [...ids], (id) => {
    try {
      capture(id);
    } catch (error) {
      engine.uncaptured.add(id);
      engine.report(`capture ${id}`, error);
    }
  });
}

export function storeIds({ store }: EngineContext): string[] {
  if (!store.contentVersions) return store.list().map((document) => document.id);
  return Array.from(store.contentVersions()).flatMap((page) => page.map(({ id }) => id));
}
