// The keys and records of shared items. Each collection has a key (`ck`), and each of its documents
// too (`dk`). When a document leaves a collection, it gets a new key (the next generation), so the
// people in that collection can't read later changes. All keys are stored encrypted with the vault
// key.

import { createHash, randomBytes } from "node:crypto";
import { fromBase64, fromHex, toBase64, utf8Decode, utf8Encode } from "../../crypto/encodings.ts";
import {
  decryptForKey,
  encryptForKey,
  GCM_IV_BYTES,
  joinBytes,
  KEY_BYTES,
  unwrapDocumentKey,
  wrapDocumentKey,
} from "../../crypto/envelope.ts";
import {
  deriveSharingPrivateKey,
  generateDocumentKey,
  hkdf,
  X25519_KEY_BYTES,
} from "../../crypto/keys.ts";
import { sealBox, sharedSecret, unwrapKey } from "../../crypto/sealed-box.ts";
import type { SharedWithMe } from "../client/sharing-calls.ts";
import type { EngineContext } from "./context.ts";
import { emitCkRecord, emitDkRecord, movesOf } from "./partition-outbox.ts";
import { LISTED_COLLECTION, type CollectionKey, type ShareRule } from "../records/log-record.ts";

export interface CollectionRow {
  collection_id: string;
  rule: string | null;
  own: number;
  role: string;
  ck: Uint8Array;
}

/** In the server's order. If two collections contain a document, the first one counts. */
export function collectionRows({ database }: EngineContext): CollectionRow[] {
  return database.all("SELECT * FROM collections_registry ORDER BY rowid");
}

export function collectionRow(engine: EngineContext, id: string): CollectionRow | undefined {
  return engine.database.get`SELECT * FROM collections_registry WHERE collection_id = ${id}`;
}

export function ruleOf(row: CollectionRow): ShareRule | undefined {
  return row.rule === null ? undefined : (JSON.parse(row.rule) as ShareRule);
}

/** The account that shares a received collection. Undefined until the server has named it. */
export function ownerOf({ database }: EngineContext, collectionId: string): string | undefined {
  return database.getMeta(`colowner:${collectionId}`);
}

/** The first public key that the server has named for the owner. Undefined without a grant. */
export function ownerKeyOf(engine: EngineContext, collectionId: string): string | undefined {
  return grantsOf(engine, collectionId).ownerKey ?? undefined;
}

interface Grants {
  ownerKey?: string | null;
  /** The encrypted collection keys, in the order in which they came. */
  seen: string[];
}

function grantsOf({ database }: EngineContext, collectionId: string): Grants {
  return JSON.parse(database.getMeta(`colgrants:${collectionId}`) ?? `{"seen":[]}`) as Grants;
}

/** A collection never gets another owner, so the first answer stays. */
export function keepOwner(engine: EngineContext, collectionId: string, owner: string): void {
  if (ownerOf(engine, collectionId) === undefined) {
    engine.database.setMeta(`colowner:${collectionId}`, owner);
  }
}

export function canPush(row: CollectionRow): boolean {
  return row.own === 1 || row.role === "editor";
}

export const KEYS_MISSING =
  "The keys of what is shared here have not reached this computer yet. Connect it to the internet and try again.";

export function loadCk(engine: EngineContext, collectionId: string): Uint8Array {
  const row = collectionRow(engine, collectionId);
  if (!row) throw new Error(KEYS_MISSING);
  return unwrapDocumentKey(row.ck, engine.vaultKey);
}

/**
 * The IV of an encrypted key proves what the key is for. Otherwise somebody who can sign in as the
 * owner could give guests a key of their own, or an old one that a former guest has. It looks random
 * to others, so earlier versions can open the key too.
 */
function ivFor(purpose: string, key: Uint8Array, secret: Uint8Array): Uint8Array {
  return hkdf(secret, joinBytes(utf8Encode(purpose), key)).subarray(0, GCM_IV_BYTES);
}

/** Collections of earlier versions lack these proofs. */
function isProven(collectionId: string, box: Uint8Array, iv: Uint8Array, at = 1): boolean {
  const isSame = Buffer.compare(box.subarray(at, at + GCM_IV_BYTES), iv) === 0;
  return isSame || !collectionId.startsWith(LISTED_COLLECTION);
}

const NOT_FROM_OWNER = "The owner has not made this key for this.";

