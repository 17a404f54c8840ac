// Decides to which log a change is sent: to the partition's own, or to those of the shared
// collections that contain the document. A log that gets a new document needs its whole history,
// because later changes can't be read without the earlier ones.

import type { Document } from "../../../shared/documents.ts";
import { FOLDER_TYPE, parentIdOf } from "../../../shared/notes-order.ts";
import { seriesIdIn } from "../../../shared/todos.ts";
import {
  canPush,
  emitAllDkwraps,
  emitDkwrap,
  emitTakenOut,
  loadDocKey,
  maxGen,
  collectionRows,
  collectionRow,
  queueChanges,
  rotateDocKey,
  ruleOf,
  type CollectionRow,
} from "./collection-keys.ts";
import type { EngineContext } from "./context.ts";
import {
  changesOf,
  changesSince,
  hasChanges,
  hashOf,
  loadCrdtDoc,
  newestIn,
  release,
  usedChangesOf,
  type NewState,
} from "../merging/crdt-document.ts";
import { readSaved } from "../merging/crdt-reading.ts";
import type { Heads } from "../merging/crdt-shape.ts";
import { emitPersonal, isPast, movesOf } from "./partition-outbox.ts";
import type { Mark } from "./marks.ts";
import { inSlices } from "./slices.ts";
import type { Move, ShareRule } from "../records/log-record.ts";

type Subject = Pick<Document, "id" | "type" | "tags" | "data">;

/** In lists of collections, this stands for the partition's own log. */
export const PARTITION = "";

/** Queues an edit that was made here. */
export function route(engine: EngineContext, docId: string, state: NewState): void {
  const collections = collectionsForDoc(engine, docId);
  if (collections.some((row) => row.own === 1)) {
    routeOwned(engine, docId, state, collections);
  } else if (collections.length > 0) {
    routeReceived(engine, docId, state, collections);
  } else if (!leaveShares(engine, docId, state.saved)) {
    emitPersonal(engine, docId, state.changes, state.sealed);
  }
}

/** The edit may depend on changes that came through one share only. The others get the history. */
function routeReceived(
  engine: EngineContext,
  docId: string,
  { saved, changes }: NewState,
  received: CollectionRow[],
): void {
  const known = sharesSentTo(engine, docId);
  const behind = received.filter((row) => !known.includes(row.collection_id));
  const others = received.filter((row) => !behind.includes(row));
  // The owner makes no key for the next to-do of a series that they have taken out meanwhile.
  if (maxGen(engine, docId) === 0) emitPersonal(engine, docId, changes);
  routeGrantee(engine, docId, changes, others);
  if (behind.length === 0 || !routeGrantee(engine, docId, usedChangesOf(saved), behind)) return;
  setRouted(engine, docId, [...known, ...behind.map((row) => row.collection_id)]);
}

export interface Arrival {
  saved: Uint8Array;
  shape: Omit<Subject, "id">;
  before: Heads;
  isChanged: boolean;
  changes: Uint8Array[];
  /** The logs from which it came. */
  sources: readonly string[];
}

/**
 * Sends changes from one log to the others that should contain them. Their writer may not have
 * known that the document had moved, or may lack access to some logs.
 */
