// Whole histories sent once more, for those who can't have them from the log: members of a
// workspace that was private, or devices that begin to read after it was pruned. Who holds
// the changes already is not disturbed by them.

import { CALENDAR_TYPE } from "../../../shared/events.ts";
import { nextTurn } from "../../lib/async.ts";
import type { EngineContext } from "./context.ts";
import { changesOf, hashOf } from "../merging/crdt-document.ts";
import { readSaved } from "../merging/crdt-reading.ts";
import { emitKeys } from "./collection-keys.ts";
import { emitPersonal } from "./log-records.ts";
import { pushPersonal } from "./push.ts";
import { sharesReceivedFrom } from "./routing.ts";
import { SLICE_MS } from "./slices.ts";

/** Owed in the database, so that a crash or time offline only puts it off. */
export function requestReemit({ database, reading }: EngineContext, afterSeq: number): void {
  // Who is to have it can't read all that the log holds.
  reading.held = undefined;
  database.setCursor("reemitAfter", Math.max(afterSeq, database.getCursor("reemitAfter")));
}

export async function reemitIfDue(engine: EngineContext): Promise<void> {
  const { database } = engine;
  const after = database.getMeta("reemitAfter");
  if (after === undefined || database.getCursor("changeCursor") < Number(after)) return;
  await reemitAll(engine);
  await pushPersonal(engine);
}

export async function refillGapIfDue(engine: EngineContext): Promise<void> {
  const { database, options, reading } = engine;
  const { floor } = reading;
  if (options.resumeAtFloor !== true || floor <= database.getCursor("refilledFloor")) return;
  await reemitAll(engine);
  await pushPersonal(engine);
  if (!engine.isClosed) database.setCursor("refilledFloor", floor);
}

/**
 * Queues in slices, so a run that is cut short begins anew: the debt is paid last. Answers
 * the number of changes queued.
 */
async function reemitAll(engine: EngineContext): Promise<number> {
  const { database, reading } = engine;
  const { held } = reading;
  const ids = database.stateIds();
  const owed = database.getMeta("reemitAfter");
  let queued = 0;
  database.transaction(() => emitKeys(engine));
  for (let next = 0; next < ids.length && !engine.isClosed;) {
    const until = performance.now() + SLICE_MS;
    database.transaction(() => {
      do {
        const docId = ids[next++]!;
        const saved = database.readState(docId);
        // What others share has a log of its own. Found in this one first, another device of
        // the account would take it for private, and never let it into the share.
        if (!saved || sharesReceivedFrom(engine, docId).length > 0) continue;
        // From when the workspace was private: its description is nobody else's.
        if (saved.isDeleted && readSaved(saved.state).type === CALENDAR_TYPE) continue;
        const changes = changesOf(saved.state).filter((change) => !held?.has(hashOf(change)));
        emitPersonal(engine, docId, changes);
        queued += changes.length;
      } while (next < ids.length && performance.now() < until);
    });
    if (next < ids.length) await nextTurn();
  }
  if (engine.isClosed) return queued;
  if (reading.held === held) reading.held = undefined;
  // Asked for again meanwhile, for a later point, it stays owed.
  if (database.getMeta("reemitAfter") === owed) database.deleteMeta("reemitAfter");
  if (queued > 0) engine.options.onLocalChange?.();
  return queued;
}
