// Keeps one partition of the account's log in step with one store of documents. The account
// builds an engine for each, drives it, and closes it before it builds another over the same
// database. Rounds, reads to the end and re-reads run one after the other.

import type { DocumentData, RemoteWrites } from "../../../shared/documents.ts";
import { toHex, utf8Encode } from "../../crypto/encodings.ts";
import { hkdf } from "../../crypto/keys.ts";
import { SerialQueue, settledWithin } from "../../lib/async.ts";
import { systemTimers } from "../../lib/clock.ts";
import { debug } from "../../lib/debug.ts";
import {
  protectSnapshot,
  readSnapshotPayload,
  SnapshotError,
  type SnapshotProtection,
} from "../copies/snapshot-file.ts";
import { absorbParked } from "./apply.ts";
import { onStoreChange } from "./capture.ts";
import { canPush, loadCk, collectionRows, collectionRow, ruleOf } from "./collection-keys.ts";
import {
  ensureOwnedCollection,
  pendingReencrypt,
  reEncryptCollection,
  resumePendingReencrypt,
  stopSharing,
} from "./collections.ts";
import { EngineContext, failureText } from "./context.ts";
import { readSaved, readVersions } from "../merging/crdt-reading.ts";
import type { Memo } from "./marks.ts";
import { devicesWithOtherKey } from "./other-keys.ts";
import { applySnapshotPayload, snapshotPayload } from "./partition-snapshot.ts";
import { pull } from "./pull.ts";
import {
  documentsReceivedFrom,
  documentsTakenOut,
  forgetDocuments,
  leaveCollection,
  refreshSharedCollections,
} from "./received-collections.ts";
import { oweSweep, storeIds, sweep } from "./reconcile.ts";
import { requestReemit } from "./resend.ts";
import { collectionsForDoc, sharesReceivedFrom } from "./routing.ts";
import { syncRound } from "./round.ts";
import { updateStore } from "./store-writes.ts";
import type {
  InstallOptions,
  ParkedChanges,
  ReadPosition,
  ReadToEnd,
  SnapshotInstall,
  SnapshotPayload,
  SyncEngineOptions,
  SyncEngineStatus,
} from "./types.ts";
import type { ShareRule } from "../records/log-record.ts";

const FIRST_RETRY_MS = 5000;
const LONGEST_RETRY_MS = 5 * 60_000;
const PATIENCE_MS = 1000;

export class SyncEngine implements RemoteWrites {
  readonly #engine: EngineContext;
  readonly #chain = new SerialQueue();
  /** Work that a round waits for: the sweep, parked changes and copies that come in. */
  readonly #ahead = new Set<Promise<unknown>>();
  readonly #roundListeners = new Set<() => void>();
  #unsubscribe: (() => void) | undefined;
  #cancelRetry: (() => void) | undefined;
  #retryMs = FIRST_RETRY_MS;
  #lastSyncAt: string | null = null;
  #lastError: string | null = null;
  #announced: string;
  /** How many documents wait until the log has been read. */
  #held = 0;

  constructor(options: SyncEngineOptions) {
    this.#engine = new EngineContext(options);
    const { database, workspaceId, shared, vaultKey } = this.#engine;
    const { accountId, earlierAccounts, isKeyNew } = options;
    if (accountId) database.enforceAccountStamp(accountId, earlierAccounts);
    database.enforcePartitionStamp({ workspaceId, ...shared });
    database.enforceKeyStamp(vaultKey, isKeyNew);
    this.#announced = this.#stickySignature();
  }

