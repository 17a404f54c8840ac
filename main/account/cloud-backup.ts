// Backs up the account to the key store and the cloud of a phone's platform. After a reinstall, the
// keys come from there. So do changes that the server had deleted before this device read them.

import { fromHex } from "../crypto/encodings.ts";
import type { BackupMark } from "../sync/copies/backup-records.ts";
import type {
  PlatformBackup,
  PlatformBackupStatus,
  SnapshotPlan,
} from "../sync/copies/platform-backup.ts";
import { protectSnapshot, SnapshotError } from "../sync/copies/snapshot-file.ts";
import type { SyncTransport } from "../sync/client/transport.ts";
import type { SnapshotPayload } from "../sync/engine/types.ts";
import type { Account } from "./account.ts";
import { isWhole, type RunningEngine } from "./engines.ts";
import { keepVaultKeys, keptVaultKeysOf } from "./kept-keys.ts";
import type { Snapshots } from "./snapshots.ts";
import type { AccountSession, PlatformCopies } from "./types.ts";

/**
 * The pause doubles with each failure in a row: 1, 2, 4, 8 and 16 minutes, then 30, since 32 would
 * exceed the limit below.
 */
const FIRST_RETRY_MS = 60_000;
const LONGEST_RETRY_MS = 30 * 60_000;

/**
 * Marks a failure that waiting won't cure. #fillStranded gives up on the workspaces for this
 * session when it sees this class, but tries again later after other errors.
 */
class CloudBackupUnreadableError extends Error {
  constructor(cause: unknown) {
    super(
      "The backup was found but couldn't be opened with this account's key. It may be from before the key changed.",
      { cause },
    );
    this.name = "CloudBackupUnreadableError";
  }
}

/**
 * Two ways lead to the cloud. Backups go through #plan, which refuses if data may be missing, and
 * #build, which makes the bytes. Restores go through #fill, either directly when the user asks or
 * through #fillStranded, which remembers what is done and when to retry. Work that spans an await
 * compares the session with the one it started with, since a sign-out can happen in between.
 */
export class CloudBackup implements PlatformCopies {
  readonly #account: Account;
  readonly #snapshots: Snapshots;
  readonly #backup: PlatformBackup;
  /**
   * Learned while the keys are restored and handed to later downloads. Null before that and after
   * reset.
   */
  #cloudAccount: string | null = null;
  /** Workspaces that were already filled from the cloud in this session, as far as possible. */
  readonly #finished = new Set<string>();
  /**
   * The latest run in the chain. Automatic calls share it, while interactive ones are queued
   * behind it.
   */
  #restore: Promise<void> | undefined;
  #failures = 0;
  /**
   * Set exactly while a retry is waiting, which also holds back automatic restores.
   */
  #cancelRetry: (() => void) | undefined;

  constructor(account: Account, snapshots: Snapshots, backup: PlatformBackup) {
    this.#account = account;
    this.#snapshots = snapshots;
    this.#backup = backup;
  }

