// Reads and writes the logs of shared collections, both the account's own and those of others.
// Everybody with write access can name any document in a record. So a record is only accepted if
// the collection contains its document, and only the owner can provide keys.

import { seriesIdIn } from "../../../shared/todos.ts";
import { wrapDocumentKey } from "../../crypto/envelope.ts";
import { utf8Encode } from "../../crypto/encodings.ts";
import { isMissing, SyncApiError, SyncNetworkError } from "../client/net.ts";
import type { CollectionChange } from "../client/sharing-calls.ts";
import { applyRemote } from "./apply.ts";
import {
  decodeRecord,
  maxGen,
  openChange,
  openDk,
  ownerOf,
  ruleOf,
  collectionRows,
  collectionRow,
  emitAllDkwraps,
  emitTakenOut,
  isOwnChange,
  IS_KEY,
  oweGrants,
  storeVaultWrappedDk,
  type CollectionRecord,
  type CollectionRow,
} from "./collection-keys.ts";
import { sameBytes } from "./capture.ts";
import type { EngineContext } from "./context.ts";
import type { OutboxRow } from "./engine-store.ts";
import { checkWhole, isOtherLog, keepHead, keepPushed } from "./log-reading.ts";
import { takenOutOf } from "./partition-outbox.ts";
import { pull } from "./pull.ts";
import { pushOutbox } from "./push.ts";
import { hashOf, usedChangesOf } from "../merging/crdt-document.ts";
import { LISTED_COLLECTION } from "../records/log-record.ts";
import {
  beginKeysAnew,
  joinShare,
  isOfAnotherOwner,
  lookAtGrantsAgain,
} from "./received-collections.ts";
import {
  isHeldAsOwn,
  isReceived,
  collectionsForDoc,
  allDocumentsIn,
  followFolders,
  noteReceived,
  renewDocKey,
  route,
  sharesSentTo,
  sharesStillWith,
  sendAgain,
} from "./routing.ts";
import { inSlices, SLICE_MS } from "./slices.ts";
import { turnsEvery } from "../../lib/async.ts";
import { isStableDocId } from "../../lib/stable-ids.ts";

/** The first value of a refill mark. Later the mark contains the ids of the remaining documents. */
const ALL = "1";

/** If one collection fails, the others are still sent. Returns the first failure that may pass. */
export async function pushCollections(
  engine: EngineContext,
  afterBatch?: () => Promise<void>,
): Promise<Error | undefined> {
  let failure: Error | undefined;
  const waiting = engine.database.column("SELECT DISTINCT collection_id FROM collection_outbox");
  for (const id of waiting) {
    if (engine.closedCollections.has(id)) continue;
    try {
      await pushCollection(engine, id, afterBatch).catch(async (error: unknown) => {
        if (!(error instanceof SyncApiError) || error.status !== 422) throw error;
        await readNewKeys(engine, id);
        await sendUnderNewKeys(engine, id);
        await pushCollection(engine, id, afterBatch);
      });
    } catch (error) {
      if (!(error instanceof SyncApiError)) throw error;
      engine.report(`push collection ${id}`, error);
      if (error.status !== 403 && error.status !== 404) {
        failure ??= error;
        continue;
      }
      engine.closedCollections.add(id);
      // Later in this sync, the server is asked whether this account may still write there.
      lookAtGrantsAgain(engine);
    }
  }
  return failure;
}

/** The owner's devices get keys from the partition's own log, and guests from the collection's. */
async function readNewKeys(engine: EngineContext, id: string): Promise<void> {
  const row = collectionRow(engine, id);
  if (row?.own !== 0) return pull(engine);
  await pullCollection(engine, row);
  await takeKeys(engine);
}

/**
 * The server refuses changes under a key that somebody who was removed still has. The document may
 * also have moved since, so each change is queued like a new edit.
 */
