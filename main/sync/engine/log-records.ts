// Encrypts records with the vault key and adds them to the queue for the partition's log.

import { toBase64 } from "../../crypto/encodings.ts";
import { encryptJson } from "../../crypto/envelope.ts";
import type { EngineContext } from "./context.ts";
import type { LogRecord, OpenedRecord, ShareRule } from "../records/log-record.ts";

export function emitPersonal(
  engine: EngineContext,
  docId: string,
  changes: Uint8Array[],
  sealed?: Uint8Array[],
): void {
  const { database, vaultKey } = engine;
  const broughtBy = onceBroughtBy(engine, docId);
  const records = sealed && !broughtBy ? sealed : sealChanges(vaultKey, docId, changes, broughtBy);
  for (const record of records) database.queue(docId, record);
}

/**
 * The collection from which a document came, if it became the account's own copy when the account
 * got another key. Devices that don't know this would refuse it if it is shared again.
 */
function onceBroughtBy({ database }: EngineContext, docId: string): string | undefined {
  return database.column`SELECT collection_id FROM doc_membership
    WHERE doc_id = ${docId} AND out_since = 0`[0];
}

export function sealChanges(
  vaultKey: Uint8Array,
  docId: string,
  changes: Uint8Array[],
  broughtBy?: string,
): Uint8Array[] {
  return changes.map((change) =>
    encryptJson(vaultKey, { docId, change: toBase64(change), broughtBy }),
  );
}

export function emitCkRecord(
  engine: EngineContext,
  collectionId: string,
  wrappedCk: Uint8Array,
  rule: ShareRule,
  madeAt: number,
): void {
  queue(engine, collectionId, { collectionId, ckWrap: toBase64(wrappedCk), rule, madeAt });
}

export function emitDkRecord(
  engine: EngineContext,
  docId: string,
  gen: number,
  wrappedDk: Uint8Array,
): void {
  queue(engine, docId, { docId, gen, dkWrap: toBase64(wrappedDk) });
}

export function emitLeftRecord(engine: EngineContext, collectionId: string): void {
  queue(engine, collectionId, { leftCollection: collectionId });
}

function queue({ database, vaultKey }: EngineContext, id: string, record: LogRecord): void {
  database.queue(id, encryptJson(vaultKey, record));
}

/** A workspace of somebody else may have the same name as one of this account's own. */
export function checkLog({ workspaceId, shared }: EngineContext, { log }: OpenedRecord): void {
  if (shared?.owner || log !== workspaceId) throw new Error("belongs to another log");
}
