// The shares of other people in this workspace. When one ends, its documents are removed from this
// device without being deleted for the others.

import type { Document, DocumentData } from "../../../shared/documents.ts";
import { toHex, utf8Encode } from "../../crypto/encodings.ts";
import { wrapDocumentKey } from "../../crypto/envelope.ts";
import { hkdf } from "../../crypto/keys.ts";
import type { SharedWithMe } from "../client/sharing-calls.ts";
import {
  IS_KEY,
  keepOwner,
  loadCk,
  maxGen,
  ownerKeyOf,
  ownerOf,
  collectionRow,
  takeCk,
} from "./collection-keys.ts";
import { isMissing } from "../client/net.ts";
import type { EngineContext } from "./context.ts";
import { usedChangesOf } from "../merging/crdt-document.ts";
import { emitLeftRecord, emitPersonal } from "./partition-outbox.ts";
import { ENDED, LISTED_COLLECTION, type Origin } from "../records/log-record.ts";
import {
  collectionsForDoc,
  isKnownAsOwn,
  isReceived,
  isTagShared,
  noteReceived,
  PARTITION,
  sendAgain,
  setRouted,
  sharesSentTo,
  sharesStillWith,
} from "./routing.ts";

/** Reads what others share with this account. Returns whether its access has changed. */
export async function refreshSharedCollections(engine: EngineContext): Promise<boolean> {
  const { transport, shared, workspaceId, closedCollections } = engine;
  const received = receivedShares(engine);
  if (shared?.owner) {
    // In a workspace that another account shares, there are no separately shared items.
    for (const id of received) forgetSharedCollection(engine, id);
    return received.length > 0;
  }
  let isChanged = false;
  for (const id of received) {
    if (engine.database.getMeta(`leaving:${id}`) === undefined) continue;
    await giveBack(engine, id);
    if (engine.isClosed) return false;
    forgetGivenBack(engine, id);
    isChanged = true;
  }
  const listed = await transport.listSharedWithMe();
  if (engine.isClosed) return false;
  const entries = listed.filter((entry) => !engine.options.hasEnded?.(entry.collectionId));
  for (const id of received) {
    if (entries.some((entry) => entry.collectionId === id)) continue;
    const isNews = engine.database.getMeta(`memo:ended:${id}`) === undefined;
    const hasLeft = (await engine.options.hasAccepted?.(id, true, isNews)) === false;
    if (engine.isClosed) return false;
    if (hasLeft) {
      forgetLeft(engine, id);
      isChanged = true;
      continue;
    }
    // The server refuses changes and lists no share, so these edits will reach nobody.
    if (closedCollections.has(id)) keepUnsent(engine, id);
    if (stopWriting(engine, id)) {
      engine.options.noteEnd?.(id);
      isChanged = true;
    }
    // The owner may share the same documents again in another collection with another key.
    if (!isReplaced(engine, id, entries)) continue;
    forgetSharedCollection(engine, id);
    isChanged = true;
  }

  for (const entry of entries) {
    const id = entry.collectionId;
    const isHere = collectionRow(engine, id)?.own === 0;
    if (entry.workspace && entry.workspace !== workspaceId && !isHere) continue;
    const isAccepted = (await engine.options.hasAccepted?.(id, isHere)) ?? true;
    if (engine.isClosed) return false;
    if (!isAccepted) {
      // Another device of the account has given it back.
      if (isHere) forgetLeft(engine, id);
      isChanged ||= isHere;
      continue;
    }
    const sender = engine.options.senderOf?.(id);
    if (sender) engine.database.setMeta(`memo:from:${id}`, sender);
    try {
      if (takeGrant(engine, entry, takeCk(engine, entry))) isChanged = true;
    } catch (error) {
      engine.report(`unwrap shared collection ${id}`, error);
    }
  }
  return isChanged;
}

/**
 * The account's own log may also bring what was taken out of a share that this device never had. If it
 * brings something else from there, that is a copy, which has to stay.
 */
function receivedShares({ database }: EngineContext): string[] {
  return database.column`SELECT collection_id FROM collections_registry WHERE own = 0
    UNION SELECT collection_id FROM doc_membership GROUP BY collection_id HAVING min(out_since) > 0`;
}

/** Only the account can make such an id, so its devices know that the collection is their own. */
export function ownCollectionId(vaultKey: Uint8Array, name: string): string {
  const start = LISTED_COLLECTION + name.slice(0, 32);
  return start + toHex(hkdf(vaultKey, utf8Encode(start))).slice(0, 32);
}