async function sendUnderNewKeys(engine: EngineContext, id: string): Promise<void> {
  const { database } = engine;
  const waiting = database.all<OutboxRow>`
    SELECT id, data FROM collection_outbox WHERE collection_id = ${id}`;
  await inSlices(engine, waiting, (row) => {
    const record = decodeRecord(row.data);
    const { kind, docId, gen } = record;
    // If its owner has taken the document out, no newer key comes, and the change stays private.
    const isOut = isReceived(engine, docId) && !sharesStillWith(engine, docId).includes(id);
    if (kind !== "change" || (gen >= maxGen(engine, docId) && !isOut)) return;
    try {
      const saved = database.readState(docId)?.state;
      const change = openChange(engine, record);
      if (!saved || !change) return;
      route(engine, docId, { saved, changes: [change] });
      database.run`DELETE FROM collection_outbox WHERE id = ${row.id}`;
    } catch (error) {
      engine.report(`send again ${docId}`, error);
    }
  });
}

export async function pushCollection(
  engine: EngineContext,
  id: string,
  afterBatch?: () => Promise<void>,
): Promise<void> {
  const { database, transport } = engine;
  // What was just read may have moved a folder out of its share, with what waits to be sent there.
  await followFolders(engine);
  const refused = await pushOutbox(engine, {
    collectionId: id,
    afterBatch,
    async send(blobs) {
      const known = database.getMeta(`colhead:${id}`);
      const answer = await createIfMissing(engine, id, () =>
        transport.pushCollectionChanges(id, blobs, known),
      );
      if (!engine.isClosed) keepPushed(database, `colhead:${id}`, answer);
    },
  });
  if (refused) throw refused;
}

/** The server may lack the collection: creating it has failed, or a backup was restored. */
async function createIfMissing<T>(
  engine: EngineContext,
  id: string,
  exchange: () => Promise<T>,
): Promise<T> {
  try {
    return await exchange();
  } catch (error) {
    if (!isMissing(error) || collectionRow(engine, id)?.own !== 1) throw error;
    await engine.transport.createCollection(id);
    return exchange();
  }
}

/** Reads these shared collections. Returns the first failure that may pass. */
export async function pullCollections(
  engine: EngineContext,
  rows = collectionRows(engine),
): Promise<Error | undefined> {
  let failure: Error | undefined;
  for (const row of rows) {
    const id = row.collection_id;
    if (engine.isClosed) return undefined;
    if (engine.lostCollections.has(id)) continue;
    try {
      await pullCollection(engine, row);
    } catch (error) {
      if (isMissing(error) && row.own === 0) {
        engine.lostCollections.add(id);
        lookAtGrantsAgain(engine);
      } else engine.report(`pull collection ${id}`, error);
      const isForNow =
        error instanceof SyncNetworkError || (error instanceof SyncApiError && error.retryable);
      if (isForNow) failure ??= error;
    }
  }
  if (rows.length === 0 || engine.isClosed) return failure;
  await retryParked(engine);
  const unsent = await refillLogs(engine);
  return failure ?? unsent;
}

/** Sends what a log lacks after it was emptied or lost and has been read again. */
async function refillLogs(engine: EngineContext): Promise<Error | undefined> {
  const { database, refilled } = engine;
  const due = database.marksFrom("refill:");
  for (const { rest: id, value } of due) {
    const waiting = documentsWaitingForKeys(engine, id);
    const all = value === ALL ? allDocumentsIn(engine, id) : (JSON.parse(value) as string[]);
    const seen = refilled.get(id) ?? new Set();
    const isOwn = collectionRow(engine, id)?.own === 1;
    if (isOwn && value === ALL) emitAllTakenOut(engine, id);
    await inSlices(
      engine,
      all.filter((docId) => !waiting.has(docId)),
      (docId) => {
        if (isOwn) emitAllDkwraps(engine, id, docId);
        const saved = database.readState(docId)?.state;
        if (saved) sendAgain(engine, docId, usedChangesOf(saved, seen), id);
      },
    );
    if (engine.isClosed) return undefined;
    // If the key of one document never arrives, the other documents must not wait for it.
    const remaining = all.filter((docId) => waiting.has(docId) && database.readState(docId));
    if (remaining.length > 0) {
      database.setMeta(`refill:${id}`, JSON.stringify(remaining));
      continue;
    }
    refilled.delete(id);
    database.deleteMeta(`refill:${id}`);
  }
  return due.length > 0 ? pushCollections(engine) : undefined;
}