/** Encrypts the collection's key for a guest. */
export function sealCk(engine: EngineContext, collectionId: string, guestKey: Uint8Array): string {
  const ck = loadCk(engine, collectionId);
  const secret = sharedSecret(deriveSharingPrivateKey(engine.vaultKey), guestKey);
  return toBase64(sealBox(ck, guestKey, randomBytes(KEY_BYTES), ivFor(collectionId, ck, secret)));
}

/**
 * Opens the collection's key for a guest. The server could exchange the owner's public key later,
 * so the first one counts. It could also repeat an earlier collection key, which people who were
 * removed since still have. The owner encrypts a key anew whenever it is given again, so the same
 * bytes are a repetition, and the key that came after them stays.
 */
export function takeCk(engine: EngineContext, grant: SharedWithMe): Uint8Array {
  const { collectionId } = grant;
  // The server could write the same bytes in another way.
  const wrappedKey = toBase64(fromBase64(grant.wrappedKey));
  const { ownerKey: named = grant.ownerKey, seen } = grantsOf(engine, collectionId);
  const ownerKey = (named && engine.options.ownerKey?.(collectionId, named)) ?? named;
  if (seen.slice(0, -1).includes(wrappedKey)) return loadCk(engine, collectionId);
  const ck = openCk(engine, { ...grant, ownerKey });
  if (!seen.includes(wrappedKey)) {
    const grants: Grants = { ownerKey, seen: [...seen, wrappedKey] };
    engine.database.setMeta(`colgrants:${collectionId}`, JSON.stringify(grants));
  }
  return ck;
}

function openCk(
  { vaultKey }: EngineContext,
  { collectionId, wrappedKey, ownerKey }: SharedWithMe,
): Uint8Array {
  // Without the owner's key, anybody could have made this one.
  if (!ownerKey && collectionId.startsWith(LISTED_COLLECTION)) throw new Error(NOT_FROM_OWNER);
  const box = fromBase64(wrappedKey);
  const privateKey = deriveSharingPrivateKey(vaultKey);
  const secret = ownerKey ? sharedSecret(privateKey, fromHex(ownerKey)) : new Uint8Array();
  const ck = unwrapKey(box, privateKey);
  const iv = ivFor(collectionId, ck, secret);
  if (!isProven(collectionId, box, iv, 1 + X25519_KEY_BYTES)) throw new Error(NOT_FROM_OWNER);
  return ck;
}

/** Opens a document's key that was encrypted for a collection. */
export function openDk(
  engine: EngineContext,
  collectionId: string,
  { docId, gen, payload }: CollectionRecord,
): Uint8Array {
  const ck = loadCk(engine, collectionId);
  const box = fromBase64(payload);
  const dk = unwrapDocumentKey(box, ck);
  const iv = ivFor(`${docId} ${gen}`, dk, ck);
  if (!isProven(collectionId, box, iv)) throw new Error(NOT_FROM_OWNER);
  return dk;
}

/** The newest generation of the document's key, or 0 if it has none. */
export function maxGen(engine: EngineContext, docId: string): number {
  return gensOf(engine, docId).at(-1) ?? 0;
}

function gensOf({ database }: EngineContext, docId: string): number[] {
  return database.column`SELECT gen FROM doc_keys WHERE doc_id = ${docId} ORDER BY gen`;
}

export function loadDocKey(
  { database, vaultKey }: EngineContext,
  docId: string,
  gen: number,
): Uint8Array | undefined {
  const [dk] = database.column<Uint8Array>`SELECT dk FROM doc_keys
    WHERE doc_id = ${docId} AND gen = ${gen}`;
  return dk && unwrapDocumentKey(dk, vaultKey);
}

/**
 * Two devices of the owner can make the same generation at the same time, and some records are then
 * encrypted with each of the two keys. So the one that is replaced is kept for reading.
 */
export function storeVaultWrappedDk(
  engine: EngineContext,
  docId: string,
  gen: number,
  wrappedDk: Uint8Array,
): void {
  const { database, vaultKey } = engine;
  const known = loadDocKey(engine, docId, gen);
  if (known) {
    const dk = unwrapDocumentKey(wrappedDk, vaultKey);
    if (Buffer.compare(known, dk) === 0) return;
    // When all keys are sent again, both arrive again. Then they only swap places.
    for (const spare of spareKeys(engine, docId, gen)) {
      if (Buffer.compare(spare.dk, dk) !== 0) continue;
      database.run`DELETE FROM doc_key_spares WHERE rowid = ${spare.rowid}`;
    }
    database.run`INSERT INTO doc_key_spares (doc_id, gen, dk)
      SELECT doc_id, gen, dk FROM doc_keys WHERE doc_id = ${docId} AND gen = ${gen}`;
    // The people in the collection only have the replaced key, so they have to get this one.
    database.run`DELETE FROM dkwrap_emitted WHERE doc_id = ${docId} AND gen = ${gen}`;
  }
  database.run`INSERT OR REPLACE INTO doc_keys (doc_id, gen, dk)
    VALUES (${docId}, ${gen}, ${wrappedDk})`;
}

