// Merges changes from elsewhere: from the log, from a closed workspace's file, from a shared
// collection or from a copy. Records that can't be decrypted are skipped. If this device can't
// write, the whole step fails and its caller has to read the changes again.

import { rulesOf } from "../../../shared/document-types.ts";
import type { Document } from "../../../shared/documents.ts";
import { nextTurn, turnsEvery } from "../../lib/async.ts";
import type { StoredBytes } from "../../store/long-values.ts";
import type { RemoteChange } from "../client/transport.ts";
import { bytesOf, LONG_RECORD_BYTES, onRecords } from "../records/long-records.ts";
import { captureDeletion, captureDocument, captureFound, sameBytes } from "./capture.ts";
import {
  collectionRow,
  collectionRows,
  followEnd,
  followNewKey,
  storeVaultWrappedDk,
} from "./collection-keys.ts";
import {
  followOrigin,
  forgetDocuments,
  isRefused,
  lookAtGrantsAgain,
} from "./received-collections.ts";
import { isDeviceFailure, type EngineContext } from "./context.ts";
import { changesOf, hashOf, type NewState } from "../merging/crdt-document.ts";
import { readSaved } from "../merging/crdt-reading.ts";
import { hasNewWords } from "../merging/merged-versions.ts";
import type { Writer } from "../merging/crdt-merge.ts";
import type { DocumentMerge } from "../merging/open-documents.ts";
import { accountKeyOf, checkLog } from "./partition-outbox.ts";
import { checkKey, openRecord, type OpenedRecord } from "../records/log-record.ts";
import { holdsPrivate, openCircle, returnToShare, stayOut } from "./undone-moves.ts";
import { noteUnopened } from "./unopened-records.ts";
import { requestReemit } from "./resend.ts";
import {
  isFromOthers,
  isReceived,
  noteMove,
  PARTITION,
  sendToOtherLogs,
  route,
} from "./routing.ts";
import { SLICE_MS } from "./slices.ts";
import { isLong, type LongMerged } from "./engine-thread.ts";
import { announceWrites, writeToStore, type StoreWrite } from "./store-writes.ts";
import { PARKED_EPOCH, type ParkedChanges } from "./types.ts";

export type EpochKeys = Map<number, Uint8Array>;

/** Throws if a key is missing, because the changes can't be merged without each other. */
export async function epochKeys(
  { shared }: Pick<EngineContext, "shared">,
  changes: RemoteChange[],
): Promise<EpochKeys | undefined> {
  const epochs = new Set(changes.flatMap((change) => change.keyEpoch ?? []));
  if (epochs.size === 0 || !shared) return undefined;
  const keys: EpochKeys = new Map();
  let isRefreshed = false;
  for (const epoch of epochs) {
    let key = await shared.keyring.key(epoch);
    if (!key && !isRefreshed) {
      isRefreshed = true;
      await shared.keyring.refresh();
      key = await shared.keyring.key(epoch);
    }
    if (!key && (await shared.keyring.isLost?.(epoch))) continue;
    if (!key) throw new Error("A key of this workspace has not arrived yet.");
    keys.set(epoch, key);
  }
  return keys;
}