export function sendToOtherLogs(engine: EngineContext, docId: string, arrival: Arrival): void {
  if (collectionRows(engine).length === 0) return;
  const belongsTo = collectionsForDoc(engine, docId, { id: docId, ...arrival.shape });
  if (isReceived(engine, docId)) return sendToNewShares(engine, docId, arrival, belongsTo);

  const { saved, before, isChanged, sources } = arrival;
  const known = sharesSentTo(engine, docId);
  // A guest could delete a document and move it to other people in one change. And the server could repeat old
  // records of a document that was deleted while nobody shared it.
  const isNew = before.length === 0;
  const mayGo = (id: string) =>
    !engine.database.isDeleted(docId) || known.includes(id) || (isNew && sources.includes(id));
  const collections = belongsTo.filter((row) => mayGo(row.collection_id));
  const ids = collections.map((row) => row.collection_id);
  if (ids.length > 0 && known.length === 0 && sources.every((id) => id === PARTITION)) {
    // The owner may have taken it out of some of these shares. The rest of the log says so, and
    // `followFolders` checks again when that has been read.
    engine.database.setMeta("membershipDue", "1");
    return;
  }
  // The sender didn't know that it was shared, so the people there haven't heard that it has left.
  const isNews = (id: string) => isOpen(engine, id) && !sharesWithout(engine, docId).includes(id);
  if (ids.length === 0 && known.some(isNews)) return void leaveShares(engine, docId, saved);
  // The sender already knew everything in this log, so only the missing changes are added.
  const fresh = collections.filter(
    ({ collection_id: id }) => sources.includes(id) && !known.includes(id),
  );
  if (fresh.length > 0) {
    sendMissing(engine, docId, arrival, fresh);
  } else if (ids.length === 0 && known.length > 0 && sources.includes(PARTITION)) {
    emitPersonal(engine, docId, missingFrom(arrival));
  }
  const there = ids.filter((id) => known.includes(id) || sources.includes(id));
  const isOnlyFrom = (id: string) => sources.length === 1 && sources[0] === id;
  if (!isChanged || (ids.length > 0 ? ids : [PARTITION]).every(isOnlyFrom)) {
    // A document that has left its shares is only forgotten there once the account's own log has
    // it. Until then, `followFolders` still has to send it.
    if (ids.length > 0 || sources.includes(PARTITION)) setRouted(engine, docId, there);
    return;
  }
  // This also tells the people in its former shares that nobody reads their changes any more.
  if (ids.length === 0 && leaveShares(engine, docId, saved)) return;
  const state = loadCrdtDoc(saved);
  const changes = changesSince(state, before);
  release(state);
  if (ids.length === 0) return emitPersonal(engine, docId, changes);
  setRouted(engine, docId, [...new Set([...known, ...there])]);
  routeOwned(engine, docId, { saved, changes }, collections);
}

/** The owner has put the document into another share, which also needs earlier changes. */
function sendToNewShares(
  engine: EngineContext,
  docId: string,
  arrival: Arrival,
  received: CollectionRow[],
): void {
  const { sources, isChanged } = arrival;
  const before = sharesSentTo(engine, docId);
  // Another device of this account may have treated the document as a private one.
  const known = before.filter((id) => !isChanged || id === PARTITION || sources.includes(id));
  const isMissingIn = (id: string) => sources.includes(id) && !before.includes(id);
  const staysBehind = (row: CollectionRow) =>
    !canPush(row) && arrival.before.length > 0 && missingFrom(arrival).length > 0;
  const fresh = received.filter((row) => isMissingIn(row.collection_id) && !staysBehind(row));
  if (fresh.length === 0) return void setRouted(engine, docId, known);
  setRouted(engine, docId, [...known, ...fresh.map((row) => row.collection_id)]);
  sendMissing(engine, docId, arrival, fresh);
}

function sendMissing(
  engine: EngineContext,
  docId: string,
  arrival: Arrival,
  rows: CollectionRow[],
): void {
  if (!rows.some(canPush)) return;
  const arrived = new Set(arrival.changes.map(hashOf));
  routeGrantee(engine, docId, usedChangesOf(arrival.saved, arrived), rows);
}

/** The changes that this device knows, without those that have just arrived. */
function missingFrom({ saved, changes }: Arrival): Uint8Array[] {
  return changesOf(saved, new Set(changes.map(hashOf)));
}

