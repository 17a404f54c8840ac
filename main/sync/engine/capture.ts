// How an edit made here becomes changes that other devices can take. Everything that one
// capture writes is one transaction: the state alone, without its changes in the outbox,
// would hide the edit from every later capture.

import type { Document, DocumentChange } from "../../../shared/documents.ts";
import { isDeepStrictEqual } from "node:util";
import { nextTurn } from "../../lib/async.ts";
import type { StoredBytes } from "../../store/long-values.ts";
import type { EditUnderWay, EngineContext } from "./context.ts";
import { isLong } from "./engine-thread.ts";
import type { Edit } from "../merging/open-documents.ts";
import { loadCrdtDoc, release } from "../merging/crdt-document.ts";
import { hasBeenAt, hasHeld, hasLainAt } from "../merging/crdt-past.ts";
import { fromCrdtDoc } from "../merging/crdt-reading.ts";
import {
  sameContent,
  snapshotDigest,
  toSnapshot,
  type CrdtDocument,
  type Heads,
} from "../merging/crdt-shape.ts";
import { followSeries, route } from "./routing.ts";

/** Hears every write to the store. */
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
    // Others can learn from it why it was deleted.
    if (last) captureLocalChange(engine, { id, kind: "update", last });
    if (isLongEdit(engine, id)) takeOnThread(engine, id);
    else captureDeletion(engine, id);
    return;
  }
  const document = last ?? engine.store.get(id);
  if (!document || engine.isExcluded(document)) return;
  if (kind === "update" && isUnknown(engine, id)) return;
  if (!last && isLongEdit(engine, id, document.body)) takeOnThread(engine, id);
  else captureDocument(engine, document);
}

/** Notes the document when only the log can tell whether it has a history. */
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
  /** Of the store's copy, and where that stood. */
  digest?: string;
  behind: Heads | null | undefined;
}

/** What the store's copy says that the state does not; undefined when that is nothing. */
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
  // It counts from the copy it was made on, so that it takes nobody else's back.
  return { ...edit, older: { heads: behind, actor: engine.freshActor() } };
}

/** Keeps the new state, and sends what is new in it. */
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
    database.saveState(docId, saved, isDeleted);
    if (!edit.saved) followSeries(engine, docId);
    route(engine, docId, { saved, changes, sealed });
  }
  if (older) {
    if (changes.length > 0) database.setBehind(docId, heads);
    return;
  }
  database.clearBehind(docId);
  if (digest === undefined) database.clearDigest(docId);
  else database.writeDigest(docId, digest);
}

/** Whether the library would take so long over an edit that everybody had to wait for it. */
function isLongEdit({ database }: EngineContext, docId: string, body = ""): boolean {
  return isLong(database.stateSize(docId), body);
}

/**
 * Leaves the newest edit of a long document to the thread. What it has not taken when the
 * application ends is found at the next start.
 */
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
  // Whoever writes the document goes on at once.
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

/**
 * For documents found to differ when nobody was listening. A file put back from a backup
 * brings older copies, which are no edits: they go back to what the document had become.
 */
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
    // Sent at once, two devices whose stores disagree would answer each other for ever.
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
  // The round that found it may have ended by then, and nobody has edited anything. What could
  // not be captured waits for the next one.
  void engine.underWay.get(id)?.ended.then(() => {
    if (!engine.isClosed && !engine.uncaptured.has(id)) engine.options.onLocalChange?.();
  });
}

/** Before the digest of a copy that the store made different from what it was given. */
export const MADE_DIFFERENT = "~";

/**
 * Each edit leaves a time of its own, so a copy under a time that is known was edited by
 * nobody. In a new store, a document that was made anew is no edit of the one before either.
 */
export function isOlderVersion(
  state: CrdtDocument,
  document: Document,
  { isNewStore }: { isNewStore: boolean },
): boolean {
  const { updatedAt, createdAt } = document;
  const newest = fromCrdtDoc(state);
  if (isNewStore && createdAt !== newest.createdAt) return !newest.deleted;
  // Some stores know no time of edit: there, what the document has been before is no edit.
  if (!isNewStore && updatedAt === createdAt && newest.updatedAt === updatedAt) {
    return newest.deleted || hasHeld(state, toSnapshot(document));
  }
  // Moving a note leaves its time as well, but not its place.
  if (hasBeenAt(state, updatedAt) && hasLainAt(state, document.data)) return true;
  // A write that changed nothing leaves a time that nobody else ever hears of. But what was
  // written after the newest version was set back on purpose, as a to-do that is open again.
  const isLater = !newest.deleted && newest.updatedAt !== undefined && updatedAt > newest.updatedAt;
  return !isLater && hasHeld(state, toSnapshot(document));
}

/**
 * The newest state was on its way into the store. It may have got there, with only the note
 * of it lost; then whatever differs was edited after that.
 */
function isNewest(
  { database, store }: EngineContext,
  docId: string,
  behind: Heads,
  digest: string,
): boolean {
  if (behind.length === 0) return true;
  const mark = database.announcedWrite(docId);
  if (mark === undefined) return false;
  // Without marks only the copy tells: one that is as it was before has not been written.
  return store.hasMark?.(mark) ?? !database.readDigest(docId)?.endsWith(digest);
}
