// The files of a workspace and the key they are under.
//
// A change of key must survive being killed at any moment, since a database under a key
// that nobody knows is lost. So the files are written anew beside the old ones, and
// only when all of them are whole does a journal say that the new ones count. From then
// on the change is carried through, at the next start if need be, and needs no key.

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
import { join } from "node:path";
import { errorText } from "../lib/errors.ts";
import { CONNECTIONS_FILE, McpConfigStore } from "../connections/config-store.ts";
import { readIfThere, readJson, writeFileAtomic, writeJson } from "../lib/files.ts";
import { isEncrypted, openDatabase, type SqlDriver } from "../store/sqlite.ts";
import { DRAFTS_FILE, FormDraftStore } from "./form-drafts.ts";
import { isLock, sameLock, settingsCipher, type WorkspaceLock } from "./workspace-lock.ts";

export const WORKSPACE_DBS = ["documents.db", "tasks.db", "search.db", "sync.db"];
export const SETTINGS_FILE = "settings.json";

/**
 * These files hold the lock that the databases here really have; the account's list may be ahead of
 * it. There are two, because without the lock the right password opens nothing.
 */
const LOCK_FILES = ["lock.json", "lock-copy.json"];
const JOURNAL_FILE = "rekey.json";
const NEW_FILES = "rekey";

/** The lock of the files. Undefined without databases, or when nothing says how to open them. */
export function lockOfFiles(folder: string): WorkspaceLock | null | undefined {
  const journal = readJournal(folder);
  if (journal) return journal.lock;
  const database = join(folder, "documents.db");
  if (!statSync(database, { throwIfNoEntry: false })?.size) return undefined;
  if (!isEncrypted(database)) return null;
  return notedLocks(folder).find((lock) => lock !== undefined);
}

/** To be called before the first file is written under the lock. */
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

export interface Rekeying {
  /** Absent when the files are not encrypted. */
  oldKey?: Uint8Array;
  newKey?: Uint8Array;
  newLock: WorkspaceLock | null;
  /** Called once the new files count, and again at the next start when that was cut short. */
  record: (lock: WorkspaceLock | null) => void;
}

/**
 * Puts every file of a workspace under another key, or none. Nobody may have them open. When it
 * throws, nothing has changed. Otherwise the new key counts, and `finishRekeying` completes what is
 * left.
 */
export function rekeyFolder(folder: string, rekeying: Rekeying): void {
  const { oldKey, newKey, newLock, record } = rekeying;
  const side = join(folder, NEW_FILES);
  finishRekeying(folder, record);

  try {
    mkdirSync(side);
    rekeySettings(folder, side, oldKey, newKey);
    rekeyConnections(folder, side, oldKey, newKey);
    rekeyDrafts(folder, side, oldKey, newKey);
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

/** Completes a change of key that was cut short; run before anything opens the files. */
export function finishRekeying(folder: string, record: Rekeying["record"]): void {
  const side = join(folder, NEW_FILES);
  const journal = readJournal(folder);

  if (journal) {
    for (const name of existsSync(side) ? readdirSync(side) : []) {
      // Leftovers of the old file would be taken for the new one's own.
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

/** Puts one database under another key, or none. */
function rekeyDatabase(path: string, oldKey?: Uint8Array, newKey?: Uint8Array): void {
  const driver = openDatabase(path, oldKey);
  try {
    leaveWal(driver);
    driver.exec(`PRAGMA rekey = ${newKey ? rawKey(newKey) : "''"}`);
  } finally {
    driver.close();
  }
  // Read it back with the key it should have now; a damaged copy must never count.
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

/** Brings everything into the one file, which works only when nobody else has it open. */
function leaveWal(driver: SqlDriver): void {
  const answer = driver.prepare("PRAGMA journal_mode = DELETE").get() as { journal_mode: string };
  if (answer.journal_mode !== "delete") throw new Error("A database of this workspace is in use.");
}

function rekeySettings(folder: string, side: string, oldKey?: Uint8Array, newKey?: Uint8Array) {
  const stored = readIfThere(join(folder, SETTINGS_FILE))?.toString("utf8");
  if (stored === undefined) return;
  let text: string;
  try {
    text = oldKey ? settingsCipher(oldKey).decrypt(stored) : stored;
  } catch {
    throw new Error(
      "The settings of this workspace cannot be read, so its password was left as it is.",
    );
  }
  const sealed = newKey ? settingsCipher(newKey).encrypt(text) : text;
  writeFileAtomic(join(side, SETTINGS_FILE), sealed);
}

function rekeyConnections(folder: string, side: string, oldKey?: Uint8Array, newKey?: Uint8Array) {
  if (!existsSync(join(folder, CONNECTIONS_FILE))) return;
  const storeIn = (place: string, key?: Uint8Array) =>
    new McpConfigStore(join(place, CONNECTIONS_FILE), key && settingsCipher(key));
  storeIn(side, newKey).replaceAll(storeIn(folder, oldKey).list());
}

function rekeyDrafts(folder: string, side: string, oldKey?: Uint8Array, newKey?: Uint8Array) {
  if (!existsSync(join(folder, DRAFTS_FILE))) return;
  const storeIn = (place: string, key?: Uint8Array) =>
    new FormDraftStore(place, key && settingsCipher(key));
  storeIn(side, newKey).replaceAll(storeIn(folder, oldKey).get());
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