/** Merges a page of the log. `takeOut` removes the documents that are merged separately. */
export async function ingestChanges(
  engine: EngineContext,
  changes: RemoteChange[],
  keys?: EpochKeys,
  takeOut?: (documents: Map<string, Uint8Array[]>) => void,
): Promise<void> {
  const documents = new Map<string, Uint8Array[]>();
  const opened = new Set<RemoteChange>();
  const past = new Map<string, Uint8Array[]>();
  const shared = new Set<string>();
  const own = accountKeyOf(engine);
  const followed = new Set<string>();
  const giveTurn = turnsEvery(SLICE_MS);
  for (const change of changes) {
    const { seq, data, keyEpoch } = change;
    let record: OpenedRecord | undefined;
    try {
      const key = keyEpoch === undefined ? engine.vaultKey : keys?.get(keyEpoch);
      if (!key) throw new Error(`no workspace key for epoch ${keyEpoch}`);
      const found =
        data.length < LONG_RECORD_BYTES
          ? openRecord(key, data, own)
          : await onRecords(data.length, "open", key, data, own);
      // The sender has the same key as this device, even if the content is refused below.
      opened.add(change);
      // Checked here, because a stored key that can't be opened would make every later sync fail.
      if (keyEpoch === undefined) {
        checkLog(engine, found);
        checkKey(engine.vaultKey, found);
        followEnds(engine, found, followed);
      }
      record = found;
    } catch (error) {
      engine.report(`decrypt change seq ${seq}`, error);
    }
    if (record && "moves" in record && keyEpoch === undefined) {
      for (const move of record.moves ?? []) noteMove(engine, record.docId, move);
    }
    if (record?.kind === "change") {
      if (isRefused(engine, record)) continue;
      // Whoever knows the id of a memory could write in it.
      const { type = "" } = engine.store.get(record.docId) ?? {};
      if (keyEpoch !== undefined && !record.isPrivate && rulesOf(type).isPrivate) continue;
      const isOfPast = engine.isShared && record.isPrivate && record.isPast;
      engine.reading.inNewLog?.add(isOfPast ? record.docId : hashOf(record.change));
      const found = isOfPast ? past : documents;
      const known = found.get(record.docId);
      if (known) known.push(record.change);
      else found.set(record.docId, [record.change]);
      // In a shared workspace, any member could claim to know where the document comes from.
      if (keyEpoch === undefined) followOrigin(engine, record);
      if (!record.isPrivate) shared.add(record.docId);
      else if (!isOfPast) engine.ownDocuments.add(record.docId);
    } else if (record && keyEpoch === undefined) {
      // Members write records too. So keys only count if they are under the account's own key.
      if (record.kind === "ck") followNewKey(engine, record);
      else if (record.kind === "dk") {
        if (!isRefused(engine, record)) followOrigin(engine, record);
        storeVaultWrappedDk(engine, record.docId, record.gen, record.dkWrap);
      } else lookAtGrantsAgain(engine);
    }
    await giveTurn();
  }
  const news = [...past].filter(([id]) => engine.database.noteNeverShared(id));
  await applyRemote(engine, news, [PARTITION]);
  // All of these were deleted. If the server leaves out the record that says so, members must not get them.
  for (const [id] of news) engine.store.delete(id);
  // Members can write in these, whatever the account's own records say.
  if (engine.isShared) for (const id of shared) engine.ownDocuments.delete(id);
  const gone = [...shared].filter((id) => beginAsShared(engine, id, documents.get(id)));
  takeOut?.(documents);
  await applyRemote(engine, documents, [PARTITION]);
  for (const id of gone) await engine.reading.late.get(id);
  for (const id of gone) engine.store.delete(id);
  noteUnopened(engine, changes, opened);
}

/**
 * Members have the document. What was deleted under its id before the workspace was shared is
 * forgotten, so that they don't get it. Returns whether they only have what was deleted.
 */
export function beginAsShared(engine: EngineContext, docId: string, changes?: Uint8Array[]) {
  const { database } = engine;
  if (!engine.isShared || !database.wasNeverShared(docId)) return false;
  const past = database.readState(docId);
  database.noteShared(docId);
  // Until this device has sent its documents, one that isn't deleted is its own copy.
  if (!past || (!past.isDeleted && database.getMeta("reemitAfter") !== undefined)) return false;
  const known = new Set(changesOf(past.state).map(hashOf));
  forgetDocuments(engine, [docId]);
  return past.isDeleted && changes?.every((change) => known.has(hashOf(change)));
}

/** Ends the shares that the writer of a record knew to be over. The server could hold back that news. */
function followEnds(engine: EngineContext, { ended = {} }: OpenedRecord, done: Set<string>): void {
  const news = JSON.stringify(ended);
  if (done.has(news)) return;
  done.add(news);
  for (const [id, over] of Object.entries(ended)) followEnd(engine, id, over);
}

/**
 * Merges changes and writes the documents into the store, in steps. `sources` are the logs from
 * which the changes come. All other logs that should contain the documents get the changes from
 * here.
 */
export async function applyRemote(
  engine: EngineContext,
  documents: Iterable<[docId: string, changes: Uint8Array[]]>,
  sources?: readonly string[],
  isFromGuest = false,
): Promise<void> {
  type Next = IteratorResult<[docId: string, changes: Uint8Array[]], undefined>;
  const waiting = documents[Symbol.iterator]();
  for (let next = waiting.next() as Next; !next.done;) {
    let ahead = isLongMerge(engine, ...next.value)
      ? await mergeAhead(engine, ...next.value, sources, isFromGuest)
      : undefined;
    if (engine.isClosed) throw new Error("the sync engine was closed");
    const until = performance.now() + SLICE_MS;
    const writes: MergedWrite[] = [];
    const mark = engine.database.transaction(() => {
      while (!next.done) {
        writes.push(...mergeDocument(engine, ...next.value, sources, isFromGuest, ahead));
        ahead = undefined;
        next = waiting.next() as Next;
        if (next.done || isLongMerge(engine, ...next.value) || performance.now() > until) break;
      }
      return announceWrites(engine, writes);
    });
    writeToStore(engine, writes, mark);
    for (const { docId: id, shape, isNews, isBack } of writes) {
      if (isBack) engine.options.onReturn?.(shape.title);
      if (isNews)
        engine.options.onLocalChange?.({ id, docType: shape.type, kind: "update", origin: "sync" });
    }
    if (!next.done) await nextTurn();
  }
}

