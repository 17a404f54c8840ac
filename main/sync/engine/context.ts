// What the engine's modules share.

import { randomBytes } from "node:crypto";
import { rulesOf } from "../../../shared/document-types.ts";
import type { Document, DocumentChange } from "../../../shared/documents.ts";
import type { OnError } from "../../lib/errors.ts";
import { systemClock, type Clock } from "../../lib/clock.ts";
import { DEFAULT_WORKSPACE } from "../client/partitions.ts";
import { EngineStore } from "./engine-store.ts";
import { EngineThread } from "./engine-thread.ts";
import { LogReading } from "./log-reading.ts";
import { OpenDocuments } from "../merging/open-documents.ts";
import type { EngineTransport, SharedPartition, SyncedStore, SyncEngineOptions } from "./types.ts";

const MOST_BATCH_BYTES = 512 * 1024;

export interface EditUnderWay {
  /** The document was edited once more meanwhile. */
  isDueAgain: boolean;
  ended: Promise<void>;
}

export class EngineContext {
  readonly options: SyncEngineOptions;
  readonly database: EngineStore;
  readonly store: SyncedStore;
  readonly transport: EngineTransport;
  readonly workspaceId: string;
  readonly vaultKey: Uint8Array;
  readonly shared: SharedPartition | undefined;
  readonly isLostEpoch: SyncEngineOptions["isLostEpoch"];
  actor: string;
  readonly now: Clock;
  readonly echoes = new EchoGuard();
  readonly documents = new OpenDocuments();
  readonly thread = new EngineThread();
  readonly reading: LogReading;

  isClosed = false;
  /** The partition must be read before the store's documents are captured; see reconcile.ts. */
  sweepOwed = false;
  /** The store was lost and made anew, so nobody has deleted what it lacks. */
  storeLost = false;
  /** The server holds the partition as shared, and this engine does not. */
  refusedAsShared = false;
  /** How much goes out at once. It shrinks when a slow line did not carry it in time. */
  batchBytes = MOST_BATCH_BYTES;
  /** The grants have been looked at since they may last have changed; see received-collections.ts. */
  isScoped = false;
  /** Collections whose log takes nothing from here until the grant has been looked at again. */
  readonly closedCollections = new Set<string>();
  /** Collections that this account may not read any more, until a new grant comes. */
  readonly lostCollections = new Set<string>();
  /** The changes that the log of a collection holds since its owner emptied it. */
  readonly refilled = new Map<string, Set<string>>();
  /** Parked document keys that did not open, each with the collection key that was tried. */
  readonly unopenedKeys = new Map<number, Uint8Array>();
  /** The log was read to its end in this engine's life. */
  isLogRead = false;
  /** All that the log said has been written into the store. */
  isLogInStore = false;
  /**
   * Documents that only the log may know. Captured before it is read, each would get a second
   * history.
   */
  readonly unknown = new Set<string>();
  /** Parked changes that did not open, with the key that was tried: each key is tried once. */
  readonly unopenedChanges = new Map<number, Uint8Array>();
  /** Documents whose capture failed; the next round tries again. */
  readonly uncaptured = new Set<string>();

  /** Long documents whose edits the thread is capturing. */
  readonly underWay = new Map<string, EditUnderWay>();

  #marks = 0;

  constructor(options: SyncEngineOptions) {
    const database = options.db ?? options.dbPath;
    if (!database) throw new Error("SyncEngineOptions requires db or dbPath");
    this.options = options;
    this.database = new EngineStore(database);
    this.reading = new LogReading(this.database);
    this.store = options.store;
    this.transport = options.transport;
    this.workspaceId = options.workspaceId ?? DEFAULT_WORKSPACE;
    this.vaultKey = options.vaultKey;
    this.shared = options.shared;
    this.isLostEpoch = options.isLostEpoch;
    this.actor = this.freshActor();
    this.now = options.now ?? systemClock;
  }

  /**
   * A new writer's name. Other devices refuse a second change with the same name and number, and a
   * database that was put back from a backup counts from an old number.
   */
  freshActor(): string {
    const { actorId = "", nextRunId = () => randomBytes(8).toString("hex") } = this.options;
    return actorId + nextRunId();
  }

  nextMark(): string {
    return `${this.actor}-${this.#marks++}`;
  }

  report: OnError = (context, error) => {
    // Work that was under way when the engine closed fails because of that.
    if (this.isClosed) return;
    if (this.options.onError) this.options.onError(context, error);
    else console.error(`[sync] ${context}: ${failureText(error)}`);
  };

  isExcluded({ type }: Pick<Document, "type">): boolean {
    return this.options.excludeTypes?.includes(type) ?? !rulesOf(type).syncs;
  }
}

/** The failure as the account's screen shows it. */
export function failureText(error: unknown): string {
  if (!(error instanceof Error)) return `Error: ${String(error)}`;
  const isOwn = ["SyncNetworkError", "KeyRotatedError", "WorkspaceKeyError"].includes(error.name);
  return `${isOwn ? error.name : "Error"}: ${error.message}`;
}

/**
 * Whether the device failed (disk full, file busy), so that trying again helps. The content would
 * fail every time.
 */
export function isDeviceFailure(error: unknown): boolean {
  const code = (error as { code?: unknown } | undefined)?.code;
  return typeof code === "string" && !/^(ERR_|SQLITE_(CONSTRAINT|MISMATCH|TOOBIG))/.test(code);
}

/**
 * Knows which documents the engine is writing into the store. If a listener edits one in answer,
 * that edit is captured after the write has been noted.
 */
class EchoGuard {
  readonly #isEdited = new Map<string, boolean>();

  /** Returns the documents that were edited meanwhile. */
  during(ids: string[], write: () => void): string[] {
    for (const id of ids) this.#isEdited.set(id, false);
    try {
      write();
      return ids.filter((id) => this.#isEdited.get(id));
    } finally {
      for (const id of ids) this.#isEdited.delete(id);
    }
  }

  /** Whether a change is the engine's own, or one that it looks at after its write. */
  takes({ id, origin }: DocumentChange): boolean {
    if (origin === "sync") return true;
    if (!this.#isEdited.has(id)) return false;
    this.#isEdited.set(id, true);
    return true;
  }
}
