// Keeps secrets in a small JSON file. One of them is the only key to the user's synced data, so no
// entry may ever be lost. The file is always replaced as a whole, and entries that can't be opened
// are kept, because the keychain may only be locked.

import type { SecretBox } from "../shell/types.ts";
import { readJson, writeJson } from "../lib/files.ts";

export interface CredentialStore {
  /** The secret; undefined if there is none or it can't be opened any more. */
  get(id: string): Promise<string | undefined>;
  set(id: string, secret: string): Promise<void>;
  delete(id: string): Promise<void>;
  /** False if `set` stores readable text. A store without this function counts as encrypting. */
  encryptsAtRest?(): boolean;
}

/** For keys that exist nowhere else, and that must really be gone when the user deletes them. */
export interface KeyStore extends CredentialStore {
  /**
   * All secrets with this id: the present one, and earlier ones that couldn't be opened when it
   * replaced them.
   */
  versions(id: string): Promise<StoredVersion[]>;
  /** Deletes every secret whose id begins with this prefix. */
  deleteUnder(prefix: string): Promise<void>;
}

export interface StoredVersion {
  /** The id to pass to `delete`. */
  id: string;
  /** Absent if it can't be opened, because the keychain is locked or was reset. */
  secret?: string;
}

interface SealedEntry {
  enc: boolean;
  /** The encrypted secret in base64, or the secret itself if `enc` is false. */
  value: string;
}

/**
 * Encrypts each secret with the keychain. On a machine without one, they are stored unencrypted in
 * a file that only its user can read.
 */
export class KeychainCredentialStore implements KeyStore {
  readonly #path: string;
  readonly #secrets: SecretBox;

  constructor(path: string, secrets: SecretBox) {
    this.#path = path;
    this.#secrets = secrets;
  }

  async get(id: string): Promise<string | undefined> {
    return this.#open(readEntries<SealedEntry>(this.#path)[id]);
  }

  async set(id: string, secret: string): Promise<void> {
    const entries = readEntries<SealedEntry>(this.#path);
    const old = entries[id];
    if (old && this.#open(old) === undefined) entries[`${id}.unreadable-${Date.now()}`] = old;

    const enc = this.#secrets.available();
    const bytes = enc ? this.#secrets.seal(secret) : Buffer.from(secret);
    entries[id] = { enc, value: Buffer.from(bytes).toString("base64") };
    writeEntries(this.#path, entries);
  }

  async delete(id: string): Promise<void> {
    deleteEntry(this.#path, id);
  }

  async versions(id: string): Promise<StoredVersion[]> {
    return versionsOf(readEntries<SealedEntry>(this.#path), id).map(([name, entry]) => {
      return { id: name, secret: this.#open(entry) };
    });
  }

  async deleteUnder(prefix: string): Promise<void> {
    deleteEntriesUnder(this.#path, prefix);
  }

  encryptsAtRest(): boolean {
    return this.#secrets.available() && this.#secrets.backend() !== "none";
  }

  #open(entry: SealedEntry | undefined): string | undefined {
    if (typeof entry?.value !== "string") return undefined;
    const bytes = Buffer.from(entry.value, "base64");
    if (!entry.enc) return bytes.toString("utf8");
    try {
      return this.#secrets.unseal(bytes);
    } catch {
      // It was encrypted on another machine, or the keychain is locked or was reset.
      return undefined;
    }
  }
}

/** Stores secrets unencrypted, for a host that runs without a desktop. */
export class FileCredentialStore implements KeyStore {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  async get(id: string): Promise<string | undefined> {
    const secret: unknown = readEntries(this.#path)[id];
    return typeof secret === "string" ? secret : undefined;
  }

  async set(id: string, secret: string): Promise<void> {
    writeEntries(this.#path, { ...readEntries(this.#path), [id]: secret });
  }

  async delete(id: string): Promise<void> {
    deleteEntry(this.#path, id);
  }

  async versions(id: string): Promise<StoredVersion[]> {
    return versionsOf(readEntries<string>(this.#path), id).map(([name, secret]) => {
      return { id: name, secret };
    });
  }

  async deleteUnder(prefix: string): Promise<void> {
    deleteEntriesUnder(this.#path, prefix);
  }

  encryptsAtRest(): boolean {
    return false;
  }
}

function versionsOf<Entry>(entries: Record<string, Entry>, id: string): [string, Entry][] {
  return Object.entries(entries).filter(
    ([name]) => name === id || name.startsWith(`${id}.unreadable-`),
  );
}

function deleteEntriesUnder(path: string, prefix: string): void {
  const entries = Object.entries(readEntries(path));
  const left = entries.filter(([name]) => !name.startsWith(prefix));
  if (left.length < entries.length) writeEntries(path, Object.fromEntries(left));
}

function deleteEntry(path: string, id: string): void {
  const entries = readEntries(path);
  delete entries[id];
  writeEntries(path, entries);
}

function readEntries<Entry = unknown>(path: string): Record<string, Entry> {
  const stored = readJson(path);
  const entries = stored && typeof stored === "object" && !Array.isArray(stored) ? stored : {};
  return { ...(entries as Record<string, Entry>) };
}

function writeEntries(path: string, entries: Record<string, unknown>): void {
  writeJson(path, entries, { mode: 0o600 });
}
