// The records of a partition's log. Each is encrypted as a whole with the vault key. All devices of
// the account read them, even those with other versions, so the fields must not change.

import { fromBase64, toBase64 } from "../../crypto/encodings.ts";
import { decryptJson, encryptJson, unwrapDocumentKey } from "../../crypto/envelope.ts";

/**
 * Begins the id of a collection that was made by a version with a guest list. The server could hide
 * the list from a device, so the id itself must say this.
 */
export const LISTED_COLLECTION = "listed-";

export type SharedItem =
  | { kind: "folder"; rootId: string }
  | { kind: "list"; docId: string }
  | { kind: "tag"; tag: string };

/** Which documents a shared collection contains. */
export type ShareRule = { collectionId: string } & (
  | SharedItem
  /** Its last guest has gone, so it contains nothing until somebody is invited again. */
  | { kind: "ended"; before: ShareRule }
) & {
    /** The invites that were over when the sharing ended, as far as the maker of the key knew. */
    over?: string[];
  };

/** Whose document it is. */
export interface Origin {
  docId: string;
  /** The collection from which the document came, if that doesn't contain it any more. */
  broughtBy?: string;
  /** The generation of the key that the document got when its owner took it out, or `ENDED`. */
  outSince?: number;
  /** How its owner has moved it. The server could hold back some of the records that say so. */
  moves?: Move[];
}

export interface ChangeRecord extends Origin {
  /** One CRDT change as base64. */
  change: string;
  /** Private: only this account may read it, also in a shared workspace. */
  isPersonal?: boolean;
  /** Private because it was deleted before the workspace was shared. */
  isPast?: boolean;
}

/** The share has ended, so nobody there gets what was written, even if the document was in again. */
export const ENDED = Number.MAX_SAFE_INTEGER;

/** The account's own key, and the name of the log that its private records must have. */
export interface AccountKey {
  key: Uint8Array;
  log: string;
}

/** Gives a collection's key to the owner's other devices. */
export interface CollectionKey {
  collectionId: string;
  ckWrap: Uint8Array;
  rule: ShareRule;
  /** If there are two keys, the later one is used, in whatever order they arrive. */
  madeAt: number;
}

type CkRecord = Omit<CollectionKey, "ckWrap"> & { ckWrap: string };

/** Gives a document's key to the owner's other devices. */
interface DkRecord extends Origin {
  gen: number;
  dkWrap: string;
}

/**
 * The document's owner has taken it out of a share, and it got the key of this generation. If they
 * have put it in again, the number is negative. Guests can move documents too, but can't write this.
 * `at` names the newest changes that it had when it was taken out.
 */
export type Move = [collectionId: string, since: number, at?: string];

/** Tells the account's other devices that it has left somebody else's share. */
interface LeftRecord {
  leftCollection: string;
}

export type LogRecord = ChangeRecord | CkRecord | DkRecord | LeftRecord;

/** What each record under the account's own key says besides its content. */
interface RecordContext {
  /** The name of the log to which it belongs. */
  log: unknown;
  /** The shared folders, lists and tags that its writer knew to be private again. */
  ended?: Record<string, string[]>;
}

export type OpenedRecord = RecordContext &
  (
    | (Origin & { kind: "change"; change: Uint8Array; isPrivate?: true; isPast?: boolean })
    | (CollectionKey & { kind: "ck" })
    | (Omit<DkRecord, "dkWrap"> & { kind: "dk"; dkWrap: Uint8Array })
    | { kind: "left"; collectionId: string }
    /** The private record of another member. */
    | { kind: "closed" }
  );

/** Encrypts a record for the members of a workspace, or a private one only for this account. */
export function sealForMembers(
  record: Uint8Array,
  { key, log }: AccountKey,
  memberKey: Uint8Array,
): Uint8Array {
  const opened = decryptJson(key, record) as ChangeRecord;
  const forAccount = () => ({ personal: toBase64(encryptJson(key, { ...opened, log })) });
  return encryptJson(memberKey, opened.isPersonal ? forAccount() : opened);
}

function openPrivate(sealed: string, own: AccountKey | undefined): OpenedRecord {
  let record: OpenedRecord;
  try {
    record = openRecord(own!.key, fromBase64(sealed));
  } catch {
    return { kind: "closed", log: undefined };
  }
  // Otherwise others could bring in a record from another log of this account.
  if (record.kind !== "change" || record.log !== own!.log)
    throw new Error("belongs to another log");
  return { ...record, isPrivate: true };
}

/** Throws if no device of the account could have written this. */
export function openRecord(key: Uint8Array, data: Uint8Array, own?: AccountKey): OpenedRecord {
  const record = decryptJson(key, data) as LogRecord | null;
  if (typeof record !== "object" || record === null) throw new Error("not a sync record");
  if ("personal" in record) return openPrivate(record.personal as string, own);
  const { log, ended } = record as LogRecord & RecordContext;
  const context = { log, ended };
  if ("ckWrap" in record) {
    const { collectionId, ckWrap, rule, madeAt } = record;
    if (!Number.isSafeInteger(madeAt)) throw new Error("not a sync record");
    const key = { collectionId: text(collectionId), ckWrap: fromBase64(text(ckWrap)) };
    return { ...context, kind: "ck", ...key, rule, madeAt };
  }
  if ("leftCollection" in record)
    return { ...context, kind: "left", collectionId: text(record.leftCollection) };
  const { docId, broughtBy, outSince, moves } = record;
  const origin = {
    docId: text(docId),
    ...(typeof broughtBy === "string" && { broughtBy }),
    ...(Number.isSafeInteger(outSince) && { outSince }),
    ...(moves && { moves }),
  };
  if ("dkWrap" in record) {
    const { gen, dkWrap } = record;
    if (!Number.isInteger(gen) || gen < 1) throw new Error("not a sync record");
    return { ...context, kind: "dk", ...origin, gen, dkWrap: fromBase64(text(dkWrap)) };
  }
  const isPast = record.isPast === true;
  return { ...context, kind: "change", ...origin, isPast, change: fromBase64(text(record.change)) };
}

export function checkKey(vaultKey: Uint8Array, record: OpenedRecord): void {
  if (record.kind === "dk") unwrapDocumentKey(record.dkWrap, vaultKey);
  if (record.kind !== "ck") return;
  unwrapDocumentKey(record.ckWrap, vaultKey);
  if (typeof record.rule !== "object") throw new Error("not a sync record");
}

function text(value: ChangeRecord["docId"]): string {
  if (typeof value !== "string" || value === "") throw new Error("not a sync record");
  return value;
}
