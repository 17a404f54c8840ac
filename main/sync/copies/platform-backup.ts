// Backs up an account with the stores of a phone's platform: its keys in the key store, and a
// complete copy in the user's own cloud. The desktop has no such stores. Failures are only shown in
// the settings. But `forget` rejects if a readable key would remain.

import { SerialQueue } from "../../lib/async.ts";
import { isRecent, systemClock, type Clock } from "../../lib/clock.ts";
import { errorText, type OnError } from "../../lib/errors.ts";
import type { SyncTransport } from "../client/transport.ts";
import {
  BACKUP_MAX_KEYS,
  BACKUP_MAX_SHARES,
  BackupNotes,
  newShare,
  openEntry,
  parseEntry,
  sealEntry,
  type BackupCredentials,
  type BackupEntryBody,
  type BackupMark,
  type BackupShare,
  type CloudSnapshotRecord,
  type KeyList,
} from "./backup-records.ts";

/**
 * A copy contains everything, so changes alone lead to a new upload only after this time. A forced
 * call or a deleted workspace doesn't wait for it.
 */
const SNAPSHOT_MIN_INTERVAL_MS = 6 * 60 * 60_000;

export interface PlatformKeyStore {
  /** "cloud" if the entries also appear on the user's other devices. */
  availability(): Promise<string>;
  /**
   * Has to give the same slot for the same pair, because later runs look for their entry there,
   * and another slot for another installation, or the phones would overwrite each other.
   */
  slotFor(accountId: string, installId: string): string;
  /**
   * `forget` removes each slot returned here, even if its data can't be parsed, so the list must
   * contain only this account's entries.
   */
  list(accountId: string): Promise<{ slot: string; data: string }[]>;
  write(slot: string, data: string): Promise<void>;
  remove(slot: string): Promise<void>;
}

export interface CloudSnapshotStore {
  /**
   * Only "ready" permits an upload. "needs-consent" is passed on to the status as it is, and other
   * values are shown there as "unavailable".
   */
  availability(accountId: string): Promise<string>;
  /** The user's cloud account that contains the copy. */
  cloudAccount(accountId: string): Promise<string | null | undefined>;
  upload(accountId: string, bytes: Uint8Array): Promise<void>;
  download(
    accountId: string,
    cloudAccount: string | null,
    options: { interactive: boolean },
  ): Promise<Uint8Array | null | undefined>;
  remove(accountId: string): Promise<void>;
  release?(accountId: string): Promise<void>;
  requestConsent?(accountId: string): Promise<boolean>;
}

export interface PlatformBackupOptions {
  keys?: PlatformKeyStore;
  snapshots?: CloudSnapshotStore;
  now?: Clock;
  credentials: BackupCredentials;
  installId: () => string | Promise<string>;
  onError: OnError;
}

export type BackupTransport = Pick<
  SyncTransport,
  "putBackupShare" | "getBackupShare" | "deleteBackupShare" | "confirmBackup"
>;

export interface SnapshotPlan {
  /** Changes whenever a new copy would have other content. */
  covers: string;
  /**
   * Used only to hold the server's log before a first copy. Later the marks of the previous copy
   * are used.
   */
  marks: BackupMark[];
  workspaces: string[];
  /**
   * Called only once an upload is decided. Its marks may differ from the plan's, and they are the
   * ones recorded, since they belong to the bytes.
   */
  build(): Promise<{ bytes: Uint8Array; marks: BackupMark[]; missing: string[] }>;
}

export interface PlatformBackupStatus {
  key: string;
  keySaved: boolean;
  keyError: string | null;
  cloud: string;
  lastBackupAt: string | null;
  lastError: string | null;
  notInBackup: string[];
}

/**
 * Thrown while the entries and the notes are still untouched, so the same call can be repeated.
 */
export class BackupForgetError extends Error {
  readonly code = "backup-forget-unreachable";

