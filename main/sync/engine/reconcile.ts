// Catches up with edits that no engine heard of: from before the account existed, from while it was
// signed out, or those whose capture failed. What the store lacks counts as deleted, here and then
// on every device, so that must be certain.

import { captureDeletion, captureFound, isUnknown } from "./capture.ts";
import type { EngineContext } from "./context.ts";
import { inSlices } from "./slices.ts";
import { isDeletedHere, updateStore } from "./store-writes.ts";

/** Puts the sweep off until the log has been read, if need be in a later run. */
export function oweSweep(engine: EngineContext): void {
  engine.sweepOwed = true;
  engine.database.setMeta("sweepOwed", "1");
}

export async function sweep(engine: EngineContext): Promise<void> {
  // Edits made during the sweep are captured as they come.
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
  // This must not pause when the store is up to date: an edit made during the pause would count as
  // one of the newest state.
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

/** What neither this database nor the log knew is new. */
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

/**
 * Works in slices, since these may be years of notes. What fails is tried again in the next round.
 */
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
