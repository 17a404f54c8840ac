// The files of a workspace and the key that encrypts them.
//
// A change of key may be interrupted at any moment, and a database whose key nobody knows is lost. So
// new files are written beside the old ones. When all are complete, a journal says that the new ones
// count. After that, the change can be completed at the next start, and needs no key.

import {
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
} from "node:fs";
import { basename, join } from "node:path";
import { errorText } from "../lib/errors.ts";
import { CONNECTIONS_FILE } from "../connections/config-store.ts";
import { SealedFile } from "../crypto/sealed-file.ts";
import { readJson, writeJson } from "../lib/files.ts";
import { isEncrypted, openDatabase, type SqlDriver } from "../store/sqlite.ts";
import { DRAFTS_FILE } from "./form-drafts.ts";
import { isLock, sameLock, settingsCipher, type WorkspaceLock } from "./workspace-lock.ts";

export const WORKSPACE_DBS = ["documents.db", "tasks.db", "search.db", "sync.db"];
export const SETTINGS_FILE = "settings.json";

/**
 * The lock that the databases here really have, while the list may already have a newer one. There
 * are two copies, because without the lock even the right password opens nothing.
 */
const LOCK_FILES = ["lock.json", "lock-copy.json"];
const JOURNAL_FILE = "rekey.json";
const NEW_FILES = "rekey";

/** Null if the files aren't encrypted; undefined if there are none, or if their lock is lost. */
export function lockOfFiles(folder: string): WorkspaceLock | null | undefined {
  const journal = readJournal(folder);
  if (journal) return journal.lock;
  const database = join(folder, "documents.db");
  if (!statSync(database, { throwIfNoEntry: false })?.size) return undefined;
  if (!isEncrypted(database)) return null;
  return notedLocks(folder).find((lock) => lock !== undefined);
}

/** Call this before writing the first file with this lock. */
export function noteLock(folder: string, lock: WorkspaceLock | null): void {
  const noted = notedLocks(folder);
  for (const [at, name] of LOCK_FILES.entries()) {
    const file = join(folder, name);
    if (!lock) rmSync(file, { force: true });
    else if (!noted[at] || !sameLock(noted[at], lock)) writeJson(file, lock, { mode: 0o600 });
  }
}

function notedLocks(folder: string): (WorkspaceLock | undefined)[] {
  return LOCK_FILES.map((name) => {
    const lock = readJson(join(folder, name));
    return isLock(lock) ? lock : undefined;
  });
}

interface Rekeying {
  /** Absent if the files aren't encrypted. */
  oldKey?: Uint8Array;
  newKey?: Uint8Array;
  newLock: WorkspaceLock | null;
  /** Called when the new files count, and again at the next start if that was interrupted. */
  record: (lock: WorkspaceLock | null) => void;
}

/**
 * Encrypts all files of a workspace with another key, or decrypts them. Nobody may have them open. If
 * this throws, nothing has changed.
 */
export function rekeyFolder(folder: string, rekeying: Rekeying): void {
  const { oldKey, newKey, newLock, record } = rekeying;
  const side = join(folder, NEW_FILES);
  finishRekeying(folder, record);

  try {
    mkdirSync(side);
    for (const name of [SETTINGS_FILE, CONNECTIONS_FILE, DRAFTS_FILE]) {
      rekeyText(join(folder, name), join(side, name), oldKey, newKey);
    }
    for (const name of WORKSPACE_DBS.filter((name) => existsSync(join(folder, name)))) {
      copyClosedDatabase(join(folder, name), join(side, name), oldKey);
      rekeyDatabase(join(side, name), oldKey, newKey);
    }
    writeJson(join(folder, JOURNAL_FILE), { lock: newLock }, { mode: 0o600 });
  } catch (error) {
    rmSync(side, { recursive: true, force: true });
    throw error;
  }
  try {
    finishRekeying(folder, record);
  } catch (error) {
    console.error(`[account] a change of password is not finished yet: ${errorText(error)}`);
  }
}

/** Completes an interrupted change of key. Call this before anything opens the files. */
export function finishRekeying(folder: string, record: Rekeying["record"]): void {
  const side = join(folder, NEW_FILES);
  const journal = readJournal(folder);

  if (journal) {
    for (const name of existsSync(side) ? readdirSync(side) : []) {
      // The database would take these old files for its own.
      for (const suffix of ["-wal", "-shm"]) rmSync(join(folder, name + suffix), { force: true });
      renameSync(join(side, name), join(folder, name));
    }
    noteLock(folder, journal.lock);
    record(journal.lock);
    rmSync(join(folder, JOURNAL_FILE));
  }
  rmSync(side, { recursive: true, force: true });
}

function readJournal(folder: string): { lock: WorkspaceLock | null } | undefined {
  return readJson(join(folder, JOURNAL_FILE)) as { lock: WorkspaceLock | null } | undefined;
}

function rekeyDatabase(path: string, oldKey?: Uint8Array, newKey?: Uint8Array): void {
  const driver = openDatabase(path, oldKey);
  try {
    leaveWal(driver);
    driver.exec(`PRAGMA rekey = ${newKey ? rawKey(newKey) : "''"}`);
  } finally {
    driver.close();
  }
  // Read it with the new key, since a damaged copy must never count.
  const rekeyed = openDatabase(path, newKey);
  try {
    rekeyed.prepare("SELECT count(*) FROM sqlite_schema").get();
    leaveWal(rekeyed);
  } finally {
    rekeyed.close();
  }
  flush(path);
}

function copyClosedDatabase(from: string, to: string, key?: Uint8Array): void {
  const driver = openDatabase(from, key);
  try {
    leaveWal(driver);
  } finally {
    driver.close();
  }
  copyFileSync(from, to);
}

/** Moves everything into the one file. This only works if nobody else has the database open. */
function leaveWal(driver: SqlDriver): void {
  const answer = driver.prepare("PRAGMA journal_mode = DELETE").get() as { journal_mode: string };
  if (answer.journal_mode !== "delete") throw new Error("A database of this workspace is in use.");
}

function rekeyText(from: string, to: string, oldKey?: Uint8Array, newKey?: Uint8Array): void {
  let text: string | undefined;
  try {
    text = new SealedFile(from, oldKey && settingsCipher(oldKey)).read();
  } catch {
    // The other files begin empty when they can't be read, whatever their key.
    if (basename(from) !== SETTINGS_FILE) return;
    throw new Error(
      "The settings of this workspace cannot be read, so its password was left as it is.",
    );
  }
  if (text !== undefined) new SealedFile(to, newKey && settingsCipher(newKey)).write(text);
}

function rawKey(key: Uint8Array): string {
  return `"x'${Buffer.from(key).toString("hex")}'"`;
}

function flush(path: string): void {
  const file = openSync(path, "r+");
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