function spareKeys({ database, vaultKey }: EngineContext, docId: string, gen: number) {
  const rows = database.all<{ rowid: number; dk: Uint8Array }>`
    SELECT rowid, dk FROM doc_key_spares
    WHERE doc_id = ${docId} AND gen = ${gen} ORDER BY rowid`;
  return rows.map(({ rowid, dk }) => ({ rowid, dk: unwrapDocumentKey(dk, vaultKey) }));
}

/** Decrypts a change with any of the keys of its generation. Undefined if there is no key yet. */
export function openChange(
  engine: EngineContext,
  { docId, gen, payload }: CollectionRecord,
): Uint8Array | undefined {
  const key = loadDocKey(engine, docId, gen);
  if (!key) return undefined;
  const sealed = fromBase64(payload);
  const open = (dk: Uint8Array) => fromBase64(decryptForKey(dk, sealed) as string);
  try {
    return open(key);
  } catch (error) {
    for (const { dk } of spareKeys(engine, docId, gen)) {
      try {
        return open(dk);
      } catch {
        // If none of the other keys fits, the first error is thrown.
      }
    }
    throw error;
  }
}

/** Makes the document's next key, of a later generation than `after`. */
export function rotateDocKey(engine: EngineContext, docId: string, after = 0): void {
  const gen = Math.max(after, maxGen(engine, docId)) + 1;
  const wrapped = wrapDocumentKey(generateDocumentKey(), engine.vaultKey);
  storeVaultWrappedDk(engine, docId, gen, wrapped);
  emitDkRecord(engine, docId, gen, wrapped);
}

/** The condition for waiting records that contain a document's key. */
export const IS_KEY = "json_extract(CAST(data AS TEXT), '$.kind') = 'dkwrap'";

export interface CollectionRecord {
  v: 1;
  kind: "dkwrap" | "change" | "out";
  docId: string;
  gen: number;
  payload: string;
}

function encodeRecord(
  kind: CollectionRecord["kind"],
  docId: string,
  gen: number,
  payload: Uint8Array,
): Uint8Array {
  const record: CollectionRecord = { v: 1, kind, docId, gen, payload: toBase64(payload) };
  // Readers tell by its newest record whether a log is still the same (log-reading.ts). So no two
  // records are alike, even if they say the same.
  return utf8Encode(JSON.stringify({ ...record, salt: toBase64(randomBytes(12)) }));
}

/** Throws if this isn't a record. Unknown kinds are valid, as a later version may add some. */
export function decodeRecord(data: Uint8Array): CollectionRecord {
  const record = JSON.parse(utf8Decode(data)) as Partial<CollectionRecord> | null;
  const { kind, docId, gen, payload } = record ?? {};
  const isWhole =
    typeof kind === "string" &&
    typeof docId === "string" &&
    docId !== "" &&
    Number.isSafeInteger(gen) &&
    // 0 would say that a document which was taken out is still there.
    gen! > 0 &&
    typeof payload === "string";
  if (!isWhole) throw new Error("not a collection record");
  return { v: 1, kind, docId, gen: gen!, payload };
}

/** Its IV proves to the account's other devices that one of them has written the change. */
function changeEnvelope(
  { vaultKey }: EngineContext,
  docId: string,
  gen: number,
  dk: Uint8Array,
  change: Uint8Array,
): Uint8Array {
  const iv = ivFor(`${docId} ${gen}`, digestOf(change), vaultKey);
  return encodeRecord("change", docId, gen, encryptForKey(dk, toBase64(change), iv));
}

/** Whether one of the account's devices has written the change. */
export function isOwnChange(
  { vaultKey }: EngineContext,
  collectionId: string,
  { docId, gen, payload }: CollectionRecord,
  change: Uint8Array,
): boolean {
  const iv = ivFor(`${docId} ${gen}`, digestOf(change), vaultKey);
  return isProven(collectionId, fromBase64(payload), iv);
}

const digestOf = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest();

