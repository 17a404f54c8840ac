// Runs one sync engine for each partition: for the open workspace, for each closed one that can be
// written to, and for the list of workspaces. Two engines must never use the same database, so one
// is closed before the next is created.

import { calendarDocsOfOtherAccounts } from "../calendar/calendar-sources.ts";
import type { DocumentChange } from "../../shared/documents.ts";
import { fromHex } from "../crypto/encodings.ts";
import { shareNextRun } from "../lib/async.ts";
import { errorText } from "../lib/errors.ts";
import type { BackgroundPartition, ClosableStore } from "../sharing/workspace-partitions.ts";
import { GuestList, hadOthers } from "../sharing/guest-list.ts";
import { WorkspaceRegistryStore } from "../sharing/workspace-registry-store.ts";
import { deleteDatabase, isDamage, type SqlDriver } from "../store/sqlite.ts";
import { REGISTRY_WORKSPACE } from "../sync/client/partitions.ts";
import { SyncEngine } from "../sync/engine/sync-engine.ts";
import type { SnapshotPayload, SyncedStore, SyncEngineOptions } from "../sync/engine/types.ts";
import type { AccountContext } from "./context.ts";
import type { RemoteWriteFeed } from "./remote-writes.ts";
import type { TimerRelay } from "./timer-relay.ts";
import type { ParkedWorkspaces } from "./parked-workspaces.ts";
import type { PartitionPlan, PartitionPlans } from "./partition-plan.ts";
import type { WorkspaceBinding } from "./types.ts";
import { isKeyNew, publishedKeyOf } from "./vault.ts";

export interface RunningEngine {
  engine: SyncEngine;
  store: SyncedStore;
  /** Syncs once, and never rejects. If it is called during a sync, another one follows. */
  round: () => Promise<void>;
}

/** Only a complete workspace may be copied, because whoever gets the copy takes it for complete. */
export function isWhole({ engine }: RunningEngine): boolean {
  return engine.hasReadPartition() && !engine.status().bootstrapRequired;
}

interface WorkspaceEngine extends RunningEngine {
  plan: PartitionPlan;
  pendingDb?: () => string;
}

interface BackgroundEngine extends WorkspaceEngine {
  store: ClosableStore;
}

interface AccountParts extends AccountContext {
  readonly plans: PartitionPlans;
  readonly parked: ParkedWorkspaces;
  readonly timerRelay: TimerRelay;
  readonly remoteWrites: RemoteWriteFeed;
}

export class PartitionEngines {
  readonly #account: AccountParts;
  readonly #background = new Map<string, BackgroundEngine>();
  #open: WorkspaceEngine | undefined;
  /** Also set while the open workspace waits to be let in, and has no engine. */
  #openFingerprint: string | undefined;
  #openFailure: string | undefined;
  #registry: RunningEngine | undefined;
  #isRefreshDue = false;

  constructor(account: AccountParts) {
    this.#account = account;
  }

  get open(): RunningEngine | undefined {
    return this.#open;
  }

  get openFailure(): string | undefined {
    return this.#openFailure;
  }

  get registry(): RunningEngine | undefined {
    return this.#registry;
  }

  get background(): ReadonlyMap<string, RunningEngine> {
    return this.#background;
  }

  all(): RunningEngine[] {
    return [this.#registry, this.#open, ...this.#background.values()].filter(
      (running) => running !== undefined,
    );
  }

  /** The list of workspaces with its history, for another device of the account. */
  list(): SnapshotPayload | undefined {
    return this.#registry?.engine.snapshotPayload(this.#account.requireSession().accountId);
  }

  /** Merges the list of workspaces as another device knows it. The server could hold back its news. */
  async takeList(list: SnapshotPayload | undefined, ids?: string[]): Promise<void> {
    if (!list) return;
    const docs = list.docs.filter(({ docId }) => ids?.includes(docId) ?? true);
    const news = { ...list, docs };
    await this.#registry?.engine.applySnapshotPayload(news, { isFromThisPartition: false });
  }

  /** Reads the account's list of workspaces to its end. Returns false if that isn't possible. */
  async readList(): Promise<boolean> {
    await this.#registry?.round();
    return this.#registry?.engine.status().lastError === null;
  }

