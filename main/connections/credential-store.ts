// Keeps secrets in a small JSON file. One of them is the only key to the user's synced data. So
// entries that can't be opened are kept, because the keychain may only be locked.

import { recordOf } from "../../shared/json.ts";
import { readJson, writeJson } from "../lib/files.ts";
import type { SecretBox } from "../shell/types.ts";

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
   * All secrets with this id: first the present one, then earlier ones that couldn't be opened when they were
   * replaced, the latest first.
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

/** A store in a JSON file. Each kind of store has its own form for the entries. */
abstract class CredentialFile<Entry> implements KeyStore {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  async get(id: string): Promise<string | undefined> {
    return this.open(this.#read()[id]);
  }

  async set(id: string, secret: string): Promise<void> {
    const entries = this.#read();
    const old = entries[id];
    if (old !== undefined && this.open(old) === undefined) {
      entries[`${id}.unreadable-${Date.now()}`] = old;
    }
    this.#write({ ...entries, [id]: this.seal(secret) });
  }

  async delete(id: string): Promise<void> {
    const { [id]: _, ...others } = this.#read();
    this.#write(others);
  }

  async versions(id: string): Promise<StoredVersion[]> {
    const entries = this.#read();
    const aside = Object.keys(entries).filter((name) => name.startsWith(`${id}.unreadable-`));
    return [id, ...aside.sort().reverse()]
      .filter((name) => name in entries)
      .map((name) => ({ id: name, secret: this.open(entries[name]) }));
  }

  async deleteUnder(prefix: string): Promise<void> {
    const entries = Object.entries(this.#read());
    const others = entries.filter(([name]) => !name.startsWith(prefix));
    if (others.length < entries.length) this.#write(Object.fromEntries(others));
  }

  abstract encryptsAtRest(): boolean;
  protected abstract seal(secret: string): Entry;
  protected abstract open(entry: unknown): string | undefined;

  #read(): Record<string, unknown> {
    return recordOf(readJson(this.#path));
  }

  #write(entries: Record<string, unknown>): void {
    writeJson(this.#path, entries, { mode: 0o600 });
  }
}

interface SealedEntry {
  enc: boolean;
  /** The secret in base64, encrypted if `enc` is true. */
  value: string;
}

/**
 * Encrypts each secret with the keychain. On a machine without one, they are stored unencrypted in
 * a file that only its user can read.
 */
export class KeychainCredentialStore extends CredentialFile<SealedEntry> {
  readonly #secrets: SecretBox;

  constructor(path: string, secrets: SecretBox) {
    super(path);
    this.#secrets = secrets;
  }

  encryptsAtRest(): boolean {
    return this.#secrets.available();
  }

  protected seal(secret: string): SealedEntry {
    const enc = this.#secrets.available();
    const bytes = enc ? this.#secrets.seal(secret) : Buffer.from(secret);
    return { enc, value: Buffer.from(bytes).toString("base64") };
  }

  protected open(entry: unknown): string | undefined {
    const { enc, value } = recordOf(entry);
    if (typeof value !== "string") return undefined;
    const bytes = Buffer.from(value, "base64");
    if (!enc) return bytes.toString("utf8");
    try {
      return this.#secrets.unseal(bytes);
    } catch {
      // It was encrypted on another machine, or the keychain is locked or was reset.
      return undefined;
    }
  }
}

/** Stores secrets unencrypted, for a host that runs without a desktop. */
export class FileCredentialStore extends CredentialFile<string> {
  encryptsAtRest(): boolean {
    return false;
  }

  protected seal(secret: string): string {
    return secret;
  }

  protected open(entry: unknown): string | undefined {
    return typeof entry === "string" ? entry : undefined;
  }
}
