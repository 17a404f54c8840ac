// Writes the state of documents into the store. Until a state has been written, a note says that it
// is newer than the store's copy. The note is deleted after the store has committed.

import type { Document, DocumentData } from "../../../shared/documents.ts";
import { FOLDER_TYPE, parentIdOf, withNest } from "../../../shared/notes-order.ts";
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
import {
  isFromOthers,
  isHeldAsOwn,
  isReceived,
  PARTITION,
  sharesSentTo,
  sharesStillWith,
} from "./routing.ts";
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

/** Throws if the device can't write. If the store refuses a document, that is only reported. */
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

  // A power cut may undo this note. Then the mark in the store still shows what was written.
  database.quickTransaction(() => {
    for (const [at, { docId, shape }] of writes.entries()) {
      const copy = copies[at] && toSnapshot(copies[at]);
      database.clearBehind(docId);
      if (!copy) {
        database.clearDigest(docId);
        continue;
      }
      // If the store has saved it differently, the next search for edits captures that.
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
  const { deleted, type, createdAt, updatedAt, ...rest } = shape;
  const fields = { ...rest, data: outOfOwnFolder(engine, docId, shape) };
  const known = store.get(docId);
  // Documents such as jobs cause actions on this device, so other devices can't write them.
  if (engine.isExcluded(known ?? { type })) return undefined;
  if (deleted) {
    if (!known) return undefined;
    if (store.deleteAs && type !== "") store.deleteAs(docId, fields);
    else store.delete(docId);
    return undefined;
  }
  // The document's first change hasn't arrived yet.
  if (type === "") return undefined;
  if (known) return store.update(docId, { ...fields, updatedAt });
  const times = { createdAt, updatedAt: updatedAt || createdAt };
  const made = store.create({ id: docId, type, ...fields, ...times });
  if (type === FOLDER_TYPE && !isFromOthers(engine, docId)) writeInsideAgain(engine, docId);
  return made;
}

/** Others could have named the user's folder as the place of their note before it was here. */
function writeInsideAgain({ database, store }: EngineContext, folderId: string): void {
  for (const id of database.column<string>`SELECT DISTINCT doc_id FROM doc_membership`) {
    const document = store.get(id);
    if (document && parentIdOf(document) === folderId) database.setBehind(id, null);
  }
}

/**
 * Others could name one of the user's folders as the place of their note. It would look private there,
 * so it goes to the top level. Only what is shared by itself may be anywhere, as a sign shows that.
 */
function outOfOwnFolder(engine: EngineContext, docId: string, shape: CrdtDocShape): DocumentData {
  const { data } = shape;
  const parentId = parentIdOf(shape);
  if (parentId === undefined) return data;
  const shares = sharesStillWith(engine, docId);
  // Once it was taken out, it lies where this account has moved it.
  const isOut = shares.length === 0 && isReceived(engine, docId);
  const isTheirs = isOut ? !sharesSentTo(engine, docId).includes(PARTITION) : shares.length > 0;
  if (!isTheirs || !isHeldAsOwn(engine, parentId)) return data;
  const { collectionId } = (data.share ?? {}) as { collectionId?: unknown };
  return shares.some((id) => id === collectionId) ? data : withNest(data, { parentId: null });
}

/**
 * A copy that was never compared with its state isn't written before the log has been read. Until
 * then, a part of the history could look like an older text.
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

/** The content for the store, after edits of its older version have been captured. */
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

/** Whether the store ever had the document, even if a crash has lost the note of that. */
function wasWritten({ database, store }: EngineContext, docId: string): boolean {
  const mark = database.announcedWrite(docId);
  return mark !== undefined && store.hasMark?.(mark) === true;
}

/** Captures an edit that was never sent. If the store has an older version, that isn't an edit. */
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

/** Whether a document that is missing in the store was deleted on this device, and not lost. */
export function isDeletedHere({ store, storeLost }: EngineContext, docId: string): boolean {
  return !storeLost && (store.wasDeleted?.(docId) ?? true);
}
