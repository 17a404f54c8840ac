// How an edit made here becomes changes that other devices can take. Everything that one
// capture writes is one transaction: the state alone, without its changes in the outbox,
// would hide the edit from every later capture.

import type { Document, DocumentChange } from "../../../shared/documents.ts";
import type { EngineContext } from "./context.ts";
import {
  applySnapshot,
  changesSince,
  forkAt,
  headsOf,
  initCrdtDoc,
  loadCrdtDoc,
  markDeleted,
  release,
  saveCrdtDoc,
  withChanges,
} from "./crdt-document.ts";
import { hasBeenAt, hasHeld, hasLainAt } from "./crdt-past.ts";
import { fromCrdtDoc } from "./crdt-reading.ts";
import {
  sameContent,
  snapshotDigest,
  toSnapshot,
  type CrdtDocument,
  type Heads,
} from "./crdt-shape.ts";
import { route } from "./routing.ts";
import type { DocSnapshot } from "./types.ts";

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
    return captureDeletion(engine, id);
  }
  const document = last ?? engine.store.get(id);
  if (!document || engine.isExcluded(document)) return;
  if (kind === "update" && isUnknown(engine, id)) return;
  captureDocument(engine, document);
}

/** Notes the document when only the log can tell whether it has a history. */
export function isUnknown(engine: EngineContext, docId: string): boolean {
  if (engine.isLogRead || engine.database.readState(docId)) return false;
  engine.unknown.add(docId);
  return true;
}

export function captureDeletion(engine: EngineContext, docId: string): void {
  const { database } = engine;
  database.transaction(() => {
    database.clearDigest(docId);
    const saved = database.readState(docId);
    if (!saved || saved.isDeleted) return;
    database.clearBehind(docId);
    const state = openState(engine, docId, saved.state);
    commit(engine, docId, headsOf(state), markDeleted(state));
  });
}

export function captureDocument(engine: EngineContext, document: Document): void {
  const { database, actor } = engine;
  const snapshot = toSnapshot(document);
  const digest = snapshotDigest(snapshot);
  const { id } = document;

  database.transaction(() => {
    const behind = database.behind(id);
    if (behind === null) return;
    if (!behind && database.readDigest(id) === digest) return;

    const saved = database.readState(id);
    if (!saved) {
      commit(engine, id, [], initCrdtDoc(snapshot, actor));
    } else {
      const state = openState(engine, id, saved.state);
      if (behind && !isNewest(engine, id, behind)) {
        captureOlderCopy(engine, id, state, snapshot, behind);
        return;
      }
      commit(engine, id, headsOf(state), applySnapshot(state, snapshot));
      database.clearBehind(id);
    }
    database.writeDigest(id, digest);
  });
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
    const isOld = !isSame && isOlderCopy(state, document, { isNewStore: engine.storeLost });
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
  captureDocument(engine, document);
}

/** Before the digest of a copy that the store made different from what it was given. */
export const MADE_DIFFERENT = "~";

/**
 * Each edit leaves a time of its own, so a copy under a time that is known was edited by
 * nobody. In a new store, a document that was made anew is no edit of the one before either.
 */
export function isOlderCopy(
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
function isNewest({ database, store }: EngineContext, docId: string, behind: Heads): boolean {
  if (behind.length === 0) return true;
  const mark = database.announcedWrite(docId);
  return mark !== undefined && (store.hasMark?.(mark) ?? true);
}

/** The edit counts from the copy it was made on, so that it takes nobody else's back. */
function captureOlderCopy(
  engine: EngineContext,
  docId: string,
  state: CrdtDocument,
  snapshot: DocSnapshot,
  behind: Heads,
): void {
  const older = forkAt(state, behind, engine.freshActor());
  const edited = applySnapshot(older, snapshot);
  const changes = changesSince(edited, behind);
  if (changes.length > 0) {
    commit(engine, docId, headsOf(state), withChanges(state, changes));
    engine.database.setBehind(docId, headsOf(edited));
  }
  release(edited);
}

/**
 * The document edited last stays open: a text is saved while it is written, and reading the
 * history of a long one takes longer than its writer would put up with.
 */
function openState(engine: EngineContext, docId: string, saved: Uint8Array): CrdtDocument {
  const { lastEdited } = engine;
  const isOpen = lastEdited?.docId === docId && Buffer.compare(lastEdited.saved, saved) === 0;
  if (!isOpen) return loadCrdtDoc(saved, engine.actor);
  engine.lastEdited = undefined;
  return lastEdited.state;
}

/** Keeps a new state and sends what it has more than `before`. */
function commit(engine: EngineContext, docId: string, before: Heads, after: CrdtDocument): void {
  const changes = changesSince(after, before);
  const saved = saveCrdtDoc(after);
  if (changes.length > 0) {
    engine.database.saveState(docId, saved, after.deleted === true);
    route(engine, docId, { saved, changes });
  }
  if (engine.lastEdited) release(engine.lastEdited.state);
  engine.lastEdited = { docId, saved, state: after };
}