/**
 * Sends the document's key to the people in the collection, unless it was taken out there. Another
 * device may have done that and made the key, while the new place isn't known here yet.
 */
export function emitDkwrap(
  engine: EngineContext,
  collectionId: string,
  docId: string,
  gen: number,
  dk: Uint8Array,
): void {
  if (movesOf(engine, docId).some(([id, since]) => id === collectionId && since > 0)) return;
  const ck = loadCk(engine, collectionId);
  const wrap = wrapDocumentKey(dk, ck, ivFor(`${docId} ${gen}`, dk, ck));
  engine.database.queueForCollection(collectionId, encodeRecord("dkwrap", docId, gen, wrap));
  engine.database.run`INSERT OR IGNORE INTO dkwrap_emitted (doc_id, gen, collection_id)
    VALUES (${docId}, ${gen}, ${collectionId})`;
}

export function emitTakenOut(
  { database }: EngineContext,
  collectionId: string,
  docId: string,
  gen: number,
): void {
  database.queueForCollection(collectionId, encodeRecord("out", docId, gen, new Uint8Array()));
}

/** Sends the document's keys to the collection. In each generation, the valid one comes last. */
export function emitAllDkwraps(
  engine: EngineContext,
  collectionId: string,
  docId: string,
  gens = gensOf(engine, docId),
): void {
  for (const gen of gens) {
    const spares = spareKeys(engine, docId, gen).map(({ dk }) => dk);
    const keys = [...spares, loadDocKey(engine, docId, gen)];
    for (const dk of keys) if (dk) emitDkwrap(engine, collectionId, docId, gen, dk);
  }
}

/** Sends the keys to the account's other devices. */
export function emitKeys(engine: EngineContext): void {
  for (const row of collectionRows(engine)) {
    const { collection_id: collectionId, ck: ckWrap } = row;
    const rule = ruleOf(row);
    const madeAt = keyMadeAt(engine, collectionId);
    if (row.own === 1 && rule) emitCkRecord(engine, { collectionId, ckWrap, rule, madeAt });
  }
  // Replaced keys are sent first, because the last one that arrives is used. The keys of
  // documents that are in no collection now are sent too, because they may come back into one.
  const keys = engine.database.all<{ doc_id: string; gen: number; dk: Uint8Array }>(
    `SELECT * FROM (SELECT doc_id, gen, dk FROM doc_key_spares UNION ALL SELECT doc_id, gen, dk FROM doc_keys)
     WHERE doc_id NOT IN (SELECT doc_id FROM doc_membership JOIN collections_registry USING (collection_id) WHERE own = 0)`,
  );
  for (const { doc_id: docId, gen, dk } of keys) emitDkRecord(engine, docId, gen, dk);
}

/** Queues changes under the document's newest key. Returns false if nobody gets them. */
export function queueChanges(
  engine: EngineContext,
  docId: string,
  changes: Uint8Array[],
  collectionIds: string[],
): boolean {
  const gen = maxGen(engine, docId);
  const dk = collectionIds.length > 0 ? loadDocKey(engine, docId, gen) : undefined;
  if (!dk) return false;
  for (const change of changes) {
    const record = changeEnvelope(engine, docId, gen, dk, change);
    for (const id of collectionIds) engine.database.queueForCollection(id, record);
  }
  return true;
}

/** Notes that people in the collection may have a replaced key and have to get the valid one. */
export function oweGrants({ database }: EngineContext, collectionId: string): void {
  database.setMeta(`memo:regrant:${collectionId}`, "1");
}

export function keyMadeAt({ database }: EngineContext, collectionId: string): number {
  return database.getCursor(`ckmade:${collectionId}`);
}

export function ingestCkRecord(
  engine: EngineContext,
  { collectionId, ckWrap, rule, madeAt }: CollectionKey,
): void {
  const before = collectionRow(engine, collectionId);
  if (before && ruleOf(before)?.kind === "ended") {
    // What former guests have written since the end mustn't count now. They only have earlier keys.
    engine.database.run`DELETE FROM parked WHERE collection_id = ${collectionId} AND is_own = 0
      AND gen < (SELECT max(gen) FROM doc_keys WHERE doc_keys.doc_id = parked.doc_id)`;
  }
  engine.database.run`INSERT INTO collections_registry (collection_id, rule, own, role, ck)
    VALUES (${collectionId}, ${JSON.stringify(rule)}, 1, 'owner', ${ckWrap})
    ON CONFLICT (collection_id) DO UPDATE
    SET rule = excluded.rule, ck = excluded.ck, own = excluded.own, role = excluded.role`;
  engine.database.setCursor(`ckmade:${collectionId}`, madeAt);
  if (rule.kind !== "ended") return;
  engine.database.setMeta("membershipDue", "1");
  // Its next guests need the keys again, but only of what lies in it then.
  engine.database.run`DELETE FROM dkwrap_emitted WHERE collection_id = ${collectionId}`;
}

