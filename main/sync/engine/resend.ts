// Sends complete histories again, for devices that can't get them from the log: those of new
// members of a workspace that was private, or those that begin to read after the server has deleted
// old records.

import type { EngineContext } from "./context.ts";
import { changesOf } from "../merging/crdt-document.ts";
import { emitKeys } from "./collection-keys.ts";
import { emitPersonal, isPast } from "./partition-outbox.ts";
import { pushPersonal } from "./push.ts";
import { isReceived, PARTITION, sharesSentTo, sharesStillWith } from "./routing.ts";
import { inSlices } from "./slices.ts";

/** Requests that all histories are sent again when the log has been read up to this position. */
export function requestReemit({ database, reading }: EngineContext, afterSeq: number): void {
  // The devices that need the histories may not be able to decrypt what is already in the log.
  reading.inNewLog = undefined;
  database.setCursor("reemitAfter", Math.max(afterSeq, database.getCursor("reemitAfter")));
}

export async function reemitIfDue(engine: EngineContext): Promise<void> {
  const { database, reading } = engine;
  const after = database.getMeta("reemitAfter");
  if (after === undefined) return;
  // The server could have named a position that the log never reaches.
  if (database.getCursor("changeCursor") < Math.min(Number(after), reading.latest)) return;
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

/** Queues all histories. The mark is deleted last, so that an interrupted run starts again. */
async function reemitAll(engine: EngineContext): Promise<void> {
  const { database, reading } = engine;
  const { inNewLog } = reading;
  const owed = database.getMeta("reemitAfter");
  let hasQueued = false;
  database.transaction(() => emitKeys(engine));
  await inSlices(engine, database.stateIds(), (docId) => {
    const saved = database.readState(docId);
    // Documents that others share have a log of their own. If they were also in this one, another
    // device would take them for private ones and refuse them in the share.
    if (!saved || sharesStillWith(engine, docId).length > 0) return;
    // What somebody has taken out of their share is only sent with words of this account.
    if (isReceived(engine, docId) && !sharesSentTo(engine, docId).includes(PARTITION)) return;
    // Another device has already told this account's devices of the deletion.
    if (inNewLog?.has(docId) && isPast(engine, docId)) return;
    const changes = changesOf(saved.state, inNewLog);
    emitPersonal(engine, docId, changes);
    if (!saved.isDeleted) database.noteShared(docId);
    hasQueued ||= changes.length > 0;
  });
  if (engine.isClosed) return;
  if (reading.inNewLog === inNewLog) reading.inNewLog = undefined;
  // It may have been requested again in the meantime, for a later position.
  if (database.getMeta("reemitAfter") === owed) database.deleteMeta("reemitAfter");
  if (hasQueued) engine.options.onLocalChange?.();
}