  of(workspaceId: string): RunningEngine | undefined {
    if (workspaceId === REGISTRY_WORKSPACE) return this.#registry;
    if (workspaceId === this.#account.binding?.workspaceId) return this.#open;
    return this.#background.get(workspaceId);
  }

  start(): void {
    if (!this.#canRun()) return;
    const { binding, onError } = this.#account;
    if (binding && !this.#open) this.#openWorkspace(binding);
    try {
      this.#startRegistry();
    } catch (error) {
      onError("registry:open", error);
    }
  }

  /** Replaces the engine of each workspace that now has another log. */
  refresh(): void {
    if (!this.#canRun()) return;
    const { binding, plans } = this.#account;
    if (binding && this.#openFingerprint !== plans.of(binding.workspaceId).fingerprint) {
      this.closeOpen();
      this.#openWorkspace(binding);
      this.#account.changed();
    }
    this.refreshBackground();
  }

  /** Runs an engine for each closed workspace that the host can write to at the moment. */
  refreshBackground(): void {
    if (!this.#canRun()) return;
    const { options, plans, binding, onError } = this.#account;
    // Only locked workspaces have to wait: another key of the account couldn't open what waits.
    for (const { id } of this.#account.registry()?.list() ?? []) {
      try {
        if (!this.of(id) && !plans.of(id).isWaiting) options.materializeWorkspace?.(id);
      } catch (error) {
        onError(`bg:${id}:files`, error);
      }
    }
    const kept = new Set<string>();
    for (const partition of options.backgroundPartitions?.() ?? []) {
      const { workspaceId } = partition;
      if (workspaceId === binding?.workspaceId) continue;
      const plan = plans.of(workspaceId);
      if (plan.isWaiting) continue;
      kept.add(workspaceId);
      if (this.#background.get(workspaceId)?.plan.fingerprint === plan.fingerprint) continue;
      this.closeBackground(workspaceId);
      try {
        this.#startBackground(partition, plan);
      } catch (error) {
        onError(`bg:${workspaceId}:open`, error);
      }
    }
    for (const id of [...this.#background.keys()]) if (!kept.has(id)) this.closeBackground(id);
  }

  closeOpen(): void {
    const { binding, remoteWrites } = this.#account;
    remoteWrites.follow(undefined);
    if (this.#open && binding) this.#close(binding.workspaceId, this.#open);
    this.#open = undefined;
    this.#openFingerprint = undefined;
    this.#openFailure = undefined;
  }

  closeBackground(workspaceId: string): void {
    const running = this.#background.get(workspaceId);
    if (!running) return;
    this.#background.delete(workspaceId);
    this.#close(workspaceId, running);
    running.store.close();
  }

  closeAll(): void {
    this.closeOpen();
    for (const id of [...this.#background.keys()]) this.closeBackground(id);
    this.#registry?.engine.close();
    this.#registry = undefined;
  }

  #canRun(): boolean {
    const { session, transport, scope, isClosed } = this.#account;
    return !!session?.vaultKeyHex && transport !== null && scope !== null && !isClosed;
  }

  /** If the engine can't be created, the workspace still opens, and its status shows the reason. */
  #openWorkspace(binding: WorkspaceBinding): void {
    const { plans, parked, remoteWrites, onError } = this.#account;
    const { workspaceId, store, pendingDb } = binding;
    const plan = plans.of(workspaceId);
    this.#openFingerprint = plan.fingerprint;
    if (plan.isWaiting) return;
    try {
      const engine = withoutDamage(binding, (db) => this.#build(plan, db, store, ""));
      this.#openFailure = undefined;
      this.#open = { ...engine, plan, pendingDb };
    } catch (error) {
      this.#openFailure = errorText(error);
      onError("open", error);
      return;
    }
    remoteWrites.follow(this.#open.engine);
    parked.drain(this.#open.engine, workspaceId, plan, pendingDb);
    void this.#open.round();
  }

  #startBackground(partition: BackgroundPartition, plan: PartitionPlan): void {
    const { workspaceId, openStore, pendingDb } = partition;
    const store = openStore();
    try {
      const engine = withoutDamage(partition, (db) =>
        this.#build(plan, db, store, `bg:${workspaceId}:`),
      );
      this.#background.set(workspaceId, { ...engine, store, plan, pendingDb });
      this.#account.parked.drain(engine.engine, workspaceId, plan, pendingDb);
    } catch (error) {
      store.close();
      throw error;
    }
  }

  #startRegistry(): void {
    const { scope, cloudBackup } = this.#account;
    if (!scope || this.#registry) return;
    const syncDb = scope.registrySyncDb();
    const wipeSyncDb = () => void (typeof syncDb === "string" && deleteDatabase(syncDb));
    const options = {
      store: new WorkspaceRegistryStore(scope.workspaceRegistry, (id) => {
        this.refreshSoon();
        if (!scope.workspaceRegistry.get(id)) cloudBackup?.backUpAfterWorkspaceRemoved();
      }),
      workspaceId: REGISTRY_WORKSPACE,
      // A fresh installation must not push its first workspace before it has read the list.
      readBeforeReconcile: true,
      // No copy can fill a gap in the list's log.
      resumeAtFloor: true,
      onStatusChange: () => this.#account.syncStateChanged(),
      onLocalChange: (change?: DocumentChange) => {
        this.#account.syncSoon();
        if (change?.kind === "delete") cloudBackup?.backUpAfterWorkspaceRemoved();
      },
    };
    this.#registry = withoutDamage({ syncDb: () => syncDb, wipeSyncDb }, (db) =>
      this.#run({ ...options, db }, "registry:"),
    );
    void this.#registry.round();
  }

  /** Waits until all changes to the list have been written, and then refreshes the engines once. */
  refreshSoon(): void {
    if (this.#isRefreshDue) return;
    this.#isRefreshDue = true;
    queueMicrotask(() => {
      this.#isRefreshDue = false;
      this.refresh();
      // Another device may have given a share back.
      for (const { engine } of this.all()) engine.lookAtGrantsAgain();
      this.#account.changed();
    });
  }

  #build(
    plan: PartitionPlan,
    db: string | SqlDriver,
    store: SyncedStore,
    errorPrefix: string,
  ): RunningEngine {
    const { workspaceId, logName, owner, shared, fingerprint } = plan;
    const { timerRelay, options, session } = this.#account;
    const registry = this.#account.registry();
    const ownKey = session?.vaultKeyHex && publishedKeyOf(session.vaultKeyHex);
    const guests = () => registry?.get(workspaceId) && new GuestList(registry, workspaceId, ownKey);
    return this.#run(
      {
        db,
        store,
        workspaceId,
        logName,
        shared,
        hasAccepted: (...collection) => this.#hasAccepted(guests, ...collection),
        noteEnd: (collectionId) => guests()?.noteEnd(collectionId),
        hasEnded: (collectionId) => guests()?.hasEnded(collectionId),
        senderOf: (collectionId) => guests()?.senderOf(collectionId),
        overInvites: (collectionId) => guests()?.overInvites(collectionId) ?? [],
        ownerKey: (...answer) => guests()?.firstCollectionKey(...answer),
        onStatusChange: () => this.#account.syncStateChanged(),
        onReturn: options.onReturn,
        onLocalChange: (change) => {
          this.#account.syncSoon();
          if (!change || !options.relayTimers) return;
          timerRelay.changed({ workspace: logName, ...(owner && { owner }) }, store, change);
        },
      },
      errorPrefix,
      (engine) => {
        // The server could name another id for this account, and nobody else was ever in there.
        const mayHaveOthers = hadOthers(registry?.get(workspaceId) ?? {});
        if (fingerprint.startsWith("private") && mayHaveOthers)
          this.#forgetCalendars(engine, store, errorPrefix);
      },
    );
  }

  /** Reads the list again before it says no, as another device may just have accepted. */
  async #hasAccepted(
    guestsNow: () => GuestList | undefined,
    collectionId: string,
    isHere: boolean,
    mayHaveLeft = false,
  ): Promise<boolean> {
    if (mayHaveLeft) await this.#registry?.round();
    const guests = guestsNow();
    if (!guests) return isHere;
    if (!isHere && !guests.wasAcceptedUnderThisKey(collectionId)) return false;
    const isAccepted = guests.hasAccepted(collectionId);
    if (isAccepted) return true;
    // An earlier version accepted it without this entry, which a new computer needs.
    if (isHere && isAccepted === undefined) guests.accepted(collectionId);
    else await this.#registry?.round();
    return guests.hasAccepted(collectionId) === true;
  }

  /** A private copy of a shared workspace may contain calendars of its other members. */
  #forgetCalendars(engine: SyncEngine, store: SyncedStore, errorPrefix: string): void {
    const { onError } = this.#account;
    try {
      const { accountId } = this.#account.requireSession();
      engine.forgetDocuments(calendarDocsOfOtherAccounts(store, accountId));
    } catch (error) {
      onError(`${errorPrefix}forget-calendars`, error);
    }
  }

  #run(
    options: Omit<SyncEngineOptions, "db" | "transport" | "vaultKey"> & { db: string | SqlDriver },
    errorPrefix: string,
    beforeStart: (engine: SyncEngine) => void = () => {},
  ): RunningEngine {
    const { onError, now, timers, scope } = this.#account;
    const { accountId, deviceId, vaultKeyHex } = this.#account.requireSession();
    const { db, ...rest } = options;
    const engine = new SyncEngine({
      ...rest,
      ...(typeof db === "string" ? { dbPath: db } : { db }),
      transport: this.#account.requireTransport(),
      accountId,
      earlierAccounts: scope?.earlierAccounts,
      vaultKey: fromHex(vaultKeyHex!),
      isKeyNew: isKeyNew(this.#account),
      // Whoever has the key of a backup could read what this computer sends before it is kept.
      maySend: () => !this.#account.restoring,
      // The server chooses the id, and names that begin with zeros are those of merged content.
      actorId: `dd${deviceId.replaceAll("-", "")}`,
      onError: (context, error) => onError(errorPrefix + context, error),
      now,
      timers,
    });
    beforeStart(engine);
    engine.start();
    return { engine, store: options.store, round: shareNextRun(() => engine.syncNow()) };
  }

  #close(workspaceId: string, { engine, plan, pendingDb }: WorkspaceEngine): void {
    this.#account.parked.takeOver(engine, workspaceId, plan, pendingDb);
    engine.close();
  }
}

/** Opens a sync database. A damaged one is deleted, and its content is read again. */
function withoutDamage<T>(
  { syncDb, wipeSyncDb }: Pick<WorkspaceBinding, "syncDb" | "wipeSyncDb">,
  open: (database: string | SqlDriver) => T,
): T {
  try {
    return open(syncDb());
  } catch (error) {
    if (!isDamage(error)) throw error;
    wipeSyncDb();
    return open(syncDb());
  }
}
