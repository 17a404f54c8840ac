// Turns edits on this device into changes for other devices. Each edit is captured in one
// transaction. If the new state were stored without its changes in the outbox, the edit would never
// be sent.

import type { Document, DocumentChange } from "../../../shared/documents.ts";
import { isDeepStrictEqual } from "node:util";
import { nextTurn } from "../../lib/async.ts";
import type { StoredBytes } from "../../store/long-values.ts";
import type { EditUnderWay, EngineContext } from "./context.ts";
import { isLong } from "./engine-thread.ts";
import type { Edit } from "../merging/open-documents.ts";
import { changesOf, loadCrdtDoc, release } from "../merging/crdt-document.ts";
import { hadContent, hadPlace, hadTime } from "../merging/crdt-past.ts";
import { fromCrdtDoc } from "../merging/crdt-reading.ts";
import {
  sameContent,
  snapshotDigest,
  toSnapshot,
  type CrdtDocument,
  type Heads,
} from "../merging/crdt-shape.ts";
import { beginAsOwn, followSeries, route } from "./routing.ts";

export function onStoreChange(engine: EngineContext, change: DocumentChange): void {
  if (engine.echoes.takes(change)) return;
  try {
    captureLocalChange(engine, change);
  } catch (error) {
    engine.uncaptured.add(change.id);
    engine.report(`capture ${change.kind} ${change.id}`, error);
    return;
  }
  engine.options.onLocalChange?.(change);
}

function captureLocalChange(
  engine: EngineContext,
  { id, kind, last }: Pick<DocumentChange, "id" | "kind" | "last">,
): void {
  if (kind === "delete") {
    // The last content is captured first. It shows other devices why the document was deleted.
    if (last) captureLocalChange(engine, { id, kind: "update", last });
    if (isLongEdit(engine, id)) takeOnThread(engine, id);
    else captureDeletion(engine, id);
    return;
  }
  const document = last ?? engine.store.get(id);
  if (!document || engine.isExcluded(document)) return;
  if (kind === "create") beginAsOwn(engine, id);
  if (kind === "update" && isUnknown(engine, id)) return;
  if (!last && isLongEdit(engine, id, document.body)) takeOnThread(engine, id);
  else captureDocument(engine, document);
}

/** Whether only the log may have the document's history. Then it is captured after reading that. */
export function isUnknown(engine: EngineContext, docId: string): boolean {
  if (engine.isLogRead || engine.database.storedState(docId)) return false;
  engine.unknown.add(docId);
  return true;
}

export function captureDeletion(engine: EngineContext, docId: string): void {
  engine.database.transaction(() => {
    engine.database.clearDigest(docId);
    take(engine, editOf(engine, docId, undefined));
  });
}

export function captureDocument(engine: EngineContext, document: Document): void {
  engine.database.transaction(() => take(engine, editOf(engine, document.id, document)));
}

interface FoundEdit extends Edit {
  /** The digest of the store's document when the edit was found. */
  digest?: string;
  behind: Heads | null | undefined;
}

function editOf(
  engine: EngineContext,
  docId: string,
  document: Document | undefined,
  saved = engine.database.readState(docId)?.state,
): FoundEdit | undefined {
  const { database, actor } = engine;
  const behind = database.behind(docId);
  if (!document) {
    const isGone = !saved || database.isDeleted(docId);
    return isGone ? undefined : { docId, saved, snapshot: undefined, actor, behind };
  }
  if (behind === null) return undefined;
  const snapshot = toSnapshot(document);
  const digest = snapshotDigest(snapshot);
  if (!behind && database.readDigest(docId) === digest) return undefined;
  const edit = { docId, saved, snapshot, actor, digest, behind };
  if (!saved || !behind || isNewest(engine, docId, behind, digest)) return edit;
  // The edit is based on the older version, so it doesn't undo what others have written since.
  return { ...edit, older: { heads: behind, actor: engine.freshActor() } };
}

function take(
  engine: EngineContext,
  edit: FoundEdit | undefined,
  edited = edit && engine.documents.edit(edit),
): void {
  if (!edit || !edited) return;
  const { database } = engine;
  const { docId, digest, older } = edit;
  const { saved, changes, sealed, heads, isDeleted } = edited;
  if (changes.length > 0) {
    const isNewToMembers = database.wasNeverShared(docId);
    database.saveState(docId, saved, isDeleted);
    if (!edit.saved) followSeries(engine, docId);
    const sent = isNewToMembers ? { changes: changesOf(saved) } : { changes, sealed };
    route(engine, docId, { saved, ...sent });
    if (!isDeleted) database.noteShared(docId);
  }
  if (older) {
    if (changes.length > 0) database.setBehind(docId, heads);
    return;
  }
  database.clearBehind(docId);
  if (digest === undefined) database.clearDigest(docId);
  else database.writeDigest(docId, digest);
}

function isLongEdit({ database }: EngineContext, docId: string, body = ""): boolean {
  return isLong(database.stateSize(docId), body);
}