/** Documents that also belong to other collections whose keys have arrived. */
const HELD_ELSEWHERE = `SELECT doc_id, collection_id FROM doc_membership WHERE collection_id <> ?
  AND (doc_id, collection_id) NOT IN (SELECT doc_id, collection_id FROM parked WHERE ${IS_KEY})`;

/** Whether other collections contain all its documents. Then their keys replace its own. */
function isReplaced(engine: EngineContext, id: string, entries: SharedWithMe[]): boolean {
  const live = new Set(entries.map(({ collectionId }) => collectionId));
  const others = engine.database
    .all<{ doc_id: string; collection_id: string }>(HELD_ELSEWHERE, id)
    .filter((row) => live.has(row.collection_id));
  const held = new Set(others.map((row) => row.doc_id));
  return documentsReceivedFrom(engine, id).every((docId) => held.has(docId));
}

/**
 * If an owner shares a document again from the beginning, its keys are numbered from 1 again. With
 * an old key of a higher number, this device would write changes that nobody could decrypt.
 */
export function beginKeysAnew(
  { database }: EngineContext,
  { docId, gen }: { docId: string; gen: number },
  collectionId: string,
): void {
  const left = database.run`DELETE FROM doc_membership
    WHERE doc_id = ${docId} AND collection_id <> ${collectionId}
    AND 'memo:ended:' || collection_id IN (SELECT key FROM meta)`;
  // If the document also belongs to another share that still exists, its keys stay.
  const livesOn = database.get(`${HELD_ELSEWHERE} AND doc_id = ?`, collectionId, docId);
  if (left === 0 || livesOn) return;
  for (const table of ["doc_keys", "doc_key_spares"]) {
    database.run(`DELETE FROM ${table} WHERE doc_id = ? AND gen > ?`, docId, gen);
  }
}

/**
 * Everybody who once had a document knows its id, and could add it to a share of their own. This
 * device would then pass on text between them and the people who have removed them.
 */
export function isOfAnotherOwner(
  engine: EngineContext,
  docId: string,
  collectionId: string,
): boolean {
  const through = engine.database
    .column`SELECT collection_id FROM doc_membership WHERE doc_id = ${docId}`;
  if (through.includes(collectionId)) return false;
  const owner = ownerOf(engine, collectionId);
  const ownerKey = ownerKeyOf(engine, collectionId);
  const senderOf = (id: string) =>
    engine.database.getMeta(`memo:from:${id}`) ?? engine.options.senderOf?.(id) ?? id;
  const isKnown = (id: string) =>
    collectionRow(engine, id) && (ownerOf(engine, id) ?? ownerKeyOf(engine, id));
  const isOver = (id: string) =>
    !isKnown(id) || engine.database.getMeta(`memo:ended:${id}`) !== undefined;
  // An owner may come back with another key or account. The server could say so of anybody, so only
  // the address counts that the user has seen in the invite.
  return through.some((id) => {
    const isSameSender = senderOf(id) === senderOf(collectionId);
    if (isSameSender && (isOver(id) || isOver(collectionId))) return false;
    // Of a share that an earlier version has made, only the server says whose it is.
    const isClaim = id.startsWith(LISTED_COLLECTION) && !collectionId.startsWith(LISTED_COLLECTION);
    if (!isKnown(id) || isClaim) return true;
    const isOtherKey = ownerKey && ![undefined, ownerKey].includes(ownerKeyOf(engine, id));
    return isOtherKey || ![undefined, owner].includes(ownerOf(engine, id));
  });
}

/** Whether the document here must not get what another device of the account has. */
export function isRefused(
  engine: EngineContext,
  { docId, broughtBy, outSince = 0 }: Origin,
): boolean {
  // The server could hide the account's own document from the other device.
  if (broughtBy && isKnownAsOwn(engine, docId)) return true;
  // It was written while the document was out of its share. If it is in one now, the others would
  // get it. In another share, the numbers of its keys begin anew.
  const isElsewhere = sharesStillWith(engine, docId).some((id) => id !== broughtBy);
  return outSince > 0 && (isElsewhere || outSince <= maxGen(engine, docId));
}

/**
 * The account's own log says whose document this is: `broughtBy` names the share from which it
 * came, and without that it is the account's own. What a share of anybody else has brought under the
 * same id is then removed. Somebody could have chosen that id to get everything that is written here.
 */