interface MergedWrite extends StoreWrite {
  /** The document was deleted here and has come back because of new text from another device. */
  isBack: boolean;
  /** The merge has created a change that other devices need. */
  isNews: boolean;
}

function isLongMerge(
  { database, store, underWay }: EngineContext,
  docId: string,
  changes: Uint8Array[],
): boolean {
  const savedBytes = database.stateSize(docId);
  // Reading the text takes time, so the other sizes are checked first.
  return (
    underWay.has(docId) ||
    isLong(savedBytes, "", changes) ||
    isLong(savedBytes, store.get(docId)?.body, changes)
  );
}

/** Who can have written these changes, apart from this account. */
function writerOf(
  engine: EngineContext,
  docId: string,
  sources: readonly string[] | undefined,
): Writer | undefined {
  if (isFromOthers(engine, docId) || (sources && !sources.includes(PARTITION))) return "guest";
  return sources && !engine.ownDocuments.has(docId) ? "member" : undefined;
}

function mergeOf(
  engine: EngineContext,
  docId: string,
  saved: Uint8Array | undefined,
  changes: Uint8Array[],
  sources: readonly string[] | undefined,
  isFromGuest: boolean,
): DocumentMerge {
  const writer = writerOf(engine, docId, sources);
  // If a guest's change waited in the history, it would come in with one of the owner's, unchecked.
  const isWhole = isFromGuest && sources !== undefined;
  return { docId, saved, changes, writer, actorId: engine.options.actorId, isWhole };
}

interface MergedAhead extends LongMerged {
  before: StoredBytes | undefined;
}

/** Merges in the thread. Returns undefined if that fails, and then the caller merges here. */
async function mergeAhead(
  engine: EngineContext,
  docId: string,
  changes: Uint8Array[],
  sources: readonly string[] | undefined,
  isFromGuest: boolean,
): Promise<MergedAhead | undefined> {
  const { database } = engine;
  try {
    for (let tries = 1; ; tries++) {
      await engine.underWay.get(docId)?.ended;
      if (engine.isClosed) return undefined;
      const before = database.storedState(docId);
      const saved = before === undefined ? before : await database.readInTurns(before);
      if (before !== undefined && !saved) continue;
      const merge = mergeOf(engine, docId, saved, changes, sources, isFromGuest);
      const ahead = { before, ...(await engine.thread.merge(merge)) };
      if (ahead.merged) {
        const { shape, saved, settled } = ahead.merged;
        await engine.store.keepPictures?.(shape.body);
        await database.keepAhead(docId, settled ? [saved, settled.saved] : [saved]);
      }
      if (engine.isClosed) return undefined;
      // An edit that was made here in the meantime has to be merged too.
      const isEdited =
        engine.underWay.has(docId) || !sameBytes(database.storedState(docId), before);
      const isOverdue = tries >= MAX_TRIES && bytesOf(changes) < LONG_RECORD_BYTES;
      if (!isEdited || isOverdue) return ahead;
    }
  } catch (error) {
    engine.report(`merge ahead ${docId}`, error);
    return undefined;
  }
}

/**
 * While somebody types without a pause, the thread's result is always out of date. After this many
 * tries the document is merged here, unless it has changes as large as a picture.
 */
const MAX_TRIES = 10;

