// Syncs one workspace's log on the server with one store of documents. The account creates an engine
// for each workspace, and closes it before it creates another one with the same database.
// Only one sync or reading runs at a time.

import type { Document, DocumentData, RemoteWrites } from "../../../shared/documents.ts";
import { Listeners } from "../../../shared/listeners.ts";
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
import { canPush, collectionRows, collectionRow, ruleOf, sealCk } from "./collection-keys.ts";
import {
  ensureOwnedCollection,
  pendingReencrypt,
  reEncryptCollection,
  resumePendingReencrypt,
  endCollection,
  stopSharing,
} from "./collections.ts";
import { takenOutOf } from "./partition-outbox.ts";
import { EngineContext, namedErrorText } from "./context.ts";
import { readSaved } from "../merging/crdt-reading.ts";
import type { Memo } from "./marks.ts";
import { devicesByKey } from "./unopened-records.ts";
import { applySnapshotPayload, snapshotPayload } from "./partition-snapshot.ts";
import { pull } from "./pull.ts";
import {
  documentsReceivedFrom,
  documentsTakenOut,
  documentsTakenOutOf,
  forgetDocuments,
  leaveCollection,
  ownCollectionId,
  lookAtGrantsAgain,
  refreshSharedCollections,
} from "./received-collections.ts";
import { oweSweep, storeIds, sweep } from "./reconcile.ts";
import { requestReemit } from "./resend.ts";
import { collectionsForDoc, isFromOthers, isReceived } from "./routing.ts";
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
const MERGING_MS = 1000;

export class SyncEngine implements RemoteWrites {
  readonly #engine: EngineContext;
  readonly #chain = new SerialQueue();
  /** Work for which a sync waits: finding missed edits, and merging stored changes and copies. */
  readonly #ahead = new Set<Promise<unknown>>();
  readonly #roundListeners = new Listeners((error) => this.#engine.report("round end", error));
  readonly onRoundEnd = this.#roundListeners.add;
  #unsubscribe: (() => void) | undefined;
  #cancelRetry: (() => void) | undefined;
  #retryMs = FIRST_RETRY_MS;
  #lastSyncAt: string | null = null;
  #lastError: string | null = null;
  #announced: string;
  /** How many documents are captured only after the log has been read. */
  #waitingForLog = 0;