/** Checks again to which shares a document belongs, although it wasn't edited. */
export function reconcileMembership(engine: EngineContext, docId: string): void {
  const { state: saved, isDeleted } = engine.database.readState(docId) ?? {};
  if (!saved || isReceived(engine, docId)) return;
  // What was deleted before its folder was shared concerns nobody else.
  if (isDeleted && sharesSentTo(engine, docId).length === 0) return;
  const collections = collectionsForDoc(engine, docId);
  if (collections.length > 0) routeOwned(engine, docId, { saved, changes: [] }, collections);
  else leaveShares(engine, docId, saved);
}

/** If the document was in a share, the partition's own log gets all of it. Returns whether it was. */
function leaveShares(engine: EngineContext, docId: string, saved: Uint8Array): boolean {
  const own = sharesSentTo(engine, docId).filter((id) => collectionRow(engine, id)?.own === 1);
  if (own.length > 0) takeOut(engine, docId, own);
  const wasShared = setRouted(engine, docId, isReceived(engine, docId) ? [PARTITION] : []);
  if (wasShared) emitPersonal(engine, docId, changesOf(saved));
  return wasShared;
}

/** Gives the document a new key, so that people in these shares can't read later changes. */
function takeOut(engine: EngineContext, docId: string, ids: string[]): void {
  const gen = maxGen(engine, docId) + 1;
  const moves = movesOf(engine, docId).filter(([, since]) => since > 0);
  const newest = newestIn(engine.database.readState(docId)!.state);
  for (const id of ids) {
    const [, , at = newest] = moves.find(([without]) => without === id) ?? [];
    // While the share has ended, nothing is taken out: its documents come back with it.
    if (isOpen(engine, id)) noteMove(engine, docId, [id, gen, at]);
    // What waits to be sent there is dropped. It may have got there by mistake.
    engine.database.run`DELETE FROM collection_outbox WHERE collection_id = ${id}
      AND json_extract(CAST(data AS TEXT), '$.docId') = ${docId}`;
    emitTakenOut(engine, id, docId, gen);
  }
  rotateDocKey(engine, docId);
}

/**
 * Two computers may take a document out without hearing of each other. Each time counts until somebody who
 * has heard of it puts the document in again.
 */
export function noteMove({ database }: EngineContext, docId: string, move: Move): void {
  const [id, since, at = ""] = move;
  const mark: Mark = `out:${id} ${docId}`;
  const found = JSON.parse(database.getMeta(mark) ?? "{}") as number | Record<string, number>;
  // An earlier version has noted only the latest move.
  const known = typeof found === "number" ? { "": found } : found;
  if (Math.abs(since) <= Math.abs(known[at] ?? 0)) return;
  database.setMeta(mark, JSON.stringify({ ...known, [at]: since }));
}

function isOpen(engine: EngineContext, collectionId: string): boolean {
  const row = collectionRow(engine, collectionId);
  return row?.own === 1 && ruleOf(row)?.kind !== "ended";
}

/** The account's own shares out of which the document was taken. */
export function sharesWithout(engine: EngineContext, docId: string): string[] {
  return movesOf(engine, docId).flatMap(([id, since]) => (since > 0 ? id : []));
}

/** Makes a new key and sends all of them, as people who join later need the earlier ones. */
export function renewDocKey(engine: EngineContext, docId: string, after?: number): void {
  rotateDocKey(engine, docId, after);
  for (const id of sharesSentTo(engine, docId)) emitAllDkwraps(engine, id, docId);
}

/** After a folder was moved or shared, this finds the shares to which its documents now belong. */
export async function followFolders(engine: EngineContext): Promise<void> {
  const { database } = engine;
  if (database.getMeta("membershipDue") === undefined) return;
  // The mark stays until the end, so that the next start repeats this after a crash. If a folder is
  // moved meanwhile, the mark becomes "1" again.
  database.setMeta("membershipDue", "0");
  let isWhole = true;
  await inSlices(engine, database.stateIds(), (docId) => {
    try {
      reconcileMembership(engine, docId);
    } catch (error) {
      isWhole = false;
      engine.report(`share ${docId}`, error);
    }
  });
  const isDone = isWhole && database.getMeta("membershipDue") === "0";
  if (!engine.isClosed && isDone) database.deleteMeta("membershipDue");
}

