// Keeps the changes of workspaces that can't be written to, such as locked ones, in a file beside
// each until it opens. Reading continues from where the workspace's own engine has stopped.

import { fromHex } from "../crypto/encodings.ts";
import type { BufferedPartition } from "../sharing/workspace-partitions.ts";
import { partitionStamp } from "../sync/engine/engine-store.ts";
import type { SyncEngine } from "../sync/engine/sync-engine.ts";
import { parkPartition, PendingChangeStore } from "../sync/parking/pending-changes.ts";
import type { AccountContext } from "./context.ts";
import { keptVaultKeysOf } from "./kept-keys.ts";
import {
  dropKeptSnapshots,
  installWorkspaceSnapshot,
  keepSnapshots,
  keptSnapshots,
  type SnapshotToInstall,
} from "./kept-snapshots.ts";
import type { PartitionPlan, PartitionPlans } from "./partition-plan.ts";
import { isVaultKey } from "./vault.ts";

interface AccountParts extends AccountContext {
  readonly plans: PartitionPlans;
}

export class ParkedWorkspaces {
  readonly #account: AccountParts;
  /** Workspaces for which the server has dropped changes that this device never read. */
  readonly stranded = new Set<string>();
  readonly #stores = new Map<string, PendingChangeStore>();
  /** For each workspace, how many edits had not reached the server when it closed. */
  readonly #unsent = new Map<string, number>();

  constructor(account: AccountParts) {
    this.#account = account;
  }

