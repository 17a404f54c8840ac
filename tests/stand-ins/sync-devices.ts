// Several devices of one account in one process. They use real stores and engines, and a log server
// in memory that can be unreachable, lose its answers and delete old records. A device can be
// killed before any of its writes, and its disk can become full.

import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { identityOf } from "../../account-server/log-pages.ts";
import { fromBase64 } from "../../main/crypto/encodings.ts";
import { unwrapKey } from "../../main/crypto/sealed-box.ts";
import { DocumentStore } from "../../main/documents/document-store.ts";
import { nextTurn } from "../../main/lib/async.ts";
import {
  openDatabase,
  queriesWith,
  type SqlDriver,
  type SqlStatement,
} from "../../main/store/sqlite.ts";
import { SyncNetworkError } from "../../main/sync/client/net.ts";
import type { LogIdentity } from "../../main/sync/client/partitions.ts";
import type { ChangePage } from "../../main/sync/client/transport.ts";
import { SyncEngine } from "../../main/sync/engine/sync-engine.ts";
import type {
  EngineTransport,
  SharedPartition,
  SyncEngineOptions,
  WorkspaceKeyring,
} from "../../main/sync/engine/types.ts";
import { generateSharingKeyPair } from "./sharing-keys.ts";

export const VAULT_KEY = new Uint8Array(32).fill(7);

/** The log of one partition, with the same rules as the account server. */
export class LogServer {
  records: { seq: number; device: string; data: Uint8Array }[] = [];
  latest = 0;
  floor = 0;
  pageSize = 500;

  push(device: string, blobs: Uint8Array[], known?: string): LogIdentity {
    for (const data of blobs) this.records.push({ seq: ++this.latest, device, data });
    return this.#identity(known);
  }

  #identity(known = ""): LogIdentity {
    return identityOf(this, known, (seq) => this.records.find((record) => record.seq === seq));
  }

  read(
    device: string,
    since: number,
    excludeSelf: boolean,
    limit = this.pageSize,
    known?: string,
  ): ChangePage {
    const changes = this.records
      .filter((record) => record.seq > since && !(excludeSelf && record.device === device))
      .slice(0, limit)
      .map(({ seq, device: deviceId, data }) => ({ seq, deviceId, data }));
    return { changes, latest: this.latest, floor: this.floor, ...this.#identity(known) };
  }

  prune(upToSeq: number): void {
    this.floor = Math.max(this.floor, Math.min(upToSeq, this.latest));
    this.records = this.records.filter((record) => record.seq > this.floor);
  }
}

let backups: string | undefined;

function backupFolder(): string {
  if (!backups) {
    const folder = (backups = mkdtempSync(join(tmpdir(), "sync-devices-")));
    process.once("exit", () => rmSync(folder, { recursive: true }));
  }
  return backups;
}

class TestDisk {
  #database: SqlDriver = openDatabase(":memory:");
  #owner = {};

  /** Deletes the file. */
  lose(): void {
    this.#database = openDatabase(":memory:");
  }