/** Only newer keys count: those of an earlier sharing never reach people who came later. */
function documentsWaitingForKeys({ database }: EngineContext, collectionId: string): Set<string> {
  const ids = database.column`SELECT doc_id FROM parked WHERE collection_id = ${collectionId}
    AND gen > (SELECT coalesce(max(gen), 0) FROM doc_keys WHERE doc_id = parked.doc_id)`;
  return new Set(ids);
}

async function pullCollection(engine: EngineContext, row: CollectionRow): Promise<void> {
  const { database, transport } = engine;
  const id = row.collection_id;
  let hasBegunAnew = false;
  while (!engine.isClosed) {
    const cursor = database.getCursor(`col:${id}`);
    const known = database.getMeta(`colhead:${id}`);
    const page = await createIfMissing(engine, id, () =>
      transport.pullCollectionChanges(id, cursor, known),
    );
    if (engine.isClosed || !collectionRow(engine, id)) return;

    if (isOtherLog(page, cursor)) {
      if (hasBegunAnew) throw new Error("the log begins anew without end");
      hasBegunAnew = true;
      database.transaction(() => {
        keepHead(database, `colhead:${id}`, page);
        database.setCursor(`col:${id}`, 0);
        database.run`DELETE FROM parked WHERE collection_id = ${id}`;
        database.setMeta(`refill:${id}`, ALL);
        // Since its backup, keys may have been replaced that the server still gives to new people.
        if (row.own === 1) oweGrants(engine, id);
      });
      engine.refilled.set(id, new Set());
      continue;
    }
    // After the owner has emptied a log, its numbers continue.
    checkWhole(page, cursor, { isPart: cursor === 0 || known === undefined });
    keepHead(database, `colhead:${id}`, page);
    const last = page.changes.at(-1);
    if (!last) {
      if (page.latest > cursor) database.setCursor(`col:${id}`, page.latest);
      return;
    }
    database.transaction(() => {
      for (const change of page.changes) park(engine, row, change);
      database.setCursor(`col:${id}`, last.seq);
    });
    if (last.seq >= page.latest) return;
  }
}

/** Stores a record until the key of its document has arrived. */
function park(engine: EngineContext, row: CollectionRow, change: CollectionChange): void {
  const { database, options } = engine;
  const id = row.collection_id;
  let record: CollectionRecord;
  try {
    record = decodeRecord(change.data);
  } catch (error) {
    engine.report(`collection record ${id} seq ${change.seq}`, error);
    return;
  }
  // The server could name another writer. In the account's own shares, `isOwnChange` finds out later
  // whose a change is, but not in those of earlier versions.
  const isOwn =
    (row.own === 1 && id.startsWith(LISTED_COLLECTION)) ||
    options.accountId === undefined ||
    change.authorAccount === options.accountId;
  if (row.own === 1) {
    // The owner's devices get keys from the partition's own log. Keys from this log only matter if
    // one of them has to be replaced.
    if (record.kind === "dkwrap" && !isLate(engine, record, id)) return;
  } else {
    const fault = faultOf(engine, record, change, id);
    if (fault) {
      engine.report(`collection record ${id} seq ${change.seq}`, new Error(fault));
      return;
    }
    // If it is already in another share, only its key brings it into this one (`joinShare`).
    if (!isReceived(engine, record.docId)) noteReceived(engine, record.docId, id);
    if (record.kind === "out") takeOut(engine, record, id);
    else if (isAfterOut(engine, record, id)) return;
  }
  if (record.kind === "out") return;
  // The database reads this too. It could read forged bytes in another way, so it gets new JSON.
  const data = utf8Encode(JSON.stringify(record));
  database.run`INSERT INTO parked (doc_id, gen, data, collection_id, is_own)
    VALUES (${record.docId}, ${record.gen}, ${data}, ${id}, ${isOwn ? 1 : 0})`;
}

