// The records of a phone's backup. The platform's key store contains the account's vault keys,
// encrypted with a random share. Only this installation and the account server have the share, so
// neither the store nor the server can open the keys alone.

import { randomBytes } from "node:crypto";
import { isRecord, parseJson } from "../../../shared/json.ts";
import { fromBase64, fromHex, toBase64, toHex } from "../../crypto/encodings.ts";
import { decryptJson, encryptJson, KEY_BYTES } from "../../crypto/envelope.ts";

const BACKUP_ENTRY_VERSION = 1;
export const BACKUP_MAX_KEYS = 8;
export const BACKUP_MAX_SHARES = 16;

export interface BackupShare {
  shareId: string;
  /** The key that encrypts this installation's entry, as hex. */
  r: string;
  /** Whether the server has the share. */
  stored: boolean;
  /** The availability of the key store when the entry was written. */
  writtenAs?: string;
}

/** Up to which position the copy in the cloud contains a partition. */
export interface BackupMark {
  workspace: string;
  upToSeq: number;
}

export interface CloudSnapshotRecord {
  at: string;
  covers: string;
  marks: BackupMark[];
  /** Workspaces that are missing in the copy. */
  missing: string[];
  workspaces: string[];
  /** The server knows the marks, and keeps everything after them. */
  confirmed: boolean;
}

export interface BackupEntry {
  v: typeof BACKUP_ENTRY_VERSION;
  accountId: string;
  shareId: string;
  sealed: string;
}

/** Keys as hex, with the present one first. */
export interface KeyList {
  keys: string[];
  /** When the present key came to the device. Earlier versions did not store it. */
  since?: number;
}

export interface BackupEntryBody extends KeyList {
  cloud: string | null;
  /** The shares of the user's other installations. */
  shares: string[];
}

/** Belongs to the installation and stays after a sign-out. */
export interface BackupCredentials {
  get(key: string): Promise<string | null | undefined>;
  set(key: string, value: string): Promise<void>;
  delete(key: string): Promise<unknown>;
}

export function newShare(): BackupShare {
  const shareId = toHex(randomBytes(KEY_BYTES)).slice(0, 32);
  return { shareId, r: toHex(randomBytes(KEY_BYTES)), stored: false };
}

export function sealEntry(accountId: string, share: BackupShare, body: BackupEntryBody): string {
  const entry: BackupEntry = {
    v: BACKUP_ENTRY_VERSION,
    accountId,
    shareId: share.shareId,
    sealed: toBase64(encryptJson(fromHex(share.r), body)),
  };
  return JSON.stringify(entry);
}

export function parseEntry(data: string, accountId: string): BackupEntry | undefined {
  const entry = parseRecord(data);
  const isEntry =
    entry?.v === BACKUP_ENTRY_VERSION &&
    entry.accountId === accountId &&
    typeof entry.shareId === "string" &&
    typeof entry.sealed === "string";
  return isEntry ? (entry as unknown as BackupEntry) : undefined;
}

export function openEntry({ sealed }: BackupEntry, r: string): BackupEntryBody {
  const body = decryptJson(fromHex(r), fromBase64(sealed)) as Record<string, unknown>;
  return {
    keys: textsOf(body.keys),
    ...(typeof body.since === "number" && { since: body.since }),
    cloud: typeof body.cloud === "string" ? body.cloud : null,
    shares: textsOf(body.shares),
  };
}

export class BackupNotes {
  readonly #credentials: BackupCredentials;

  constructor(credentials: BackupCredentials) {
    this.#credentials = credentials;
  }

  async share(accountId: string): Promise<BackupShare | undefined> {
    const share = parseRecord(await this.#credentials.get(keyOf("share", accountId)));
    if (typeof share?.shareId !== "string" || typeof share.r !== "string") return undefined;
    const { shareId, r, stored, writtenAs } = share;
    return {
      shareId,
      r,
      stored: stored === true,
      ...(typeof writtenAs === "string" && { writtenAs }),
    };
  }

  async saveShare(accountId: string, share: BackupShare): Promise<void> {
    await this.#credentials.set(keyOf("share", accountId), JSON.stringify(share));
  }

  /** The newest share comes first. */
  async knownShares(accountId: string): Promise<string[]> {
    return textsOf(parseJson((await this.#credentials.get(keyOf("known", accountId))) ?? ""));
  }

  async saveKnownShares(accountId: string, shares: string[]): Promise<void> {
    await this.#credentials.set(keyOf("known", accountId), JSON.stringify(shares));
  }

  async snapshot(accountId: string): Promise<CloudSnapshotRecord | undefined> {
    const record = parseRecord(await this.#credentials.get(keyOf("snapshot", accountId)));
    if (typeof record?.at !== "string" || typeof record.covers !== "string") return undefined;
    if (!Array.isArray(record.marks)) return undefined;
    return {
      at: record.at,
      covers: record.covers,
      marks: record.marks as BackupMark[],
      missing: textsOf(record.missing),
      workspaces: textsOf(record.workspaces),
      confirmed: record.confirmed === true,
    };
  }

  async saveSnapshot(accountId: string, record: CloudSnapshotRecord): Promise<void> {
    await this.#credentials.set(keyOf("snapshot", accountId), JSON.stringify(record));
  }

  async forget(accountId: string): Promise<void> {
    for (const note of ["share", "known", "snapshot"] as const) {
      await this.#credentials.delete(keyOf(note, accountId));
    }
  }
}

function keyOf(note: "share" | "known" | "snapshot", accountId: string): string {
  return `platformBackup.${note}.${accountId}`;
}

function parseRecord(text: string | null | undefined): Record<string, unknown> | undefined {
  const value = parseJson(text ?? "");
  return isRecord(value) ? value : undefined;
}

function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];
}
