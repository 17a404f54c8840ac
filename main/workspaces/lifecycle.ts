// Opens and closes workspaces. Only one is open at a time. Operations wait for each other, and each
// closes the old workspace completely before it opens another or encrypts its files with another key.

import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import type { BackendEvent } from "../../bridge/events.ts";
import { accountAndKey } from "../../shared/account.ts";
import type {
  EarlierPassword,
  PublicWorkspace,
  WorkspaceCreateInput,
  WorkspaceFailure,
  WorkspaceOpenResult,
  WorkspaceState,
} from "../../shared/workspaces.ts";
import { parseJson, recordOf } from "../../shared/json.ts";
import { isAnsweredBy } from "../../shared/settings-rules.ts";
import type { ModelServer } from "../../shared/settings.ts";
import type { AccountManager } from "../account/account-manager.ts";
import type { ForgottenAccounts } from "../account/forgotten-accounts.ts";
import { SqliteTaskStore } from "../agent/task-store.ts";
import type { CredentialStore } from "../connections/credential-store.ts";
import { runAgainIfAsked, SerialQueue, settledWithin } from "../lib/async.ts";
import { systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";
import { errorText } from "../lib/errors.ts";
import { isSafeId, writeFileAtomic } from "../lib/files.ts";
import { hadOthers } from "../sharing/guest-list.ts";
import type { SharedWorkspaces } from "../sharing/shared-workspaces.ts";
import { openStore } from "../store/sqlite.ts";
import { FormDraftStore } from "./form-drafts.ts";
import { Openings, type NewLock, type Opening } from "./openings.ts";
import {
  lockOf,
  PENDING_FOLDER,
  REGISTRY_SYNC_DB,
  WorkspaceManager,
  type WorkspaceMeta,
} from "./registry.ts";
import { RememberedKeys } from "./remembered-keys.ts";
import { SettingsStore } from "./settings-store.ts";
import { rekeyFolder, SETTINGS_FILE } from "./workspace-files.ts";
import { createLock, keyFits, sameLock, settingsCipher, unlock } from "./workspace-lock.ts";

interface OpenBackend {
  onEvent(listener: (event: BackendEvent) => void): () => void;
  /** For the user, if something was missing or damaged when the workspace opened. */
  readonly warning?: string;
  close(): Promise<void>;
}

interface LifecycleOptions<Backend extends OpenBackend> {
  profile: string;
  accountServerUrl: string;
  account: Pick<
    AccountManager,
    | "attachAccountScope"
    | "awaitsBackedUpList"
    | "currentHome"
    | "hasNewerContent"
    | "knowsList"
    | "mayOpen"
    | "mustClose"
    | "releaseWorkspace"
    | "seenOf"
    | "sendOpenWorkspace"
    | "status"
    | "syncWorkspaceRegistry"
    | "unsentIn"
    | "usedLast"
  > & {
    sharedWorkspaces(): Pick<SharedWorkspaces, "leave" | "share" | "unshare"> | undefined;
  };
  /** Accounts whose files have to be deleted from this device. */
  forgotten?: Pick<ForgottenAccounts, "deleteFiles" | "readyToDelete">;
  /** For the keys of workspaces that open without their password. */
  keyStore: CredentialStore;
  createBackend: (workspace: WorkspaceToOpen) => Promise<Backend>;
  emit: (event: BackendEvent) => void;
  /** Copies the keys for these servers from one workspace's folder to another. */
  copyModelKeys: (from: string, to: string, servers: ModelServer[]) => Promise<void>;
  /** Makes the window send what it hasn't saved yet. */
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
  /** Whether others could ever write there. */
  hadOthers: () => boolean;
}

export interface OpenAccount {
  /** Names its folder here, and its entries in the keychain. */
  home: string;
  /** Tells the account and its key from all others that were open here. */
  name: string;
  registry: WorkspaceManager;
  keys: RememberedKeys;
  openings: Openings;
  /** The workspace in the window, whether open, opening or locked. The account doesn't sync it. */
  frontId?: string;
}

interface OpenWorkspace<Backend> {
  id: string;
  /** Tells it from all others that were open here. The same note can be in two, such as a kept copy. */
  place: string;
  key?: Uint8Array;
  settings: SettingsStore;
  backend: Backend;
}

/** The workspace that didn't open; its id is null if the whole account didn't. */
interface Failure extends WorkspaceFailure {
  home: string | null;
  retryAtMs: number;
  pauseMs: number;
}

/** How long the first screen waits for the list of workspaces. The browser takes as long to start. */
const LIST_LIMIT_MS = 800;

/** A new computer has nothing else to show. After this time, the window says so. */
const FIRST_LIST_LIMIT_MS = 15_000;
const FIRST_LIST_PAUSE_MS = 3_000;

/** How long a window waits for a workspace that is opening, so that it draws no empty frame first. */
const OPENING_LIMIT_MS = 300;

/** Time to send the last changes before a workspace closes. It may not open again for days. */
const LAST_CHANGES_LIMIT_MS = 1_500;

/**
 * If a workspace doesn't open, each pause before the next attempt is longer. The account reports
 * changes often, and each attempt may cause another. The user can try again at once.
 */
const RETRY_PAUSES_MS = { first: 1_000, longest: 300_000 };
const DELETIONS_PAUSE_MS = 20_000;
const LOOK_LIMIT_MS = 5_000;

const OTHER_PASSWORD_COUNTS =
  "Different passwords were set on two of your devices. This one does not count: enter the other.";

export class WorkspaceLifecycle<Backend extends OpenBackend> {
  readonly #options: LifecycleOptions<Backend>;
  readonly #queue = new SerialQueue();
  /** One for each account, kept until the end, because sync listens to the first one it gets. */
  readonly #registries = new Map<string, WorkspaceManager>();
  #account: OpenAccount | undefined;
  #open: OpenWorkspace<Backend> | undefined;
  #failure: Failure | undefined;
  /** The account whose list hasn't arrived yet on this new computer. */
  #awaitsListOf: string | undefined;
  readonly #followDeletionsSoon = runAgainIfAsked(() => this.#followDeletions());
  /** Resolves when the last switch to another workspace or password has ended. */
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

  isOpenAs(place: string): boolean {
    return place === this.#open?.place;
  }

  /** Whether a page that shows this place has the present list: under another key, its ids mean other workspaces. */
  hasListOf(place: string): boolean {
    return !this.#options.account.mustClose() && place.startsWith(`${this.#account?.name} `);
  }

  /** Opens or closes the account to match who is signed in. If that fails, `state` says so. */
  syncOpenAccount(): Promise<void> {
    return this.#queue.run(() => this.#followAccount());
  }

  retry(): Promise<WorkspaceState> {
    return this.#queue.run(async () => {
      if (this.#failure) this.#failure.retryAtMs = 0;
      await this.#followAccount();
      return this.state();
    });
  }

  /** Closes everything. After this, nothing opens any more. */
  end(): Promise<void> {
    this.#ended = true;
    this.#cancelRetry();
    return this.#queue.run(async () => {
      await this.#closeAccount();
      await this.#deleteForgotten();
    });
  }

  list(): PublicWorkspace[] {
    if (!this.account) return [];
    const { registry, openings } = this.account;
    return registry.list().map((workspace) => {
      const earlierPassword =
        workspace.id !== this.#open?.id && this.#earlierPassword(workspace.id);
      // Another device may have removed the password, but the files here still need it.
      const encrypted = openings.isProtected(workspace);
      return { ...workspace, encrypted, ...(earlierPassword && { earlierPassword }) };
    });
  }

  /** Waits a moment for a workspace that is opening. */
  async stateAfterSwitch(): Promise<WorkspaceState> {
    // During a switch the workspace would look locked, and the window would clear its screen.
    if (!this.#open) await this.#moved;
    if (!this.#open)
      await settledWithin(
        this.#queue.run(async () => {}),
        OPENING_LIMIT_MS,
      );
    return this.state();
  }

  state(): WorkspaceState {
    const news = this.account?.registry.news();
    return { ...this.#windowState(), ...(news?.length && { news }) };
  }

  #windowState(): WorkspaceState {
    if (this.#open && this.#account) {
      const { id, place, backend } = this.#open;
      const { warning } = backend;
      const state = { activeId: id, place, locked: false, lockedId: null };
      return { ...state, ...(warning && { warning }) };
    }
    if (this.#failure) {
      const { id, message } = this.#failure;
      return { activeId: null, locked: false, lockedId: null, failure: { id, message } };
    }
    if (this.#awaitsListOf) {
      return { activeId: null, locked: false, lockedId: null, awaitsList: true };
    }
    const active = this.account?.registry.getActive();
    const isLocked = active !== undefined && this.account?.openings.isProtected(active) === true;
    return { activeId: null, locked: isLocked, lockedId: isLocked ? active.id : null };
  }

  #earlierPassword(id: string): EarlierPassword | undefined {
    const { registry, openings } = this.#requireAccount();
    const earlier = openings.earlierPassword(id);
    const unsentIn = () => this.#options.account.unsentIn(id, () => registry.pendingDb(id));
    return earlier && { ...earlier, unsent: unsentIn() };
  }

  /**
   * Sets files aside whose old password is forgotten. The other devices send the workspace again.
   */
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

  async create(input: WorkspaceCreateInput): Promise<WorkspaceOpenResult> {
    const { name, icon, password, remember, copySettings, shared } = input;
    const activeId = await this.#exclusive(async ({ registry, keys }) => {
      const { lock, key } = password ? createLock(password) : {};
      const { id } = registry.create({ name, icon, lock });
      try {
        const folder = registry.dirFor(id);
        // Who reads the chat stays as it is.
        const { servers } = this.#settingsOf(folder, key).update(await this.#lastSettings());
        if (copySettings) await this.#copyModelKeys(folder, servers);
        await this.#moveTo(id, { key });
      } catch (error) {
        // Otherwise each attempt would leave an empty workspace.
        registry.remove(id);
        registry.deleteFiles(id);
        throw error;
      }
      if (key && remember) await reportKeyFailure(id, keys.remember(id, key));
      return id;
    });
    const notShared = shared ? await this.#share(activeId) : undefined;
    return { status: "open", activeId, ...(notShared && { notShared }) };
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

  async delete(id: string): Promise<PublicWorkspace[]> {
    if (!this.#account) throw new Error("No account is open.");
    const { registry, name } = this.#account;
    // Everything that may fail comes first, because deleting can't be undone. The server may be slow, and
    // whoever opens another workspace meanwhile must not wait for it: they would go on writing in this one.
    registry.assertRemovable(id);
    await this.#endSharing(requireMeta(registry, id));
    const seen = await this.#options.account.seenOf(id).catch(() => undefined);
    return this.#exclusive(async ({ registry, keys, name: present }) => {
      // Under another key, the same id can mean another workspace by now. And leaving one that the owner
      // hasn't let us into has already removed it.
      if (present !== name || !registry.get(id)) return registry.list();
      registry.assertRemovable(id);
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

  /** Without the owner's workspace, nobody could end its sharing any more. */
  async #endSharing({ id, shared }: WorkspaceMeta): Promise<void> {
    if (!shared || shared.status === "unshared") return;
    try {
      const sharing = this.#options.account.sharedWorkspaces();
      if (!sharing) throw new Error("Sign in first.");
      await (shared.role === "owner" ? sharing.unshare(id) : sharing.leave(id));
    } catch (error) {
      throw new Error(`It is shared, and the sharing has to end first. ${errorText(error)}`, {
        cause: error,
      });
    }
  }

  /**
   * Deletes the workspaces that other devices have deleted, except those with changes that these
   * devices hadn't seen.
   */
  async #followDeletions(): Promise<void> {
    const account = this.#account;
    if (!account) return;
    const { registry } = account;
    for (const meta of registry.removedElsewhere()) {
      try {
        if (await this.#keepsNewerContent(account, meta)) continue;
        await this.#queue.run(() => this.#followDeletion(account, meta));
      } catch (error) {
        console.error(`[account] deleted workspace ${meta.id}: ${errorText(error)}`);
        // After a failure to open, the next attempt comes sooner anyway, and includes this.
        if (!this.#failure) this.#tryAgainIn(DELETIONS_PAUSE_MS);
      }
    }
  }

  async #keepsNewerContent(account: OpenAccount, meta: WorkspaceMeta): Promise<boolean> {
    const hasNew = await this.#hasNewerContent(account, meta);
    if (hasNew) this.#keep(account.registry, meta, "something new was written in it here");
    return hasNew;
  }

  /** The user may be waiting for the queue, to lock the workspace. So the server gets little time. */
  async #keepsNow(account: OpenAccount, meta: WorkspaceMeta): Promise<boolean> {
    const keeps = this.#keepsNewerContent(account, meta);
    if (await settledWithin(keeps, LOOK_LIMIT_MS)) return keeps;
    throw new Error("The server has not answered in time.");
  }

  async #hasNewerContent(account: OpenAccount, meta: WorkspaceMeta): Promise<boolean> {
    const { registry, openings, frontId } = account;
    const { id } = meta;
    const folder = registry.dirFor(id);
    // What waits for a locked workspace can be new, too.
    if (!existsSync(join(folder, "documents.db")) && !registry.fileLock(id)) return false;
    if (id === frontId) await this.#options.saveUnsent?.();
    // Another device may have set a password that the files here don't have yet.
    const plain: Opening | undefined = registry.fileLock(id) ? undefined : {};
    const opening = this.#open?.id === id ? this.#open : (openings.find(meta) ?? plain);
    // Drafts don't sync, so they exist nowhere else.
    const drafts = new FormDraftStore(folder, opening?.key && settingsCipher(opening.key)).get();
    if (Object.keys(drafts).length > 0) return true;
    const pendingDb = () => registry.pendingDb(id);
    return this.#options.account.hasNewerContent(id, lastTalkIn(folder, opening), pendingDb);
  }

  async #followDeletion(account: OpenAccount, meta: WorkspaceMeta): Promise<void> {
    const { registry, keys, openings } = account;
    const { id, name } = meta;
    if (this.#account !== account || !registry.get(id)?.removedElsewhere) return;
    const others = registry
      .entries()
      .filter(({ removedElsewhere, shared }) => !removedElsewhere && shared?.status !== "pending");
    // Two devices may each have deleted the workspace that is open on the other.
    if (!others[0]) return this.#keep(registry, meta, "it is the only one on this computer");
    if (registry.getActiveId() === id) {
      // Checked again here and below, as the user may write something until the workspace closes.
      if (await this.#keepsNow(account, meta)) return;
      // Preferably one that opens without a password.
      await this.#leaveFor(others.find((other) => openings.find(other)) ?? others[0]);
      if (await this.#keepsNow(account, meta)) return;
    }
    // A third device may have kept it in the meantime.
    if (!registry.get(id)?.removedElsewhere) return;
    registry.tell(`“${name}” was deleted on another of your devices.`);
    registry.removeDeletedElsewhere(id);
    this.#deleteFiles(registry, id);
    await reportKeyFailure(id, keys.forget(id));
    this.#options.emit({ type: "account-changed" });
  }

  #keep(registry: WorkspaceManager, { id, name }: WorkspaceMeta, why: string): void {
    registry.tell(`“${name}” was deleted on another of your devices. It stays, because ${why}.`);
    registry.keep(id);
    this.#options.emit({ type: "account-changed" });
  }

  /** If the other workspace needs a password, the window shows its lock screen. */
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

  /** Returns why the workspace could not be shared; undefined if it is. */
  async #share(id: string): Promise<string | undefined> {
    try {
      const sharing = this.#options.account.sharedWorkspaces();
      if (!sharing) throw new Error("Sign in to share workspaces.");
      await sharing.share(id);
      return undefined;
    } catch (error) {
      console.error(`[shared-workspaces] share on create failed: ${errorText(error)}`);
      return errorText(error);
    }
  }

  async #followAccount(): Promise<void> {
    const home = this.#options.account.currentHome();
    if (this.#ended) return;
    await this.#deleteForgotten();
    if (this.#failure?.home !== home) this.#failure = undefined;
    if (this.#awaitsListOf !== home) this.#awaitsListOf = undefined;
    if (!home || this.#options.account.mustClose()) return this.#closeAccount();
    if (this.#account?.home === home) {
      if (this.#isRetryDue() || this.#hasLostItsLock()) await this.#openActive(this.#account);
      void this.#followDeletionsSoon();
      return;
    }
    if (this.#failure && !this.#isRetryDue()) return;
    try {
      await this.#openAccount(home);
    } catch (error) {
      this.#fail(null, error);
      this.#options.emit({ type: "account-changed" });
    }
  }

  /** For accounts that were forgotten. If the user is signed in to one again, it begins empty. */
  async #deleteForgotten(): Promise<void> {
    const { forgotten } = this.#options;
    for (const id of forgotten?.readyToDelete() ?? []) {
      if (this.#account?.home === id) await this.#closeAccount();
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

  /** Whether another device has removed the password of the workspace that is locked here. */
  #hasLostItsLock(): boolean {
    return !this.#open && !this.#failure && !this.#windowState().locked;
  }

  #fail(id: string | null, error: unknown): void {
    console.error(`[account] open failed: ${id ?? "the list of workspaces"}: ${errorText(error)}`);
    const { first, longest } = RETRY_PAUSES_MS;
    const pauseMs = Math.min(this.#failure ? this.#failure.pauseMs * 2 : first, longest);
    const home = this.#options.account.currentHome();
    const retryAtMs = this.#now() + pauseMs;
    this.#failure = { home, id, message: errorText(error), pauseMs, retryAtMs };
    this.#tryAgainIn(pauseMs + 1);
  }

  /** The account may report no change for hours, but a full disk may have room in a minute. */
  #tryAgainIn(pauseMs: number): void {
    this.#cancelRetry();
    if (this.#ended) return;
    const { timers = systemTimers } = this.#options;
    this.#cancelRetry = timers.after(pauseMs, () => void this.syncOpenAccount());
  }

  async #openAccount(home: string): Promise<void> {
    await this.#closeAccount();
    if (!isSafeId(home)) throw new Error("The account has an id that cannot be used.");

    const { account, keyStore, profile } = this.#options;
    const folder = join(profile, "accounts", home);
    const isNew = !holdsWorkspace(folder);
    if (!account.mayOpen()) return;
    const registry = this.#registries.get(home) ?? new WorkspaceManager(folder);
    this.#registries.set(home, registry);
    const { accountId, email, emailDoor } = account.status();
    if (accountId) registry.followAccount(accountId);
    if (email) registry.noteOwner(email, emailDoor !== null);
    await account.attachAccountScope({
      workspaceRegistry: registry.syncBacking(),
      registrySyncDb: () => join(registry.rootDir(), REGISTRY_SYNC_DB),
      earlierAccounts: registry.earlierAccounts(),
    });
    // Other devices may have deleted workspaces, or changed passwords.
    const limitMs = isNew && !this.#awaitsListOf ? FIRST_LIST_LIMIT_MS : LIST_LIMIT_MS;
    await settledWithin(account.syncWorkspaceRegistry(), limitMs);
    // The user may have cancelled the restore in the meantime.
    if (account.awaitsBackedUpList() || !account.mayOpen()) return;
    // Without the list, a workspace with a password would be opened and written unencrypted.
    if (!account.knowsList() && !wasOpenHere(folder)) return this.#awaitList(home);
    const ids = registry.list().map(({ id }) => id);
    const keys = await RememberedKeys.load(keyStore, home, ids);
    this.#awaitsListOf = undefined;
    const status = account.status();
    // A new account opens before it has a key. Under the name of an earlier one, what the window still has of
    // that would come into these workspaces.
    const name = accountAndKey({ ...status, keyName: status.keyName ?? randomUUID() });
    const openings = new Openings(registry, keys);
    this.#account = { home, name, registry, keys, openings };
    // A new computer begins with the default workspace, which the account may have deleted long ago.
    const { id } = registry.getActive();
    const present = registry.entries().filter((meta) => !meta.removedElsewhere);
    const next = [account.usedLast(), id, present[0]?.id].find((wanted) =>
      present.some((meta) => meta.id === wanted),
    );
    if (next && !existsSync(join(registry.dirFor(id), "documents.db"))) registry.setActive(next);
    await this.#openActive(this.#account);
    void this.#followDeletionsSoon();
  }

  #awaitList(home: string): void {
    this.#tryAgainIn(FIRST_LIST_PAUSE_MS);
    if (this.#awaitsListOf) return;
    this.#awaitsListOf = home;
    this.#options.emit({ type: "account-changed" });
  }

  /**
   * Never opens another workspace instead. The user would think that it is the same one, and that
   * everything in it is lost.
   */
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
    // This comes first: a window in which somebody signs in meanwhile must not take the workspace
    // for open.
    this.#account = undefined;
    // While the sign-out waited for the server, the user could go on writing.
    await this.#options.saveUnsent?.();
    await this.#teardown();
  }

  async #teardown(): Promise<void> {
    if (this.#open) {
      await settledWithin(this.#options.account.sendOpenWorkspace(), LAST_CHANGES_LIMIT_MS);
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

  /** If the workspace doesn't open, the last one opens again. */
  async #replaceOpen(id: string, opening: Opening): Promise<void> {
    const { registry } = this.#requireAccount();
    const before = this.#open;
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

  /** They are kept like the keys, since a workspace with a password has encrypted settings. */
  #rememberSettings(account: OpenAccount, open: string, settings: SettingsStore): void {
    const last = this.#options.keyStore.set(settingsIdOf(account), settings.text());
    void reportKeyFailure(open, last);
    // This mark is no secret, and is still there after the keychain was reset.
    if (!this.#letsServerAnswer(settings)) writeFileAtomic(this.#ownModelFile(), "");
  }

  #letsServerAnswer(settings: SettingsStore): boolean {
    return isAnsweredBy(this.#options.accountServerUrl, settings.get());
  }

  async #lastSettings(): Promise<unknown> {
    const last = await this.#options.keyStore.get(settingsIdOf(this.#requireAccount()));
    // The keychain may have been reset.
    if (!last) return this.#hasKeptServerOut() ? WITHOUT_SERVER : undefined;
    // A calendar is connected in its own workspace alone.
    return { ...recordOf(parseJson(last)), defaultCalendarHome: { kind: "local" } };
  }

  /**
   * A workspace that comes from elsewhere begins with the settings that were used last. If these let the
   * account server answer, but those of any other workspace here don't, the user has to choose first:
   * this may be the workspace from which they have kept it out.
   */
  async #takeSettingsAlong(settings: SettingsStore, folder: string): Promise<void> {
    // This sets a damaged file aside.
    settings.get();
    if (existsSync(join(folder, SETTINGS_FILE))) return;
    const last = await this.#lastSettings();
    if (last) settings.update(last);
    if (this.#hasKeptServerOut()) {
      const { webSearch } = WITHOUT_SERVER;
      settings.update(this.#letsServerAnswer(settings) ? WITHOUT_SERVER : { webSearch });
    }
    await this.#copyModelKeys(folder, settings.get().servers);
  }

  #hasKeptServerOut(): boolean {
    return existsSync(this.#ownModelFile());
  }

  /**
   * An empty file. It is there if the account server was ever kept out of a chat on this computer, and stays:
   * that workspace may be deleted, or its account forgotten, and come back from another computer.
   */
  #ownModelFile(): string {
    return join(this.#options.profile, "own-model");
  }

  async #copyModelKeys(folder: string, servers: ModelServer[]): Promise<void> {
    const { registry } = this.#requireAccount();
    try {
      await this.#options.copyModelKeys(registry.dirFor(registry.getActiveId()), folder, servers);
    } catch (error) {
      // The keychain may be locked. The chat will say that a key is missing.
      console.error(`[workspaces] keys of models not taken along: ${errorText(error)}`);
    }
  }

  /** If the files have the new lock, the change has worked, even if the workspace didn't open. */
  async #changeLock(id: string, key: Uint8Array | undefined, rekeyTo: NewLock): Promise<void> {
    try {
      await this.#moveTo(id, { key, rekeyTo: { ...rekeyTo, isChange: true } });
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
    // The password may have changed elsewhere since this opening was found. The next one follows it.
    const isPresent = sameLock(rekeyTo?.lock ?? null, lockOf(registry.get(id)));
    if (rekeyTo && (rekeyTo.isChange || isPresent)) {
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
    await this.#takeSettingsAlong(settings, dataDir);
    const pendingDb = () => registry.pendingDb(id);
    const backend = await this.#options.createBackend({
      id,
      dataDir,
      settings,
      key,
      pendingDb,
      hadOthers: () => hadOthers(registry.get(id) ?? {}),
    });
    const place = `${account.name} ${id}`;
    this.#open = { id, place, key, settings, backend };
    backend.onEvent(this.#options.emit);
    try {
      registry.setActive(id);
      registry.markMaterialized(id);
      this.#failure = undefined;
      this.#rememberSettings(account, id, settings);
      settings.onUpdate(() => this.#rememberSettings(account, id, settings));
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
 * Only reports if a remembered key could not be changed. The operation itself has worked, and in the
 * worst case the workspace asks for its password again.
 */
async function reportKeyFailure(id: string, change: Promise<void>): Promise<void> {
  await change.catch((error: unknown) => {
    console.error(`[account] the remembered key of workspace ${id}: ${errorText(error)}`);
  });
}

const settingsIdOf = ({ home }: OpenAccount) => `workspace.${home}.settings`;
const WITHOUT_SERVER = { modelProvider: "local", webSearch: { provider: "duckduckgo" } };

/** A restore that was cancelled leaves an empty folder, which doesn't count. */
function holdsWorkspace(accountFolder: string): boolean {
  const folders = join(accountFolder, "workspaces");
  if (!existsSync(folders)) return false;
  return readdirSync(folders, { withFileTypes: true }).some(
    (entry) => !entry.isDirectory() || readdirSync(join(folders, entry.name)).length > 0,
  );
}

/** A workspace that was never unlocked here only has changes that wait for it. */
export function wasOpenHere(accountFolder: string): boolean {
  return holdsWorkspace(accountFolder) || existsSync(join(accountFolder, PENDING_FOLDER));
}

/** When somebody last chatted. If the workspace is locked, this is the time of the file. */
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