/** The copy here belongs to the user alone from then on. */
function takeOut(engine: EngineContext, { docId, gen }: CollectionRecord, id: string): void {
  const { database } = engine;
  noteReceived(engine, docId, id, gen);
  if (sharesStillWith(engine, docId).length > 0) return;
  // The owner numbers keys one by one. A guest could have made a later one, to go on writing.
  database.run`DELETE FROM doc_keys WHERE doc_id = ${docId} AND gen >= ${gen}`;
  database.run`DELETE FROM parked
    WHERE doc_id = ${docId} AND gen >= ${gen} AND collection_id = ${id}`;
}

/** Whether others have written it after the owner took the document out, under an earlier key. */
function isAfterOut(engine: EngineContext, { docId, gen }: CollectionRecord, id: string): boolean {
  const [outSince = 0] = engine.database.column<number>`SELECT out_since FROM doc_membership
    WHERE doc_id = ${docId} AND collection_id = ${id}`;
  return outSince > Math.max(gen, maxGen(engine, docId));
}

/** Sends again which documents were removed, for people who were offline at that time. */
export function emitAllTakenOut(engine: EngineContext, id: string): void {
  for (const { docId, gen } of takenOutOf(engine, id)) emitTakenOut(engine, id, docId, gen);
}

/**
 * Whether the document's newest key was encrypted with an earlier key of the collection, or was made
 * up by somebody who can sign in. A number that is far ahead couldn't be exceeded, so it is ignored.
 */
function isLate(engine: EngineContext, record: CollectionRecord, collectionId: string): boolean {
  const ahead = record.gen - maxGen(engine, record.docId);
  if (ahead < 0 || ahead > 1000) return false;
  try {
    openDk(engine, collectionId, record);
    return false;
  } catch {
    return true;
  }
}

/**
 * Another device of the owner may have added a document with the old collection key while this
 * device removed somebody. That document gets a new key, so that the removed person can't read it.
 * The partition is read first, because it may contain the collection key that is missing here.
 */
export async function renewLateKeys(engine: EngineContext): Promise<void> {
  const { database } = engine;
  const parked = () =>
    database.all<ParkedRow>(
      `SELECT parked.* FROM parked JOIN collections_registry USING (collection_id)
       WHERE own = 1 AND ${IS_KEY} ORDER BY id`,
    );
  if (parked().length === 0) return;
  await pull(engine);
  if (engine.isClosed) return;
  await inSlices(engine, parked(), ({ id, doc_id: docId, data, collection_id: collectionId }) => {
    database.run`DELETE FROM parked WHERE id = ${id}`;
    const isIn = sharesSentTo(engine, docId).includes(collectionId);
    const record = decodeRecord(data);
    if (isIn && isLate(engine, record, collectionId)) renewDocKey(engine, docId, record.gen);
  });
}

function faultOf(
  engine: EngineContext,
  { kind, docId }: CollectionRecord,
  { authorAccount }: CollectionChange,
  id: string,
): string | undefined {
  const owner = ownerOf(engine, id);
  // If somebody else could provide a key, people could write changes that the owner can't read.
  if (kind !== "change" && owner && owner !== authorAccount) return `${kind} from somebody else`;
  // Others can calculate the ids of a series' later to-dos, and those of this account's calendar.
  const named = [docId, seriesIdIn(docId)];
  if (named.some((one) => isOfAnotherOwner(engine, one, id))) {
    return "names a document that somebody else shares";
  }
  const isOwn = named.some((one) => isHeldAsOwn(engine, one));
  return isOwn || isStableDocId(docId) ? "names a document that it did not bring" : undefined;
}

