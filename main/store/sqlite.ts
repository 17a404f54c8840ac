// Opens all SQLite databases, plain or encrypted. Prepared statements are kept, because preparing
// one takes longer than running most of them.

import { closeSync, existsSync, mkdirSync, openSync, readSync, renameSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import Database from "better-sqlite3-multiple-ciphers";

const DATABASE_SUFFIXES = ["", "-wal", "-shm"];
const PLAIN_HEADER = "SQLite format 3\0";

const opened = new Map<Database.Database, boolean>();

export type SqlValue = string | number | bigint | null | Uint8Array;

/**
 * A text with a "?" for each value, or a template. In a template, such as
 * run`DELETE FROM tasks WHERE id = ${id}`, the values stand where they belong and are bound too.
 */
export type Sql = string | TemplateStringsArray;

export interface SqlStatement {
  run(...values: SqlValue[]): SqlOutcome;
  get(...values: SqlValue[]): unknown;
  all(...values: SqlValue[]): unknown[];
  iterate(...values: SqlValue[]): Iterable<unknown>;
}

export interface SqlOutcome {
  changes: number;
  lastInsertRowid: number | bigint;
}

export interface SqlDriver {
  exec(sql: string): void;
  run(sql: Sql, ...values: SqlValue[]): SqlOutcome;
  get<Row>(sql: Sql, ...values: SqlValue[]): Row | undefined;
  all<Row>(sql: Sql, ...values: SqlValue[]): Row[];
  /** The values of a query for a single column. */
  column<Value = string>(sql: Sql, ...values: SqlValue[]): Value[];
  /** The same text gives the same statement, which can only be used for one iteration at a time. */
  prepare(sql: string): SqlStatement;
  /** Locks the database for writing. If a nested transaction throws, only that one is undone. */
  transaction<T>(work: () => T): T;
  /** When this is false, changes are committed and can be announced. */
  readonly inTransaction: boolean;
  loadExtension?(path: string): void;
  close(): void;
}

/** Creates the file and its folders if necessary. With a key of 32 bytes, it is encrypted. */
export function openDatabase(path: string, key?: Uint8Array): SqlDriver {
  if (path !== ":memory:") mkdirSync(dirname(path), { recursive: true });
  const database = new Database(path);
  try {
    if (key) database.pragma(`key="x'${Buffer.from(key).toString("hex")}'"`);
    // If the key is wrong, this is the first statement that fails.
    database.pragma("journal_mode = WAL");
    // With a write-ahead log, a power cut can only undo the last few writes, and never leaves half
    // of one.
    database.pragma("synchronous = NORMAL");
    database.pragma("busy_timeout = 5000");
    // Long lists are sorted in temporary files, which are never encrypted.
    if (key) database.pragma("temp_store = MEMORY");
  } catch (error) {
    database.close();
    throw error;
  }
  opened.set(database, key !== undefined);
  return driverOf(database);
}

/**
 * If the database is open here, the file isn't read. On Linux, closing it would end this process's
 * locks, and another program that opens the database could then delete the last writes.
 */
export function isEncrypted(path: string): boolean {
  const [, isUnderKey] = [...opened].find(([{ name }]) => name === path) ?? [];
  if (isUnderKey !== undefined) return isUnderKey;
  const file = openSync(path, "r");
  try {
    const header = Buffer.alloc(PLAIN_HEADER.length);
    readSync(file, header, 0, header.length, 0);
    return header.toString("latin1") !== PLAIN_HEADER;
  } finally {
    closeSync(file);
  }
}

/** If the store can't use the file, it is closed again. */
export function openStore<Store>(
  path: string,
  key: Uint8Array | undefined,
  open: (database: SqlDriver) => Store,
): Store {
  const database = openDatabase(path, key);
  try {
    return open(database);
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Whether the file is damaged or has another key. */
export function isDamage(error: unknown): boolean {
  const { code } = (error ?? {}) as { code?: unknown };
  return typeof code === "string" && /^SQLITE_(CORRUPT|NOTADB)/.test(code);
}

/** Renames an unreadable database, so that a new one can take its place. */
export function setDatabaseAside(path: string): void {
  const kept = `${path}.unreadable-${Date.now()}`;
  for (const suffix of DATABASE_SUFFIXES) {
    if (existsSync(path + suffix)) renameSync(path + suffix, kept + suffix);
  }
}

export function deleteDatabase(path: string): void {
  for (const suffix of DATABASE_SUFFIXES) rmSync(path + suffix, { force: true });
}

export function resolveDatabase(database: string | SqlDriver): SqlDriver {
  return typeof database === "string" ? openDatabase(database) : database;
}

function driverOf(database: Database.Database): SqlDriver {
  const statements = new Map<string, SqlStatement>();
  let depth = 0;
  const prepare = (sql: string) => {
    let statement = statements.get(sql);
    if (!statement) {
      statement = database.prepare(sql);
      statements.set(sql, statement);
    }
    return statement;
  };

  return {
    ...queriesWith(prepare),
    exec: (sql) => void database.exec(sql),
    prepare,
    transaction(work) {
      const name = `level_${depth}`;
      database.exec(depth === 0 ? "BEGIN IMMEDIATE" : `SAVEPOINT ${name}`);
      depth++;
      try {
        const result = work();
        database.exec(depth === 1 ? "COMMIT" : `RELEASE ${name}`);
        return result;
      } catch (error) {
        // SQLite itself ends the transaction on some errors, such as a full disk.
        if (database.inTransaction) {
          database.exec(depth === 1 ? "ROLLBACK" : `ROLLBACK TO ${name}; RELEASE ${name}`);
        }
        throw error;
      } finally {
        depth--;
      }
    },
    get inTransaction() {
      return depth > 0;
    },
    loadExtension: (path) => void database.loadExtension(path),
    close() {
      statements.clear();
      database.close();
      opened.delete(database);
    },
  };
}

export function queriesWith(
  prepare: SqlDriver["prepare"],
): Pick<SqlDriver, "run" | "get" | "all" | "column"> {
  const statement = (sql: Sql) => prepare(typeof sql === "string" ? sql : sql.join("?"));
  const all = <Row>(sql: Sql, ...values: SqlValue[]) => statement(sql).all(...values) as Row[];
  return {
    run: (sql, ...values) => statement(sql).run(...values),
    get: <Row>(sql: Sql, ...values: SqlValue[]) => statement(sql).get(...values) as Row | undefined,
    all,
    column: <Value>(sql: Sql, ...values: SqlValue[]) =>
      all<Record<string, Value>>(sql, ...values).map((row) => Object.values(row)[0]!),
  };
}

/** Quotes each word, so that no character in it counts as an operator. */
export function quoteFullText(words: string[]): string {
  return words
    .map((word) => word.replaceAll("\0", ""))
    .filter((word) => word !== "")
    .map((word) => `"${word.replaceAll('"', '""')}"`)
    .join(" ");
}
