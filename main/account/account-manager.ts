// The account on this device, one object for the whole run. What it does lies in the
// modules beside it, each working on the shared context.

import type { RemoteWrites } from "../../shared/documents.ts";
import type {
  AccountDevices,
  AccountIdentities,
  AccountStatus,
  DeviceInfo,
  ForgetKeyPreview,
} from "../../shared/account.ts";
import type { TokenSource } from "../agent/account-auth.ts";
import { settledWithin, singleFlight } from "../lib/async.ts";
import type { DeletionOutcome } from "../sync/client/transport.ts";
import type { AccountClock } from "./account-clock.ts";
import { hasNewWords, seenOf } from "./deletions.ts";
import type { Seen } from "../sharing/workspace-partitions.ts";
import { Account } from "./account.ts";
import {
  earlierAccounts,
  linkGoogle,
  listDevices,
  readIdentities,
  refreshAccount,
  removeDevice,
  renameDevice,
} from "./devices.ts";
import { PlatformBackup } from "../sync/copies/platform-backup.ts";
import { CloudBackup } from "./cloud-backup.ts";
import { DevicePairing } from "./pairing.ts";
import { askBeforeFreshStart, askBeforeUsingKey } from "./key-change.ts";
import { RelayCopies } from "./relay-copies.ts";
import { Snapshots } from "./snapshots.ts";
import { VaultKeyRequests } from "./vault-requests.ts";
import type { SharedWorkspaces } from "../sharing/shared-workspaces.ts";
import type { SharingManager } from "../sharing/sharing-manager.ts";
import { signInWithApple, signInWithGoogle, type SignInOutcome } from "./sign-in.ts";
import {
  deleteAccount,
  forgetKeyPreview,
  keepAccount,
  signOut,
  type SignOutOptions,
} from "./sign-out.ts";
import { sharedWorkspacesOf, sharingOf } from "./sharing.ts";
import type { AccountManagerOptions, AccountScope, WorkspaceBinding } from "./types.ts";
import {
  adoptKeptVaultKey,
  backfillSharingKey,
  hasVaultElsewhere,
  makeKeyTheAccounts,
  setupNewVault,
  storeReceivedKey,
  withdrawKeyRequest,
} from "./vault.ts";
import { copyTargets, copyToWorkspace } from "./workspace-copies.ts";

/** The key is made in any case: a workspace that doesn't open says why by itself. */
const FIRST_WORKSPACE_LIMIT_MS = 5_000;

