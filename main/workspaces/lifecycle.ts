// At most one workspace is open, and this opens and closes it. Whatever changes the open workspace
// runs one at a time and closes the old one completely first, so no file is put under another key
// while somebody still writes to it.

import { existsSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import type { BackendEvent } from "../../bridge/events.ts";
import type {
  EarlierPassword,
  PublicWorkspace,
  WorkspaceCreateInput,
  WorkspaceFailure,
  WorkspaceOpenResult,
  WorkspaceState,
} from "../../shared/workspaces.ts";
import type { ModelServer } from "../../shared/settings.ts";
import type { AccountManager } from "../account/account-manager.ts";
import type { ForgottenAccounts } from "../account/forgotten-accounts.ts";
import { SqliteTaskStore } from "../agent/task-store.ts";
import type { CredentialStore } from "../connections/credential-store.ts";
import { runAgainIfAsked, SerialQueue, settledWithin } from "../lib/async.ts";
import { systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";
import { errorText } from "../lib/errors.ts";
import { isSafeId } from "../lib/files.ts";
import { openStore } from "../store/sqlite.ts";
import { FormDraftStore } from "./form-drafts.ts";
import { Openings, type NewLock, type Opening } from "./openings.ts";
import {
  PENDING_FOLDER,
  REGISTRY_SYNC_DB,
  WorkspaceManager,
  type WorkspaceMeta,
} from "./registry.ts";
import { RememberedKeys } from "./remembered-keys.ts";
import { SettingsStore } from "./settings-store.ts";
import type { OpenBackend, WorkspaceRequests } from "./types.ts";
import { rekeyFolder, SETTINGS_FILE } from "./workspace-files.ts";
import { createLock, keyFits, sameLock, settingsCipher, unlock } from "./workspace-lock.ts";

export interface LifecycleOptions<Backend extends OpenBackend> {
  profile: string;
  /** The model server that a new workspace starts with. */
  accountServerUrl: string;
  account: Pick<
    AccountManager,
    | "attachAccountScope"
    | "awaitsBackedUpList"
    | "earlierAccounts"
    | "hasNewWords"
    | "knowsList"
    | "mayOpenFirst"
    | "releaseWorkspace"
    | "seenOf"
    | "sharedWorkspaces"
    | "sendOpenWorkspace"
    | "status"
    | "syncWorkspaceRegistry"
    | "unsentIn"
    | "usedLast"
  >;
  /** Accounts whose files are to go from this device. */
  forgotten?: Pick<ForgottenAccounts, "deleteFiles" | "readyToDelete">;
  /** Where the keys of workspaces are remembered. */
  keyStore: CredentialStore;
  createBackend: (workspace: WorkspaceToOpen) => Promise<Backend>;
  emit: (event: BackendEvent) => void;
  /** Gives a new workspace's folder the keys that another one has for these servers. */
  copyModelKeys: (from: string, to: string, servers: ModelServer[]) => Promise<void>;
  /** Shares the open workspace, with nobody yet. */
  share: (id: string) => Promise<void>;
  /** Lets go of everybody else who is in a shared workspace. */
  endSharing: (id: string) => Promise<void>;
  /** Takes what the window has not sent yet, before its workspace goes. */
  saveUnsent?: () => Promise<unknown>;
  now?: Clock;
  timers?: Timers;
}

export interface WorkspaceToOpen {
  id: string;
  dataDir: string;
  settings: SettingsStore;
  key?: Uint8Array;
  pendingDb: () => string;
}

/** The signed-in account, with what this device has of it. */
export interface OpenAccount {
  id: string;
  registry: WorkspaceManager;
  keys: RememberedKeys;
  openings: Openings;
  /** The workspace in the window: open, opening, or locked. The account leaves its files alone. */
  frontId?: string;
}

interface OpenWorkspace<Backend> {
  id: string;
  key?: Uint8Array;
  settings: SettingsStore;
  backend: Backend;
}

/** What did not open, and when it may be tried again. */
interface Failure extends WorkspaceFailure {
  accountId: string | null;
  retryAtMs: number;
  pauseMs: number;
}

/**
 * How long the first screen waits for the list of workspaces. The browser takes about as
 * long to start, so a dead network is hardly noticed.
 */
const LIST_PATIENCE_MS = 800;

/** A new computer has nothing else to show. After this, the window says what is missing. */
const FIRST_LIST_PATIENCE_MS = 15_000;
const FIRST_LIST_PAUSE_MS = 3_000;

/** How long the window waits for a workspace that is opening, before it shows that there is none. */
const OPENING_PATIENCE_MS = 300;

/** A workspace may not open again for days, so it sends its last edits before it closes. */
const LAST_WORDS_PATIENCE_MS = 1_500;

/**
 * The account reports changes often, and each attempt may cause another. So what fails is left
 * alone for longer each time. The user may try at once.
 */
const RETRY_PAUSES_MS = { first: 1_000, longest: 300_000 };
/** The pause before it is asked again whether a deleted workspace holds something new. */
const DELETIONS_PAUSE_MS = 20_000;

const OTHER_PASSWORD_COUNTS =
  "Different passwords were set on two of your devices. This one does not count: enter the other.";

export class WorkspaceLifecycle<Backend extends OpenBackend> implements WorkspaceRequests {
  readonly #options: LifecycleOptions<Backend>;
  readonly #queue = new SerialQueue();
  /** There is one for each account and run, since sync listens to the first one it was given. */
  readonly #registries = new Map<string, WorkspaceManager>();
  #account: OpenAccount | undefined;
  #open: OpenWorkspace<Backend> | undefined;
  #failure: Failure | undefined;
  /** The account whose list has not come, while this computer has nothing of it yet. */
  #awaitsListOf: string | undefined;
  readonly #followDeletionsSoon = runAgainIfAsked(() => this.#followDeletions());
  /** The end of the last move to another workspace, or to another password of the open one. */
  #moved: Promise<unknown> = Promise.resolve();
  #cancelRetry = () => {};
  #ended = false;

  constructor(options: LifecycleOptions<Backend>) {
    this.#options = options;
  }

  get account(): OpenAccount | undefined {
    return this.#account;
  }

  get backend(): Backend | undefined {
    return this.#open?.backend;
  }

  get settings(): SettingsStore | undefined {
    return this.#open?.settings;
  }

  /**
   * Opens or closes the account's workspaces to match who is signed in now. Never fails:
   * `state` tells what did not open.
   */
  syncOpenAccount(): Promise<void> {
    return this.#queue.run(() => this.#followAccount());
  }

  /** Tries again at once, because the user asks for it. */
  retry(): Promise<WorkspaceState> {
    return this.#queue.run(async () => {
      if (this.#failure) this.#failure.retryAtMs = 0;
      await this.#followAccount();
      return this.state();
    });
  }

  /** Waits for what is under way, closes everything and opens nothing more. */
  end(): Promise<void> {
    this.#ended = true;
    this.#cancelRetry();
    return this.#queue.run(async () => {
      await this.#closeAccount();
      await this.#deleteForgotten();
    });
  }

  list(): PublicWorkspace[] {
    if (!this.#account) return [];
    const { registry, openings } = this.#account;
    return registry.list().map((workspace) => {
      const earlierPassword =
        workspace.id !== this.#open?.id && this.#earlierPassword(workspace.id);
      // The password may have been removed elsewhere while the files here still ask for it.
      const encrypted = openings.isProtected(workspace);
      return { ...workspace, encrypted, ...(earlierPassword && { earlierPassword }) };
    });
  }

  /** A window that asks while a workspace opens waits for it, and draws no empty frame first. */
  async stateAfterSwitch(): Promise<WorkspaceState> {
    // In the middle of a move it would look locked, and the window would drop all that it shows.
    if (!this.#open) await this.#moved;
    if (!this.#open)
      await settledWithin(
        this.#queue.run(async () => {}),
        OPENING_PATIENCE_MS,
      );
    return this.state();
  }

  state(): WorkspaceState {
    const news = this.#account?.registry.news();
    return { ...this.#windowState(), ...(news?.length && { news }) };
  }

  #windowState(): WorkspaceState {
    if (this.#open) {
      const { warning } = this.#open.backend;
      const state = { activeId: this.#open.id, locked: false, lockedId: null };
      return { ...state, ...(warning && { warning }) };
    }
    if (this.#failure) {
      const { id, message } = this.#failure;
      return { activeId: null, locked: false, lockedId: null, failure: { id, message } };
    }
    if (this.#awaitsListOf) {
      return { activeId: null, locked: false, lockedId: null, awaitsList: true };
    }
    const active = this.#account?.registry.getActive();
    const isLocked = active !== undefined && this.#account?.openings.isProtected(active) === true;
    return { activeId: null, locked: isLocked, lockedId: isLocked ? active.id : null };
  }

  #earlierPassword(id: string): EarlierPassword | undefined {
    const { registry, openings } = this.#requireAccount();
    const earlier = openings.earlierPassword(id);
    const unsentIn = () => this.#options.account.unsentIn(id, () => registry.pendingDb(id));
    return earlier && { ...earlier, unsent: unsentIn() };
  }

  /** Gets a workspace from the other devices again, when its old password here is forgotten. */
  fetchAnew(id: string): Promise<WorkspaceState> {
    return this.#exclusive(async ({ registry, keys }) => {
      if (this.#open?.id === id || !this.#earlierPassword(id)) return this.state();
      this.#options.account.releaseWorkspace(id);
      registry.setFilesAside(id);
      await reportKeyFailure(id, keys.forget(id));
      if (registry.getActiveId() === id) await this.#openActive(this.#requireAccount());
      this.#options.emit({ type: "account-changed" });
      return this.state();
    });
  }

  switch(id: string): Promise<WorkspaceOpenResult> {
    return this.#exclusive(async ({ registry, openings }) => {
      const meta = requireMeta(registry, id);
      if (this.#open?.id === id) return { status: "open", activeId: id };
      if (meta.shared?.status === "pending") {
        throw new Error("You can open it once the owner lets you in.");
      }
      const opening = openings.find(meta);
      if (!opening) return { status: "needs-password", id };
      await this.#moveTo(id, opening);
      return { status: "open", activeId: id };
    });
  }

  unlock(input: { id: string; password: string; remember?: boolean }) {
    const { id, password, remember } = input;
    return this.#exclusive(async ({ registry, keys, openings }): Promise<WorkspaceOpenResult> => {
      const meta = requireMeta(registry, id);
      const opening = openings.isProtected(meta) && openings.find(meta, password);
      if (!opening) {
        const isRival = meta.rival && unlock(meta.rival, password);
        throw new Error(isRival ? OTHER_PASSWORD_COUNTS : "Incorrect password.");
      }
      await this.#moveTo(id, opening);
      if (remember && this.#open?.key)
        await reportKeyFailure(id, keys.remember(id, this.#open.key));
      return { status: "open", activeId: id };
    });
  }

  create(input: WorkspaceCreateInput): Promise<WorkspaceOpenResult> {
    const { name, icon, password, remember, copySettings, shared } = input;
    return this.#exclusive(async ({ registry, keys }) => {
      const { lock, key } = password ? createLock(password) : {};
      const { id } = registry.create({ name, icon, lock });
      try {
        if (!copySettings) this.#settingsOf(registry.dirFor(id), key).update({});
        await this.#moveTo(id, { key });
      } catch (error) {
        // Trying again must not leave a row of empty workspaces behind.
        registry.remove(id);
        registry.deleteFiles(id);
        throw error;
      }
      if (key && remember) await reportKeyFailure(id, keys.remember(id, key));
      const notShared = shared ? await this.#share(id) : undefined;
      return { status: "open", activeId: id, ...(notShared && { notShared }) };
    });
  }

  lock(): Promise<WorkspaceState> {
    return this.#exclusive(async ({ registry, keys, openings }) => {
      const active = registry.getActive();
      if (!openings.isProtected(active))
        throw new Error("This workspace is not password-protected.");
      await keys.forget(active.id);
      openings.forgetNewKey(active.id);
      await this.#teardown();
      this.#options.emit({ type: "workspace-locked", id: active.id });
      return this.state();
    });
  }

  setPassword(input: { currentPassword?: string; newPassword: string; remember?: boolean }) {
    const { currentPassword, newPassword, remember } = input;
    return this.#exclusive(async ({ registry, keys, openings }) => {
      const active = registry.getActive();
      if (!newPassword) throw new Error("A password is required.");
      let key: Uint8Array | undefined;
      if (openings.isProtected(active)) {
        if (!currentPassword) throw new Error("Enter the current password.");
        const opening = openings.find(active, currentPassword);
        if (!opening) throw new Error("Incorrect current password.");
        key = opening.key;
      }

      const next = createLock(newPassword, openings.keysUntilNow(active, key));
      await this.#changeLock(active.id, key, next);
      const { id } = active;
      await reportKeyFailure(id, remember ? keys.remember(id, next.key) : keys.forget(id));
    });
  }

  removePassword({ currentPassword }: { currentPassword: string }): Promise<void> {
    return this.#exclusive(async ({ registry, keys, openings }) => {
      const active = registry.getActive();
      if (!openings.isProtected(active))
        throw new Error("This workspace is not password-protected.");
      const opening = openings.find(active, currentPassword);
      if (!opening) throw new Error("Incorrect password.");
      await this.#changeLock(active.id, opening.key, { lock: null });
      await reportKeyFailure(active.id, keys.forget(active.id));
    });
  }

  rename(id: string, name: string): PublicWorkspace[] {
    this.#requireAccount().registry.rename(id, name);
    return this.list();
  }

  setIcon(id: string, icon: string): PublicWorkspace[] {
    this.#requireAccount().registry.setIcon(id, icon);
    return this.list();
  }

  delete(id: string): Promise<PublicWorkspace[]> {
    if (!this.#account) return Promise.reject(new Error("No account is open."));
    return this.#exclusive(async ({ registry, keys }) => {
      // What may refuse comes first, what cannot be undone comes last.
      registry.assertRemovable(id);
      await this.#endSharing(requireMeta(registry, id));
      const seen = await this.#options.account.seenOf(id).catch(() => undefined);
      // A joined workspace that nobody had let this account into is gone as soon as it is left.
      if (!registry.get(id)) return registry.list();
      registry.remove(id, seen);
      await reportKeyFailure(id, keys.forget(id));
      this.#deleteFiles(registry, id);
      return registry.list();
    });
  }

  #deleteFiles(registry: WorkspaceManager, id: string): void {
    this.#options.account.releaseWorkspace(id);
    try {
      registry.deleteFiles(id);
    } catch (error) {
      console.error(`[account] files of workspace ${id} go at the next start: ${errorText(error)}`);
    }
  }

  /** If the sharing went on without the owner's workspace, nobody could end it any more. */
  async #endSharing({ id, shared }: WorkspaceMeta): Promise<void> {
    if (!shared || shared.status === "unshared") return;
    try {
      await this.#options.endSharing(id);
    } catch (error) {
      throw new Error(`It is shared, and the sharing has to end first. ${errorText(error)}`, {
        cause: error,
      });
    }
  }

  /**
   * Follows the deletions that other devices made, but for workspaces in which something was
   * written that they had not seen.
   */
  async #followDeletions(): Promise<void> {
    const account = this.#account;
    if (!account) return;
    const { registry } = account;
    for (const meta of registry.removedElsewhere()) {
      try {
        if (await this.#keepsNewWords(account, meta)) continue;
        await this.#queue.run(() => this.#followDeletion(account, meta));
      } catch (error) {
        console.error(`[account] deleted workspace ${meta.id}: ${errorText(error)}`);
        // A workspace that failed to open is tried again sooner, and then this is as well.
        if (!this.#failure) this.#tryAgainIn(DELETIONS_PAUSE_MS);
      }
    }
  }

  async #keepsNewWords(account: OpenAccount, meta: WorkspaceMeta): Promise<boolean> {
    const hasNew = await this.#hasNewWords(account, meta);
    if (hasNew) this.#keep(account.registry, meta, "something new was written in it here");
    return hasNew;
  }

  async #hasNewWords(account: OpenAccount, meta: WorkspaceMeta): Promise<boolean> {
    const { registry, openings, frontId } = account;
    const { id } = meta;
    const folder = registry.dirFor(id);
    if (!existsSync(join(folder, "documents.db"))) return false;
    if (id === frontId) await this.#options.saveUnsent?.();
    // Files that have yet to get the password that was set elsewhere can be read without it.
    const plain: Opening | undefined = registry.fileLock(id) ? undefined : {};
    const opening = this.#open?.id === id ? this.#open : (openings.find(meta) ?? plain);
    // A draft is nowhere else either.
    const drafts = new FormDraftStore(folder, opening?.key && settingsCipher(opening.key)).get();
    if (Object.keys(drafts).length > 0) return true;
    const pendingDb = () => registry.pendingDb(id);
    return this.#options.account.hasNewWords(id, lastTalkIn(folder, opening), pendingDb);
  }

  async #followDeletion(account: OpenAccount, meta: WorkspaceMeta): Promise<void> {
    const { registry, keys, openings } = account;
    const { id, name } = meta;
    if (this.#account !== account || !registry.get(id)?.removedElsewhere) return;
    const others = registry
      .entries()
      .filter(({ removedElsewhere, shared }) => !removedElsewhere && shared?.status !== "pending");
    // Two devices may each have deleted the workspace that the other is in.
    if (!others[0]) return this.#keep(registry, meta, "it is the only one on this computer");
    if (registry.getActiveId() === id) {
      // Something may have been written while this was asked, and until the workspace has closed.
      if (await this.#keepsNewWords(account, meta)) return;
      // The user gets a lock screen only when no other workspace opens without a password.
      await this.#leaveFor(others.find((other) => openings.find(other)) ?? others[0]);
      if (await this.#keepsNewWords(account, meta)) return;
    }
    // A third device may have kept it while the window moved on.
    if (!registry.get(id)?.removedElsewhere) return;
    registry.tell(`“${name}” was deleted on another of your devices.`);
    registry.letGo(id);
    this.#deleteFiles(registry, id);
    await reportKeyFailure(id, keys.forget(id));
    this.#options.emit({ type: "account-changed" });
  }

  #keep(registry: WorkspaceManager, { id, name }: WorkspaceMeta, why: string): void {
    registry.tell(`“${name}” was deleted on another of your devices. It stays, because ${why}.`);
    this.#options.account.sharedWorkspaces()?.noteReturned(id);
    registry.keep(id);
    this.#options.emit({ type: "account-changed" });
  }

  /** Moves to another workspace. If that needs a password, its lock screen shows. */
  async #leaveFor(next: WorkspaceMeta): Promise<void> {
    const { registry, openings } = this.#requireAccount();
    const opening = openings.find(next);
    if (opening) return this.#moveTo(next.id, opening);
    await this.#teardown();
    this.#requireAccount().frontId = next.id;
    registry.setActive(next.id);
    this.#options.emit({ type: "workspace-switched", activeId: next.id });
  }

  newsRead(text: string): void {
    this.#account?.registry.newsRead(text);
    this.#options.emit({ type: "account-changed" });
  }

  /** Returns why the new workspace stayed private, if it did. It exists either way. */
  async #share(id: string): Promise<string | undefined> {
    try {
      await this.#options.share(id);
      return undefined;
    } catch (error) {
      console.error(`[shared-workspaces] share on create failed: ${errorText(error)}`);
      return errorText(error);
    }
  }

  async #followAccount(): Promise<void> {
    const { signedIn, accountId } = this.#options.account.status();
    if (this.#ended) return;
    await this.#deleteForgotten();
    if (this.#failure?.accountId !== accountId) this.#failure = undefined;
    if (this.#awaitsListOf !== accountId) this.#awaitsListOf = undefined;
    if (!signedIn || !accountId) return this.#closeAccount();
    if (this.#account?.id === accountId) {
      if (this.#isRetryDue() || this.#hasLostItsLock()) await this.#openActive(this.#account);
      void this.#followDeletionsSoon();
      return;
    }
    if (this.#failure && !this.#isRetryDue()) return;
    try {
      await this.#openAccount(accountId);
    } catch (error) {
      this.#fail(null, error);
      this.#options.emit({ type: "account-changed" });
    }
  }

  /** The user may be signed in to the same account again by now. It begins empty then. */
  async #deleteForgotten(): Promise<void> {
    const { forgotten } = this.#options;
    for (const id of forgotten?.readyToDelete() ?? []) {
      if (this.#account?.id === id) await this.#closeAccount();
      this.#registries.delete(id);
      try {
        forgotten?.deleteFiles(id);
      } catch (error) {
        console.error(`[account] forgotten files go at the next start: ${errorText(error)}`);
      }
    }
  }

  #isRetryDue(): boolean {
    return this.#failure !== undefined && this.#now() >= this.#failure.retryAtMs;
  }

  /** Whether a workspace that never opened here has lost its password on another device. */
  #hasLostItsLock(): boolean {
    return !this.#open && !this.#failure && !this.#windowState().locked;
  }

  #fail(id: string | null, error: unknown): void {
    console.error(`[account] open failed: ${id ?? "the list of workspaces"}: ${errorText(error)}`);
    const { first, longest } = RETRY_PAUSES_MS;
    const pauseMs = Math.min(this.#failure ? this.#failure.pauseMs * 2 : first, longest);
    const { accountId } = this.#options.account.status();
    const retryAtMs = this.#now() + pauseMs;
    this.#failure = { accountId, id, message: errorText(error), pauseMs, retryAtMs };
    this.#tryAgainIn(pauseMs + 1);
  }

  /** The account may report nothing for hours, while a full disk may have room in a minute. */
  #tryAgainIn(pauseMs: number): void {
    this.#cancelRetry();
    if (this.#ended) return;
    const { timers = systemTimers } = this.#options;
    this.#cancelRetry = timers.after(pauseMs, () => void this.syncOpenAccount());
  }

  async #openAccount(accountId: string): Promise<void> {
    await this.#closeAccount();
    if (!isSafeId(accountId)) throw new Error("The account has an id that cannot be used.");

    const { account, keyStore, profile } = this.#options;
    const folder = join(profile, "accounts", accountId);
    const isNew = !holdsWorkspace(folder);
    if (isNew && !account.mayOpenFirst()) return;
    if (!existsSync(folder)) await this.#takeOverEarlier(folder);
    const registry = this.#registries.get(accountId) ?? new WorkspaceManager(folder);
    this.#registries.set(accountId, registry);
    account.attachAccountScope({
      accountId,
      workspaceRegistry: registry.syncBacking(),
      registrySyncDb: () => join(registry.rootDir(), REGISTRY_SYNC_DB),
      earlierAccounts: registry.earlierAccounts(),
    });
    // What other devices did to the list decides which workspace opens, and which keys count.
    const patienceMs = isNew && !this.#awaitsListOf ? FIRST_LIST_PATIENCE_MS : LIST_PATIENCE_MS;
    await settledWithin(account.syncWorkspaceRegistry(), patienceMs);
    // The restore may also have been given up meanwhile, and its key with it.
    if (account.awaitsBackedUpList() || (isNew && !account.mayOpenFirst())) return;
    // If a protected workspace were opened on a guess, its notes would be written unencrypted.
    if (!account.knowsList() && !wasOpenHere(folder)) return this.#awaitList(accountId);
    const ids = registry.list().map(({ id }) => id);
    const keys = await RememberedKeys.load(keyStore, accountId, ids);
    this.#awaitsListOf = undefined;
    this.#account = { id: accountId, registry, keys, openings: new Openings(registry, keys) };
    // A new computer begins with a workspace that the account may have deleted long ago.
    const { id } = registry.getActive();
    const present = registry.entries().filter((meta) => !meta.removedElsewhere);
    const next = [account.usedLast(), id, present[0]?.id].find((wanted) =>
      present.some((meta) => meta.id === wanted),
    );
    if (next && !existsSync(join(registry.dirFor(id), "documents.db"))) registry.setActive(next);
    await this.#openActive(this.#account);
    void this.#followDeletionsSoon();
  }

  #awaitList(accountId: string): void {
    this.#tryAgainIn(FIRST_LIST_PAUSE_MS);
    if (this.#awaitsListOf) return;
    this.#awaitsListOf = accountId;
    this.#options.emit({ type: "account-changed" });
  }

  /**
   * Somebody who signs in again after their account was erased gets a new one. What they wrote lies
   * under the old account's id, where nothing would ever open it.
   */
  async #takeOverEarlier(folder: string): Promise<void> {
    for (const id of await this.#options.account.earlierAccounts()) {
      const earlier = join(dirname(folder), id);
      if (!isSafeId(id) || !existsSync(earlier)) continue;
      // Changes that wait for a locked workspace belong to a log that is gone.
      rmSync(join(earlier, PENDING_FOLDER), { recursive: true, force: true });
      const registry = this.#registries.get(id) ?? new WorkspaceManager(earlier);
      registry.handOver(id);
      renameSync(earlier, folder);
      this.#registries.delete(id);
      return;
    }
  }

  /** Never opens another one instead: the user would take it for the one they know, emptied. */
  async #openActive({ registry, openings }: OpenAccount): Promise<void> {
    const active = registry.getActive();
    try {
      const opening = openings.find(active);
      if (opening) await this.#activate(active.id, opening);
      else this.#failure = undefined;
    } catch (error) {
      this.#fail(active.id, error);
    } finally {
      this.#options.emit({ type: "workspace-switched", activeId: registry.getActiveId() });
    }
  }

  async #closeAccount(): Promise<void> {
    if (!this.#account) return;
    await this.#teardown();
    this.#account = undefined;
  }

  /** Requests that arrive while the backend closes already find no open workspace. */
  async #teardown(): Promise<void> {
    if (this.#open) {
      await settledWithin(this.#options.account.sendOpenWorkspace(), LAST_WORDS_PATIENCE_MS);
    }
    const open = this.#open;
    this.#open = undefined;
    await open?.backend.close();
    open?.settings.close();
  }

  #moveTo(id: string, opening: Opening): Promise<void> {
    const moved = this.#replaceOpen(id, opening);
    this.#moved = moved.catch(() => {});
    return moved;
  }

  /** Opens a workspace in place of the open one, which opens again when that fails. */
  async #replaceOpen(id: string, opening: Opening): Promise<void> {
    const { registry } = this.#requireAccount();
    const before = this.#open;
    if (before) await this.#takeSettingsAlong(before, id, opening.key);
    await this.#teardown();
    try {
      await this.#activate(id, opening);
    } catch (error) {
      if (before) await this.#reopen(before, opening.rekeyTo?.key);
      throw error;
    } finally {
      this.#options.emit({ type: "workspace-switched", activeId: registry.getActiveId() });
    }
  }

  /** Gives a workspace without settings, such as a joined one, those of the open workspace. */
  async #takeSettingsAlong(from: OpenWorkspace<Backend>, id: string, key?: Uint8Array) {
    const { registry } = this.#requireAccount();
    const folder = registry.dirFor(id);
    if (existsSync(join(folder, SETTINGS_FILE))) return;
    const { servers } = this.#settingsOf(folder, key).update(from.settings.get());
    try {
      await this.#options.copyModelKeys(registry.dirFor(from.id), folder, servers);
    } catch (error) {
      // A locked keychain must not keep the workspace closed: the chat tells of a missing key.
      console.error(`[workspaces] model keys not taken along: ${errorText(error)}`);
    }
  }

  /** Once the new lock counts, the change is made, even if the workspace then fails to open. */
  async #changeLock(id: string, key: Uint8Array | undefined, rekeyTo: NewLock): Promise<void> {
    try {
      await this.#moveTo(id, { key, rekeyTo });
    } catch (error) {
      if (!sameLock(this.#requireAccount().registry.fileLock(id), rekeyTo.lock)) throw error;
    }
  }

  async #reopen(before: OpenWorkspace<Backend>, newKey?: Uint8Array): Promise<void> {
    try {
      const lock = this.#requireAccount().registry.fileLock(before.id);
      const key = [before.key, newKey].find((known) => lock && known && keyFits(lock, known));
      await this.#activate(before.id, { key });
    } catch (error) {
      this.#fail(before.id, error);
    }
  }

  async #activate(id: string, { key, rekeyTo }: Opening): Promise<void> {
    const account = this.#requireAccount();
    const { registry, openings } = account;
    account.frontId = id;
    this.#options.account.releaseWorkspace(id);
    const dataDir = registry.prepareFolder(id);
    if (rekeyTo) {
      rekeyFolder(dataDir, {
        oldKey: key,
        newKey: rekeyTo.key,
        newLock: rekeyTo.lock,
        record: (lock) => registry.setLock(id, lock),
      });
      key = rekeyTo.key;
      openings.forgetNewKey(id);
      registry.prepareFolder(id);
    }

    const settings = this.#settingsOf(dataDir, key);
    const pendingDb = () => registry.pendingDb(id);
    const backend = await this.#options.createBackend({ id, dataDir, settings, key, pendingDb });
    this.#open = { id, key, settings, backend };
    backend.onEvent(this.#options.emit);
    try {
      registry.setActive(id);
      registry.markMaterialized(id);
      this.#failure = undefined;
    } catch (error) {
      await this.#teardown();
      throw error;
    }
  }

  #settingsOf(dataDir: string, key?: Uint8Array): SettingsStore {
    const { accountServerUrl } = this.#options;
    return new SettingsStore(
      join(dataDir, SETTINGS_FILE),
      accountServerUrl,
      key && settingsCipher(key),
    );
  }

  #now(): number {
    return (this.#options.now ?? systemClock)();
  }

  #requireAccount(): OpenAccount {
    if (!this.#account) throw new Error("Sign in first.");
    return this.#account;
  }

  #exclusive<T>(operation: (account: OpenAccount) => Promise<T>): Promise<T> {
    return this.#queue.run(() => operation(this.#requireAccount()));
  }
}

