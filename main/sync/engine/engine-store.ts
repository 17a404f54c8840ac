// The engine's own database: the CRDT state of every document, what waits to be sent, and how far
// the log was read. It outlives engines. Stamps keep foreign state out: positions mean something in
// one log only, and another account's documents must never get here.
//
// The documents themselves are in another file, and a crash can come between the two. `behind` says
// from which state the store's copy was made, while that is not the newest. Without it, an older
// copy would look like an edit that takes back what others wrote.

import { createHash } from "node:crypto";
import { LongValues, sizeOf, type StoredBytes } from "../../store/long-values.ts";
import { resolveDatabase, type SqlDriver, type SqlValue } from "../../store/sqlite.ts";
import type { Heads } from "../merging/crdt-shape.ts";
import { MARKS, type Lifetime, type Mark } from "./marks.ts";

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS crdt_docs (
    doc_id TEXT PRIMARY KEY,
    state BLOB NOT NULL,
    is_deleted INTEGER NOT NULL DEFAULT 0
  );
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

/** What is sealed under the vault key, or of no use without that. */
const SEALED = [
  "outbox",
  "collection_outbox",
  "collections_registry",
  "doc_keys",
  "doc_cols",
  "dkwrap_emitted",
  "doc_key_spares",
  "parked",
];