interface ParkedRow {
  id: number;
  doc_id: string;
  data: Uint8Array;
  collection_id: string;
  is_own: number;
}

/** Merges the waiting changes whose keys have arrived. */
async function retryParked(engine: EngineContext): Promise<void> {
  await takeKeys(engine);
  // The account's own changes first: they tell whether the collection still contains a document.
  for (const isOwn of [1, 0]) {
    const ready = engine.database.all<ReadyRow>(
      `SELECT parked.*, dk FROM parked JOIN doc_keys USING (doc_id, gen)
       WHERE is_own = ? AND NOT ${IS_KEY} ORDER BY parked.id`,
      isOwn,
    );
    await applyParked(engine, ready, isOwn === 0);
  }
}

interface ReadyRow extends ParkedRow {
  dk: Uint8Array;
}

interface ReadyDocument {
  rows: Map<number, Uint8Array>;
  from: Map<string, Uint8Array[]>;
}

async function applyParked(
  engine: EngineContext,
  ready: ReadyRow[],
  isFromGuest: boolean,
): Promise<void> {
  const { database } = engine;
  const documents = new Map<string, ReadyDocument>();
  const covered = new Map<string, boolean>();
  const isOpenToOthers = (docId: string, collectionId: string) => {
    const place = `${collectionId} ${docId}`;
    const known = covered.get(place) ?? mayOthersWrite(engine, docId, collectionId);
    covered.set(place, known);
    return known;
  };
  const giveTurn = turnsEvery(SLICE_MS);
  for (const row of ready) {
    await giveTurn();
    if (engine.isClosed) return;
    const { id, doc_id: docId, collection_id: collectionId } = row;
    try {
      const isForeign = isFromGuest && collectionRow(engine, collectionId)?.own === 1;
      // If the document has left the collection, changes of others wait in case it comes back.
      if (isForeign && !isOpenToOthers(docId, collectionId)) continue;
      const change = openWhenPossible(engine, row);
      if (!change) continue;
      if (!isFromGuest && !isOwnChange(engine, collectionId, decodeRecord(row.data), change)) {
        // The server could name this account as the author of what a guest writes.
        database.run`UPDATE parked SET is_own = 0 WHERE id = ${id}`;
        continue;
      }
      // The owner's other devices refuse changes by guests to documents that they don't know yet,
      // so these changes are sent again.
      if (!isForeign) engine.refilled.get(collectionId)?.add(hashOf(change));
      const document: ReadyDocument = documents.get(docId) ?? { rows: new Map(), from: new Map() };
      document.rows.set(id, change);
      const brought = document.from.get(collectionId) ?? [];
      brought.push(change);
      document.from.set(collectionId, brought);
      documents.set(docId, document);
    } catch (error) {
      engine.report(`unpark ${docId}`, error);
      database.run`DELETE FROM parked WHERE id = ${id}`;
    }
  }
  const bySources = Map.groupBy(documents, ([, { from }]) => sourcesOf(from).join(" "));
  for (const [sources, group] of bySources) {
    try {
      await applyTogether(engine, sources, group, isFromGuest);
    } catch {
      // If one document has failed, the others are merged one by one.
      for (const [docId, document] of group) {
        if (engine.isClosed) return;
        await applyTogether(engine, sources, [[docId, document]], isFromGuest).catch(
          (error: unknown) => engine.report(`apply parked ${docId}`, error),
        );
      }
    }
  }
}

/** The logs that contain all of these changes. All other logs get the whole document. */
function sourcesOf(from: ReadyDocument["from"]): string[] {
  if (from.size === 1) return [...from.keys()];
  const hashes = new Map([...from].map(([id, changes]) => [id, new Set(changes.map(hashOf))]));
  const all = new Set([...hashes.values()].flatMap((some) => [...some]));
  return [...hashes.keys()].filter((id) => hashes.get(id)!.size === all.size).sort();
}

