// The way from a document's state into the store. A state that has not got there yet is noted as
// ahead of the store's copy. The note goes after the store has committed.

import type { Document } from "../../../shared/documents.ts";
import { nextTurn } from "../../lib/async.ts";
import {
  captureDeletion,
  captureDocument,
  isOlderVersion,
  MADE_DIFFERENT,
  onStoreChange,
} from "./capture.ts";
import { isDeviceFailure, type EngineContext } from "./context.ts";
import { loadCrdtDoc, release } from "../merging/crdt-document.ts";
import { originOf } from "../merging/crdt-past.ts";
import { readSaved } from "../merging/crdt-reading.ts";
import {
  sameContent,
  snapshotDigest,
  toSnapshot,
  type CrdtDocShape,
} from "../merging/crdt-shape.ts";
import { SLICE_MS } from "./slices.ts";

export interface StoreWrite {
  docId: string;
  shape: CrdtDocShape;
}

export function announceWrites(engine: EngineContext, writes: StoreWrite[]): string {
  const mark = engine.nextMark();
  const ids = writes.map(({ docId }) => docId);
  engine.database.announceWrite(ids, mark);
  return mark;
}

/** Fails when the device can't write; a document that the store refuses is reported. */
export function writeToStore(
  engine: EngineContext,
  writes: StoreWrite[],
  mark = announceWrites(engine, writes),
): void {
  if (writes.length === 0) return;
  const { database, store } = engine;
  const ids = writes.map(({ docId }) => docId);
  let copies: (Document | undefined)[] = [];
  let edited: string[];
  try {
    edited = engine.echoes.during(ids, () => {
      copies = store.transaction(() => {
        store.setMark?.(mark);
        return writes.map((write) => materialize(engine, write));
      }, "sync");
    });
  } catch (error) {
    if (writes.length > 1) {
      for (const write of writes) writeToStore(engine, [write]);
      return;
    }
    if (isDeviceFailure(error)) throw error;
    engine.report(`apply remote ${ids[0]}`, error);
    return;
  }

  // A power cut may undo this note. The mark in the store still tells what was written.
  database.quickTransaction(() => {
    for (const [at, { docId, shape }] of writes.entries()) {
      const copy = copies[at] && toSnapshot(copies[at]);
      database.clearBehind(docId);
      if (!copy) {
        database.clearDigest(docId);
        continue;
      }
      // The next sweep captures what the store has made different.
      const prefix = sameContent(copy, shape) ? "" : MADE_DIFFERENT;
      database.writeDigest(docId, prefix + snapshotDigest(copy));
    }
  });
  for (const { docId: id, shape } of writes) {
    if (!edited.includes(id)) continue;
    const kind = store.get(id) ? "update" : "delete";
    onStoreChange(engine, { id, docType: shape.type, kind, origin: "device" });
  }
}

function materialize(engine: EngineContext, { docId, shape }: StoreWrite): Document | undefined {
  const { store } = engine;
  const { deleted, type, createdAt, updatedAt, ...fields } = shape;
  const known = store.get(docId);
  // Documents such as jobs run things on this device, so they are never written from elsewhere.
  if (engine.isExcluded(known ?? { type })) return undefined;
  if (deleted) {
    if (!known) return undefined;
    if (store.deleteAs && type !== "") store.deleteAs(docId, fields);
    else store.delete(docId);
    return undefined;
  }
  // The change that made the document has not arrived.
  if (type === "") return undefined;
  if (known) return store.update(docId, { ...fields, ...(updatedAt && { updatedAt }) });
  return store.create({
    id: docId,
    type,
    ...fields,
    ...(createdAt && { createdAt }),
    ...((updatedAt || createdAt) && { updatedAt: updatedAt || createdAt }),
  });
}

/**
 * Writes everything that the store is behind with. Copies that were never compared wait until the
 * log has been read, since half a history would look like the older text.
 */
export async function updateStore(
  engine: EngineContext,
  { isLogRead }: { isLogRead: boolean },
): Promise<void> {
  const ids = engine.database.behindIds({ unknown: isLogRead });
  for (let next = 0; next < ids.length && !engine.isClosed;) {
    const until = performance.now() + SLICE_MS;
    const writes: StoreWrite[] = [];
    do {
      const docId = ids[next++]!;
      try {
        const shape = stateForStore(engine, docId);
        if (shape) writes.push({ docId, shape });
      } catch (error) {
        if (isDeviceFailure(error)) throw error;
        engine.report(`apply remote ${docId}`, error);
      }
    } while (next < ids.length && performance.now() < until);
    writeToStore(engine, writes);
    if (next < ids.length) await nextTurn();
  }
}

/** What the store should hold, once edits of its older version have been captured. */
function stateForStore(engine: EngineContext, docId: string): CrdtDocShape | undefined {
  const { database, store } = engine;
  const behind = database.behind(docId);
  if (behind === undefined) return undefined;

  const document = store.get(docId);
  if (document) {
    if (behind === null) compare(engine, document);
    else captureDocument(engine, document);
  } else if ((behind?.length !== 0 || wasWritten(engine, docId)) && isDeletedHere(engine, docId)) {
    captureDeletion(engine, docId);
    return undefined;
  }
  if (database.behind(docId) === undefined) return undefined;

  const saved = database.readState(docId);
  if (!saved) return void database.clearBehind(docId);
  return readSaved(saved.state);
}

/** Whether the store has had the document, though a crash has lost the note of that. */
function wasWritten({ database, store }: EngineContext, docId: string): boolean {
  const mark = database.announcedWrite(docId);
  return mark !== undefined && store.hasMark?.(mark) === true;
}

/** Captures an edit that never left this device. An older version is left as it is. */
function compare(engine: EngineContext, document: Document): void {
  const { database } = engine;
  const saved = database.readState(document.id);
  if (!saved) return;

  const state = loadCrdtDoc(saved.state);
  const isOld = isOlderVersion(state, document, { isNewStore: true });
  const origin = isOld ? [] : originOf(state, toSnapshot(document));
  release(state);
  if (isOld) return;
  database.transaction(() => {
    database.setBehind(document.id, origin);
    captureDocument(engine, document);
  });
}

/** Whether a document is missing because somebody deleted it on this device. */
export function isDeletedHere({ store, storeLost }: EngineContext, docId: string): boolean {
  return !storeLost && (store.wasDeleted?.(docId) ?? true);
}
