// The state that all modules of the engine use.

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

const MAX_BATCH_BYTES = 512 * 1024;

export interface EditUnderWay {
  /** The document was edited again in the meantime. */
  isDueAgain: boolean;
  ended: Promise<void>;
}

export class EngineContext {
  readonly options: SyncEngineOptions;
  readonly database: EngineStore;
  readonly store: SyncedStore;
  readonly transport: EngineTransport;
  readonly workspaceId: string;
  readonly logName: string;
  readonly vaultKey: Uint8Array;
  readonly shared: SharedPartition | undefined;
  actor: string;
  readonly now: Clock;
  readonly echoes = new EchoGuard();
  readonly documents = new OpenDocuments();
  readonly thread = new EngineThread();
  readonly reading: LogReading;
  /** Waits until a running sync has ended, so a sync that called it would wait forever. */
  readonly readPartition: () => Promise<void>;

  isClosed = false;
  /** The log must be read before the store's documents are captured; see reconcile.ts. */
  sweepOwed = false;
  /** The store was lost and created again, so missing documents weren't deleted. */
  storeLost = false;
  /** The size of each request. It becomes smaller if a slow connection needs too long for one. */
  batchBytes = MAX_BATCH_BYTES;
  /** Whether the list of received shares is up to date; see received-collections.ts. */
  knowsGrants = false;
  /** Collections whose log refuses changes, until the list of shares was read again. */
  readonly closedCollections = new Set<string>();
  /** Collections that this account can't read any more, unless it gets access again. */
  readonly lostCollections = new Set<string>();
  /** For each collection that its owner has emptied, the changes that its log now contains. */
  readonly refilled = new Map<string, Set<string>>();
  /** Document keys that could not be decrypted, each with the collection key that was tried. */
  readonly unopenedKeys = new Map<number, Uint8Array>();
  /** Documents of this account, as its log says. Some of them may still have to be merged. */
  readonly ownDocuments = new Set<string>();
  /** Whether this engine has read the log to its end. */
  isLogRead = false;
  /** Whether everything from the log has been written into the store. */
  isLogInStore = false;
  /** Documents without a history here. The log may have one, so they are captured after reading. */
  readonly unknown = new Set<string>();
  /** Waiting changes that could not be decrypted, each with the document key that was tried. */
  readonly unopenedChanges = new Map<number, Uint8Array>();
  /** Changes by others that were just left out, because they are built on missing ones. */
  tooEarly: Uint8Array[] = [];
  /** Documents whose edits could not be captured. The next sync tries again. */
  readonly uncaptured = new Set<string>();

  /** Long documents whose edits the thread is capturing. */
  readonly underWay = new Map<string, EditUnderWay>();

  #marks = 0;

  constructor(options: SyncEngineOptions, readPartition: () => Promise<void>) {
    const database = options.db ?? options.dbPath;
    if (!database) throw new Error("SyncEngineOptions requires db or dbPath");
    this.options = options;
    this.readPartition = readPartition;
    this.database = new EngineStore(database);
    this.reading = new LogReading(this.database);
    this.store = options.store;
    this.transport = options.transport;
    this.workspaceId = options.workspaceId ?? DEFAULT_WORKSPACE;
    this.logName = options.logName ?? this.workspaceId;
    this.vaultKey = options.vaultKey;
    this.shared = options.shared;
    this.actor = this.freshActor();
    this.now = options.now ?? systemClock;
  }

  /**
   * A new name for this device as a writer. Other devices refuse a second change with the same name
   * and number, and a database that was restored from a backup would use old numbers again.
   */
  freshActor(): string {
    const { actorId = "", nextRunId = () => randomBytes(8).toString("hex") } = this.options;
    return actorId + nextRunId();
  }

  /** Whether others read what this device writes. */
  get isShared(): boolean {
    return this.shared !== undefined && this.shared.isOver !== true;
  }

  nextMark(): string {
    return `${this.actor}-${this.#marks++}`;
  }

  report: OnError = (context, error) => {
    // When the engine closes, unfinished work fails for that reason only.
    if (this.isClosed) return;
    if (this.options.onError) this.options.onError(context, error);
    else console.error(`[sync] ${context}: ${namedErrorText(error)}`);
  };

  isExcluded({ type }: Pick<Document, "type">): boolean {
    return this.options.excludeTypes?.includes(type) ?? !rulesOf(type).syncs;
  }
}

export function namedErrorText(error: unknown): string {
  if (!(error instanceof Error)) return `Error: ${String(error)}`;
  const isOwn = ["SyncNetworkError", "KeyRotatedError", "WorkspaceKeyError"].includes(error.name);
  return `${isOwn ? error.name : "Error"}: ${error.message}`;
}

/** A full disk and the like, where trying again may help. Wrong content would fail each time. */
export function isDeviceFailure(error: unknown): boolean {
  const code = (error as { code?: unknown } | undefined)?.code;
  return typeof code === "string" && !/^(ERR_|SQLITE_(CONSTRAINT|MISMATCH|TOOBIG))/.test(code);
}

/** Knows what the engine is writing. A listener's edit of that is captured after the write. */
class EchoGuard {
  readonly #isEdited = new Map<string, boolean>();

  /** Returns the ids of the documents that were edited during the write. */
  during(ids: string[], write: () => void): string[] {
    for (const id of ids) this.#isEdited.set(id, false);
    try {
      write();
      return ids.filter((id) => this.#isEdited.get(id));
    } finally {
      for (const id of ids) this.#isEdited.delete(id);
    }
  }

  /** Whether the change is the engine's own, or is captured after the present write. */
  takes({ id, origin }: DocumentChange): boolean {
    if (origin === "sync") return true;
    if (!this.#isEdited.has(id)) return false;
    this.#isEdited.set(id, true);
    return true;
  }
}
