// Stores values of many megabytes, such as the sync state of a note with a picture. Reading or
// writing one in a single step would block everything else. So they are stored in parts in a table
// of their own, and their column only contains a name.

import { randomUUID } from "node:crypto";
import { nextTurn } from "../lib/async.ts";
import type { SqlDriver } from "./sqlite.ts";

/** The bytes themselves, or the name of a long value. */
export type StoredBytes = Uint8Array | string;

const LONG_BYTES = 500_000;
const PART_BYTES = 250_000;

export class LongValues {
  readonly #database: SqlDriver;
  /** Values that are already written but aren't named in their column yet, by owner. */
  readonly #ahead = new Map<string, Map<Uint8Array, string>>();

  /** `columns` names one column for each table. */
  constructor(database: SqlDriver, columns: Record<string, string>) {
    this.#database = database;
    const places = Object.entries(columns);
    const inUse = places.map(
      ([table, column]) => `SELECT ${column} FROM ${table} WHERE typeof(${column}) = 'text'`,
    );
    database.exec(`
      CREATE TABLE IF NOT EXISTS long_values (
        name TEXT NOT NULL,
        at INTEGER NOT NULL,
        part BLOB NOT NULL,
        PRIMARY KEY (name, at)
      );
      DELETE FROM long_values WHERE name NOT IN (${inUse.join(" UNION ALL ")});
      ${places.map(([table, column]) => deletingTriggers(table, column)).join("")}
    `);
  }

  /**
   * Writes long values in steps, before the transaction that needs them. Earlier ones of this owner
   * that were never used are deleted.
   */
  async keepAhead(owner: string, values: Uint8Array[]): Promise<void> {
    this.#drop(owner);
    const names = new Map<Uint8Array, string>();
    this.#ahead.set(owner, names);
    for (const value of values) {
      if (value.length < LONG_BYTES) continue;
      const name = randomUUID();
      for (let at = 0; at < value.length; at += PART_BYTES) {
        this.#database.run`INSERT INTO long_values
          VALUES (${name}, ${at}, ${value.subarray(at, at + PART_BYTES)})`;
        await nextTurn();
      }
      names.set(value, name);
    }
  }

  /** Returns what to write into the column. */
  stored(owner: string, value: Uint8Array): StoredBytes {
    const names = this.#ahead.get(owner);
    const name = names?.get(value);
    names?.delete(value);
    return name ?? value;
  }

  read(stored: StoredBytes): Uint8Array {
    return typeof stored === "string" ? Buffer.concat([...this.#partsOf(stored)]) : stored;
  }

  /** Undefined if the value was deleted in the meantime. */
  async readInTurns(stored: StoredBytes): Promise<Uint8Array | undefined> {
    if (typeof stored !== "string") return stored;
    const size = "SELECT sum(length(part)) FROM long_values WHERE name = ?";
    const [bytes] = this.#database.column<number | null>(size, stored);
    const whole = new Uint8Array(new SharedArrayBuffer(bytes ?? 0));
    let at = 0;
    for (const part of this.#partsOf(stored)) {
      whole.set(part, at);
      at += part.length;
      await nextTurn();
    }
    return at > 0 && at === bytes ? whole : undefined;
  }

  *#partsOf(name: string): Generator<Uint8Array> {
    const next = "SELECT part FROM long_values WHERE name = ? AND at = ?";
    for (let at = 0; ;) {
      const [part] = this.#database.column<Uint8Array>(next, name, at);
      if (!part) return;
      yield part;
      at += part.length;
    }
  }

  #drop(owner: string): void {
    for (const name of this.#ahead.get(owner)?.values() ?? []) {
      this.#database.run`DELETE FROM long_values WHERE name = ${name}`;
    }
    this.#ahead.delete(owner);
  }
}

/** SQL for the size of a column's value in bytes. */
export function sizeOf(column: string): string {
  return `iif(typeof(${column}) = 'text',
    (SELECT sum(length(part)) FROM long_values WHERE name = ${column}), length(${column}))`;
}

function deletingTriggers(table: string, column: string): string {
  const long = `WHEN typeof(old.${column}) = 'text'`;
  const go = `BEGIN DELETE FROM long_values WHERE name = old.${column}; END;`;
  return `
    CREATE TRIGGER IF NOT EXISTS ${table}_deleted AFTER DELETE ON ${table} ${long} ${go}
    CREATE TRIGGER IF NOT EXISTS ${table}_replaced AFTER UPDATE OF ${column} ON ${table}
      ${long} AND new.${column} IS NOT old.${column} ${go}`;
}