function routeOwned(
  engine: EngineContext,
  docId: string,
  { saved, changes }: NewState,
  owned: CollectionRow[],
): void {
  const { database } = engine;
  const ids = owned.map((row) => row.collection_id);
  const before = sharesSentTo(engine, docId);
  const leaving = before.filter((id) => !ids.includes(id));
  // If the change that took it out isn't here yet, it only seems to be in again.
  const back = movesOf(engine, docId).filter(
    ([id, since, at = ""]) =>
      since > 0 && ids.includes(id) && !before.includes(id) && hasChanges(saved, at),
  );
  for (const [id, , at] of back) noteMove(engine, docId, [id, -(maxGen(engine, docId) + 1), at]);
  if (back.length > 0 || maxGen(engine, docId) === 0) rotateDocKey(engine, docId);
  if (leaving.length > 0) takeOut(engine, docId, leaving);
  const gen = maxGen(engine, docId);
  const dk = loadDocKey(engine, docId, gen)!;

  for (const id of ids) {
    const isEmitted = database.get`SELECT 1 FROM dkwrap_emitted
      WHERE doc_id = ${docId} AND gen = ${gen} AND collection_id = ${id}`;
    if (!isEmitted) emitDkwrap(engine, id, docId, gen, dk);
    queueChanges(engine, docId, before.includes(id) ? changes : usedChangesOf(saved), [id]);
  }
  setRouted(engine, docId, ids);
}

/** Queues changes for the shares of others. Returns whether this account can write there. */
function routeGrantee(
  engine: EngineContext,
  docId: string,
  changes: Uint8Array[],
  received: CollectionRow[],
): boolean {
  const writable = received.filter(canPush).map((row) => row.collection_id);
  return queueChanges(engine, docId, changes, writable);
}

export function sendAgain(
  engine: EngineContext,
  docId: string,
  changes: Uint8Array[],
  collectionId: string,
): void {
  const row = collectionRow(engine, collectionId);
  // What was written after the owner had taken it out is private.
  const isOut = row?.own === 0 && !sharesStillWith(engine, docId).includes(collectionId);
  if (row && !isOut && changes.length > 0) routeGrantee(engine, docId, changes, [row]);
}

export function allDocumentsIn({ database }: EngineContext, collectionId: string): string[] {
  return database.column`SELECT doc_id FROM doc_cols WHERE collection_id = ${collectionId}
    UNION SELECT doc_id FROM doc_membership WHERE collection_id = ${collectionId}`;
}

export function sharesSentTo({ database }: EngineContext, docId: string): string[] {
  return database.column`SELECT collection_id FROM doc_cols WHERE doc_id = ${docId}`;
}

/**
 * Stores to which shares the document is sent. Returns whether it was in one before. `PARTITION`
 * says that there are private changes, written after its owner had taken it out.
 */
export function setRouted(engine: EngineContext, docId: string, ids: string[]): boolean {
  const { database } = engine;
  const before = sharesSentTo(engine, docId);
  const wasShared = before.some((id) => id !== PARTITION);
  if (before.length === ids.length && ids.every((id) => before.includes(id))) return wasShared;
  database.run`DELETE FROM doc_cols WHERE doc_id = ${docId}`;
  for (const id of ids) {
    database.run`INSERT INTO doc_cols (doc_id, collection_id) VALUES (${docId}, ${id})`;
  }
  if (subjectOf(engine, docId)?.type === "folder") {
    database.setMeta("membershipDue", "1");
  }
  return wasShared;
}

/**
 * The shares to which a document belongs. A document that somebody else shares belongs only to
 * their share. Even if a rule of this account matches it, their text must not be sent to others.
 * Once they have taken it out, it belongs to no share, and what is written here stays private.
 */
