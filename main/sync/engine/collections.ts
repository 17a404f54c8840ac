// Shares items and ends their sharing, for the owner. Somebody who was removed keeps what they
// could read, but can't read anything new.

import { generateCollectionKey } from "../../crypto/keys.ts";
import { wrapDocumentKey } from "../../crypto/envelope.ts";
import {
  emitAllDkwraps,
  ingestCkRecord,
  keyMadeAt,
  KEYS_MISSING,
  oweGrants,
  queueChanges,
  collectionRow,
  ruleOf,
  type CollectionRow,
} from "./collection-keys.ts";
import { pullCollections, pushCollection, emitAllTakenOut } from "./collection-log.ts";
import type { EngineContext } from "./context.ts";
import { usedChangesOf } from "../merging/crdt-document.ts";
import { emitCkRecord } from "./partition-outbox.ts";
import { followFolders, reconcileMembership, renewDocKey } from "./routing.ts";
import type { ShareRule } from "../records/log-record.ts";

/** Creates the collection, or gives it a new key if it ends or is resumed. Can be repeated. */
export async function ensureOwnedCollection(
  engine: EngineContext,
  collectionId: string,
  rule: ShareRule,
): Promise<void> {
  const { database, transport } = engine;
  database.transaction(() => {
    const row = collectionRow(engine, collectionId);
    if (row && ruleOf(row)?.kind === rule.kind) return;
    makeKey(engine, collectionId, rule);
    if (row) oweGrants(engine, collectionId);
  });
  await transport.createCollection(collectionId);
  if (engine.isClosed) return;
  engine.closedCollections.delete(collectionId);
  database.setMeta("membershipDue", "1");
  await followFolders(engine);
}

/**
 * Former guests keep keys of the collection, and with the help of the server they could go on
 * writing. So when the last guest has gone, its documents go back to the partition's own log.
 */
export async function endCollection(
  engine: EngineContext,
  collectionId: string,
  over: string[],
): Promise<void> {
  const row = ownedRow(engine, collectionId);
  const before = ruleOf(row);
  if (!before || before.kind === "ended") return;
  // What the guests have written until then still counts.
  await readCollection(engine, row);
  if (engine.isClosed) return;
  await ensureOwnedCollection(engine, collectionId, { collectionId, kind: "ended", before, over });
}

async function readCollection(engine: EngineContext, row: CollectionRow): Promise<void> {
  // The keys for reading the collection come through the partition's own log.
  await engine.readPartition();
  const unread = await pullCollections(engine, [row]);
  if (unread) throw unread;
}

function makeKey(engine: EngineContext, collectionId: string, wanted: ShareRule): void {
  const ckWrap = wrapDocumentKey(generateCollectionKey(), engine.vaultKey);
  const madeAt = Math.max(engine.now(), keyMadeAt(engine, collectionId) + 1);
  const row = collectionRow(engine, collectionId);
  const known = row && ruleOf(row)?.over;
  const rule = { ...wanted, over: [...new Set([...(known ?? []), ...(wanted.over ?? [])])] };
  const key = { collectionId, ckWrap, rule, madeAt };
  ingestCkRecord(engine, key);
  emitCkRecord(engine, key);
  // Whoever gets this key needs those of the documents under it, too.
  engine.database.run`DELETE FROM dkwrap_emitted WHERE collection_id = ${collectionId}`;
}

function ownedRow(engine: EngineContext, collectionId: string): CollectionRow {
  const row = collectionRow(engine, collectionId);
  if (row?.own !== 1) throw new Error(KEYS_MISSING);
  return row;
}

function documentsSentTo({ database }: EngineContext, collectionId: string): string[] {
  return database.column`SELECT doc_id FROM doc_cols WHERE collection_id = ${collectionId}`;
}

/** Makes new keys for the collection and all of its documents, after somebody was removed. */
export function stopSharing(engine: EngineContext, collectionId: string): void {
  const { database } = engine;
  const rule = ruleOf(ownedRow(engine, collectionId));
  if (!rule) throw new Error(KEYS_MISSING);

  database.transaction(() => {
    // Nobody who gets the new key may read what lies in a folder that was just taken out.
    const isDue = database.getMeta("membershipDue") !== undefined;
    const inside = isDue ? documentsSentTo(engine, collectionId) : [];
    for (const docId of inside) reconcileMembership(engine, docId);
    makeKey(engine, collectionId, rule);
    oweGrants(engine, collectionId);
    for (const docId of documentsSentTo(engine, collectionId)) renewDocKey(engine, docId);
  });
}

/**
 * Empties the log and sends everything again, encrypted with the newest keys only. Until that is
 * done, other people lack documents, so a mark makes sure that it continues after a crash.
 */
export async function reEncryptCollection(
  engine: EngineContext,
  collectionId: string,
): Promise<void> {
  const { database, transport } = engine;
  const row = ownedRow(engine, collectionId);
  database.setMeta(`reencrypt:${collectionId}`, "1");
  // Records that haven't been read would be lost with the log.
  await readCollection(engine, row);
  if (engine.isClosed) return;
  await transport.resetCollection(collectionId);
  if (engine.isClosed) return;

  database.transaction(() => {
    database.setCursor(`col:${collectionId}`, 0);
    database.deleteMeta(`colhead:${collectionId}`);
    database.run`DELETE FROM collection_outbox WHERE collection_id = ${collectionId}`;
    database.run`DELETE FROM parked WHERE collection_id = ${collectionId}`;
    database.run`DELETE FROM dkwrap_emitted WHERE collection_id = ${collectionId}`;
    emitAllTakenOut(engine, collectionId);
    for (const docId of documentsSentTo(engine, collectionId)) {
      // Edits that are waiting to be sent may be encrypted with an earlier key.
      emitAllDkwraps(engine, collectionId, docId);
      const saved = database.readState(docId);
      if (saved) queueChanges(engine, docId, usedChangesOf(saved.state), [collectionId]);
    }
  });
  await pushCollection(engine, collectionId);
  if (!engine.isClosed) database.deleteMeta(`reencrypt:${collectionId}`);
}

export function pendingReencrypt({ database }: EngineContext): string[] {
  return database.marksFrom("reencrypt:").map(({ rest }) => rest);
}

export async function resumePendingReencrypt(engine: EngineContext): Promise<void> {
  for (const id of pendingReencrypt(engine)) {
    if (collectionRow(engine, id)?.own === 1) await reEncryptCollection(engine, id);
    else engine.database.deleteMeta(`reencrypt:${id}`);
  }
}