  async park(hasEngine: (workspaceId: string) => boolean): Promise<void> {
    const { session, transport, plans, onError } = this.#account;
    if (!session?.vaultKeyHex || !transport) return;
    const buffered = this.buffered();
    const waiting = buffered.filter(({ workspaceId }) => !hasEngine(workspaceId));

    for (const { workspaceId, pendingDb } of waiting) {
      let store: PendingChangeStore | undefined;
      try {
        const plan = plans.of(workspaceId);
        if (plan.isWaiting) continue;
        store = this.#open(workspaceId, pendingDb());
        const { logName, owner, shared } = plan;
        store.adoptPartition(partitionStamp(logName, owner));
        const reader = { owner, shared, vaultKey: this.#vaultKey() };
        const { stranded } = await parkPartition(transport, store, logName, reader);
        if (!stranded) this.stranded.delete(workspaceId);
        else if (!this.stranded.has(workspaceId)) {
          // This is reported only once, because nothing changes until the workspace is opened.
          this.stranded.add(workspaceId);
          onError(`pending:${workspaceId}`, new Error("stranded: needs bootstrap on unlock"));
        }
      } catch (error) {
        // If the store was closed in the meantime, the workspace has been opened or deleted.
        if (this.#stores.get(workspaceId) === store) onError(`pending:${workspaceId}`, error);
      }
      if (this.#account.transport !== transport) return;
    }
    const kept = new Set(buffered.map(({ workspaceId }) => workspaceId));
    for (const id of this.#stores.keys()) {
      // An engine may still be reading from this store.
      if (!kept.has(id) && !hasEngine(id)) this.release(id);
    }
  }

  /** Gives the parked changes to the workspace's engine, and then closes their store. */
  drain(
    engine: SyncEngine,
    workspaceId: string,
    plan: PartitionPlan,
    pendingDb?: () => string,
  ): void {
    this.stranded.delete(workspaceId);
    if (!pendingDb) return;
    const report = (error: unknown) => this.#account.onError(`drain:${workspaceId}`, error);
    try {
      this.#installKept(engine, pendingDb()).catch(report);
      const store = this.#open(workspaceId, pendingDb(), plan);
      // Some edits count as unsent until the engine has closed, because nobody can count them if
      // the process is killed.
      store.setUnsent(1);
      this.#unsent.delete(workspaceId);
      const isOurs = () => this.#stores.get(workspaceId) === store;
      engine
        .drainPending(store)
        .catch((error: unknown) => isOurs() && report(error))
        .finally(() => isOurs() && this.release(workspaceId));
    } catch (error) {
      report(error);
    }
  }

  async #installKept(engine: SyncEngine, pendingDb: string): Promise<void> {
    const copies = keptSnapshots(pendingDb, this.#vaultKey());
    if (copies.length === 0) return;
    await this.#account.whileCopying(async () => {
      for (const copy of copies) await installWorkspaceSnapshot(engine, copy);
    });
    dropKeptSnapshots(pendingDb);
  }

  /** Keeps a copy for a workspace until it opens. False if the workspace isn't waiting for that. */
  keep(workspaceId: string, copy: SnapshotToInstall): boolean {
    const target = this.buffered().find((partition) => partition.workspaceId === workspaceId);
    if (!target) return false;
    const path = target.pendingDb();
    // The server chooses which copy comes last, and that could be an old one.
    const copies = [...keptSnapshots(path, this.#vaultKey()), copy];
    keepSnapshots(path, copies, this.#vaultKey());
    if (copy.isFromThisPartition === false) return true;
    // The server may drop more changes before the unlock, so reading continues from the copy.
    const store = this.#open(workspaceId, path, this.#account.plans.of(workspaceId));
    store.continueAfterCopy(copy.body.upToSeq);
    return true;
  }

  /** Call this before the account gets another key, and the returned function after that. */
  async beforeNewKey(): Promise<() => void> {
    const { home } = this.#account.requireSession();
    const { keys } = await keptVaultKeysOf(this.#account.options.credentials, home);
    const before = keys.find(isVaultKey);
    // The host names them only while they are open.
    const locked = this.buffered();
    return () => {
      const isOther = before !== this.#account.requireSession().vaultKeyHex;
      if (before && isOther) this.#changeKey(fromHex(before), locked);
    };
  }

  #changeKey(before: Uint8Array, locked: BufferedPartition[]): void {
    for (const { workspaceId, pendingDb } of locked) {
      try {
        const path = pendingDb();
        this.#open(workspaceId, path).changeKey(before, this.#vaultKey());
        const copies = keptSnapshots(path, before).map((copy) => ({ ...copy, isFile: true }));
        if (copies.length) keepSnapshots(path, copies, this.#vaultKey());
      } catch (error) {
        this.#account.onError(`pending:${workspaceId}`, error);
      } finally {
        // The files may get another id now.
        this.release(workspaceId);
      }
    }
  }

  /** Call this before the engine closes. From then on, new changes are read here. */
  takeOver(
    engine: SyncEngine,
    workspaceId: string,
    plan: PartitionPlan,
    pendingDb?: () => string,
  ): void {
    if (!pendingDb) return;
    try {
      const store = this.#open(workspaceId, pendingDb(), plan);
      store.continueFrom(engine.readPosition());
      const { pendingPush, pendingCollections } = engine.status();
      const unsent = pendingPush + pendingCollections;
      store.setUnsent(unsent);
      this.#unsent.set(workspaceId, unsent);
    } catch (error) {
      this.#account.onError(`pending:${workspaceId}`, error);
    } finally {
      this.release(workspaceId);
    }
  }

  /** How many edits a workspace without an engine has never sent. */
  unsentIn(workspaceId: string, pendingDb: () => string): number {
    const store = this.#storeOf(workspaceId, pendingDb);
    return Math.max(this.#unsent.get(workspaceId) ?? 0, store?.unsent() ?? 0);
  }

  readUntil(workspaceId: string, pendingDb?: () => string): number {
    return this.#storeOf(workspaceId, pendingDb)?.cursor() ?? 0;
  }

  #storeOf(workspaceId: string, pendingDb?: () => string): PendingChangeStore | undefined {
    const isWanted = (partition: BufferedPartition) => partition.workspaceId === workspaceId;
    const path = pendingDb ?? this.buffered().find(isWanted)?.pendingDb;
    return path && this.#open(workspaceId, path());
  }

  unsent(): number {
    const unsent = new Map(this.#unsent);
    for (const { workspaceId, pendingDb } of this.buffered()) {
      try {
        unsent.set(workspaceId, this.#open(workspaceId, pendingDb()).unsent());
      } catch (error) {
        this.#account.onError(`pending:${workspaceId}`, error);
      }
    }
    const registry = this.#account.registry();
    // The edits of a deleted workspace no longer count.
    const listed = [...unsent].filter(([id]) => registry?.get(id));
    return listed.reduce((sum, [, count]) => sum + count, 0);
  }

  release(workspaceId: string): void {
    this.#stores.get(workspaceId)?.close();
    this.#stores.delete(workspaceId);
  }

  close(): void {
    this.#unsent.clear();
    for (const id of [...this.#stores.keys()]) this.release(id);
  }

  /** The host lists a workspace until it is open, so that no changes are lost in between. */
  buffered(): BufferedPartition[] {
    const { options, binding } = this.#account;
    const listed = options.bufferedPartitions?.() ?? [];
    return listed.filter(({ workspaceId }) => workspaceId !== binding?.workspaceId);
  }

  #vaultKey(): Uint8Array {
    return fromHex(this.#account.requireSession().vaultKeyHex!);
  }

  /** With a plan, records of any other partition are deleted first. */
  #open(workspaceId: string, path: string, plan?: PartitionPlan): PendingChangeStore {
    let store = this.#stores.get(workspaceId);
    if (!store) {
      store = new PendingChangeStore(path);
      this.#stores.set(workspaceId, store);
    }
    if (plan) store.adoptPartition(partitionStamp(plan.logName, plan.owner));
    return store;
  }
}