export class AccountManager {
  /** Callers that overlap share one attempt and its answer. */
  readonly adoptKeptVaultKey = singleFlight(() =>
    adoptKeptVaultKey(this.#account, () => this.#startEngines()),
  );
  readonly snapshots: Snapshots;
  /** Absent where the platform has no key store and cloud of the user's own. */
  readonly cloudBackup: CloudBackup | undefined;
  readonly copies: RelayCopies;
  readonly pairing: DevicePairing;
  readonly keyRequests: VaultKeyRequests;
  readonly #account: Account;

  constructor(options: AccountManagerOptions) {
    const account = new Account(options);
    const startEngines = () => this.#startEngines();
    this.#account = account;
    this.snapshots = new Snapshots(account, startEngines);
    const { platformBackup, credentials, installCredentials = credentials } = options;
    if (platformBackup?.keys || platformBackup?.snapshots) {
      const backup = new PlatformBackup({
        ...platformBackup,
        credentials: installCredentials,
        installId: () => account.installId(),
        onError: account.onError,
        now: account.now,
      });
      this.cloudBackup = new CloudBackup(account, this.snapshots, backup);
      account.cloudBackup = this.cloudBackup;
    }
    this.copies = new RelayCopies(account, this.snapshots);
    this.pairing = new DevicePairing(account, this.copies, startEngines);
    this.keyRequests = new VaultKeyRequests(account, this.copies, (key) => this.unlockVault(key));
  }

  /** What reaches the open workspace from other devices. */
  get remoteWrites(): RemoteWrites {
    return this.#account.remoteWrites;
  }

  /** Signs this device in again with the session of its last run. */
  async resume(): Promise<void> {
    if (!this.#account.session) await this.#account.restoreSession();
    this.#startEngines();
  }

  /** Stops the server's notices until `resume`. Edits are kept all the same. */
  pause(): void {
    this.#account.notices.stop();
  }

  /** After a sleep the line may be dead without anybody noticing, so a new one is made. */
  reconnect(): void {
    this.#account.notices.reconnect();
  }

  status(): AccountStatus {
    const { session, options, pairing, otherKeys } = this.#account;
    return {
      signedIn: session !== null,
      accountId: session?.accountId ?? null,
      deviceId: session?.deviceId ?? null,
      phone: session?.phone ?? null,
      email: session?.email ?? null,
      emailDoor: session?.emailDoor ?? null,
      accountUrl: this.accountUrl(),
      vaultReady: session?.vaultKeyHex !== undefined && !this.#account.restoring,
      encryptsAtRest: options.credentials.encryptsAtRest?.() ?? true,
      ...(session && this.#account.sessionEnded && { sessionEnded: true }),
      deletionScheduledAt: session?.deletionScheduledAt ?? null,
      sync: this.#account.syncStatus(),
      ...(this.#account.isKeyClosed && !session?.vaultKeyHex && { keyClosed: true }),
      ...(this.#account.isForgotten && { forgotten: true }),
      ...(this.#account.isKeyReplaced && { keyReplaced: true }),
      ...(pairing && { pairing }),
      ...otherKeys.status,
    };
  }

  currentAccountId(): string | null {
    return this.#account.session?.accountId ?? null;
  }

  currentDeviceId(): string | null {
    return this.#account.session?.deviceId ?? null;
  }

  /** The clock that all devices of the account share. */
  get clock(): Pick<AccountClock, "aheadMs" | "now" | "onChange"> {
    return this.#account.clock;
  }

  /** The account's devices, for work that one of them does on behalf of all. */
  get devices(): AccountDevices {
    return this.#account.devices;
  }

  /** The web page where the account is managed and deleted. */
  accountUrl(): string {
    return `${this.#account.serverUrl()}/account`;
  }

  installId(): Promise<string> {
    return this.#account.installId();
  }

  /** For clients of the account server only: whoever holds a token acts as the account. */
  tokenSource(): TokenSource {
    const account = this.#account;
    return {
      // An ended session counts as none, so that the caller can say so.
      token: async () =>
        account.sessionEnded ? undefined : account.transport?.currentTokens().accessToken,
      refresh: async () => {
        if (!account.transport) return false;
        return account.transport.refresh().then(
          () => true,
          () => false,
        );
      },
    };
  }

  signInWithGoogle(params: { idToken: string; deviceName: string }): Promise<SignInOutcome> {
    return signInWithGoogle(this.#account, params);
  }

  signInWithApple(params: {
    identityToken: string;
    authorizationCode?: string;
    deviceName: string;
  }): Promise<SignInOutcome> {
    return signInWithApple(this.#account, params);
  }

  /** Ask this before making a key: a second one could not read what the first has sealed. */
  hasVaultElsewhere(): Promise<boolean> {
    return hasVaultElsewhere(this.#account);
  }

  /**
   * With `opensWorkspace`, a workspace opens before there is a key: no other device can have given
   * it a password.
   */
  async setupNewVault({ opensWorkspace = false } = {}): Promise<void> {
    await askBeforeFreshStart(this.#account);
    if (opensWorkspace) await this.#account.boundWorkspace(FIRST_WORKSPACE_LIMIT_MS);
    await setupNewVault(this.#account);
    withdrawKeyRequest(this.#account);
    // This comes first: it ends what the account shared, and only then do its logs take what is
    // written here.
    await settledWithin(backfillSharingKey(this.#account), 5000);
    this.#startEngines();
    this.#account.changed();
  }

  /** Resolves with the account's data at hand, as far as the server could be reached. */
  async unlockVault(vaultKeyHex: string): Promise<void> {
    await storeReceivedKey(this.#account, vaultKeyHex);
    this.#startEngines();
    await this.#account.engines.open?.round();
    this.#account.changed();
  }

  /** Makes this device's key the account's, when the device with the present key is gone. */
  async useThisKey(): Promise<void> {
    const { vaultKeyHex } = this.#account.requireSession();
    if (!vaultKeyHex) return;
    await askBeforeUsingKey(this.#account, vaultKeyHex);
    await makeKeyTheAccounts(this.#account);
  }

  async signOut(options: SignOutOptions = {}): Promise<void> {
    await signOut(this.#account, options);
    this.pairing.forget();
    this.keyRequests.forget();
  }

  forgetKeyPreview(): Promise<ForgetKeyPreview> {
    return forgetKeyPreview(this.#account);
  }

  /** The server deletes the account now, or books it for a date. */
  deleteAccount(): Promise<DeletionOutcome> {
    return deleteAccount(this.#account);
  }

  keepAccount(): Promise<void> {
    return keepAccount(this.#account);
  }

  /** Reads the account's address and booked deletion from the server. */
  async refresh(): Promise<AccountStatus> {
    await refreshAccount(this.#account);
    return this.status();
  }

  listDevices(): Promise<DeviceInfo[]> {
    return listDevices(this.#account);
  }

  renameDevice(deviceId: string, name: string): Promise<void> {
    return renameDevice(this.#account, deviceId, name);
  }

  removeDevice(deviceId: string): Promise<void> {
    return removeDevice(this.#account, deviceId);
  }

  linkGoogle(idToken: string): Promise<AccountIdentities> {
    return linkGoogle(this.#account, idToken);
  }

  identities(): Promise<AccountIdentities> {
    return readIdentities(this.#account);
  }

  /** Accounts that this one has taken the place of. */
  earlierAccounts(): Promise<string[]> {
    return earlierAccounts(this.#account);
  }

  /** Leads to the account's list of workspaces; before any of them opens. */
  attachAccountScope(scope: AccountScope): void {
    this.#account.scope = scope;
    this.#account.engines.start();
    // Also for a window that stays at its lock screen.
    if (this.#account.session?.vaultKeyHex) this.#account.notices.start();
  }

  /** Whether a workspace may open on a computer that has none of the account's yet. */
  mayOpenFirst(): boolean {
    return this.#account.mayOpenFirst;
  }

  /** Whether this run has learnt from the server all that it has to say of the workspaces. */
  knowsList(): boolean {
    return this.#account.knowsList;
  }

  /** A backup is being restored, and which of its workspaces have a password is not known yet. */
  awaitsBackedUpList(): boolean {
    return this.#account.restoring === "list";
  }

  /** Brings the list of workspaces up to date; nothing while there is no key to read it with. */
  async syncWorkspaceRegistry(): Promise<void> {
    await this.#account.engines.registry?.round();
  }

  /** The workspace that a new computer begins with, where that is known. */
  usedLast(): string | undefined {
    return this.#account.usedLast;
  }

  attachWorkspace(binding: WorkspaceBinding): void {
    if (this.#account.binding?.workspaceId !== binding.workspaceId) this.detachWorkspace();
    this.#account.binding = binding;
    this.#startEngines();
  }

  /** Sends what the open workspace has for other devices. Does nothing while that fails anyway. */
  async sendOpenWorkspace(): Promise<void> {
    const { open } = this.#account.engines;
    const status = open?.engine.status();
    if (status?.pendingPush && !status.lastError) await open?.round();
  }

  /** False while other devices may have written something that is not here yet. */
  async readOpenWorkspace(): Promise<boolean> {
    const { session, engines } = this.#account;
    return session === null || (await engines.open?.engine.readToEnd()) === "read";
  }

  /** The session goes on: another workspace may open next. Its stores are not touched any more. */
  detachWorkspace(): void {
    this.#account.engines.closeOpen();
    this.#account.binding = null;
  }

  /**
   * Lets go of every file of a workspace that is not open, its parked changes included. The
   * host calls this before it opens, re-keys or deletes one, and stops listing it until done.
   */
  releaseWorkspace(workspaceId: string): void {
    this.#account.engines.closeBackground(workspaceId);
    this.#account.parked.release(workspaceId);
  }

  /** What this device has of a workspace that it is about to delete. */
  seenOf(workspaceId: string): Promise<Seen> {
    return seenOf(this.#account, workspaceId);
  }

  /** Edits in a locked workspace that no other device has. */
  unsentIn(workspaceId: string, pendingDb: () => string): number {
    return this.#account.parked.unsentIn(workspaceId, pendingDb);
  }

  /** Whether a workspace that another device deleted has something newer. Fails while unknown. */
  hasNewWords(workspaceId: string, lastTalkMs: number, pendingDb: () => string): Promise<boolean> {
    return hasNewWords(this.#account, workspaceId, lastTalkMs, pendingDb);
  }

  /** One round over every workspace. */
  async syncNow(): Promise<AccountStatus> {
    await this.#account.rounds.syncAll();
    return this.status();
  }

  /** Sharing single items of the open workspace; fails while that does not sync. */
  sharing(): SharingManager {
    return sharingOf(this.#account);
  }

  /** Sharing whole workspaces; undefined while signed out or without the key. */
  sharedWorkspaces(): SharedWorkspaces | undefined {
    return sharedWorkspacesOf(this.#account);
  }

  /** Brings all shared workspaces in line with the server; true when that changed any. */
  reconcileSharedWorkspaces(): Promise<boolean> {
    return this.#account.rounds.reconcileShared();
  }

  /** Declines an invite for good. */
  async declineInvite(inviteId: string): Promise<void> {
    await this.#account.requireTransport().declineInvite(inviteId);
  }

  copyTargets(): string[] {
    return copyTargets(this.#account);
  }

  copyToWorkspace(ids: string[], targetId: string): { copied: number } {
    return copyToWorkspace(this.#account, ids, targetId);
  }

  /** Whether the server's notices come through, so that nobody has to ask by themselves. */
  realtimeConnected(): boolean {
    return this.#account.notices.connected;
  }

  /** How many updates wait for a locked workspace. */
  pendingCount(workspaceId: string): number {
    return this.#account.parked.count(workspaceId);
  }

  /** Ends everything that runs, for good; the stored session stays for the next start. */
  close(): void {
    this.#account.isClosed = true;
    this.#account.stopSyncing();
    this.#account.binding = null;
  }

  /** Starts what runs as soon as this device holds the vault key. */
  #startEngines(): void {
    const account = this.#account;
    account.engines.start();
    if (account.scope && account.session?.vaultKeyHex) {
      account.engines.refreshBackground();
      account.notices.start();
    }
    void backfillSharingKey(account);
    void account.devices.refresh().then(() => account.devices.removeEarlierSelf());
    void account.otherKeys.refresh();
    void this.cloudBackup?.backUpKeysToPlatform();
  }
}