export function collectionsForDoc(
  engine: EngineContext,
  docId: string,
  known?: Subject,
): CollectionRow[] {
  // If the whole workspace is shared, everybody reads the partition's own log.
  const rows = engine.isShared ? [] : collectionRows(engine);
  if (rows.length === 0) return [];
  if (isReceived(engine, docId)) {
    const ids = sharesStillWith(engine, docId);
    return rows.filter((row) => ids.includes(row.collection_id));
  }

  const rules = rows.filter((row) => row.own === 1).flatMap((row) => ruleOf(row) ?? []);
  const subject = rules.length > 0 ? (known ?? subjectOf(engine, docId)) : undefined;
  if (!subject) return [];
  const ids = collectionsOf(engine, subject, rules);
  return rows.filter((row) => ids.has(row.collection_id));
}

/** Whether this account shares its to-dos with the tag. */
export function isTagShared(engine: EngineContext, tag: string): boolean {
  const rules = collectionRows(engine).map(ruleOf);
  return rules.some((rule) => rule?.kind === "tag" && rule.tag === tag);
}

/** Shares the next to-do of a shared series too, or each person would tick one of their own. */
export function followSeries(engine: EngineContext, docId: string): void {
  const { store } = engine;
  const received = collectionRows(engine).filter((row) => row.own === 0 && canPush(row));
  const seriesId = received.length > 0 ? store.get(docId)?.data.seriesId : undefined;
  if (typeof seriesId !== "string" || !docId.startsWith(`${seriesId}:`)) return;
  if (isHeldAsOwn(engine, seriesId)) return;
  const others = othersOfSeries(engine, docId);
  for (const { collection_id: id } of received) {
    // If one of them is private, the next one may have its words.
    const isShared = (other: string) => sharesStillWith(engine, other).includes(id);
    const isSeries = others.length > 0 && others.every(isShared);
    if (isSeries) noteReceived(engine, docId, id);
  }
}

/** Deleted ones count too: whoever skips one has deleted it already when the next one comes here. */
function othersOfSeries({ database }: EngineContext, docId: string): string[] {
  const seriesId = seriesIdIn(docId);
  if (seriesId === docId) return [];
  return database.stateIds().filter((id) => id !== docId && seriesIdIn(id) === seriesId);
}

/**
 * A document made here belongs to no share of others, even if somebody has named its id before. And
 * members don't get what was deleted under that id before the workspace was shared.
 */
export function beginAsOwn(engine: EngineContext, docId: string): void {
  const { database } = engine;
  const isNamed = isFromOthers(engine, docId);
  const isBack = isNamed && database.storedState(docId) && !mayHavePrivateWords(engine, docId);
  if (!isPast(engine, docId) && (!isNamed || isBack)) return;
  // This writer's next numbers may already be in what is forgotten.
  engine.actor = engine.freshActor();
  database.forgetDocuments([docId]);
}

/** Whether a shared document that was deleted, and comes back here, may bring private words along. */
function mayHavePrivateWords(engine: EngineContext, docId: string): boolean {
  if (engine.database.getMeta(`apart:${docId}`) !== undefined) return true;
  return othersOfSeries(engine, docId).some((id) => sharesStillWith(engine, id).length === 0);
}

/** Whether the document is on this device and belongs to this account alone. */
export function isHeldAsOwn(engine: EngineContext, docId: string): boolean {
  return isAlone(engine, docId, engine.store.get(docId));
}

/**
 * The same, but only if its history is here, which also says who has brought it. The next to-dos of a
 * series belong to whoever has the first one.
 */
export function isKnownAsOwn(engine: EngineContext, docId: string): boolean {
  return isAlone(engine, docId) || isAlone(engine, seriesIdIn(docId));
}