/** Merges documents whose changes came through the same logs. */
async function applyTogether(
  engine: EngineContext,
  sources: string,
  group: [docId: string, document: ReadyDocument][],
  isFromGuest: boolean,
): Promise<void> {
  const { database } = engine;
  const changes = group.map(([docId, { from }]): [string, Uint8Array[]] => [
    docId,
    [...from.values()].flat(),
  ]);
  engine.tooEarly = [];
  await applyRemote(engine, changes, sources.split(" ").filter(Boolean), isFromGuest);
  if (engine.isClosed) return;
  database.transaction(() => {
    for (const [, { rows }] of group) {
      for (const [id, change] of rows) {
        const isEarly = engine.tooEarly.some((one) => sameBytes(one, change));
        if (!isEarly) database.run`DELETE FROM parked WHERE id = ${id}`;
      }
    }
  });
}

/** If two devices have made a key of the same generation, the one that fits may still arrive. */
function openWhenPossible(
  engine: EngineContext,
  { id, data, dk }: ReadyRow,
): Uint8Array | undefined {
  const tried = engine.unopenedChanges.get(id);
  if (tried && Buffer.compare(tried, dk) === 0) return undefined;
  const record = decodeRecord(data);
  try {
    return openChange(engine, record);
  } catch (error) {
    if (!tried) engine.report(`unpark ${record.docId}`, error);
    engine.unopenedChanges.set(id, dk);
    return undefined;
  }
}

function mayOthersWrite(engine: EngineContext, docId: string, collectionId: string): boolean {
  const row = collectionRow(engine, collectionId);
  if (row && ruleOf(row)?.kind === "ended") return false;
  if (sharesSentTo(engine, docId).includes(collectionId)) return true;
  // What was deleted before its folder was shared concerns nobody else.
  const isHere = !engine.database.isDeleted(docId);
  return (
    isHere && collectionsForDoc(engine, docId).some((row) => row.collection_id === collectionId)
  );
}

/** Stores the document keys that have arrived. The collection key that opens them may come later. */
async function takeKeys(engine: EngineContext): Promise<void> {
  const { database, vaultKey } = engine;
  const wraps = database.all<ParkedRow>(
    `SELECT parked.* FROM parked JOIN collections_registry USING (collection_id)
     WHERE own = 0 AND ${IS_KEY} ORDER BY id`,
  );
  await inSlices(engine, wraps, ({ id, data, collection_id: collectionId }) => {
    const ck = collectionRow(engine, collectionId)?.ck ?? new Uint8Array();
    const tried = engine.unopenedKeys.get(id);
    if (tried && Buffer.compare(tried, ck) === 0) return;
    const record = decodeRecord(data);
    const { docId, gen } = record;
    // What is still being captured or merged may be private, and must not come into the share.
    if (engine.underWay.has(docId) || engine.reading.late.has(docId)) return;
    try {
      const dk = openDk(engine, collectionId, record);
      database.transaction(() => {
        joinShare(engine, { docId, gen }, collectionId);
        beginKeysAnew(engine, { docId, gen }, collectionId);
        storeVaultWrappedDk(engine, docId, gen, wrapDocumentKey(dk, vaultKey));
        // Earlier records that could not be decrypted contain the same key.
        database.run(
          `DELETE FROM parked WHERE id <= ? AND doc_id = ? AND gen = ? AND collection_id = ?
           AND ${IS_KEY}`,
          id,
          docId,
          gen,
          collectionId,
        );
      });
    } catch {
      // Only the first failure requests the collection key again. Otherwise every sync would do so.
      if (!tried) lookAtGrantsAgain(engine);
      engine.unopenedKeys.set(id, ck);
    }
  });
}
