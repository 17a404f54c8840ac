// The records of a partition's log, sealed under the vault key while they wait. Every device
// of the account reads them, so their members and their order of recognition are fixed.

import { fromBase64, toBase64 } from "../../crypto/encodings.ts";
import { decryptJson, encryptJson, unwrapDocumentKey } from "../../crypto/envelope.ts";
import type { EngineContext } from "./context.ts";
import type {
  ChangeRecord,
  CkRecord,
  DkRecord,
  LeftRecord,
  LogRecord,
  ShareRule,
} from "./types.ts";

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
 * With another key of the account, what others had shared has become a copy of its own. A device
 * that didn't know where that came from would refuse it when they share it again.
 */
function onceBroughtBy({ database }: EngineContext, docId: string): string | undefined {
  const sql = "SELECT collection_id FROM doc_membership WHERE doc_id = ? AND out_since = 0";
  return database.get<{ collection_id: string }>(sql, docId)?.collection_id;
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

export type OpenedRecord = { log: unknown } & (
  | { kind: "change"; docId: string; change: Uint8Array; broughtBy?: string }
  | { kind: "ck"; collectionId: string; ckWrap: Uint8Array; rule: ShareRule; madeAt?: number }
  | { kind: "dk"; docId: string; gen: number; dkWrap: Uint8Array }
  | { kind: "left"; collectionId: string }
);

/** Fails on anything that no device of ours would have written. */
export function openRecord(key: Uint8Array, data: Uint8Array): OpenedRecord {
  const record = decryptJson(key, data) as LogRecord | null;
  if (typeof record !== "object" || record === null) throw new Error("not a sync record");
  const { log } = record as { log?: unknown };
  if (isCkRecord(record)) {
    const { collectionId, ckWrap, rule, madeAt } = record;
    if (madeAt !== undefined && !Number.isSafeInteger(madeAt)) throw new Error("not a sync record");
    return {
      log,
      kind: "ck",
      collectionId: text(collectionId),
      ckWrap: fromBase64(text(ckWrap)),
      rule,
      madeAt,
    };
  }
  if (isDkRecord(record)) {
    const { docId, gen, dkWrap } = record;
    if (!Number.isInteger(gen) || gen < 1) throw new Error("not a sync record");
    return { log, kind: "dk", docId: text(docId), gen, dkWrap: fromBase64(text(dkWrap)) };
  }
  if (isLeftRecord(record)) return { log, kind: "left", collectionId: text(record.leftCollection) };
  return {
    log,
    kind: "change",
    docId: text(record.docId),
    change: fromBase64(text(record.change)),
    ...(typeof record.broughtBy === "string" && { broughtBy: record.broughtBy }),
  };
}

export function checkLog({ workspaceId }: EngineContext, { log }: OpenedRecord): void {
  if (log !== workspaceId) throw new Error("belongs to another log");
}

export function checkKey(vaultKey: Uint8Array, record: OpenedRecord): void {
  if (record.kind === "dk") unwrapDocumentKey(record.dkWrap, vaultKey);
  if (record.kind !== "ck") return;
  unwrapDocumentKey(record.ckWrap, vaultKey);
  if (typeof record.rule !== "object") throw new Error("not a sync record");
}

function isCkRecord(record: LogRecord): record is CkRecord {
  return "ckWrap" in record;
}

function isDkRecord(record: LogRecord): record is DkRecord {
  return "dkWrap" in record;
}

function isLeftRecord(record: LogRecord): record is LeftRecord {
  return "leftCollection" in record;
}

function text(value: ChangeRecord["docId"]): string {
  if (typeof value !== "string" || value === "") throw new Error("not a sync record");
  return value;
}
