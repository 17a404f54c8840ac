// Stores changes for a workspace that is locked or was never opened here. The server may delete
// what this device has read. So the encrypted records are kept in a file beside the workspace until
// its engine merges them.
//
// They continue an earlier reading. An engine that hasn't read up to their beginning has to read
// the log itself, or it would miss the records in between.
//
// What the members of a shared workspace write is stored under the account's own key. Somebody who
// is no longer a member keeps a copy, but the server doesn't give them the members' keys any more.

import { decrypt, decryptJson, encrypt } from "../../crypto/envelope.ts";
import { resolveDatabase, type SqlDriver } from "../../store/sqlite.ts";
import type { ChangePage, RemoteChange, SyncTransport } from "../client/transport.ts";
import { epochKeys, type EpochKeys } from "../engine/apply.ts";
import { partitionStamp } from "../engine/engine-store.ts";
import { isOtherLog } from "../engine/log-reading.ts";
import type { ParkedMark } from "../engine/marks.ts";
import {
  PARKED_EPOCH,
  type ParkedChanges,
  type ReadPosition,
  type SharedPartition,
} from "../engine/types.ts";

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS pending_changes (
    seq INTEGER PRIMARY KEY,
    device_id TEXT NOT NULL,
    data BLOB NOT NULL
  );
  CREATE TABLE IF NOT EXISTS pending_meta (key TEXT PRIMARY KEY, value INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS pending_partition (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    stamp TEXT NOT NULL
  );
`;

interface PendingRow {
  seq: number;
  device_id: string;
  data: Uint8Array;
  key_epoch: number | null;
}

export class PendingChangeStore implements ParkedChanges {
  readonly #db: SqlDriver;

  constructor(database: string | SqlDriver) {
    this.#db = resolveDatabase(database);
    this.#db.exec(SCHEMA);
    const columns = this.#db.column("SELECT name FROM pragma_table_info('pending_changes')");
    if (!columns.includes("key_epoch")) {
      this.#db.exec("ALTER TABLE pending_changes ADD COLUMN key_epoch INTEGER");
    }
  }

  /**
   * Call this before reading. If the store belongs to another log, its positions mean nothing here,
   * and its records are deleted. Those from somebody else's workspace stay, because it is a private
   * copy now. Returns whether the store belonged to another log.
   */
  adoptPartition(stamp: string): boolean {
    const [stored] = this.#db.column("SELECT stamp FROM pending_partition");
    if (stored === stamp) return false;
    this.#db.transaction(() => {
      if (stored?.startsWith("|")) this.#db.exec("DELETE FROM pending_changes");
      if (stored !== undefined) this.beginAnew({ floor: 0 });
      // No log of this account has the copy of somebody else's workspace before it is unlocked.
      if (stored && !stored.startsWith("|")) this.#noteOnlyCopy();
      this.#db.run`INSERT OR REPLACE INTO pending_partition VALUES (1, ${stamp})`;
    });
    return stored !== undefined;
  }

  /** Continues where the workspace's own engine stopped, as older records may be gone. */
  continueFrom({ cursor, ownUntil, head }: ReadPosition): void {
    if (cursor === 0) {
      // The engine has merged nothing yet, or has lost its database. So reading starts from the
      // beginning and includes this device's own changes. The server could give others this time, so
      // what is here gets numbers that no other record has.
      this.beginAnew({ floor: 0 });
      return;
    }
    this.#db.transaction(() => {
      const reachesParked = cursor >= this.heldAfter();
      this.#db.run`DELETE FROM pending_changes WHERE seq BETWEEN 1 AND ${cursor}`;
      // Later records stay. If they are read again, they are only replaced.
      this.#setMeta("cursor", reachesParked ? Math.max(cursor, this.cursor()) : cursor);
      this.#setMeta("heldAfter", cursor);
      this.#setMeta("ownUntil", ownUntil);
      this.#setMeta("head", head ?? null);
    });
  }

  /**
   * The server was restored from a backup, and its records have other numbers. This device may be
   * the only one that still has the earlier ones, so they stay, numbered below the new log. Those that
   * an earlier version has stored under members' keys don't, as these may be gone.
   */
  beginAnew({ floor }: Pick<ChangePage, "floor">): void {
    this.#db.transaction(() => {
      this.#db.run`DELETE FROM pending_changes WHERE key_epoch <> ${PARKED_EPOCH}`;
      const [last] = this.#db.column<number>("SELECT max(0, max(seq)) FROM pending_changes");
      this.#db.run`UPDATE pending_changes SET seq = seq - ${last!}`;
      this.#setMeta("ownUntil", null);
      this.#setMeta("head", null);
      this.#setMeta("heldAfter", floor);
      this.#setMeta("cursor", floor);
    });
  }

  /** Another key of the account couldn't open these, and its log doesn't have them. */
  changeKey(before: Uint8Array, after: Uint8Array): void {
    const [stamp] = this.#db.column("SELECT stamp FROM pending_partition");
    const keys = new Map([[PARKED_EPOCH, before]]);
    this.#db.transaction(() => {
      for (const change of this.list()) {
        const [own] = asOwn({ ...change, keyEpoch: PARKED_EPOCH }, keys, after);
        const isFromMember = change.keyEpoch !== undefined;
        // The server could have mixed in what belongs to another workspace.
        if (!own || !(isFromMember || stampOf(own, after) === stamp)) continue;
        this.#db.run`UPDATE pending_changes SET data = ${own.data}, key_epoch = ${PARKED_EPOCH}
          WHERE seq = ${own.seq}`;
      }
      this.beginAnew({ floor: 0 });
      this.#noteOnlyCopy();
      this.#db.exec("DELETE FROM pending_partition");
    });
  }

  #noteOnlyCopy(): void {
    this.setUnsent(Math.max(1, this.unsent()));
  }

  /** Continues after a copy that is stored beside this file. */
  continueAfterCopy(upToSeq: number): void {
    if (upToSeq <= this.cursor()) return;
    this.#db.transaction(() => {
      this.#setMeta("cursor", upToSeq);
      this.#setMeta("heldAfter", upToSeq);
    });
  }

  cursor(): number {
    return this.#meta("cursor") ?? 0;
  }

  /** The position after which records are stored. If it was never noted, none count. */
  heldAfter(): number {
    return this.#meta("heldAfter") ?? this.cursor();
  }

  /** Up to here, this device's own changes are read as well. */
  ownUntil(): number | null {
    return this.#meta("ownUntil") ?? null;
  }

  head(): string | undefined {
    return this.#meta<string>("head");
  }

  keepHead({ head }: ChangePage): void {
    if (head !== this.head()) this.#setMeta("head", head ?? null);
  }

  setOwnUntil(seq: number): void {
    this.#setMeta("ownUntil", seq);
  }

  /** How many unsent edits are in the workspace's own database, which is closed. */
  unsent(): number {
    return this.#meta("unsent") ?? 0;
  }

  setUnsent(count: number): void {
    if (count !== this.unsent()) this.#setMeta("unsent", count);
  }

  /** In one transaction. If the position moved without its records, these would be lost. */
  stage(changes: RemoteChange[], cursor: number): void {
    this.#db.transaction(() => {
      this.#setMeta("heldAfter", this.heldAfter());
      for (const { seq, deviceId, data, keyEpoch = null } of changes) {
        this.#db.run`INSERT OR REPLACE INTO pending_changes (seq, device_id, data, key_epoch)
          VALUES (${seq}, ${deviceId}, ${data}, ${keyEpoch})`;
      }
      this.#setMeta("cursor", cursor);
    });
  }

  list(): RemoteChange[] {
    const rows = this.#db.all<PendingRow>("SELECT * FROM pending_changes ORDER BY seq");
    return rows.map(({ seq, device_id: deviceId, data, key_epoch: epoch }) => {
      const change = { seq, deviceId, data: new Uint8Array(data) };
      return epoch === null ? change : { ...change, keyEpoch: epoch };
    });
  }

  hasKeyedChanges(): boolean {
    const keyed = this.#db.get`SELECT 1 FROM pending_changes WHERE key_epoch <> ${PARKED_EPOCH}`;
    return keyed !== undefined;
  }

  count(): number {
    return this.#db.column<number>("SELECT count(*) FROM pending_changes")[0]!;
  }

  clearUpTo(seq: number): void {
    this.#db.transaction(() => {
      this.#setMeta("heldAfter", Math.max(this.heldAfter(), seq));
      this.#db.run`DELETE FROM pending_changes WHERE seq <= ${seq}`;
    });
  }

  close(): void {
    this.#db.close();
  }

  #meta<Value = number>(key: ParkedMark): Value | undefined {
    return this.#db.column<Value>`SELECT value FROM pending_meta WHERE key = ${key}`[0];
  }

  #setMeta(key: ParkedMark, value: number | string | null): void {
    if (value === null) this.#db.run`DELETE FROM pending_meta WHERE key = ${key}`;
    else this.#db.run`INSERT OR REPLACE INTO pending_meta VALUES (${key}, ${value})`;
  }
}

interface Reader {
  owner?: string | undefined;
  shared?: SharedPartition | undefined;
  vaultKey?: Uint8Array;
}

export async function parkPartition(
  transport: Pick<SyncTransport, "listChanges">,
  store: PendingChangeStore,
  logName: string,
  { owner, shared, vaultKey }: Reader = {},
): Promise<{ parked: number; stranded: boolean }> {
  let hasBegunAnew = false;
  for (let parked = 0; ;) {
    const cursor = store.cursor();
    // A reading from the start includes this device's own changes, because an engine that has lost
    // its database continues from here.
    const ownUntil = cursor === 0 ? null : store.ownUntil();
    const excludeSelf = ownUntil !== null && cursor >= ownUntil;
    const page = await transport.listChanges(cursor, excludeSelf, undefined, logName, {
      owner,
      known: store.head(),
    });
    if (isOtherLog(page, cursor) && !hasBegunAnew) {
      hasBegunAnew = true;
      store.beginAnew(page);
      continue;
    }
    store.keepHead(page);
    if (ownUntil === null) store.setOwnUntil(page.latest);
    if (page.floor > cursor) return { parked, stranded: true };

    const last = page.changes.at(-1);
    if (!last) {
      if (page.latest > cursor) store.stage([], page.latest);
      return { parked, stranded: false };
    }
    const keys = await epochKeys({ shared }, page.changes);
    const changes = page.changes.flatMap((change) => asOwn(change, keys, vaultKey));
    store.stage(changes, last.seq);
    parked += page.changes.length;
    if (last.seq >= page.latest) return { parked, stranded: false };
  }
}

/** The log for which a device of this account has written the record. */
function stampOf({ data }: RemoteChange, vaultKey: Uint8Array): string {
  return partitionStamp((decryptJson(vaultKey, data) as { log: string }).log);
}

/** Puts a member's record under the account's own key. Returns nothing if it can't be decrypted. */
function asOwn(change: RemoteChange, keys?: EpochKeys, vaultKey?: Uint8Array): RemoteChange[] {
  if (change.keyEpoch === undefined) return [change];
  const key = keys?.get(change.keyEpoch);
  if (!key || !vaultKey) return [];
  try {
    const data = encrypt(vaultKey, decrypt(key, change.data));
    return [{ ...change, data, keyEpoch: PARKED_EPOCH }];
  } catch {
    // A member has written nonsense, which an open workspace skips as well.
    return [];
  }
}
