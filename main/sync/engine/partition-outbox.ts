// Encrypts records with the vault key and adds them to the outbox for the partition's log.

import { rulesOf } from "../../../shared/document-types.ts";
import { toBase64 } from "../../crypto/encodings.ts";
import { encryptJson } from "../../crypto/envelope.ts";
import type { EngineContext } from "./context.ts";
import { changesOf } from "../merging/crdt-document.ts";
import { everyPast } from "../merging/crdt-past.ts";
import { readSaved } from "../merging/crdt-reading.ts";
import {
  ENDED,
  type ChangeRecord,
  type CollectionKey,
  type LogRecord,
  type Move,
  type OpenedRecord,
  type Origin,
  type AccountKey,
} from "../records/log-record.ts";
import { partitionStamp } from "./engine-store.ts";

/** Whether the document was deleted before the workspace was shared. */
export function isPast({ isShared, database }: EngineContext, docId: string): boolean {
  return isShared && database.wasNeverShared(docId) && database.isDeleted(docId);
}

/** Without `changes`, the document's whole history is sent. */
export function emitPersonal(
  engine: EngineContext,
  docId: string,
  changes = changesOf(engine.database.readState(docId)!.state),
  sealed?: Uint8Array[],
): void {
  const { database, store, vaultKey } = engine;
  const { type } = store.get(docId) ?? readSaved(database.readState(docId)!.state);
  const rules = rulesOf(type);
  const from = originOf(engine, docId);
  // Members don't get what somebody else shares with this account alone.
  const isHidden = (rules.hasPrivateText && hadText(engine, docId)) || from?.broughtBy;
  // Without its first change, which the server could leave out, nobody knows what it is.
  const isPrivate = rules.isPrivate || (engine.isShared && (isHidden || type === ""));
  // Nor do they get what was deleted before the workspace was shared, but the account's other
  // devices do, or they would bring it back.
  const isForAll = !isPrivate && !isPast(engine, docId);
  const origin = isForAll ? from : { isPersonal: true, isPast: !isPrivate };
  const records = sealed && !origin ? sealed : sealChanges(vaultKey, docId, changes, origin);
  for (const record of records) database.queue(docId, record);
}

/** Members would also get a text that was taken out since. */
function hadText({ isShared, database }: EngineContext, docId: string): boolean {
  return isShared && everyPast(database.readState(docId)!.state, "body").some(Boolean);
}

/** Since when a received document is private: in SQL, for a row of `doc_membership`. */
export const OUT_SINCE = `iif(out_since > 0 AND (doc_id, '') IN (SELECT doc_id, collection_id FROM doc_cols)
  AND 'memo:ended:' || collection_id IN (SELECT key FROM meta), ${ENDED}, out_since) AS outSince`;

/**
 * The share from which a document came, or out of which its owner has taken it. A device that didn't
 * know would refuse it there later, or send it there.
 */
function originOf(engine: EngineContext, docId: string): Partial<Origin> | undefined {
  const moves = movesOf(engine, docId);
  if (moves.length > 0) return { moves };
  return engine.database.get(
    `SELECT collection_id AS broughtBy, ${OUT_SINCE} FROM doc_membership
     WHERE doc_id = ? ORDER BY out_since DESC`,
    docId,
  );
}

export function sealChanges(
  vaultKey: Uint8Array,
  docId: string,
  changes: Uint8Array[],
  origin?: Partial<ChangeRecord>,
): Uint8Array[] {
  return changes.map((change) =>
    encryptJson(vaultKey, { docId, change: toBase64(change), ...origin }),
  );
}

export function emitCkRecord(engine: EngineContext, key: CollectionKey): void {
  queue(engine, key.collectionId, { ...key, ckWrap: toBase64(key.ckWrap) });
}

export function emitDkRecord(
  engine: EngineContext,
  docId: string,
  gen: number,
  wrappedDk: Uint8Array,
): void {
  queue(engine, docId, { docId, gen, dkWrap: toBase64(wrappedDk), ...originOf(engine, docId) });
}

/** How the owner has moved the document out of the account's shares, and in again. */
export function movesOf({ database }: EngineContext, docId: string): Move[] {
  const rows = database.all<{ id: string; since: number; at: string }>`
    SELECT collection_id AS id, move.value AS since, coalesce(move.key, '') AS at
    FROM collections_registry JOIN meta ON meta.key = 'out:' || collection_id || ' ' || ${docId}
    JOIN json_each(meta.value) AS move`;
  return rows.map(({ id, since, at }) => [id, since, at]);
}

/** What the owner has taken out of a share, each with the newest key that it got then. */
export function takenOutOf(
  { database }: EngineContext,
  collectionId: string,
): { docId: string; gen: number }[] {
  const start = `out:${collectionId} `;
  return database.all`SELECT substr(meta.key, ${start.length + 1}) AS docId, max(move.value) AS gen
    FROM meta JOIN json_each(meta.value) AS move WHERE substr(meta.key, 1, ${start.length}) = ${start}
    GROUP BY meta.key HAVING gen > 0 ORDER BY meta.key`;
}

export function emitLeftRecord(engine: EngineContext, collectionId: string): void {
  queue(engine, collectionId, { leftCollection: collectionId });
}

function queue({ database, vaultKey }: EngineContext, id: string, record: LogRecord): void {
  database.queue(id, encryptJson(vaultKey, record));
}

/** In a shared workspace's log, this opens what only this account may read. */
export function accountKeyOf(
  engine: Pick<EngineContext, "vaultKey" | "logName" | "shared">,
): AccountKey {
  return { key: engine.vaultKey, log: partitionStamp(engine.logName, engine.shared?.owner) };
}

/** A workspace of somebody else may have the same name as one of this account's own. */
export function checkLog({ logName, shared }: EngineContext, { log }: OpenedRecord): void {
  if (shared?.owner || log !== logName) throw new Error("belongs to another log");
}