  constructor(cause: unknown) {
    super(
      "Couldn't reach the server to delete this phone's backup of your key. Try again, or forget anyway — that copy then still opens with your Velmora sign-in until you delete your account.",
      { cause },
    );
    this.name = "BackupForgetError";
  }
}

/**
 * Keys and snapshots take separate paths: key writes wait in a queue, while a snapshot call joins
 * an upload that is already running. What must outlast a restart is in the notes. The errors and
 * the checked shares are kept for this run only.
 */
export class PlatformBackup {
  readonly #options: PlatformBackupOptions;
  readonly #notes: BackupNotes;
  /**
   * A write reads the share, may create one and saves it again over several awaits. Two at once
   * could create two shares for one installation.
   */
  readonly #keyWrites = new SerialQueue();
  readonly #keyErrors = new Map<string, string>();
  /** The shares for which the server was already asked in this run. */
  readonly #checkedShares = new Set<string>();
  #upload: Promise<boolean> | undefined;
  /**
   * Holds an error's text, a state such as "needs-consent", or the reason given to `noteSkipped`.
   * A successful upload clears it.
   */
  #lastError: string | null = null;

  constructor(options: PlatformBackupOptions) {
    this.#options = options;
    this.#notes = new BackupNotes(options.credentials);
  }

  get hasKeyStore(): boolean {
    return this.#options.keys !== undefined;
  }

  get hasSnapshotStore(): boolean {
    return this.#options.snapshots !== undefined;
  }

  async backUpKeys(transport: BackupTransport, accountId: string, list: KeyList): Promise<void> {
    const store = this.#options.keys;
    // An empty list must not replace an entry that still has keys.
    if (!store || list.keys.length === 0) return;
    try {
      await this.#keyWrites.run(() => this.#writeKeys(store, transport, accountId, list));
      this.#keyErrors.delete(accountId);
    } catch (error) {
      this.#keyErrors.set(accountId, errorText(error));
      this.#options.onError("platform backup: keys", error);
    }
  }