  constructor(options: SyncEngineOptions) {
    this.#engine = new EngineContext(options, () =>
      this.#chain.run(() => this.#whileMerging(() => pull(this.#engine))),
    );
    const { database, logName, shared, vaultKey } = this.#engine;
    const { accountId, earlierAccounts, isKeyNew } = options;
    if (accountId) database.enforceAccountStamp(accountId, earlierAccounts);
    const isNewLog = database.enforcePartitionStamp(logName, shared?.owner);
    if (isNewLog) this.#engine.reading.inNewLog = new Set();
    database.enforceKeyStamp(vaultKey, isKeyNew);
    this.#announced = this.#shownStatus();
  }

  start(): void {
    const engine = this.#engine;
    const { store, database, options } = engine;
    const knownStore = database.getMeta("storeId");
    engine.storeLost =
      store.isRebuilt?.() ?? (knownStore !== undefined && knownStore !== store.storeId());

    // These documents may already be in the log. If they were captured before it is read, each
    // would get a second history, and one of the two versions would be lost.
    const isUnread = !this.hasReadPartition();
    const mustRead =
      options.readBeforeReconcile === true && database.getCursor("changeCursor") === 0;
    const unknown = isUnread && database.stateIds().length === 0 ? storeIds(engine).length : 0;
    // Stored, so that it is still known if the process is killed during the first reading.
    const isOwed = mustRead || unknown > 0 || database.getMeta("sweepOwed") !== undefined;
    if (isOwed) oweSweep(engine);
    this.#waitingForLog = unknown;

    this.#unsubscribe ??= store.onChange((change) => onStoreChange(engine, change));
    if (isOwed) return;
    // If this fails, the next sync tries again.
    void this.#runAhead(sweep(engine)).catch((error: unknown) => {
      engine.report("reconcile", error);
    });
  }

  /** Stops listening to the store. `syncNow` still works. */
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
    const { database, sweepOwed, unknown, uncaptured, underWay } = this.#engine;
    const changeCursor = database.getCursor("changeCursor");
    const captured = database.count("outbox") + Number(this.reemitOwed());
    const unsent = captured + uncaptured.size + underWay.size;
    const strandedFloor = database.getCursor("strandedFloor");
    return {
      pendingPush: unsent + (sweepOwed ? this.#waitingForLog : unknown.size),
      pendingCollections: database.count("collection_outbox"),
      changeCursor,
      lastSyncAt: this.#lastSyncAt,
      lastError: this.#lastError,
      bootstrapRequired: strandedFloor > changeCursor,
      strandedFloor,
      ...devicesByKey(this.#engine),
    };
  }

  dataOfDeleted(docId: string): DocumentData | undefined {
    const saved = this.#engine.database.readState(docId);
    if (!saved?.isDeleted) return undefined;
    return readSaved(saved.state).data;
  }

  isDeleted(docId: string): boolean {
    return this.#engine.database.isDeleted(docId);
  }

  /** Until this is true, the device may look up to date without being so. */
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

  /** When the workspace closes, reading continues from here. */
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

  /** "read" if everything in the log is now on this device. */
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
      const { isClosed, database, transport, logName } = this.#engine;
      if (isClosed) return;
      try {
        const { floor } = await transport.listChanges(0, false, 1, logName);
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

  /** Whether the log may lack something that this device has. */
  reemitOwed(): boolean {
    return this.#engine.database.getMeta("reemitAfter") !== undefined;
  }

  /** Merges the changes of a closed workspace. Resolves with their number. */
  drainPending(pending: ParkedChanges): Promise<number> {
    const needsKeys = pending.hasKeyedChanges();
    // If a copy is being installed, these changes may continue it, so the copy comes first.
    const before = Promise.allSettled(this.#ahead);
    const absorb = () => before.then(() => absorbParked(this.#engine, pending, needsKeys));
    return needsKeys ? this.#chain.run(absorb) : this.#runAhead(absorb());
  }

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

  /** The caller must have checked to which account the copy belongs. */
  async applySnapshotPayload(payload: unknown, options?: InstallOptions): Promise<SnapshotInstall> {
    const installed = await this.#runAhead(applySnapshotPayload(this.#engine, payload, options));
    this.#announceStatus();
    return installed;
  }

  /** The same on all devices, so two that share the document at once create one share. */
  newCollectionId(docId: string): string {
    const { vaultKey, workspaceId } = this.#engine;
    const name = JSON.stringify(["collection", workspaceId, docId]);
    return ownCollectionId(vaultKey, toHex(hkdf(vaultKey, utf8Encode(name))));
  }

  ensureOwnedCollection(collectionId: string, rule: ShareRule): Promise<void> {
    return ensureOwnedCollection(this.#engine, collectionId, rule);
  }

  sealKeyFor(guestKey: Uint8Array, collectionId: string): string {
    return sealCk(this.#engine, collectionId, guestKey);
  }

  ownsCollection(collectionId: string): boolean {
    return collectionRow(this.#engine, collectionId)?.own === 1;
  }

  /** The rule of the account's own collection. Undefined for a collection of somebody else. */
  ruleOf(collectionId: string): ShareRule | undefined {
    const row = collectionRow(this.#engine, collectionId);
    return row?.own === 1 ? ruleOf(row) : undefined;
  }

  /** With `document`, the collections to which the document would belong if it were stored so. */
  collectionsOf(docId: string, document?: Document): string[] {
    return collectionsForDoc(this.#engine, docId, document).map((row) => row.collection_id);
  }

  isReceived(docId: string): boolean {
    return isReceived(this.#engine, docId);
  }

  isFromOthers(docId: string): boolean {
    return isFromOthers(this.#engine, docId);
  }

  /** Whether this account may only read the document, so changes here would reach nobody. */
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

  sharesNothing(): boolean {
    return collectionRows(this.#engine).length === 0;
  }

  sharedCollections(): { collectionId: string; role: string }[] {
    return collectionRows(this.#engine)
      .filter((row) => row.own === 0)
      .map((row) => ({ collectionId: row.collection_id, role: row.role }));
  }

  documentsReceived(collectionId: string): string[] {
    return documentsReceivedFrom(this.#engine, collectionId);
  }

  documentsTakenOutOf(collectionId: string): string[] {
    return documentsTakenOutOf(this.#engine, collectionId);
  }

  documentsTakenOut(): string[] {
    return documentsTakenOut(this.#engine);
  }

  /** Names all that the account has taken out of the collection, and since when. */
  takenOutOf(collectionId: string): string {
    const out = takenOutOf(this.#engine, collectionId);
    return out.map(({ docId, gen }) => `${docId} ${gen}`).join();
  }

  /** Makes new keys, so that somebody who was removed can't read anything new. */
  stopSharing(collectionId: string): void {
    stopSharing(this.#engine, collectionId);
  }

  /** Call this when the last guest has gone, with all invites. `ensureOwnedCollection` resumes it. */
  endCollection(collectionId: string, invites: string[]): Promise<void> {
    return endCollection(this.#engine, collectionId, invites);
  }

  /** Also removes what could be read before `stopSharing`. */
  reEncryptCollection(collectionId: string): Promise<void> {
    return reEncryptCollection(this.#engine, collectionId);
  }

  pendingReencrypt(): string[] {
    return pendingReencrypt(this.#engine);
  }

  resumePendingReencrypt(): Promise<void> {
    return resumePendingReencrypt(this.#engine);
  }

  holdsCollection(collectionId: string): boolean {
    return !this.#engine.isClosed && collectionRow(this.#engine, collectionId) !== undefined;
  }

  /** Returns whether this account may now read or write something else. */
  refreshSharedCollections(): Promise<boolean> {
    return refreshSharedCollections(this.#engine);
  }

  lookAtGrantsAgain(): void {
    lookAtGrantsAgain(this.#engine);
  }

  /** Leaves the share. This account's devices lose its documents, and other people keep them. */
  leaveCollection(collectionId: string): Promise<void> {
    return leaveCollection(this.#engine, collectionId);
  }

  forgetDocuments(docIds: string[]): void {
    forgetDocuments(this.#engine, docIds);
  }

  /** Lets the next start complete a change in sharing. Without a text, the memo is deleted. */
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

  /** Never rejects. */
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
      this.#lastError = namedErrorText(error);
      engine.report("syncNow", error);
      this.#retryLater();
    }
    this.#roundListeners.call();
    debug("sync", () => `${engine.logName} ${JSON.stringify(this.status())}`);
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

  /** Exchanges changes until all are merged: a picture takes long, and the others don't wait. */
  async #whileMerging(exchange: () => Promise<void>): Promise<void> {
    const { reading, underWay } = this.#engine;
    const { late } = reading;
    await Promise.allSettled(this.#ahead);
    for (let isWhole = false; !isWhole;) {
      const edits = [...underWay.values()].map(({ ended }) => ended);
      const hasMerged = await settledWithin(Promise.all([...edits, ...late.values()]), MERGING_MS);
      await exchange();
      isWhole = hasMerged && late.size === 0;
    }
  }

  #announceStatus(): void {
    const signature = this.#shownStatus();
    if (signature === this.#announced) return;
    this.#announced = signature;
    this.#engine.options.onStatusChange?.();
  }

  /** The part of the status that screens show. If it changes, listeners are called. */
  #shownStatus(): string {
    const { bootstrapRequired, lastError, otherKeyDevices, sameKeyDevices } = this.status();
    const lists = [otherKeyDevices, sameKeyDevices, this.documentsTakenOut()];
    return [bootstrapRequired, lastError !== null, ...lists].join("|");
  }
}
