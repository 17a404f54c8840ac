// The engine's own database. It contains the CRDT state of every document, the changes that wait to
// be sent, and the position up to which the log was read. It is kept when the engine closes. Stamps
// make sure that it is only used for one log and one account, because its positions mean nothing in
// another log, and documents must never reach another account.
//
// The documents themselves are in another file, and a crash can come between two writes. If the
// store's copy of a document isn't made from the newest state, `behind` says from which one it is.
// Without this, the older copy would look like an edit that undoes what others have written.

import { createHash } from "node:crypto";
import { LongValues, sizeOf, type StoredBytes } from "../../store/long-values.ts";
import { resolveDatabase, type Sql, type SqlDriver, type SqlValue } from "../../store/sqlite.ts";
import type { Heads } from "../merging/crdt-shape.ts";
import { MARKS, type Lifetime, type Mark } from "./marks.ts";

// Two tables say to which collections a document belongs: `doc_membership` from which ones it was
// received, and `doc_cols` to which ones this engine sends its changes.
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS crdt_docs (
    doc_id TEXT PRIMARY KEY,
    state BLOB NOT NULL,
    is_deleted INTEGER NOT NULL DEFAULT 0
  );
  -- Those that no member of a shared workspace has. A deleted one of these stays private.
  CREATE TABLE IF NOT EXISTS never_shared (doc_id TEXT PRIMARY KEY);
  -- An earlier version has marked them with a 2.
  INSERT OR IGNORE INTO never_shared SELECT doc_id FROM crdt_docs WHERE is_deleted = 2;
  CREATE TABLE IF NOT EXISTS doc_digests (doc_id TEXT PRIMARY KEY, digest TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS outbox (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    doc_id TEXT NOT NULL,
    data BLOB NOT NULL
  );
  CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS collections_registry (
    collection_id TEXT PRIMARY KEY,
    rule TEXT,
    own INTEGER NOT NULL,
    role TEXT NOT NULL,
    ck BLOB NOT NULL
  );
  CREATE TABLE IF NOT EXISTS doc_keys (
    doc_id TEXT NOT NULL,
    gen INTEGER NOT NULL,
    dk BLOB NOT NULL,
    PRIMARY KEY (doc_id, gen)
  );
  CREATE TABLE IF NOT EXISTS doc_membership (
    doc_id TEXT NOT NULL,
    collection_id TEXT NOT NULL,
    -- The key that its owner gave the document when they took it out; 0 while it is there.
    out_since INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (doc_id, collection_id)
  );
  CREATE TABLE IF NOT EXISTS doc_cols (
    doc_id TEXT NOT NULL,
    collection_id TEXT NOT NULL,
    PRIMARY KEY (doc_id, collection_id)
  );
  CREATE TABLE IF NOT EXISTS dkwrap_emitted (
    doc_id TEXT NOT NULL,
    gen INTEGER NOT NULL,
    collection_id TEXT NOT NULL,
    PRIMARY KEY (doc_id, gen, collection_id)
  );
  CREATE TABLE IF NOT EXISTS collection_outbox (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    collection_id TEXT NOT NULL,
    data BLOB NOT NULL
  );
  CREATE TABLE IF NOT EXISTS parked (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    doc_id TEXT NOT NULL,
    gen INTEGER NOT NULL,
    data BLOB NOT NULL,
    collection_id TEXT NOT NULL,
    is_own INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS doc_key_spares (
    doc_id TEXT NOT NULL,
    gen INTEGER NOT NULL,
    dk BLOB NOT NULL
  );
  CREATE TABLE IF NOT EXISTS behind (doc_id TEXT PRIMARY KEY, heads TEXT, mark TEXT);
`;

/** The tables that can't be used without the vault key. */
const SEALED = [
  "outbox",
  "collection_outbox",
  "collections_registry",
  "doc_keys",
  "dkwrap_emitted",
  "doc_key_spares",
  "parked",
];

/** Forgets all documents if the database belongs to another key. Returns whether it does. */
export function forgetIfOtherKey(database: string | SqlDriver, vaultKey: Uint8Array): boolean {
  try {
    const store = new EngineStore(database);
    const isOther = store.getMeta("keyStamp") !== keyStampOf(vaultKey);
    if (isOther) store.forgetDocuments(store.stateIds());
    store.close();
    return isOther;
  } catch {
    // A damaged database counts as another key's.
    return true;
  }
}

/** Whether the database was last used with another key. */
export function hasOtherKey(database: string | SqlDriver, vaultKey: Uint8Array): boolean {
  try {
    const store = new EngineStore(database);
    const stamped = store.getMeta("keyStamp");
    store.close();
    return stamped !== undefined && stamped !== keyStampOf(vaultKey);
  } catch {
    return false;
  }
}

function keyStampOf(vaultKey: Uint8Array): string {
  return createHash("sha256").update("sync key").update(vaultKey).digest("hex");
}

/** Identifies the log to which a position belongs. */
export function partitionStamp(logName: string, owner?: string): string {
  return `${owner ?? ""}|${logName}`;
}

const BATCH_RECORDS = 200;

export interface WaitingRecord {
  id: number;
  bytes: number;
}

export interface OutboxRow {
  id: number;
  data: Uint8Array;
}

export class EngineStore {
  readonly #database: SqlDriver;
  readonly #long: LongValues;

  constructor(database: string | SqlDriver) {
    this.#database = resolveDatabase(database);
    // If a power cut removed the note that an edit was sent, the edit would be captured again and
    // appear twice.
    this.#database.exec("PRAGMA synchronous = FULL;");
    this.transaction(() => {
      this.#dropEarlierVersion();
      this.#database.exec(SCHEMA);
    });
    this.#long = new LongValues(this.#database, { crdt_docs: "state", outbox: "data" });
  }

  /** Deletes the database of an earlier version. All of it is also in the store or in the log. */
  #dropEarlierVersion(): void {
    const columns = this.all<{ name: string }>("SELECT name FROM pragma_table_info('crdt_docs')");
    if (columns.length === 0 || columns.some(({ name }) => name === "is_deleted")) return;
    for (const table of this.#tablesWith("")) this.#database.exec(`DROP TABLE ${table}`);
  }

  close(): void {
    this.#database.close();
  }

  transaction<T>(work: () => T): T {
    return this.#database.transaction(work);
  }

  /** For writes that a power cut may undo. Waiting for the disk would take longer than most. */
  quickTransaction<T>(work: () => T): T {
    if (this.#database.inTransaction) return this.transaction(work);
    this.#database.exec("PRAGMA synchronous = NORMAL;");
    try {
      return this.transaction(work);
    } finally {
      this.#database.exec("PRAGMA synchronous = FULL;");
    }
  }

  /** Waits until the disk has stored all quick transactions. */
  flush(): void {
    this.setMeta("flushed", "");
  }

  run(sql: Sql, ...values: SqlValue[]): number {
    return this.#database.run(sql, ...values).changes;
  }

  get<Row>(sql: Sql, ...values: SqlValue[]): Row | undefined {
    return this.#database.get<Row>(sql, ...values);
  }

  all<Row>(sql: Sql, ...values: SqlValue[]): Row[] {
    return this.#database.all<Row>(sql, ...values);
  }

  column<Value = string>(sql: Sql, ...values: SqlValue[]): Value[] {
    return this.#database.column(sql, ...values);
  }

  /** A database without a stamp gets that of the account that opens it. */
  enforceAccountStamp(accountId: string, earlierAccounts: string[] = []): void {
    const stamped = this.getMeta("accountId");
    if (stamped === accountId) return;
    this.transaction(() => {
      // Without the histories of the user's deleted account, two devices' edits couldn't be merged. What
      // is known of shares stays, too: the server may only have named another id.
      if (stamped !== undefined && earlierAccounts.includes(stamped)) this.#readAnew("log");
      else if (stamped !== undefined) this.clearLocalState();
      this.setMeta("accountId", accountId);
    });
  }

  /** Returns whether the documents go on in another log than before. */
  enforcePartitionStamp(logName: string, owner?: string): boolean {
    const stamp = partitionStamp(logName, owner);
    const stamped = this.getMeta("partition");
    if (stamped === stamp) return false;
    this.transaction(() => {
      if (stamped !== undefined) {
        this.#dropMarks("log");
        // The new log gets all histories later, and these contain what is waiting. If that went out
        // now, members could get a document that another device had deleted before the sharing.
        this.run("DELETE FROM outbox");
        this.run("INSERT OR IGNORE INTO never_shared SELECT doc_id FROM crdt_docs");
        if (!owner) this.setMeta("reemitAfter", "0");
      }
      this.setMeta("partition", stamp);
    });
    return stamped !== undefined;
  }

  /** Deletes what only an earlier vault key can open, and has all documents sent again. */
  enforceKeyStamp(vaultKey: Uint8Array, isKeyNew = false): void {
    const stamp = keyStampOf(vaultKey);
    const stamped = this.getMeta("keyStamp");
    if (stamped === stamp) return;
    this.transaction(() => {
      if (stamped !== undefined) {
        this.#beginNewLog();
        // If the key was made here, changes that the server has deleted don't matter. If it comes
        // from another device, they have to come with a complete copy.
        if (isKeyNew) this.setMeta("snapshotHydrated", "1");
      }
      this.setMeta("keyStamp", stamp);
    });
  }

  #beginNewLog(): void {
    for (const table of SEALED) this.run(`DELETE FROM ${table}`);
    // An empty name says that there are private words, which others don't get under a new key either.
    this.run`DELETE FROM doc_cols WHERE collection_id <> ''`;
    this.#readAnew("log", "key");
  }

  /** The log is another one, which has nothing yet of what is here. */
  #readAnew(...scopes: Lifetime[]): void {
    this.#dropMarks(...scopes);
    this.setMeta("reemitAfter", "0");
  }

  #dropMarks(...ended: Lifetime[]): void {
    for (const [name, lifetime] of Object.entries(MARKS)) {
      if (!ended.includes(lifetime)) continue;
      this.run`DELETE FROM meta WHERE key GLOB ${name.endsWith(":") ? `${name}*` : name}`;
    }
  }

  clearLocalState(): void {
    for (const table of this.#tablesWith("")) this.run(`DELETE FROM ${table}`);
  }

  /** `keepsOrigin` leaves whose they are, for as long as the store still has them. */
  forgetDocuments(ids: string[], { keepsOrigin = false } = {}): void {
    const origin = keepsOrigin ? ["doc_membership", "doc_cols"] : [];
    const tables = this.#tablesWith("doc_id").filter((table) => !origin.includes(table));
    this.transaction(() => {
      for (const id of ids) {
        for (const table of tables) this.run(`DELETE FROM ${table} WHERE doc_id = ?`, id);
      }
    });
  }

  #tablesWith(column: string): string[] {
    return this.column`SELECT name FROM sqlite_schema WHERE type = 'table'
      AND name NOT LIKE 'sqlite%' AND sql LIKE ${`%${column}%`}`;
  }

  getMeta(key: Mark): string | undefined {
    return this.column`SELECT value FROM meta WHERE key = ${key}`[0];
  }

  setMeta(key: Mark, value: string): void {
    this.run`INSERT OR REPLACE INTO meta (key, value) VALUES (${key}, ${value})`;
  }

  deleteMeta(key: Mark): void {
    this.run`DELETE FROM meta WHERE key = ${key}`;
  }

  /** The marks whose names begin like this, each with the rest of its name. */
  marksFrom(beginning: Mark): { rest: string; value: string }[] {
    return this.all`SELECT substr(key, ${beginning.length + 1}) AS rest, value FROM meta
      WHERE substr(key, 1, ${beginning.length}) = ${beginning} ORDER BY key`;
  }

  getCursor(key: Mark): number {
    return Number(this.getMeta(key) ?? 0);
  }

  setCursor(key: Mark, value: number): void {
    this.setMeta(key, String(value));
  }

  /** Writes large values in steps before their transaction, so that other work can run. */
  keepAhead(docId: string, values: Uint8Array[]): Promise<void> {
    return this.#long.keepAhead(docId, values);
  }

  /** Call this for what was deleted before the sharing. False if members have that id, too. */
  noteNeverShared(docId: string): boolean {
    this.run`INSERT OR IGNORE INTO never_shared SELECT ${docId}
      WHERE NOT EXISTS (SELECT 1 FROM crdt_docs WHERE doc_id = ${docId})`;
    return this.wasNeverShared(docId);
  }

  noteShared(docId: string): void {
    this.run`DELETE FROM never_shared WHERE doc_id = ${docId}`;
  }

  wasNeverShared(docId: string): boolean {
    return this.get`SELECT 1 FROM never_shared WHERE doc_id = ${docId}` !== undefined;
  }

  readState(docId: string): { state: Uint8Array; isDeleted: boolean } | undefined {
    const row = this.get<{ state: StoredBytes; is_deleted: number }>`
      SELECT state, is_deleted FROM crdt_docs WHERE doc_id = ${docId}`;
    return row && { state: this.#long.read(row.state), isDeleted: row.is_deleted > 0 };
  }

  /** The state as it is stored. This is different for every state, so it shows changes. */
  storedState(docId: string): StoredBytes | undefined {
    return this.column<StoredBytes>`SELECT state FROM crdt_docs WHERE doc_id = ${docId}`[0];
  }

  readInTurns(stored: StoredBytes): Promise<Uint8Array | undefined> {
    return this.#long.readInTurns(stored);
  }

  *states(): Generator<{ docId: string; state: Uint8Array }> {
    const rows = this.all<{ docId: string; state: StoredBytes }>(
      "SELECT doc_id AS docId, state FROM crdt_docs",
    );
    for (const { docId, state } of rows) yield { docId, state: this.#long.read(state) };
  }

  stateSize(docId: string): number {
    const sql = `SELECT ${sizeOf("state")} FROM crdt_docs WHERE doc_id = ?`;
    return this.column<number>(sql, docId)[0] ?? 0;
  }

  saveState(docId: string, state: Uint8Array, isDeleted: boolean): void {
    this.run`INSERT INTO crdt_docs (doc_id, state, is_deleted)
      VALUES (${docId}, ${this.#long.stored(docId, state)}, ${isDeleted ? 1 : 0})
      ON CONFLICT (doc_id) DO UPDATE SET state = excluded.state, is_deleted = excluded.is_deleted`;
  }

  isDeleted(docId: string): boolean {
    const row = this.get`SELECT 1 FROM crdt_docs WHERE doc_id = ${docId} AND is_deleted > 0`;
    return row !== undefined;
  }

  stateIds({ living = false } = {}): string[] {
    return this.column(`SELECT doc_id FROM crdt_docs ${living ? "WHERE is_deleted = 0" : ""}`);
  }

  readDigest(docId: string): string | undefined {
    return this.column`SELECT digest FROM doc_digests WHERE doc_id = ${docId}`[0];
  }

  writeDigest(docId: string, digest: string): void {
    this.run`INSERT OR REPLACE INTO doc_digests (doc_id, digest) VALUES (${docId}, ${digest})`;
  }

  clearDigest(docId: string): void {
    this.run`DELETE FROM doc_digests WHERE doc_id = ${docId}`;
  }

  /**
   * The version from which the store's copy was made. Empty if there is no copy, null if the
   * version is unknown, and undefined if the copy is up to date.
   */
  behind(docId: string): Heads | null | undefined {
    const [heads] = this.column<string | null>`SELECT heads FROM behind WHERE doc_id = ${docId}`;
    return heads == null ? heads : (JSON.parse(heads) as Heads);
  }

  setBehind(docId: string, heads: Heads | null): void {
    this.run`INSERT OR REPLACE INTO behind (doc_id, heads)
      VALUES (${docId}, ${heads && JSON.stringify(heads)})`;
  }

  /** Stores the mark of the write that will bring the store's copies up to date. */
  announceWrite(docIds: string[], mark: string): void {
    this.transaction(() => {
      for (const id of docIds) this.run`UPDATE behind SET mark = ${mark} WHERE doc_id = ${id}`;
    });
  }

  announcedWrite(docId: string): string | undefined {
    const [mark] = this.column<string | null>`SELECT mark FROM behind WHERE doc_id = ${docId}`;
    return mark ?? undefined;
  }

  clearBehind(docId: string): void {
    this.run`DELETE FROM behind WHERE doc_id = ${docId}`;
  }

  /** With `unknown`, this includes documents whose copy was never compared with the state. */
  behindIds({ unknown }: { unknown: boolean }): string[] {
    return this.column(`SELECT doc_id FROM behind ${unknown ? "" : "WHERE heads IS NOT NULL"}`);
  }

  queue(docId: string, data: Uint8Array): void {
    const stored = this.#long.stored(docId, data);
    this.run`INSERT INTO outbox (doc_id, data) VALUES (${docId}, ${stored})`;
  }

  queueForCollection(collectionId: string, data: Uint8Array): void {
    this.run`INSERT INTO collection_outbox (collection_id, data) VALUES (${collectionId}, ${data})`;
  }

  /** The queue for a collection's log or, without an id, for the partition's own. */
  outbox(collectionId?: string) {
    const isOwn = collectionId === undefined;
    const rows = isOwn ? "outbox WHERE true" : "collection_outbox WHERE collection_id = ?";
    const values = isOwn ? [] : [collectionId];
    return {
      next: (after: number) =>
        this.all<WaitingRecord>(
          `SELECT id, ${sizeOf("data")} AS bytes FROM ${rows} AND id > ?
           ORDER BY id LIMIT ${BATCH_RECORDS}`,
          ...values,
          after,
        ),
      read: async (first: number, last: number) => {
        const stored = this.all<{ id: number; data: StoredBytes }>(
          `SELECT id, data FROM ${rows} AND id BETWEEN ? AND ? ORDER BY id`,
          ...values,
          first,
          last,
        );
        const read: OutboxRow[] = [];
        for (const { id, data } of stored) {
          const bytes = await this.#long.readInTurns(data);
          if (bytes) read.push({ id, data: bytes });
        }
        return read;
      },
      remove: (first: number, last: number) =>
        this.run(`DELETE FROM ${rows} AND id BETWEEN ? AND ?`, ...values, first, last),
    };
  }

  count(table: "outbox" | "collection_outbox"): number {
    return this.column<number>(`SELECT count(*) FROM ${table}`)[0]!;
  }
}