  /** Makes a copy. The returned function restores it. */
  backUp(): () => void {
    const copy = join(backupFolder(), `${randomUUID()}.db`);
    this.#database.exec(`VACUUM INTO '${copy}'`);
    return () => void (this.#database = openDatabase(copy));
  }

  /** Opens the database. An earlier connection stops working, as after a kill. */
  open(beforeWrite: () => void = () => {}): SqlDriver {
    const database = this.#database;
    const owner = (this.#owner = {});
    const check = () => {
      if (this.#owner !== owner) throw new Error("this process was killed");
      beforeWrite();
    };
    const prepare = (sql: string) => {
      const statement = database.prepare(sql);
      const isWrite = /^\s*(INSERT|UPDATE|DELETE)/i.test(sql);
      return new Proxy(statement, {
        get(target, name: keyof SqlStatement) {
          return (...values: never[]) => {
            if (isWrite) check();
            return (target[name] as (...values: never[]) => unknown)(...values);
          };
        },
      });
    };
    return {
      ...queriesWith(prepare),
      exec: (sql) => database.exec(sql),
      prepare,
      transaction: (work) => database.transaction(work),
      get inTransaction() {
        return database.inTransaction;
      },
      close: () => {},
    };
  }
}

export class TestDevice {
  readonly name: string;
  readonly server: LogServer;
  documents = new TestDisk();
  syncState = new TestDisk();
  store!: DocumentStore;
  engine: SyncEngine | undefined;
  reports: string[] = [];

  line: "up" | "down" | "drops answers" = "up";
  /**
   * How many writes are possible before the process is killed, or before the disk is full for one
   * write.
   */
  killAfter = Infinity;
  fullAfter = Infinity;
  isKilled = false;
  readonly #options: Partial<SyncEngineOptions>;

  constructor(name: string, server: LogServer, options: Partial<SyncEngineOptions> = {}) {
    this.name = name;
    this.server = server;
    this.#options = options;
    this.openStore();
  }

  openStore(): void {
    this.isKilled = false;
    this.killAfter = Infinity;
    this.fullAfter = Infinity;
    this.store = new DocumentStore(this.documents.open(this.#beforeWrite), {
      now: this.#options.now,
    });
  }

  start(changed: Partial<SyncEngineOptions> = {}): SyncEngine {
    this.engine = new SyncEngine({
      db: this.syncState.open(this.#beforeWrite),
      store: this.store,
      transport: this.transport(),
      vaultKey: VAULT_KEY,
      actorId: Buffer.from(this.name.padEnd(8)).toString("hex"),
      accountId: "account",
      onError: (context, error) => this.reports.push(`${context}: ${String(error)}`),
      timers: { after: () => () => {}, every: () => () => {} },
      ...this.#options,
      ...changed,
    });
    this.engine.start();
    return this.engine;
  }

  /** Kills the process. Only what its databases have committed is left. */
  kill(): void {
    try {
      this.engine?.close();
    } catch {
      // A killed process doesn't close anything.
    }
    this.engine = undefined;
    this.openStore();
  }

  transport(): EngineTransport {
    return transportTo(this.server, this.name, (work) => {
      if (this.line === "down" || this.isKilled) throw offline();
      const result = work();
      if (this.line === "drops answers") throw offline();
      return result;
    });
  }

  readonly #beforeWrite = () => {
    if (this.isKilled || this.killAfter-- <= 0) {
      this.isKilled = true;
      throw new Error("this process was killed");
    }
    if (this.fullAfter-- <= 0) {
      this.fullAfter = Infinity;
      throw Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
    }
  };
}

/**
 * The connection of an engine to the log of its partition. `line` can make a request fail before or
 * after it is carried out.
 */
export function transportTo(
  server: LogServer,
  device: string,
  line: <T>(work: () => T) => T = (work) => work(),
): EngineTransport {
  const answer = async <T>(work: () => T): Promise<T> => {
    // As with a real network, other work gets a turn before the answer comes.
    await nextTurn();
    return line(work);
  };
  const none = () => Promise.reject(new Error("not served here"));
  return {
    pushChanges: (blobs, _, { known } = {}) => answer(() => server.push(device, blobs, known)),
    listChanges: (since, excludeSelf = true, limit, _, { known } = {}) =>
      answer(() => server.read(device, since, excludeSelf, limit, known)),
    createCollection: none,
    resetCollection: none,
    pushCollectionChanges: none,
    pullCollectionChanges: none,
    listSharedWithMe: () => Promise.resolve([]),
    leaveCollection: none,
  };
}

function offline(): SyncNetworkError {
  return new SyncNetworkError("unreachable", "server", "Cannot reach server", undefined);
}

/** Everything that a user would compare: all documents, without the store's order. */
/** A shared collection's key, as somebody gets it who is let in. */
export function collectionKeyOf(engine: SyncEngine, collectionId: string): Uint8Array {
  const { publicKey, privateKey } = generateSharingKeyPair();
  return unwrapKey(fromBase64(engine.sealKeyFor(publicKey, collectionId)), privateKey);
}

export function contentOf(store: DocumentStore) {
  return store
    .list()
    .map((document) => ({ ...document, data: sorted(document.data) }))
    .sort((one, other) => (one.id < other.id ? -1 : 1));
}

function sorted(data: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(data).sort(([one], [other]) => (one < other ? -1 : 1)));
}

export const MEMBERS_KEY = new Uint8Array(32).fill(1);

export const membersKeyring: WorkspaceKeyring = {
  current: () => Promise.resolve({ epoch: 1, key: MEMBERS_KEY }),
  key: () => Promise.resolve(MEMBERS_KEY),
  refresh: () => Promise.resolve(),
};

/** Starts the device anew with another log. `shared` says that members read it, too. */
export function goOnIn(
  device: TestDevice,
  log: LogServer,
  logName: string,
  shared?: Partial<SharedPartition>,
): EngineTransport {
  const transport = transportTo(log, device.name);
  const listChanges: EngineTransport["listChanges"] = async (...args) => {
    const { changes, ...page } = await transport.listChanges(...args);
    return { ...page, changes: changes.map((change) => ({ ...change, keyEpoch: 1 })) };
  };
  device.kill();
  device.start({
    logName,
    transport: shared ? { ...transport, listChanges } : transport,
    ...(shared && { shared: { keyring: membersKeyring, ...shared } }),
  });
  return transport;
}