/** Captures an edit in the thread. If the application ends first, the next start finds the edit. */
function takeOnThread(engine: EngineContext, docId: string): void {
  const { underWay } = engine;
  const known = underWay.get(docId);
  if (known) {
    known.isDueAgain = true;
    return;
  }
  const work: EditUnderWay = { isDueAgain: false, ended: Promise.resolve() };
  underWay.set(docId, work);
  work.ended = editOnThread(engine, docId, work)
    .catch((error: unknown) => {
      engine.uncaptured.add(docId);
      engine.report(`capture ${docId}`, error);
    })
    .finally(() => {
      underWay.delete(docId);
      if (work.isDueAgain && !engine.isClosed) takeOnThread(engine, docId);
    });
}

async function editOnThread(
  engine: EngineContext,
  docId: string,
  work: EditUnderWay,
): Promise<void> {
  const { database, store, thread } = engine;
  // The caller that has written the document needn't wait for this.
  await nextTurn();
  if (engine.isClosed) return;
  const before = database.storedState(docId);
  const saved = before === undefined ? before : await database.readInTurns(before);
  if (engine.isClosed) return;
  work.isDueAgain = before !== undefined && !saved;
  if (work.isDueAgain) return;
  const edit = editOf(engine, docId, store.get(docId), saved);
  if (!edit) return;
  const edited = await thread.edit(edit, engine.vaultKey);
  if (engine.isClosed) return;
  await database.keepAhead(docId, [edited.saved, ...(edited.sealed ?? [])]);
  if (engine.isClosed) return;
  database.transaction(() => {
    const isAsBefore =
      sameBytes(database.storedState(docId), before) &&
      isDeepStrictEqual(database.behind(docId), edit.behind);
    if (isAsBefore) take(engine, edit, edited);
    else work.isDueAgain = true;
  });
}

export function sameBytes(one: StoredBytes | undefined, other: StoredBytes | undefined): boolean {
  const areBytes = one instanceof Uint8Array && other instanceof Uint8Array;
  return areBytes ? Buffer.compare(one, other) === 0 : one === other;
}

/** Captures a changed document, unless it is an older version: then the newest one replaces it. */
export function captureFound(
  engine: EngineContext,
  document: Document,
  { isSweep }: { isSweep: boolean },
): void {
  const { database, actor } = engine;
  const { id } = document;
  if (database.behind(id) !== undefined) return;
  const digest = snapshotDigest(toSnapshot(document));
  const known = database.readDigest(id);
  if (known === digest) return;
  if (known === MADE_DIFFERENT + digest) {
    // If this were sent after each merge, two devices whose stores save the document differently
    // would answer each other for ever.
    if (isSweep) captureDocument(engine, document);
    return;
  }

  const saved = database.readState(id);
  if (saved) {
    const state = loadCrdtDoc(saved.state, actor);
    const newest = fromCrdtDoc(state);
    const isSame = !newest.deleted && sameContent(newest, toSnapshot(document));
    const isOld = !isSame && isOlderVersion(state, document, { isNewStore: engine.storeLost });
    release(state);
    if (isSame) {
      database.writeDigest(id, digest);
      return;
    }
    if (isOld) {
      database.setBehind(id, null);
      return;
    }
  }
  if (!isSweep || !isLongEdit(engine, id, document.body)) return captureDocument(engine, document);
  takeOnThread(engine, id);
  // The sync may end before the thread has captured the edit, so another one is requested.
  void engine.underWay.get(id)?.ended.then(() => {
    if (!engine.isClosed && !engine.uncaptured.has(id)) engine.options.onLocalChange?.();
  });
}

/** Put before the digest if the store has saved a document differently from what it was given. */
export const MADE_DIFFERENT = "~";

/**
 * Every edit sets a new time, so a time that is already in the history means an old version. In a
 * rebuilt store, a document that was created again with the same id is old too.
 */
export function isOlderVersion(
  state: CrdtDocument,
  document: Document,
  { isNewStore }: { isNewStore: boolean },
): boolean {
  const { updatedAt, createdAt } = document;
  const newest = fromCrdtDoc(state);
  if (isNewStore && createdAt !== newest.createdAt) return !newest.deleted;
  // Some stores set no time with an edit. There, content that the document had before is old.
  if (!isNewStore && updatedAt === createdAt && newest.updatedAt === updatedAt) {
    return newest.deleted || hadContent(state, toSnapshot(document));
  }
  // Moving a note doesn't change its time, so its folder is compared too.
  if (hadTime(state, updatedAt) && hadPlace(state, document.data)) return true;
  // A write without any change sets a time that is never sent. So known content is old even if its
  // time is unknown. But if it was written after the newest version, somebody has restored it on
  // purpose, for example by opening a to-do again.
  const isLater = !newest.deleted && newest.updatedAt !== undefined && updatedAt > newest.updatedAt;
  return !isLater && hadContent(state, toSnapshot(document));
}

/** Whether the newest state had reached the store, so that any difference is a later edit. */
function isNewest(
  { database, store }: EngineContext,
  docId: string,
  behind: Heads,
  digest: string,
): boolean {
  if (behind.length === 0) return true;
  const mark = database.announcedWrite(docId);
  if (mark === undefined) return false;
  // A store without marks can't say whether a write has reached it. If the document is as it was
  // before that write, it hasn't.
  return store.hasMark?.(mark) ?? !database.readDigest(docId)?.endsWith(digest);
}