/** Merges changes into the saved state of one document. Returns what the store still has to get. */
function mergeDocument(
  engine: EngineContext,
  docId: string,
  changes: Uint8Array[],
  sources: readonly string[] | undefined,
  isFromGuest: boolean,
  ahead?: MergedAhead,
): MergedWrite[] {
  const { database, store } = engine;
  // Meanwhile, the account's own log may have said that the document is the account's own.
  // The user may also have left the share while this was being merged.
  const isFromOthers = sources?.some(
    (id) => id !== PARTITION && collectionRow(engine, id)?.own !== 1,
  );
  if (isFromOthers && !isReceived(engine, docId)) return [];
  const document = store.get(docId);
  const isKnown = database.storedState(docId) !== undefined;
  const deleted = database.isDeleted(docId)
    ? readSaved(database.readState(docId)!.state)
    : undefined;
  const isCaptured = !document || !isKnown || captureFirst(engine, document);

  const onRefused = (error: unknown) => engine.report(`apply remote ${docId}`, error);
  const isAhead = ahead && sameBytes(ahead.before, database.storedState(docId));
  if (isAhead) ahead.refused.forEach(onRefused);
  const merged = isAhead
    ? ahead.merged
    : engine.documents.merge(
        mergeOf(engine, docId, database.readState(docId)?.state, changes, sources, isFromGuest),
        onRefused,
      );
  if (merged) engine.tooEarly.push(...merged.leftOut);
  if (!merged || merged.leftOut.length === changes.length) return [];
  // Only the merge decides of which type a document is, whatever its newest version says.
  if (isFromGuest && rulesOf(merged.shape.type).runs) return [];
  const isRevived = deleted !== undefined && !merged.shape.deleted;
  database.saveState(docId, merged.saved, merged.shape.deleted);
  if (isRevived && isFromGuest && holdsPrivate(engine, docId)) {
    // The folder would show its private documents to the guest, so it stays deleted.
    captureDeletion(engine, docId);
    return [];
  }
  const before = deleted ?? document;
  const { isChanged } = merged;
  // Only the owner decides who reads it, so what a guest has moved goes back before anything else.
  const movedBack =
    (isChanged && isFromGuest ? returnToShare(engine, docId, before, merged.shape) : undefined) ??
    stayOut(engine, docId, merged.shape) ??
    (isChanged ? openCircle(engine, docId, merged.shape) : undefined);
  const isMovedBack = movedBack?.docId === docId;
  const { shape, settled } = isMovedBack ? { ...movedBack, settled: undefined } : merged;
  if (sources) sendToOtherLogs(engine, docId, { ...merged, shape, changes, sources });
  // A copy may show that the document has left a share. Until that is checked, nothing goes there.
  else if (isChanged && collectionRows(engine).length > 0) database.setMeta("membershipDue", "1");
  if (movedBack) route(engine, movedBack.docId, movedBack.written);
  if (!isChanged && !movedBack) return [];

  let behind = database.behind(docId);
  if (behind === undefined) {
    // Until the log has been read, this database may lack a deletion that the store knows.
    const mayForget = engine.sweepOwed || (!engine.isLogRead && !isKnown);
    const isGone = mayForget && !document && store.wasDeleted?.(docId) === true;
    if ((document && !isKnown) || isGone) behind = null;
    else behind = document ? merged.before : [];
    database.setBehind(docId, behind);
  }
  // A copy that was never compared with its state isn't written before the whole history is here.
  const others = movedBack && !isMovedBack && database.behind(movedBack.docId) ? [movedBack] : [];
  const writes = others.map((write) => ({ ...write, isBack: false, isNews: true }));
  if (!behind || !isCaptured) return writes;
  // The user is told about new text, but not if somebody has just undone the deletion.
  const isBack = isRevived && hasNewWords(deleted, shape);
  const isNews = settle(engine, docId, settled) || isMovedBack;
  return [...writes, { docId, shape, isBack, isNews }];
}

/** Stores the merged text as a version, from which later merges can start. */
function settle(engine: EngineContext, docId: string, written: NewState | undefined): boolean {
  // While a past is being read, the rest of it may still delete the document again.
  if (!written || engine.database.wasNeverShared(docId)) return false;
  try {
    engine.database.transaction(() => {
      engine.database.saveState(docId, written.saved, false);
      route(engine, docId, written);
    });
    return true;
  } catch (error) {
    if (isDeviceFailure(error)) throw error;
    engine.report(`settle ${docId}`, error);
    return false;
  }
}

/** Captures an edit that the merge would otherwise overwrite. Returns false if that fails. */
function captureFirst(engine: EngineContext, document: Document): boolean {
  if (engine.isExcluded(document)) return true;
  try {
    if (engine.database.behind(document.id) !== undefined) captureDocument(engine, document);
    else captureFound(engine, document, { isSweep: false });
    return true;
  } catch (error) {
    if (isDeviceFailure(error)) throw error;
    engine.report(`capture update ${document.id}`, error);
    return false;
  }
}

/**
 * Merges the changes that were read while the workspace was closed. A few are in the store when
 * this call returns, unless keys have to be requested.
 */
export async function absorbParked(
  engine: EngineContext,
  pending: ParkedChanges,
  needsKeys: boolean,
): Promise<number> {
  const { database } = engine;
  const changes = pending.list();
  const cursor = pending.cursor();
  const isKeyed = ({ keyEpoch }: RemoteChange) => keyEpoch !== PARKED_EPOCH;
  const keys = needsKeys ? await epochKeys(engine, changes.filter(isKeyed)) : undefined;
  await ingestChanges(engine, changes, new Map(keys).set(PARKED_EPOCH, engine.vaultKey));

  // If these changes begin after this database's position, moving it would skip what lies between.
  const own = database.getCursor("changeCursor");
  if (cursor > own && pending.heldAfter() <= own) database.setCursor("changeCursor", cursor);
  // The server has lost these, so they have to be sent again.
  if (changes.some(({ seq }) => seq <= 0)) requestReemit(engine, cursor);
  pending.clearUpTo(cursor);
  return changes.length;
}