export function followOrigin(
  engine: EngineContext,
  { docId, broughtBy, outSince = 0 }: Origin,
): void {
  const { database } = engine;
  if (broughtBy) {
    if (isOfAnotherOwner(engine, docId, broughtBy)) forgetDocuments(engine, [docId]);
    // The account may have left that share, or doesn't know it yet.
    if (!collectionRow(engine, broughtBy)) lookAtGrantsAgain(engine);
    const gen = maxGen(engine, docId);
    if (outSince <= gen) return noteReceived(engine, docId, broughtBy);
    const hasEnded = outSince === ENDED;
    noteReceived(engine, docId, broughtBy, hasEnded ? Math.max(gen, 1) : outSince);
    const wasIn = setRouted(engine, docId, [PARTITION]);
    if (!wasIn || !hasEnded || !database.storedState(docId)) return;
    // The other device may lack what was written in the share last. If the share goes on here, its
    // log brings the document in again.
    emitPersonal(engine, docId);
    return database.setCursor(`col:${broughtBy}`, 0);
  }
  engine.ownDocuments.add(docId);
  if (isReceived(engine, docId)) forgetDocuments(engine, [docId]);
}

/**
 * Call this when the document's key has come, since it belongs to the collection from then on. If
 * its owner had taken it out, what was written here meanwhile is private and becomes a document of
 * the user's own. Then the log is read again, for what the others have.
 */
export function joinShare(
  engine: EngineContext,
  { docId, gen }: { docId: string; gen: number },
  collectionId: string,
): void {
  const { database, options } = engine;
  const isOut = () => isReceived(engine, docId) && sharesStillWith(engine, docId).length === 0;
  const wasOut = isOut();
  const isNewKey = gen > maxGen(engine, docId);
  database.run`INSERT INTO doc_membership (doc_id, collection_id) VALUES (${docId}, ${collectionId})
    ON CONFLICT DO UPDATE SET out_since = 0 WHERE out_since <= ${gen}`;
  if (!wasOut || !sharesSentTo(engine, docId).includes(PARTITION)) return;
  if (isOut()) {
    // It was in the share meanwhile, so the account's other devices have refused these words.
    if (isNewKey) emitPersonal(engine, docId);
    return;
  }
  keepOwnDocument(engine, collectionId, docId, WHY_ALONE);
  forgetDocuments(engine, [docId]);
  noteReceived(engine, docId, collectionId);
  database.setMeta(`apart:${docId}`, "1");
  database.setCursor(`col:${collectionId}`, 0);
  options.onLocalChange?.();
}

const WHY_ALONE =
  "> You wrote this while it was not shared with you, so the others have not seen it. This copy is yours alone.";
const WHY_LEFT =
  "> This was in something that somebody had shared with you, and that you have left. This copy is yours alone.";
const WHY_KEPT =
  "> You can no longer change this for the others, so what had not reached them is here. This copy is yours alone.";

/** If this is interrupted, the next update completes it. */
export async function leaveCollection(engine: EngineContext, id: string): Promise<void> {
  const { database } = engine;
  if (collectionRow(engine, id)?.own !== 0) throw new Error("This is no longer shared with you.");
  database.setMeta(`leaving:${id}`, "1");
  try {
    await giveBack(engine, id);
  } catch (error) {
    // The user gets an error and may decide to stay before the server answers again.
    if (!engine.isClosed) database.deleteMeta(`leaving:${id}`);
    throw error;
  }
  if (!engine.isClosed) forgetGivenBack(engine, id);
}