  async #writeKeys(
    store: PlatformKeyStore,
    transport: BackupTransport,
    accountId: string,
    { keys, since }: KeyList,
  ): Promise<void> {
    const { snapshots, installId } = this.#options;
    let share = await this.#notes.share(accountId);
    if (!share) {
      share = newShare();
      // Saved before the server or the store sees it. If a later step fails, the next run uses the
      // same id, and `forget` can still find it.
      await this.#notes.saveShare(accountId, share);
    }
    const { shareId, r } = share;
    const known = await this.#notes.knownShares(accountId);
    // The order of the fields matters, because `#slotHolds` compares this object with the result
    // of `openEntry` as JSON text. Of ten keys the last two are dropped, and the present one stays
    // because it is first.
    const body: BackupEntryBody = {
      keys: keys.slice(0, BACKUP_MAX_KEYS),
      ...(since && { since }),
      cloud: (await snapshots?.cloudAccount(accountId).catch(() => null)) ?? null,
      shares: known.filter((id) => id !== shareId).slice(0, BACKUP_MAX_SHARES),
    };
    const slot = store.slotFor(accountId, await installId());
    const availability = await store.availability().catch(() => undefined);
    // If the store can't say how it is available, that is no reason to write the entry again.
    const isAsWritten = availability === undefined || availability === share.writtenAs;
    const holds =
      share.stored && isAsWritten && (await this.#slotHolds(store, slot, accountId, share, body));

    // The server is asked once per run, and again whenever the entry has to be written. With
    // unchanged keys, a second call in the same run therefore sends no request.
    if (share.stored && (!holds || !this.#checkedShares.has(shareId))) {
      const isGone = await this.#isForgotten(transport, shareId);
      // The id and the key stay the same, so the block below puts back the very share that the
      // existing entry needs.
      if (isGone) share = { ...share, stored: false };
    }
    if (!share.stored) {
      // Stored first. Otherwise, after a failure, the keys would look saved.
      await this.#notes.saveShare(accountId, share);
      // Comes before the write to the key store, because another phone can't open an entry whose
      // share the server doesn't have.
      await transport.putBackupShare(shareId, r);
      share = { ...share, stored: true };
      await this.#notes.saveShare(accountId, share);
      this.#checkedShares.add(shareId);
    }
    // Checked only here, because an entry that is still right may have needed its share put back.
    if (holds) return;
    await store.write(slot, sealEntry(accountId, share, body));
    // Noted after the write. If the write fails, the old value stays, and the next run sees the
    // difference and tries again.
    if (availability !== undefined) {
      await this.#notes.saveShare(accountId, { ...share, writtenAs: availability });
    }
  }

  async #slotHolds(
    store: PlatformKeyStore,
    slot: string,
    accountId: string,
    { shareId, r }: BackupShare,
    body: BackupEntryBody,
  ): Promise<boolean> {
    const written = (await store.list(accountId)).find((listed) => listed.slot === slot);
    const entry = written && parseEntry(written.data, accountId);
    // Also covers a slot that is empty, can't be parsed or was written with an earlier share. Each
    // of them leads to a new entry.
    if (entry?.shareId !== shareId) return false;
    try {
      return JSON.stringify(openEntry(entry, r)) === JSON.stringify(body);
    } catch {
      // An entry that can't be opened counts as a different one, so it gets overwritten.
      return false;
    }
  }

  /** Whether another device has deleted the share together with the account's key. */
  async #isForgotten(transport: BackupTransport, shareId: string): Promise<boolean> {
    try {
      const stored = await transport.getBackupShare(shareId);
      // Marked only after an answer, so a failed request is repeated at the next write.
      this.#checkedShares.add(shareId);
      return stored === null;
    } catch {
      // Without an answer the share counts as still there. Being offline must not look like a
      // deletion.
      return false;
    }
  }

  /** The keys in each of the account's entries. */
  async restoreKeys(
    transport: BackupTransport,
    accountId: string,
  ): Promise<{ lists: KeyList[]; cloud: string | null }> {
    const { keys: store, onError } = this.#options;
    const found = { lists: [] as KeyList[], cloud: null as string | null };
    if (!store) return found;
    try {
      const own = await this.#notes.share(accountId);
      const learned: string[] = [];
      for (const { data } of await store.list(accountId)) {
        const entry = parseEntry(data, accountId);
        if (!entry) continue;
        // Caught for each entry, so that a damaged one or a failed request doesn't hide the keys
        // in the rest.
        try {
          const isOwn = entry.shareId === own?.shareId;
          // The installation's own entry opens without the server.
          const r = isOwn ? own.r : await transport.getBackupShare(entry.shareId);
          // The share was deleted, so the entry is useless but not an error.
          if (r === null) continue;
          const body = openEntry(entry, r);
          found.lists.push(body);
          found.cloud ??= body.cloud;
          // The entry also names shares of installations whose entries may not be listed here.
          // Knowing them lets `forget` delete those too.
          if (!isOwn) learned.push(entry.shareId, ...body.shares);
        } catch (error) {
          onError("platform backup: open entry", error);
        }
      }
      if (learned.length > 0) {
        // What was just learned goes first, so the limit cuts off the oldest ids. With 3 new and
        // 15 other known shares, the last 2 are dropped.
        const known = unique([...learned, ...(await this.#notes.knownShares(accountId))]);
        const others = known.filter((id) => id !== own?.shareId);
        await this.#notes.saveKnownShares(accountId, others.slice(0, BACKUP_MAX_SHARES));
      }
    } catch (error) {
      onError("platform backup: restore keys", error);
    }
    return found;
  }

  async keySaved(accountId: string): Promise<boolean> {
    const store = this.#options.keys;
    if (!store) return false;
    try {
      const share = await this.#notes.share(accountId);
      if (!share?.stored) return false;
      // The entry is still only on this device.
      if ((await store.availability()) === "cloud" && share.writtenAs !== "cloud") return false;
      const slot = store.slotFor(accountId, await this.#options.installId());
      const written = (await store.list(accountId)).find((listed) => listed.slot === slot);
      // Compares only the share's id. The entry is not opened, and the server is not asked.
      return (
        written !== undefined && parseEntry(written.data, accountId)?.shareId === share.shareId
      );
    } catch {
      return false;
    }
  }

  /** Returns whether a new copy was uploaded. Calls during an upload get the same result. */
  backUpSnapshot(
    transport: BackupTransport,
    accountId: string,
    plan: SnapshotPlan,
    force = false,
  ): Promise<boolean> {
    // Assigned before anything is awaited, so a second call can't start its own upload. That
    // call's plan and `force` are ignored. The field is cleared after a failure too, so the next
    // call tries again.
    this.#upload ??= this.#uploadSnapshot(transport, accountId, plan, force)
      .catch((error: unknown) => {
        this.#lastError = errorText(error);
        this.#options.onError("platform backup: snapshot", error);
        return false;
      })
      .finally(() => (this.#upload = undefined));
    return this.#upload;
  }

  async #uploadSnapshot(
    transport: BackupTransport,
    accountId: string,
    plan: SnapshotPlan,
    force: boolean,
  ): Promise<boolean> {
    const { snapshots: store, now = systemClock, onError } = this.#options;
    if (!store) return false;
    const availability = await store.availability(accountId);
    if (availability !== "ready") {
      this.#lastError = availability === "needs-consent" ? availability : "unavailable";
      return false;
    }

    const last = await this.#notes.snapshot(accountId);
    if (last && !force) {
      const isCovered = last.covers === plan.covers;
      // The copy is there, but the server didn't confirm its marks the last time. This repeats
      // only the confirmation.
      if (isCovered && !last.confirmed) await this.#confirm(transport, accountId, last);
      // A deleted workspace must not stay in the cloud for hours.
      const allExist = last.workspaces.every((id) => plan.workspaces.includes(id));
      const isFresh = isRecent(Date.parse(last.at), now(), SNAPSHOT_MIN_INTERVAL_MS);
      // With other content, a copy from two hours ago is kept and one from seven hours ago is
      // replaced. Equal `covers` end the check at any age, even before the workspaces count, so
      // `covers` has to change when a workspace is deleted.
      if (isCovered || (allExist && isFresh)) return false;
    }

    // The server must keep all changes since the old copy until the new one is there.
    await transport.confirmBackup(last?.marks ?? plan.marks).catch((error: unknown) => {
      // A failure here is reported, but the upload goes on.
      onError("platform backup: hold", error);
    });
    const { bytes, marks, missing } = await plan.build();
    await store.upload(accountId, bytes);
    const record: CloudSnapshotRecord = {
      at: new Date(now()).toISOString(),
      covers: plan.covers,
      marks,
      missing,
      workspaces: plan.workspaces,
      confirmed: false,
    };
    // Saved only after the upload, so a failed one leaves the old record and its marks in force.
    // It is saved as unconfirmed first, so that a later call can make up for a confirmation that
    // fails now.
    await this.#notes.saveSnapshot(accountId, record);
    this.#lastError = null;
    await this.#confirm(transport, accountId, record);
    return true;
  }

  async #confirm(
    transport: BackupTransport,
    accountId: string,
    record: CloudSnapshotRecord,
  ): Promise<void> {
    try {
      await transport.confirmBackup(record.marks);
      await this.#notes.saveSnapshot(accountId, { ...record, confirmed: true });
    } catch (error) {
      // The copy itself is uploaded by now, so this doesn't count as a failed backup.
      this.#options.onError("platform backup: confirm", error);
    }
  }

  noteSkipped(reason: string): void {
    this.#lastError = reason;
  }

  async whenSnapshotIdle(): Promise<void> {
    // Doesn't reject for a failed upload, because that error was already turned into `false`.
    await this.#upload;
  }

  async downloadSnapshot(
    accountId: string,
    cloudAccount: string | null,
    options: { interactive: boolean },
  ): Promise<Uint8Array | undefined> {
    const { snapshots } = this.#options;
    return (await snapshots?.download(accountId, cloudAccount, options)) ?? undefined;
  }

  async requestCloudConsent(accountId: string): Promise<boolean> {
    return (await this.#options.snapshots?.requestConsent?.(accountId)) ?? false;
  }

  async status(accountId: string): Promise<PlatformBackupStatus> {
    const { keys, snapshots } = this.#options;
    // A store that is absent or fails to answer is shown as "unavailable" and doesn't keep the
    // other values from the settings.
    const [key, keySaved, cloud, record] = await Promise.all([
      keys?.availability().catch(() => undefined),
      this.keySaved(accountId),
      snapshots?.availability(accountId).catch(() => undefined),
      this.#notes.snapshot(accountId),
    ]);
    return {
      key: key ?? "unavailable",
      keySaved,
      keyError: this.#keyErrors.get(accountId) ?? null,
      cloud: cloud ?? "unavailable",
      lastBackupAt: record?.at ?? null,
      lastError: this.#lastError,
      notInBackup: record?.missing ?? [],
    };
  }

  /** Deletes the server's share first, because no copy of the entry can be opened without it. */
  async forget(
    transport: BackupTransport | undefined,
    accountId: string,
    options: { anyway?: boolean; deleteCloudBackup?: boolean } = {},
  ): Promise<void> {
    const { keys: store, snapshots, installId, onError } = this.#options;
    const attempt = async (step: string, work: Promise<unknown> | undefined) => {
      await work?.catch((error: unknown) => onError(`platform backup: ${step}`, error));
    };
    // A write or upload still in progress could otherwise put back what is deleted below.
    await this.#keyWrites.idle();
    await this.whenSnapshotIdle();

    const own = await this.#notes.share(accountId);
    // If listing fails, the ids from the notes and this installation's own slot are still dealt
    // with.
    const entries = (await store?.list(accountId).catch(() => [])) ?? [];
    // An entry that can't be parsed adds no id here, but its slot is removed below.
    const listed = entries.flatMap(({ data }) => parseEntry(data, accountId)?.shareId ?? []);
    const known = unique([...(await this.#notes.knownShares(accountId)), ...listed]);

    if (transport) {
      const deletion = own && transport.deleteBackupShare(own.shareId);
      if (options.anyway) {
        await attempt("forget share", deletion);
      } else {
        // Stops before anything local is deleted. The share's id is still in the notes, which a
        // second attempt needs.
        await deletion?.catch((error: unknown) => {
          throw new BackupForgetError(error);
        });
      }
      const others = known.filter((id) => id !== own?.shareId);
      await Promise.all(
        others.map((id) => attempt("forget other share", transport.deleteBackupShare(id))),
      );
    }
    if (store) {
      const ownSlot = store.slotFor(accountId, await installId());
      // The own slot is added in case the list was empty or failed.
      for (const slot of unique([...entries.map((entry) => entry.slot), ownSlot])) {
        await attempt("forget entry", store.remove(slot));
      }
    }
    if (options.deleteCloudBackup) await attempt("delete snapshot", snapshots?.remove(accountId));
    await attempt("release cloud account", snapshots?.release?.(accountId));
    // Comes last because the steps above need the ids. A later backup then starts with a new
    // share.
    await this.#notes.forget(accountId);
    this.#keyErrors.delete(accountId);
  }
}

function unique(texts: string[]): string[] {
  // A set keeps the first of equal texts in its place: b, a, b becomes b, a. The newest shares
  // thus stay in front.
  return [...new Set(texts)];
}