/**
 * Uses a collection key that another device of the owner has made. Document keys that only this
 * device knew are sent again under it.
 */
export function followNewKey(engine: EngineContext, record: CollectionKey): void {
  const { database } = engine;
  const { collectionId, ckWrap, rule, madeAt } = record;
  database.transaction(() => {
    const before = collectionRow(engine, collectionId);
    if (!before) {
      ingestCkRecord(engine, record);
      // The list of workspaces may already say that the sharing is over, or what was read earlier.
      const heard = JSON.parse(database.getMeta(`over:${collectionId}`) ?? "[]") as string[];
      const listed = engine.options.overInvites?.(collectionId) ?? [];
      return followEnd(engine, collectionId, [...heard, ...listed]);
    }
    const isOther = Buffer.compare(
      loadCk(engine, collectionId),
      unwrapDocumentKey(ckWrap, engine.vaultKey),
    );
    if (isOther) oweGrants(engine, collectionId);
    // Its maker didn't know that the sharing had ended, and must not begin it again.
    const here = ruleOf(before);
    if (hasMissedEnd(rule, here?.over)) return followEnd(engine, collectionId, rule.over);
    // If two keys were made at the same time, all devices must choose the same one.
    const lead = madeAt - keyMadeAt(engine, collectionId) || Buffer.compare(ckWrap, before.ck);
    if (lead < 0 && here && !hasMissedEnd(here, rule.over)) return;
    ingestCkRecord(engine, record);
    // After an end, the device that shares it again sends the keys of what lies in it then.
    if (!isOther || [here, rule].some((one) => one?.kind === "ended")) return;
    const handedOut = database.all<{ doc_id: string; gen: number }>`
      SELECT doc_id, gen FROM dkwrap_emitted WHERE collection_id = ${collectionId}
      UNION SELECT doc_id, gen FROM doc_key_spares JOIN doc_cols USING (doc_id)
      WHERE collection_id = ${collectionId}`;
    for (const { doc_id: docId, gen } of handedOut) {
      emitAllDkwraps(engine, collectionId, docId, [gen]);
      // If the key's maker didn't know the document, whoever they have removed can still read it. So
      // `renewLateKeys` looks whether they have given it a new key, too.
      const key = encodeRecord("dkwrap", docId, gen, new Uint8Array());
      database.run`INSERT INTO parked (doc_id, gen, data, collection_id, is_own)
        VALUES (${docId}, ${gen}, ${key}, ${collectionId}, 1)`;
    }
  });
}

/** The account's shares that have ended, with the invites that were over then. */
export function endedShares(engine: EngineContext): Record<string, string[]> | undefined {
  const rules = collectionRows(engine).flatMap((row) => ruleOf(row) ?? []);
  const ended = rules.filter(({ kind, over }) => kind === "ended" && over?.length);
  if (ended.length === 0) return undefined;
  return Object.fromEntries(ended.map(({ collectionId, over }) => [collectionId, over!]));
}

/** Another device has ended the share, but the server may hold back the key that says so. */
export function followEnd(engine: EngineContext, collectionId: string, over: string[] = []): void {
  const row = collectionRow(engine, collectionId);
  const here = row && ruleOf(row);
  if (!row) {
    const heard = JSON.parse(engine.database.getMeta(`over:${collectionId}`) ?? "[]") as string[];
    engine.database.setMeta(`over:${collectionId}`, JSON.stringify([...heard, ...over]));
  }
  if (!here || !hasMissedEnd(here, over)) return;
  const before = here.kind === "ended" ? here.before : here;
  const known = [...new Set([...(here.over ?? []), ...over])];
  const rule: ShareRule = { collectionId, kind: "ended", before, over: known };
  const madeAt = keyMadeAt(engine, collectionId);
  ingestCkRecord(engine, { collectionId, ckWrap: row.ck, rule, madeAt });
}

/** Whether the rule's maker hadn't heard that one of these invites was over. */
function hasMissedEnd({ over: known }: ShareRule, over: string[] = []): boolean {
  return over.some((invite) => !known?.includes(invite));
}