function isAlone(engine: EngineContext, docId: string, isHere: unknown = false): boolean {
  const { database, ownDocuments } = engine;
  const isHeld = isHere || ownDocuments.has(docId) || database.storedState(docId);
  // What lies in a share of the account may not have been read yet, but its key is here.
  const isKnown = isHeld || database.get`SELECT 1 FROM doc_keys WHERE doc_id = ${docId}`;
  return !!isKnown && !isFromOthers(engine, docId);
}

/** `outSince` is the key that the document got when its owner took it out of the collection. */
export function noteReceived(
  { database }: EngineContext,
  docId: string,
  collectionId: string,
  outSince = 0,
): void {
  database.run`INSERT INTO doc_membership (doc_id, collection_id, out_since)
    VALUES (${docId}, ${collectionId}, ${outSince})
    ON CONFLICT DO UPDATE SET out_since = max(out_since, excluded.out_since)`;
}

/** Whether somebody else has brought the document. After a fresh start, it is a copy of theirs. */
export function isFromOthers({ database }: EngineContext, docId: string): boolean {
  return database.get`SELECT 1 FROM doc_membership WHERE doc_id = ${docId}` !== undefined;
}

/** Whether somebody else shares the document, or did so until they took it out. */
export function isReceived(engine: EngineContext, docId: string): boolean {
  return sharesReceivedFrom(engine, docId).length > 0;
}

/** The shares of other people from which the document was not taken out. */
export function sharesStillWith({ database }: EngineContext, docId: string): string[] {
  return database.column`
    SELECT collection_id FROM doc_membership JOIN collections_registry USING (collection_id)
    WHERE doc_id = ${docId} AND own = 0 AND out_since = 0`;
}

/**
 * What was taken out of a share stays private, even if this device doesn't know that share. Any other
 * document of an unknown share is a copy, which may become part of a share again.
 */
export function sharesReceivedFrom({ database }: EngineContext, docId: string): string[] {
  return database.column`SELECT collection_id FROM doc_membership WHERE doc_id = ${docId}
    AND (out_since > 0 OR collection_id IN (SELECT collection_id FROM collections_registry WHERE own = 0))`;
}

/** A deleted document keeps its folder, so that its deletion reaches the right people. */
export function subjectOf(engine: EngineContext, docId: string): Subject | undefined {
  const saved = engine.database.readState(docId);
  return saved ? { id: docId, ...readSaved(saved.state) } : engine.store.get(docId);
}

/** The collections whose rules match a document or one of the folders around it. */
function collectionsOf(engine: EngineContext, subject: Subject, rules: ShareRule[]): Set<string> {
  // What lies in a folder of somebody else stays private, wherever they put that folder. So does
  // what a deleted folder leaves behind, as nothing shows any more that it is shared.
  const isEnd = (id: string) => engine.database.isDeleted(id) || isReceived(engine, id);
  const ancestry = new Set(subject.type === FOLDER_TYPE ? [subject.id] : []);
  const outOf = new Set<string>();
  for (let current: Subject | undefined = subject; current;) {
    const parentId = parentIdOf(current);
    if (!parentId || ancestry.has(parentId) || isEnd(parentId)) break;
    // After a fresh start, somebody else's folder is a copy. Only who gets the copy itself has it.
    current = isFromOthers(engine, parentId) ? undefined : subjectOf(engine, parentId);
    // No screen shows what lies in a note, so a guest could hide there that a folder is shared.
    if (current && current.type !== FOLDER_TYPE) break;
    ancestry.add(parentId);
    // The folder was taken out, even if its new place isn't known here yet.
    for (const id of sharesWithout(engine, parentId)) outOf.add(id);
  }
  const matches = (rule: ShareRule) => {
    if (rule.kind === "folder") return ancestry.has(rule.rootId) && !outOf.has(rule.collectionId);
    if (rule.kind === "list") return subject.type === "list" && rule.docId === subject.id;
    return rule.kind === "tag" && subject.type === "todo" && subject.tags.includes(rule.tag);
  };
  return new Set(rules.filter(matches).map((rule) => rule.collectionId));
}