/** Names the log that a read position belongs to. */
export function partitionStamp(workspaceId: string, owner?: string): string {
  return `${owner ?? ""}|${workspaceId}`;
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

export interface PartitionIdentity {
  workspaceId: string;
  owner?: string;
  carriesCopy?: boolean;
}

export class EngineStore {
  readonly #database: SqlDriver;
  readonly #long: LongValues;

  constructor(database: string | SqlDriver) {
    this.#database = resolveDatabase(database);
    // After a power cut, an edit that was sent and forgotten would be captured again, and count
    // twice.
    this.#database.exec("PRAGMA synchronous = FULL;");
    this.transaction(() => {
      this.#dropOtherMake();
      this.#database.exec(SCHEMA);
    });
    this.#long = new LongValues(this.#database, { crdt_docs: "state", outbox: "data" });
  }

  /**
   * The database of an old profile may have fewer columns. The documents are in the store and the
   * rest is in the log, so both are read again.
   */
  #dropOtherMake(): void {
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

  /**
   * A transaction that a power cut may undo. Waiting for the disk takes longer than most of what is
   * written.
   */
  quickTransaction<T>(work: () => T): T {
    if (this.#database.inTransaction) return this.transaction(work);
    this.#database.exec("PRAGMA synchronous = NORMAL;");
    try {
      return this.transaction(work);
    } finally {
      this.#database.exec("PRAGMA synchronous = FULL;");
    }
  }

  /** Waits until all quick transactions are safe. */
  flush(): void {
    this.setMeta("flushed", "");
  }

  run(sql: string, ...values: SqlValue[]): number {
    return this.#database.run(sql, ...values).changes;
  }

  get<Row>(sql: string, ...values: SqlValue[]): Row | undefined {
    return this.#database.get<Row>(sql, ...values);
  }

  all<Row>(sql: string, ...values: SqlValue[]): Row[] {
    return this.#database.all<Row>(sql, ...values);
  }

  column<Value = string>(sql: string, ...values: SqlValue[]): Value[] {
    return this.#database.column(sql, ...values);
  }

  // Stamps

  /** A database without a stamp belongs to the account that opens it. */
  enforceAccountStamp(accountId: string, earlierAccounts: string[] = []): void {
    const stamped = this.getMeta("accountId");
    if (stamped === accountId) return;
    this.transaction(() => {
      // The user's erased account wrote these histories. Without them, edits of two devices could
      // not be merged.
      if (stamped !== undefined && earlierAccounts.includes(stamped)) this.#beginNewLog();
      else if (stamped !== undefined) this.clearLocalState();
      this.setMeta("accountId", accountId);
    });
  }

  enforcePartitionStamp({ workspaceId, owner, carriesCopy }: PartitionIdentity): void {
    const stamp = partitionStamp(workspaceId, owner);
    const stamped = this.getMeta("partition");
    if (stamped === stamp) return;
    this.transaction(() => {
      if (stamped !== undefined) {
        this.#dropMarks("log");
        if (!owner || carriesCopy) this.setMeta("reemitAfter", "0");
      }
      this.setMeta("partition", stamp);
    });
  }

  /**
   * Nobody can open what is sealed under an earlier vault key. It is dropped, and the documents,
   * which are all here, are sent again.
   */
  enforceKeyStamp(vaultKey: Uint8Array, isKeyNew = false): void {
    const stamp = createHash("sha256").update("sync key").update(vaultKey).digest("hex");
    const stamped = this.getMeta("keyStamp");
    if (stamped === stamp) return;
    this.transaction(() => {
      if (stamped !== undefined) {
        this.#beginNewLog();
        // With a key made here, nothing that the server has dropped is of use. With one from
        // another device, a whole copy must bring it.
        if (isKeyNew) this.setMeta("snapshotHydrated", "1");
      }
      this.setMeta("keyStamp", stamp);
    });
  }

  #beginNewLog(): void {
    for (const table of SEALED) this.run(`DELETE FROM ${table}`);
    this.#dropMarks("log", "key");
    this.setMeta("reemitAfter", "0");
  }

  #dropMarks(...ended: Lifetime[]): void {
    for (const [name, lifetime] of Object.entries(MARKS)) {
      if (!ended.includes(lifetime)) continue;
      this.run("DELETE FROM meta WHERE key GLOB ?", name.endsWith(":") ? `${name}*` : name);
    }
  }

  clearLocalState(): void {
    for (const table of this.#tablesWith("")) this.run(`DELETE FROM ${table}`);
  }

  /** Forgets everything that is known of the documents. */
  forgetDocuments(ids: string[]): void {
    const tables = this.#tablesWith("doc_id");
    this.transaction(() => {
      for (const id of ids) {
        for (const table of tables) this.run(`DELETE FROM ${table} WHERE doc_id = ?`, id);
      }
    });
  }

  #tablesWith(column: string): string[] {
    return this.column(
      "SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite%' AND sql LIKE ?",
      `%${column}%`,
    );
  }

  // Marks

  getMeta(key: Mark): string | undefined {
    return this.column("SELECT value FROM meta WHERE key = ?", key)[0];
  }

  setMeta(key: Mark, value: string): void {
    this.run("INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)", key, value);
  }

  deleteMeta(key: Mark): void {
    this.run("DELETE FROM meta WHERE key = ?", key);
  }

  /** Marks whose names begin like this, each by the rest of its name. */
  marksFrom(beginning: Mark): { rest: string; value: string }[] {
    return this.all(
      "SELECT substr(key, ?) AS rest, value FROM meta WHERE substr(key, 1, ?) = ? ORDER BY key",
      beginning.length + 1,
      beginning.length,
      beginning,
    );
  }

  getCursor(key: Mark): number {
    return Number(this.getMeta(key) ?? 0);
  }

  setCursor(key: Mark, value: number): void {
    this.setMeta(key, String(value));
  }

  // Documents

  /** Writes large values in small steps ahead of their transaction, so that nobody has to wait. */
  keepAhead(docId: string, values: Uint8Array[]): Promise<void> {
    return this.#long.keepAhead(docId, values);
  }

  readState(docId: string): { state: Uint8Array; isDeleted: boolean } | undefined {
    const row = this.get<{ state: StoredBytes; is_deleted: number }>(
      "SELECT state, is_deleted FROM crdt_docs WHERE doc_id = ?",
      docId,
    );
    return row && { state: this.#long.read(row.state), isDeleted: row.is_deleted === 1 };
  }

  /** The state as it is stored. No two states are stored alike, so this shows a change. */
  storedState(docId: string): StoredBytes | undefined {
    const sql = "SELECT state FROM crdt_docs WHERE doc_id = ?";
    return this.column<StoredBytes>(sql, docId)[0];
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
    this.run(
      `INSERT INTO crdt_docs (doc_id, state, is_deleted) VALUES (?, ?, ?)
       ON CONFLICT (doc_id) DO UPDATE SET
         state = excluded.state, is_deleted = excluded.is_deleted`,
      docId,
      this.#long.stored(docId, state),
      isDeleted ? 1 : 0,
    );
  }

  isDeleted(docId: string): boolean {
    return (
      this.get("SELECT 1 FROM crdt_docs WHERE doc_id = ? AND is_deleted = 1", docId) !== undefined
    );
  }

  stateIds({ living = false } = {}): string[] {
    return this.column(`SELECT doc_id FROM crdt_docs ${living ? "WHERE is_deleted = 0" : ""}`);
  }

  readDigest(docId: string): string | undefined {
    return this.column("SELECT digest FROM doc_digests WHERE doc_id = ?", docId)[0];
  }

  writeDigest(docId: string, digest: string): void {
    this.run("INSERT OR REPLACE INTO doc_digests (doc_id, digest) VALUES (?, ?)", docId, digest);
  }

  clearDigest(docId: string): void {
    this.run("DELETE FROM doc_digests WHERE doc_id = ?", docId);
  }

  // Documents whose copy in the store is not the newest state

  /**
   * What the store's copy was made from, while that is not the newest state: an empty list when
   * there is no copy, null when nobody knows. Undefined when the copy is up to date.
   */
  behind(docId: string): Heads | null | undefined {
    const sql = "SELECT heads FROM behind WHERE doc_id = ?";
    const [heads] = this.column<string | null>(sql, docId);
    return heads == null ? heads : (JSON.parse(heads) as Heads);
  }

  setBehind(docId: string, heads: Heads | null): void {
    this.run(
      "INSERT OR REPLACE INTO behind (doc_id, heads) VALUES (?, ?)",
      docId,
      heads && JSON.stringify(heads),
    );
  }

  /** Names the write that is about to bring the store's copy up to date. */
  announceWrite(docIds: string[], mark: string): void {
    this.transaction(() => {
      for (const id of docIds) this.run("UPDATE behind SET mark = ? WHERE doc_id = ?", mark, id);
    });
  }

  announcedWrite(docId: string): string | undefined {
    const sql = "SELECT mark FROM behind WHERE doc_id = ?";
    return this.column<string | null>(sql, docId)[0] ?? undefined;
  }

  clearBehind(docId: string): void {
    this.run("DELETE FROM behind WHERE doc_id = ?", docId);
  }

  /** With `unknown`, also those whose copy was never compared with the state. */
  behindIds({ unknown }: { unknown: boolean }): string[] {
    return this.column(`SELECT doc_id FROM behind ${unknown ? "" : "WHERE heads IS NOT NULL"}`);
  }

  // Outboxes

  queue(docId: string, data: Uint8Array): void {
    const stored = this.#long.stored(docId, data);
    this.run("INSERT INTO outbox (doc_id, data) VALUES (?, ?)", docId, stored);
  }

  queueForCollection(collectionId: string, data: Uint8Array): void {
    this.run(
      "INSERT INTO collection_outbox (collection_id, data) VALUES (?, ?)",
      collectionId,
      data,
    );
  }

  /** What waits for a collection's log or, without an id, for the partition's own. */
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