  async backUpKeysToPlatform(): Promise<void> {
    const { session, transport, options, onError } = this.#account;
    // Without the account's key there is nothing proven to store, so this does nothing. Failures
    // are reported and not thrown, so a caller such as backUpNow goes on to the snapshot.
    if (!this.#backup.hasKeyStore || !session?.vaultKeyHex || !transport) return;
    try {
      const kept = await keptVaultKeysOf(options.credentials, session.home);
      await this.#backup.backUpKeys(transport, session.accountId, kept);
    } catch (error) {
      onError("platform backup: keys", error);
    }
  }

  /** Adds the keys to the kept ones. Each is only used once it is proven to be the account's. */
  async restorePlatformKeys(session: AccountSession, transport: SyncTransport): Promise<void> {
    if (!this.#backup.hasKeyStore) return;
    const { cloud, lists } = await this.#backup.restoreKeys(transport, session.accountId);
    this.#cloudAccount = cloud;
    await keepVaultKeys(this.#account.options.credentials, session, lists);
  }

  /** Throws if a readable copy of the key would remain, unless that is accepted. */
  async forget(options: { anyway?: boolean; deleteCloudBackup?: boolean }): Promise<void> {
    const { session, transport } = this.#account;
    if (session) await this.#backup.forget(transport ?? undefined, session.accountId, options);
  }

  /** Returns whether a new copy was stored. Never rejects. */
  async backUpToCloud({ force = false }: { force?: boolean } = {}): Promise<boolean> {
    // A forced backup waits its turn. The session and transport are read only afterwards, because
    // they may have changed during the wait.
    if (force) await this.#backup.whenSnapshotIdle();
    const { session, transport } = this.#account;
    if (!this.#backup.hasSnapshotStore || !session?.vaultKeyHex || !transport) return false;
    const plan = this.#plan(session);
    if (plan) return this.#backup.backUpSnapshot(transport, session.accountId, plan, force);
    // Only a forced backup leaves this message. An automatic one is skipped silently.
    if (force) this.#backup.noteSkipped("This phone hasn't caught up with your account yet.");
    return false;
  }

  async backUpNow(): Promise<boolean> {
    await this.backUpKeysToPlatform();
    return this.backUpToCloud({ force: true });
  }

  /** Replaces the backup, or a new phone would bring the deleted workspace back. */
  backUpAfterWorkspaceRemoved(): void {
    // Not forced, so if this device lacks data by then, the old copy stays and no message is
    // noted.
    if (!this.#backup.hasSnapshotStore) return;
    this.#backup
      .whenSnapshotIdle()
      .then(() => this.backUpToCloud())
      .catch((error: unknown) => {
        this.#account.onError("platform backup: after a deletion", error);
      });
  }

  async restoreFromCloudBackup(): Promise<boolean> {
    const { session, engines, binding } = this.#account;
    if (!this.#backup.hasSnapshotStore || !session?.vaultKeyHex || !engines.open) return false;
    // Read before the fill, which may change it. The error below is only for an open workspace
    // that needed data at the start.
    const isStranded = engines.open.engine.status().bootstrapRequired;
    // Takes all stranded workspaces, including those in #finished, since the user may ask again
    // after an automatic attempt found nothing.
    const filled = await this.#fill(session, this.#stranded(), { interactive: true });
    if (!filled) return false;
    const isMissing = isStranded && !filled.includes(binding!.workspaceId);
    // Asks the engine again, because an ordinary sync may have supplied the data in the meantime.
    if (isMissing && engines.open?.engine.status().bootstrapRequired) {
      throw new Error("Your backup doesn't have this workspace's data yet.");
    }
    return true;
  }

  /** Runs automatically, and again after growing pauses if the cloud fails. Never rejects. */
  restoreFromCloudIfStranded(
    options: { interactive?: boolean; syncFirst?: boolean } = {},
  ): Promise<void> {
    if (!this.#backup.hasSnapshotStore || !this.#account.session?.vaultKeyHex) {
      return Promise.resolve();
    }
    if (!options.interactive && this.#restore) return this.#restore;
    // Account calls this at each change of the sync state. Without this check, those calls would
    // ask a failing cloud again at once and the pauses would have no effect.
    if (!options.interactive && this.#cancelRetry) return Promise.resolve();
    // Each run catches its own errors, so the promise it leaves never rejects and a failed run
    // doesn't block the one queued behind it.
    const run = (this.#restore ?? Promise.resolve())
      .then(() => this.#fillStranded(options))
      .catch((error: unknown) => this.#account.onError("platform backup: restore", error))
      .finally(() => {
        // An interactive run may have taken the field since. Clearing it then would let an
        // automatic run start beside that one.
        if (this.#restore === run) this.#restore = undefined;
      });
    this.#restore = run;
    return run;
  }

  async platformBackupStatus(): Promise<PlatformBackupStatus | null> {
    const { session } = this.#account;
    if (!session) return null;
    const status = await this.#backup.status(session.accountId);
    const registry = this.#account.registry();
    // Ids become names for display. A workspace that the registry doesn't know, or all of them
    // without a registry, is dropped from the list.
    const notInBackup = status.notInBackup.flatMap((id) => registry?.get(id)?.name ?? []);
    return { ...status, notInBackup };
  }

  async requestCloudBackupConsent(): Promise<boolean> {
    const { session } = this.#account;
    if (!session || !(await this.#backup.requestCloudConsent(session.accountId))) return false;
    await this.backUpNow();
    // A waiting retry would make the automatic restore below return at once. Clearing it also sets
    // the pauses back to one minute.
    this.#clearRetry();
    void this.restoreFromCloudIfStranded();
    return true;
  }

  /** Call this when the session has ended. */
  reset(): void {
    // A download that is still running isn't cancelled here. #fill notices the changed session and
    // drops the result.
    this.#cloudAccount = null;
    this.#finished.clear();
    this.#clearRetry();
  }

  /** Undefined if this device may lack data, because it must not replace a complete copy. */
  #plan(session: AccountSession): SnapshotPlan | undefined {
    const { engines } = this.#account;
    // Where there is a list of workspaces, it must have been read first, or workspaces that this
    // device hasn't heard of would be missing from the copy.
    const list = engines.registry;
    if (!engines.open || (this.#account.registry() && !list?.engine.hasReadPartition())) {
      return undefined;
    }
    // Has to run before the engines are collected, so that the check and the plan cover the
    // current set.
    engines.refreshBackground();
    const running = this.#workspaceEngines();
    // One workspace that isn't whole stops the entire backup, since a snapshot replaces the
    // previous one as a unit.
    if (!running.every(([, workspace]) => isWhole(workspace))) return undefined;

    // Workspaces that can't be read here don't prevent a backup. They are listed with a dash in
    // place of a cursor, as in "a:12,b:-", and sorting makes the same state give the same string
    // whatever the order of the engines.
    const unreadable = this.#snapshots.unreadableWorkspaces();
    const covers = [
      ...running.map(([id, { engine }]) => `${id}:${engine.status().changeCursor}`),
      ...unreadable.map((id) => `${id}:-`),
    ];
    return {
      covers: covers.sort().join(","),
      marks: running.flatMap(([id, { engine }]) => this.#mark(id, engine.status().changeCursor)),
      workspaces: [...new Set([...running.map(([id]) => id), ...unreadable])].sort(),
      // Only a function is handed over, so the costly work waits until the plan is carried out.
      build: () => this.#build(session),
    };
  }

  async #build(
    session: AccountSession,
  ): Promise<{ bytes: Uint8Array; marks: BackupMark[]; missing: string[] }> {
    const vaultKey = fromHex(session.vaultKeyHex!);
    const unreadable = this.#snapshots.unreadableWorkspaces();
    const carried = new Map<string, SnapshotPayload>();
    // What this device can't read is taken over from the previous copy, which would otherwise lose
    // it when replaced. If everything is readable, nothing is downloaded.
    if (unreadable.length > 0) {
      // Stands outside the try: if the download fails, the build fails too, and the old copy isn't
      // replaced by one that lacks these workspaces.
      const previous = await this.#backup.downloadSnapshot(session.accountId, null, {
        interactive: false,
      });
      try {
        const { workspaces = [] } = previous ? this.#snapshots.open(previous) : {};
        for (const { partition, body } of workspaces) carried.set(partition, body);
      } catch (error) {
        // A previous copy that can't be opened has nothing to carry over. The build goes on, and
        // workspaces that don't get into the payload are reported as missing.
        this.#account.onError("platform backup: previous snapshot", error);
      }
    }
    // The download may have outlasted the session. Going on would protect another session's data
    // with the key taken above.
    if (this.#account.session !== session) throw new Error("Signed out during the backup");
    const payload = this.#snapshots.accountSnapshotPayload({ carried });
    // Marks and missing workspaces are worked out from the finished payload and not from the plan,
    // because the engines may have moved on since.
    const included = new Set(payload.workspaces.map(({ partition }) => partition));
    return {
      bytes: protectSnapshot(payload, { kind: "vault" }, vaultKey),
      marks: payload.workspaces.flatMap(({ partition, body }) =>
        this.#mark(partition, body.upToSeq),
      ),
      missing: unreadable.filter((id) => !included.has(id)),
    };
  }

  async #fillStranded({ interactive, syncFirst }: { interactive?: boolean; syncFirst?: boolean }) {
    const { session, engines } = this.#account;
    if (!session) return;
    if (syncFirst) await engines.open?.round();
    // Workspaces handled in this run. It ends the loop even if reset empties #finished during the
    // run.
    const tried = new Set<string>();
    while (this.#account.session === session) {
      // Asked anew in each round, because a fill can add workspaces to the list, and these may
      // need data from the copy as well.
      const due = this.#stranded().filter((id) => !this.#finished.has(id) && !tried.has(id));
      if (due.length === 0) return;
      for (const id of due) tried.add(id);
      try {
        await this.#fill(session, due, { interactive, keepGap: true });
      } catch (error) {
        // After a sign-out, neither a retry nor an entry in #finished may be left behind for the
        // next session.
        if (this.#account.session !== session) throw error;
        if (!(error instanceof CloudBackupUnreadableError)) {
          this.#retryLater();
          throw error;
        }
        // The same bytes and key would fail again, so these workspaces are left alone until reset
        // or until the user asks.
        for (const id of due) this.#finished.add(id);
        throw error;
      }
      // Also reached when the cloud has no copy. That counts as an answer, so the cloud isn't
      // asked about these workspaces at each state change.
      if (this.#account.session === session) for (const id of due) this.#finished.add(id);
    }
  }

  /** Returns the filled workspaces. Undefined without a copy, or if the session has ended. */
  async #fill(
    session: AccountSession,
    ids: string[],
    { interactive = false, keepGap }: { interactive?: boolean; keepGap?: boolean },
  ): Promise<string[] | undefined> {
    const { engines, onError } = this.#account;
    const isCurrent = () => this.#account.session === session;
    const { accountId } = session;
    const options = { interactive };
    const bytes = await this.#backup.downloadSnapshot(accountId, this.#cloudAccount, options);
    if (!isCurrent()) return undefined;
    // The cloud has answered, even if it has no copy, so the count of failures starts over.
    this.#clearRetry();
    if (!bytes) return undefined;

    const applyEntry = await this.#snapshots.additionsToList();
    if (!isCurrent()) return undefined;
    try {
      const { filled } = await this.#snapshots.installSnapshot(this.#snapshots.open(bytes), {
        keepGap,
        applyEntry,
        // Checked per workspace at the time of installing: one that caught up meanwhile, or that
        // has no engine, isn't filled.
        fill: (id) =>
          ids.includes(id) && engines.of(id)?.engine.status().bootstrapRequired === true,
      });
      return filled;
    } catch (error) {
      onError("platform backup: import", error);
      // A SnapshotError means the copy itself can't be used. Other errors pass unchanged, so that
      // #fillStranded tries again later.
      throw error instanceof SnapshotError ? new CloudBackupUnreadableError(error) : error;
    }
  }

  #retryLater(): void {
    const { timers, isClosed } = this.#account;
    if (isClosed) return;
    // The count goes up after it is used, so the first failure gives 60,000 ms. The sixth would
    // give 1,920,000 and is cut to 1,800,000.
    const pauseMs = Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 2 ** this.#failures++);
    this.#cancelRetry?.();
    this.#cancelRetry = timers.after(pauseMs, () => {
      // Must come before the call, which would otherwise take this retry for one still waiting and
      // return without doing anything.
      this.#cancelRetry = undefined;
      void this.restoreFromCloudIfStranded();
    });
  }

  #clearRetry(): void {
    this.#failures = 0;
    this.#cancelRetry?.();
    this.#cancelRetry = undefined;
  }

  /** The engines of all workspaces, with the open one last. */
  #workspaceEngines(): [id: string, running: RunningEngine][] {
    const { engines, binding } = this.#account;
    // The open engine has no id of its own here and takes it from the binding. Without a binding
    // it is left out.
    const open = engines.open && binding ? [[binding.workspaceId, engines.open] as const] : [];
    return [...engines.background, ...open].map(([id, running]) => [id, running]);
  }

  #stranded(): string[] {
    const isStranded = ({ engine }: RunningEngine) => engine.status().bootstrapRequired;
    return this.#workspaceEngines().flatMap(([id, running]) => (isStranded(running) ? id : []));
  }

  /** Other accounts' logs need no mark, and could have the names of ours. */
  #mark(workspaceId: string, upToSeq: number): BackupMark[] {
    // The mark has the log's name, which is looked up in the plan and not assumed to equal the
    // workspace id. An empty list makes flatMap skip the workspace.
    const { logName, owner } = this.#account.plans.of(workspaceId);
    return owner ? [] : [{ workspace: logName, upToSeq }];
  }
}