/**
 * Reports when a remembered key could not be changed. The change that it follows is already made,
 * and must not look refused because of a locked keychain. At worst the workspace asks for its
 * password again.
 */
async function reportKeyFailure(id: string, change: Promise<void>): Promise<void> {
  await change.catch((error: unknown) => {
    console.error(`[account] the remembered key of workspace ${id}: ${errorText(error)}`);
  });
}

/** Whether the account has a workspace here. A restore that was given up leaves an empty folder. */
function holdsWorkspace(accountFolder: string): boolean {
  const folders = join(accountFolder, "workspaces");
  if (!existsSync(folders)) return false;
  return readdirSync(folders, { withFileTypes: true }).some(
    (entry) => !entry.isDirectory() || readdirSync(join(folders, entry.name)).length > 0,
  );
}

/** A workspace that was never unlocked here has only the changes that wait for it. */
function wasOpenHere(accountFolder: string): boolean {
  return holdsWorkspace(accountFolder) || existsSync(join(accountFolder, PENDING_FOLDER));
}

/** When the last conversation went on. Behind a lock, only the time of the file tells. */
function lastTalkIn(folder: string, opening: Opening | undefined): number {
  const file = join(folder, "tasks.db");
  if (!opening) return statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const tasks = openStore(file, opening.key, (database) => new SqliteTaskStore(database));
  try {
    return tasks.lastChangeMs();
  } finally {
    tasks.close();
  }
}

function requireMeta(registry: WorkspaceManager, id: string): WorkspaceMeta {
  const meta = registry.get(id);
  if (!meta) throw new Error(`Unknown workspace: ${id}`);
  return meta;
}