async function giveBack({ transport }: EngineContext, id: string): Promise<void> {
  try {
    await transport.leaveCollection(id);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
}

function forgetGivenBack(engine: EngineContext, id: string): void {
  // The account's other devices remove their documents when they get this record.
  emitLeftRecord(engine, id);
  forgetLeft(engine, id, true);
  engine.database.deleteMeta(`leaving:${id}`);
}

function forgetLeft(engine: EngineContext, id: string, isGivenBackHere = false): void {
  keepUnsent(engine, id);
  keepUnseen(engine, id, isGivenBackHere);
  forgetSharedCollection(engine, id);
}

/** Edits that can't be sent become a document of the user's own. Its new id keeps it private. */
function keepUnsent(engine: EngineContext, collectionId: string): void {
  const waiting = engine.database.column`
    SELECT DISTINCT json_extract(CAST(data AS TEXT), '$.docId') FROM collection_outbox
    WHERE collection_id = ${collectionId}
    AND json_extract(CAST(data AS TEXT), '$.kind') = 'change'`;
  for (const docId of waiting) keepOwnDocument(engine, collectionId, docId, WHY_KEPT);
  engine.database.run`DELETE FROM collection_outbox WHERE collection_id = ${collectionId}`;
}

/**
 * Keeps text that the owner has never received, as documents of the user's own. It was written
 * after the owner had removed the document, or in a copy that never became part of the share.
 */
function keepUnseen(engine: EngineContext, collectionId: string, isGivenBackHere: boolean): void {
  const takenOut = new Set(documentsTakenOut(engine));
  for (const docId of documentsReceivedFrom(engine, collectionId)) {
    // Another device may only not have heard yet that the document is part of the share.
    const wasNeverSent = isGivenBackHere && sharesSentTo(engine, docId).length === 0;
    if (takenOut.has(docId) || wasNeverSent) keepOwnDocument(engine, collectionId, docId, WHY_LEFT);
  }
}

/**
 * Creates a private document from a shared one, only once for each content. It says why, where people read
 * it: others may have written it.
 */
function keepOwnDocument(
  engine: EngineContext,
  collectionId: string,
  docId: string,
  why: string,
): void {
  const { database, store } = engine;
  const document = store.get(docId);
  // A folder contains no text of its own.
  if (!document || document.type === "folder") return;
  const { type, title, body, space } = document;
  const tags = document.tags.filter((tag) => !isTagShared(engine, tag));
  const id = idOfOwnDocument(engine, [collectionId, docId, title, body]);
  // Otherwise one that the user has deleted would come back with each new device.
  if (store.get(id) || database.isDeleted(id)) return;
  const data = dataOfOwnDocument(engine, document);
  // Otherwise the next to-do of the series would go to the people who have the original.
  if (data.seriesId !== undefined) data.seriesId = id;
  // The user may have shared the folder that was made for an earlier copy.
  if (collectionsForDoc(engine, id, { id, type, tags, data }).length > 0) delete data.parentId;
  const name = type === "note" ? title : `${title} (was shared with you)`;
  store.create({ id, type, title: name, body: `${why}\n\n${body}`, data, tags, space });
}

/**
 * Only this account can calculate the id. Others could share another document under it. They have
 * chosen some of the parts; as a list, these can't be the name from which a key is made.
 */
function idOfOwnDocument({ vaultKey }: EngineContext, parts: readonly string[]): string {
  return toHex(hkdf(vaultKey, utf8Encode(JSON.stringify(parts))));
}

/** If the folder was removed from the share too, the document goes into the user's copy of it. */
function dataOfOwnDocument(engine: EngineContext, { data: original }: Document): DocumentData {
  const { store } = engine;
  const { parentId, share: _share, ...data } = original;
  if (typeof parentId !== "string") return data;
  const folder = documentsTakenOut(engine).includes(parentId) && store.get(parentId);
  if (!folder) return data;
  const id = idOfOwnDocument(engine, [parentId]);
  if (!store.get(id)) {
    const { type, title, space } = folder;
    store.create({ id, type, title, space });
    store.update(id, { data: dataOfOwnDocument(engine, folder) });
  }
  return { ...data, parentId: id };
}

function takeGrant(
  engine: EngineContext,
  { collectionId, owner, role }: SharedWithMe,
  ck: Uint8Array,
): boolean {
  const { database, vaultKey, closedCollections, lostCollections } = engine;
  const before = collectionRow(engine, collectionId);
  const ownId = ownCollectionId(vaultKey, collectionId.slice(LISTED_COLLECTION.length));
  if (before?.own === 1 || collectionId === ownId) return false;
  const isNew = before?.role !== role || Buffer.compare(loadCk(engine, collectionId), ck) !== 0;
  database.transaction(() => {
    database.run`INSERT INTO collections_registry (collection_id, rule, own, role, ck)
      VALUES (${collectionId}, NULL, 0, ${role}, ${wrapDocumentKey(ck, vaultKey)})
      ON CONFLICT (collection_id) DO UPDATE SET role = excluded.role, ck = excluded.ck`;
    if (owner) keepOwner(engine, collectionId, owner);
    database.deleteMeta(`memo:ended:${collectionId}`);
    // Later edits depend on those from the time when this account could only read.
    if (before?.role === "viewer" && role === "editor") sendHistories(engine, collectionId);
  });
  if (role === "viewer") keepUnsent(engine, collectionId);
  closedCollections.delete(collectionId);
  return lostCollections.delete(collectionId) || isNew;
}

function sendHistories(engine: EngineContext, collectionId: string): void {
  for (const docId of documentsReceivedFrom(engine, collectionId)) {
    const saved = engine.database.readState(docId);
    if (saved) sendAgain(engine, docId, usedChangesOf(saved.state), collectionId);
  }
}

/** From now on, edits of these documents aren't sent. */
function stopWriting(engine: EngineContext, collectionId: string): boolean {
  const { database } = engine;
  if (database.getMeta(`memo:ended:${collectionId}`) !== undefined) return false;
  database.transaction(() => {
    database.setMeta(`memo:ended:${collectionId}`, "1");
    database.run`UPDATE collections_registry SET role = 'viewer'
      WHERE collection_id = ${collectionId}`;
    // The account's other devices have refused private words if the document was in again there.
    for (const docId of documentsReceivedFrom(engine, collectionId)) {
      if (sharesSentTo(engine, docId).includes(PARTITION)) emitPersonal(engine, docId);
    }
  });
  return true;
}

export function documentsReceivedFrom({ database }: EngineContext, collectionId: string): string[] {
  return database.column`SELECT doc_id FROM doc_membership WHERE collection_id = ${collectionId}`;
}

/** They may still be in another collection. */
export function documentsTakenOutOf({ database }: EngineContext, collectionId: string): string[] {
  return database.column`SELECT doc_id FROM doc_membership
    WHERE collection_id = ${collectionId} AND out_since > 0`;
}

function documentsReceivedOnlyFrom({ database }: EngineContext, collectionId: string): string[] {
  return database.column`SELECT doc_id FROM doc_membership WHERE collection_id = ${collectionId}
    AND doc_id NOT IN (SELECT doc_id FROM doc_membership WHERE collection_id <> ${collectionId})`;
}

/** Documents that others have shared here and then removed from the share. */
export function documentsTakenOut({ database }: EngineContext): string[] {
  return database.column(
    "SELECT doc_id FROM doc_membership GROUP BY doc_id HAVING min(out_since) > 0",
  );
}

export function lookAtGrantsAgain(engine: EngineContext): void {
  engine.knowsGrants = false;
}

/** Checks once for each engine whether all received shares still belong to this workspace. */
export async function scopeSharedOnce(engine: EngineContext): Promise<void> {
  if (engine.knowsGrants) return;
  if (receivedShares(engine).length > 0) {
    try {
      await refreshSharedCollections(engine);
    } catch (error) {
      engine.report("scope shared collections", error);
      return;
    }
  }
  engine.knowsGrants = true;
}

/** Removes a share and its documents from this device, unless edits still wait to be sent. */
function forgetSharedCollection(engine: EngineContext, collectionId: string): void {
  const { database } = engine;
  const waiting = database.get`SELECT 1 FROM collection_outbox
    WHERE collection_id = ${collectionId}`;
  if (waiting) return;

  forgetDocuments(engine, documentsReceivedOnlyFrom(engine, collectionId));
  // These rows are deleted last. If the removal is interrupted, it starts again.
  database.transaction(() => {
    database.run`DELETE FROM doc_membership WHERE collection_id = ${collectionId}`;
    database.run`DELETE FROM collections_registry
      WHERE collection_id = ${collectionId} AND own = 0`;
    database.run`DELETE FROM parked WHERE collection_id = ${collectionId}`;
    for (const mark of ["col", "colhead", "colowner", "colgrants", "memo:ended"] as const) {
      database.deleteMeta(`${mark}:${collectionId}`);
    }
  });
}

/** On this device only. Their sync state goes first, or they would be deleted everywhere. */
export function forgetDocuments(engine: EngineContext, ids: string[]): void {
  const { database, store, echoes } = engine;
  if (ids.length === 0) return;
  // If the documents come back in an earlier state, this writer's next numbers were already used.
  engine.actor = engine.freshActor();
  // If this is interrupted, what is left in the store must not look like the user's own.
  database.forgetDocuments(ids, { keepsOrigin: true });
  const failures: unknown[] = [];
  for (const id of ids) {
    try {
      echoes.during([id], () => {
        store.transaction(() => {
          if (store.get(id)) store.delete(id);
          store.forgetDeletion?.(id);
        }, "sync");
      });
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  database.forgetDocuments(ids);
}
