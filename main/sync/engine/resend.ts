// Sends whole histories again, for those who can't have them from the log: members of a workspace
// that was private, or devices that begin to read after it was pruned.

import { CALENDAR_TYPE } from "../../../shared/events.ts";
import type { EngineContext } from "./context.ts";
import { changesOf } from "../merging/crdt-document.ts";
import { readSaved } from "../merging/crdt-reading.ts";
import { emitKeys } from "./collection-keys.ts";
import { emitPersonal } from "./log-records.ts";
import { pushPersonal } from "./push.ts";
import { sharesReceivedFrom } from "./routing.ts";
import { inSlices } from "./slices.ts";

/** Has all histories sent once the log is read up to here. */
export function requestReemit({ database, reading }: EngineContext, afterSeq: number): void {
  // Those who need the histories may not be able to open what the log holds.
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

/** Queues all histories. Their mark goes last, so that a run that was cut off begins anew. */
async function reemitAll(engine: EngineContext): Promise<void> {
  const { database, reading } = engine;
  const { held } = reading;
  const owed = database.getMeta("reemitAfter");
  let hasQueued = false;
  database.transaction(() => emitKeys(engine));
  await inSlices(engine, database.stateIds(), (docId) => {
    const saved = database.readState(docId);
    // What others share has a log of its own. In this one, another device would take the document
    // for private, and never let it into the share.
    if (!saved || sharesReceivedFrom(engine, docId).length > 0) return;
    // The calendar may be from when the workspace was private, and none of the others' business.
    if (saved.isDeleted && readSaved(saved.state).type === CALENDAR_TYPE) return;
    const changes = changesOf(saved.state, held);
    emitPersonal(engine, docId, changes);
    hasQueued ||= changes.length > 0;
  });
  if (engine.isClosed) return;
  if (reading.held === held) reading.held = undefined;
  // Somebody may have asked for it again, for a later point.
  if (database.getMeta("reemitAfter") === owed) database.deleteMeta("reemitAfter");
  if (hasQueued) engine.options.onLocalChange?.();
}