  start(): void {
    const engine = this.#engine;
    const { store, database, options } = engine;
    const knownStore = database.getMeta("storeId");
    engine.storeLost =
      store.isRebuilt?.() ?? (knownStore !== undefined && knownStore !== store.storeId());

    // Only the log may know these documents. Captured before it is read, each would get a second
    // history, and one of the two would win whole.
    const isUnread = !this.hasReadPartition();
    const mustRead =
      options.readBeforeReconcile === true && database.getCursor("changeCursor") === 0;
    const unknown = isUnread && database.stateIds().length === 0 ? storeIds(engine).length : 0;
    // The debt outlives a kill during the first reading.
    const isOwed = mustRead || unknown > 0 || database.getMeta("sweepOwed") !== undefined;
    if (isOwed) oweSweep(engine);
    this.#held = unknown;

    this.#unsubscribe ??= store.onChange((change) => onStoreChange(engine, change));
    if (isOwed) return;
    // When it fails, the next round makes up for it.
    void this.#runAhead(sweep(engine)).catch((error: unknown) => {
      engine.report("reconcile", error);
    });
  }

  /** Rounds can still be run. */
  stop(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
  }

  close(): void {
    if (this.#engine.isClosed) return;
    this.#engine.isClosed = true;
    this.stop();
    this.#cancelRetry?.();
    void this.#engine.thread.close();
    this.#engine.documents.close();
    this.#engine.database.close();
  }

  status(): SyncEngineStatus {
    const { database, sweepOwed, unknown, underWay } = this.#engine;
    const changeCursor = database.getCursor("changeCursor");
    const strandedFloor = database.getCursor("strandedFloor");
    return {
      pendingPush:
        database.count("outbox") + underWay.size + (sweepOwed ? this.#held : unknown.size),
      pendingCollections: database.count("collection_outbox"),
      changeCursor,
      lastSyncAt: this.#lastSyncAt,
      lastError: this.#lastError,
      bootstrapRequired: strandedFloor > changeCursor,
      strandedFloor,
      otherKeyDevices: devicesWithOtherKey(this.#engine),
    };
  }

  dataOfDeleted(docId: string): DocumentData | undefined {
    const saved = this.#engine.database.readState(docId);
    if (!saved?.isDeleted) return undefined;
    return readSaved(saved.state).data;
  }

  onRoundEnd(listener: () => void): () => void {
    this.#roundListeners.add(listener);
    return () => void this.#roundListeners.delete(listener);
  }

  /** Whether the log holds the document's deletion. */
  isDeleted(docId: string): boolean {
    return this.#engine.database.isDeleted(docId);
  }

  /** The `data` of all versions. Only for documents with a short history. */
  dataHistory(docId: string): DocumentData[] {
    const saved = this.#engine.database.readState(docId);
    return saved ? readVersions(saved.state).map(({ data }) => data) : [];
  }

  /** Before it has read the partition, this device only seems to be up to date. */
  hasReadPartition(): boolean {
    const { database } = this.#engine;
    return database.getMeta("ownUntil") !== undefined || database.getCursor("changeCursor") > 0;
  }

  /** Whether everything in the log has reached the store since this engine began. */
  hasReadToEnd(): boolean {
    return this.#engine.isLogInStore;
  }

  unsentDocuments(): string[] {
    const { database, unknown, uncaptured } = this.#engine;
    const waiting = database.column("SELECT DISTINCT doc_id FROM outbox");
    return [...waiting, ...unknown, ...uncaptured];
  }

  /** The parking store goes on from here when the workspace closes. */
  readPosition(): ReadPosition {
    const { database, reading } = this.#engine;
    return {
      cursor: database.getCursor("changeCursor"),
      ownUntil: reading.ownUntil ?? null,
      head: database.getMeta("logHead"),
    };
  }

  /** Never fails; see `status().lastError`. */
  syncNow(): Promise<void> {
    return this.#chain.run(() => this.#round());
  }

  /** "read" when everything in the log so far is on this device. */
  readToEnd(): Promise<ReadToEnd> {
    return this.#chain.run(async () => {
      if (this.#engine.isClosed) return "failed";
      try {
        await this.#whileMerging(() => pull(this.#engine));
        if (this.#engine.isClosed) return "failed";
        const { bootstrapRequired } = this.status();
        if (!bootstrapRequired) await updateStore(this.#engine, { isLogRead: true });
        this.#announceStatus();
        return bootstrapRequired ? "stranded" : "read";
      } catch (error) {
        this.#engine.report("readToEnd", error);
        return "failed";
      }
    });
  }

  rereadPartition(): Promise<void> {
    return this.#chain.run(async () => {
      const { isClosed, database, transport, workspaceId } = this.#engine;
      if (isClosed) return;
      try {
        const { floor } = await transport.listChanges(0, false, 1, workspaceId);
        if (this.#engine.isClosed) return;
        database.setCursor("changeCursor", floor);
        database.setCursor("strandedFloor", 0);
      } catch (error) {
        this.#engine.report("rereadPartition", error);
      }
      await this.#round();
    });
  }

  requestReemit(afterSeq: number): void {
    requestReemit(this.#engine, afterSeq);
  }

  reemitOwed(): boolean {
    return this.#engine.database.getMeta("reemitAfter") !== undefined;
  }

  refusedAsShared(): boolean {
    return this.#engine.refusedAsShared;
  }

  /** Resolves with the number of changes taken over. The parked store may be closed then. */
  drainPending(pending: ParkedChanges): Promise<number> {
    const needsKeys = pending.hasKeyedChanges();
    // A copy that is being taken in may end where the parked changes begin, so it goes first.
    const before = Promise.allSettled(this.#ahead);
    const absorb = () => before.then(() => absorbParked(this.#engine, pending, needsKeys));
    return needsKeys ? this.#chain.run(absorb) : this.#runAhead(absorb());
  }

  // Copies of the whole partition

  snapshotPayload(accountId: string, readable = false): SnapshotPayload {
    return snapshotPayload(this.#engine, accountId, readable);
  }

  exportSnapshot(
    accountId: string,
    protection: SnapshotProtection = { kind: "vault" },
  ): Uint8Array {
    const payload = this.snapshotPayload(accountId, protection.kind === "plaintext");
    return protectSnapshot(payload, protection, this.#engine.vaultKey);
  }

  readSnapshot(blob: Uint8Array, passphrase?: string): unknown {
    return readSnapshotPayload(blob, { vaultKey: this.#engine.vaultKey, passphrase });
  }

  async importSnapshot(
    blob: Uint8Array,
    { passphrase, expectedAccountId }: { passphrase?: string; expectedAccountId?: string } = {},
  ): Promise<SnapshotInstall> {
    const payload = this.readSnapshot(blob, passphrase) as Partial<SnapshotPayload> | null;
    if (expectedAccountId !== undefined && payload?.accountId !== expectedAccountId) {
      throw new SnapshotError("account", "Snapshot belongs to a different account");
    }
    return this.applySnapshotPayload(payload);
  }

  /** The caller has checked whose snapshot this is. */
  async applySnapshotPayload(payload: unknown, options?: InstallOptions): Promise<SnapshotInstall> {
    const installed = await this.#runAhead(applySnapshotPayload(this.#engine, payload, options));
    this.#announceStatus();
    return installed;
  }

  // Shared items

  /** All devices make the same id, so two that share at once make one share. */
  newCollectionId(docId: string): string {
    const { vaultKey, workspaceId, options } = this.#engine;
    const name = JSON.stringify(["collection", options.accountId, workspaceId, docId]);
    return `col-${toHex(hkdf(vaultKey, utf8Encode(name)))}`;
  }

  ensureOwnedCollection(collectionId: string, rule: ShareRule): Promise<void> {
    return ensureOwnedCollection(this.#engine, collectionId, rule);
  }

  /** The key that is sealed to somebody who is let in. */
  collectionKey(collectionId: string): Uint8Array {
    return loadCk(this.#engine, collectionId);
  }

  ownsCollection(collectionId: string): boolean {
    return collectionRow(this.#engine, collectionId)?.own === 1;
  }

  /** What an owned collection covers; undefined for one that this device does not own. */
  ruleOf(collectionId: string): ShareRule | undefined {
    const row = collectionRow(this.#engine, collectionId);
    return row?.own === 1 ? ruleOf(row) : undefined;
  }

  collectionsOf(docId: string): string[] {
    return collectionsForDoc(this.#engine, docId).map((row) => row.collection_id);
  }

  isReceived(docId: string): boolean {
    return sharesReceivedFrom(this.#engine, docId).length > 0;
  }

  /** Whether this account may only read the document: what is written here would reach nobody. */
  isViewOnly(docId: string): boolean {
    const rows = collectionsForDoc(this.#engine, docId);
    return rows.length > 0 && !rows.some(canPush);
  }

  perItemShares(): { owned: string[]; received: string[] } {
    const rows = collectionRows(this.#engine);
    const ids = (own: number) =>
      rows.filter((row) => row.own === own).map((row) => row.collection_id);
    return { owned: ids(1), received: ids(0) };
  }

  sharedCollections(): { collectionId: string; role: string }[] {
    return collectionRows(this.#engine)
      .filter((row) => row.own === 0)
      .map((row) => ({ collectionId: row.collection_id, role: row.role }));
  }

  documentsReceived(collectionId: string): string[] {
    return documentsReceivedFrom(this.#engine, collectionId);
  }

  documentsTakenOut(): string[] {
    return documentsTakenOut(this.#engine);
  }

  /** Makes new keys, so that somebody who was removed reads nothing new. */
  stopSharing(collectionId: string): void {
    stopSharing(this.#engine, collectionId);
  }

  /** Takes back what was readable before `stopSharing`, too. */
  reEncryptCollection(collectionId: string): Promise<void> {
    return reEncryptCollection(this.#engine, collectionId, () => this.#readPartition());
  }

  pendingReencrypt(): string[] {
    return pendingReencrypt(this.#engine);
  }

  resumePendingReencrypt(): Promise<void> {
    return resumePendingReencrypt(this.#engine, () => this.#readPartition());
  }

  holdsCollection(collectionId: string): boolean {
    return !this.#engine.isClosed && collectionRow(this.#engine, collectionId) !== undefined;
  }

  /** True when this account may now read or write something else than before. */
  refreshSharedCollections(): Promise<boolean> {
    return refreshSharedCollections(this.#engine);
  }

  /** Gives the collection back. Its documents go from all own devices, and stay with the others. */
  leaveCollection(collectionId: string): Promise<void> {
    return leaveCollection(this.#engine, collectionId);
  }

  forgetDocuments(docIds: string[]): void {
    forgetDocuments(this.#engine, docIds);
  }

  forgetDocument(docId: string): void {
    this.forgetDocuments([docId]);
  }

  /**
   * Notes on this device what sharing has begun, so that the next start can end it. Without a text,
   * the note goes.
   */
  keepMemo(key: Memo, text?: string): void {
    const { database } = this.#engine;
    if (text === undefined) database.deleteMeta(`memo:${key}`);
    else database.setMeta(`memo:${key}`, text);
  }

  memo(key: Memo): string | undefined {
    return this.#engine.database.getMeta(`memo:${key}`);
  }

  memos(prefix: Memo): { key: Memo; text: string }[] {
    return this.#engine.database
      .marksFrom(`memo:${prefix}`)
      .map(({ rest, value }) => ({ key: `${prefix}${rest}` as Memo, text: value }));
  }

  #readPartition(): Promise<void> {
    return this.#chain.run(() => this.#whileMerging(() => pull(this.#engine)));
  }

  /** Never fails. */
  async #round(): Promise<void> {
    const engine = this.#engine;
    if (engine.isClosed) return;
    this.#cancelRetry?.();
    try {
      await this.#whileMerging(() => syncRound(engine));
      if (engine.isClosed) return;
      this.#lastSyncAt = new Date(engine.now()).toISOString();
      this.#lastError = null;
      this.#retryMs = FIRST_RETRY_MS;
    } catch (error) {
      if (engine.isClosed) return;
      this.#lastError = failureText(error);
      engine.report("syncNow", error);
      this.#retryLater();
    }
    for (const listener of [...this.#roundListeners]) {
      try {
        listener();
      } catch (error) {
        engine.report("round end", error);
      }
    }
    debug("sync", () => `${engine.workspaceId} ${JSON.stringify(this.status())}`);
    this.#announceStatus();
  }

  #retryLater(): void {
    this.#cancelRetry = (this.#engine.options.timers ?? systemTimers).after(this.#retryMs, () => {
      void this.syncNow();
    });
    this.#retryMs = Math.min(this.#retryMs * 2, LONGEST_RETRY_MS);
  }

  #runAhead<T>(work: Promise<T>): Promise<T> {
    const ended = work.finally(() => this.#ahead.delete(ended));
    this.#ahead.add(ended);
    ended.catch(() => {});
    return ended;
  }

  /**
   * Repeats the exchange until all long edits and changes are merged. A picture takes its time, and
   * everything else goes out and comes in meanwhile.
   */
  async #whileMerging(exchange: () => Promise<void>): Promise<void> {
    const { reading, underWay } = this.#engine;
    const { late } = reading;
    await Promise.allSettled(this.#ahead);
    for (let isWhole = false; !isWhole;) {
      const edits = [...underWay.values()].map(({ ended }) => ended);
      const hasMerged = await settledWithin(Promise.all([...edits, ...late.values()]), PATIENCE_MS);
      await exchange();
      isWhole = hasMerged && late.size === 0;
    }
  }

  #announceStatus(): void {
    const signature = this.#stickySignature();
    if (signature === this.#announced) return;
    this.#announced = signature;
    this.#engine.options.onStatusChange?.();
  }

  /** What a screen shows of the status. When it changes, listeners are told. */
  #stickySignature(): string {
    const { bootstrapRequired, lastError, otherKeyDevices } = this.status();
    const lists = [otherKeyDevices, this.documentsTakenOut()];
    return [bootstrapRequired, lastError !== null, ...lists].join("|");
  }
}
