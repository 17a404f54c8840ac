// The account on this device, one object for the whole run. The modules beside it do the work.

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
import { hasNewerContent, seenOf } from "./deletions.ts";
import type { Seen } from "../sharing/workspace-partitions.ts";
import { Account } from "./account.ts";
import {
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
import { setApart } from "./other-keys.ts";
import { RelayCopies } from "./relay-copies.ts";
import { Snapshots } from "./snapshots.ts";
import { VaultKeyRequests } from "./vault-requests.ts";
import type { SharedWorkspaces } from "../sharing/shared-workspaces.ts";
import type { SharingManager } from "../sharing/sharing-manager.ts";
import {
  type GoogleSignInParams,
  signInWithApple,
  signInWithGoogle,
  type SignInOutcome,
} from "./sign-in.ts";
import {
  deleteAccount,
  forgetKeyPreview,
  forgetRest,
  keepAccount,
  signOut,
  type SignOutOptions,
  SyncPendingError,
} from "./sign-out.ts";
import { sharedWorkspacesOf, sharingOf } from "./sharing.ts";
import type { AccountManagerOptions, AccountScope, SessionKey, WorkspaceBinding } from "./types.ts";
import {
  adoptKeptVaultKey,
  backfillSharingKey,
  hasVaultElsewhere,
  makeKeyTheAccounts,
  publishedKeyOf,
  setupNewVault,
  storeReceivedKey,
  withdrawKeyRequest,
} from "./vault.ts";
import { copyTargets, copyToWorkspace } from "./workspace-copies.ts";

/** How long the new key waits until a workspace is open. After that, the key is made anyway. */
const WITHDRAWAL_LIMIT_MS = 1_000;
const FIRST_WORKSPACE_LIMIT_MS = 5_000;

export class AccountManager {
  readonly adoptKeptVaultKey = singleFlight(() =>
    adoptKeptVaultKey(this.#account, () => this.#startEngines()),
  );
  readonly snapshots: Snapshots;
  /** Only phones have this, because it needs the platform's own key store and cloud. */
  readonly cloudBackup: CloudBackup | undefined;
  readonly copies: RelayCopies;
  readonly pairing: DevicePairing;
  readonly keyRequests: VaultKeyRequests;
  readonly #account: Account;
  #signingOut: { options: SignOutOptions; done: Promise<void> } | undefined;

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

  get remoteWrites(): RemoteWrites {
    return this.#account.remoteWrites;
  }

  async resume(): Promise<void> {
    if (!this.#account.session) await this.#account.restoreSession();
    const { isLeaving, isRestoring } = this.#account.session ?? {};
    if (isLeaving || isRestoring) await this.userHasGone();
    this.#startEngines();
  }

  /** Stops the server's notices until `resume`. Edits are kept all the same. */
  pause(): void {
    this.#account.notices.stop();
  }

  /** Call this after a sleep: the old connection may be lost without an error. */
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
      ...(!session && options.forgotten?.folders().length && { hasNotesHere: true }),
      ...(this.#account.isKeyReplaced && { keyReplaced: true }),
      ...(session?.vaultKeyHex && { keyName: publishedKeyOf(session.vaultKeyHex) }),
      ...(pairing && { pairing }),
      ...otherKeys.status,
    };
  }

  currentAccountId(): string | null {
    return this.#account.session?.accountId ?? null;
  }

  /** Names the account's files on this device. */
  currentHome(): string | null {
    return this.#account.session?.home ?? null;
  }

  currentDeviceId(): string | null {
    return this.#account.session?.deviceId ?? null;
  }

  get clock(): Pick<AccountClock, "aheadMs" | "now" | "onChange"> {
    return this.#account.clock;
  }

  get devices(): AccountDevices {
    return this.#account.devices;
  }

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
      // Without a token, the caller can tell the user that the session has ended.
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

  signInWithGoogle(params: GoogleSignInParams): Promise<SignInOutcome> {
    this.pairing.forget();
    return signInWithGoogle(this.#account, params);
  }

  signInWithApple(params: {
    identityToken: string;
    authorizationCode?: string;
    deviceName: string;
  }): Promise<SignInOutcome> {
    this.pairing.forget();
    return signInWithApple(this.#account, params);
  }

  /**
   * Ends an attempt to sign in, to join, to get a key or to add a device: somebody else could be there
   * later.
   */
  giveUp(): Promise<void> {
    this.#account.beginAttempt();
    withdrawKeyRequest(this.#account);
    return this.pairing.withdraw();
  }

  /** Ask this before making a key: a second one can't open what the first has encrypted. */
  hasVaultElsewhere(): Promise<boolean> {
    return hasVaultElsewhere(this.#account);
  }

  /** With `opensWorkspace`, a workspace opens before the key is made: none has a password yet. */
  async setupNewVault({ opensWorkspace = false } = {}): Promise<void> {
    await askBeforeFreshStart(this.#account);
    if (opensWorkspace) await this.#account.boundWorkspace(FIRST_WORKSPACE_LIMIT_MS);
    const putUnderNewKey = await this.#account.parked.beforeNewKey();
    await setupNewVault(this.#account);
    putUnderNewKey();
    withdrawKeyRequest(this.#account);
    // This comes first: until then, the server refuses what is written into logs that were shared.
    await settledWithin(backfillSharingKey(this.#account), 5000);
    this.#startEngines();
    this.#account.changed();
  }

  async unlockVault(key: SessionKey): Promise<void> {
    const account = this.#account;
    const checkSession = account.sessionCheck();
    const putUnderNewKey = await this.#account.parked.beforeNewKey();
    await account.whileClosed(async () => {
      checkSession();
      await storeReceivedKey(account, key);
      putUnderNewKey();
    });
    this.#startEngines();
  }

  /** Makes this device's key that of the account, if the device with the present key is lost. */
  async useThisKey(): Promise<void> {
    const { vaultKeyHex } = this.#account.requireSession();
    if (!vaultKeyHex) return;
    const isNew = await askBeforeUsingKey(this.#account, vaultKeyHex);
    if (isNew) this.#account.requireSession().keySince = this.#account.now();
    await makeKeyTheAccounts(this.#account);
  }

  async signOut(options: SignOutOptions = {}): Promise<void> {
    // They could bring the key back while it is being forgotten.
    this.pairing.forget();
    const underWay = { options, done: signOut(this.#account, options) };
    this.#signingOut = underWay;
    try {
      await underWay.done;
    } finally {
      if (this.#signingOut === underWay) this.#signingOut = undefined;
    }
  }

  /**
   * For a closed window. Ends a sign-in that has no key yet, and completes a sign-out: if it was
   * refused, nobody is there to read why.
   */
  async userHasGone(): Promise<void> {
    const hasArrived = this.status().vaultReady || this.#account.isKeyClosed;
    // The server could keep this process waiting until the computer is switched off.
    if (!hasArrived) await this.#account.noteLeaving();
    await settledWithin(this.giveUp(), WITHDRAWAL_LIMIT_MS);
    const { options, done } = this.#signingOut ?? {};
    let isAllSent = false;
    await done?.catch((error: unknown) => {
      isAllSent = error instanceof SyncPendingError && error.pending === 0;
    });
    const { session, onError } = this.#account;
    if (!session?.isLeaving) return;
    // Otherwise the notes stay here for the next sign-in, as something may be unsent.
    const forgetKey = isAllSent && options?.forgetKey === true;
    await signOut(this.#account, { force: true, forgetKey }).catch((error: unknown) =>
      onError("signing out", error),
    );
  }

  /** For whoever gives the computer away but can't sign in here any more. */
  async deleteNotesHere(): Promise<void> {
    const { session, options } = this.#account;
    if (!session) await forgetRest(this.#account, options.forgotten?.folders() ?? []);
  }

  forgetKeyPreview(): Promise<ForgetKeyPreview> {
    return forgetKeyPreview(this.#account);
  }

  deleteAccount(): Promise<DeletionOutcome> {
    return deleteAccount(this.#account);
  }

  keepAccount(): Promise<void> {
    return keepAccount(this.#account);
  }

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

  linkGoogle(idToken: string | Promise<string>): Promise<AccountIdentities> {
    return linkGoogle(this.#account, idToken);
  }

  identities(): Promise<AccountIdentities> {
    return readIdentities(this.#account);
  }

  /** Whether everything has to be closed for now, because the account or its key is changing. */
  mustClose(): boolean {
    return this.#account.isChanging;
  }

  /** Attaches the account's list of workspaces. Call this before any of them opens. */
  async attachAccountScope(scope: AccountScope): Promise<void> {
    const { session, engines, notices, onError } = this.#account;
    await setApart(this.#account, scope);
    this.#account.scope = scope;
    engines.start();
    await engines.takeList(session?.list).catch((error: unknown) => onError("sent list", error));
    delete session?.list;
    // The window may stay at its lock screen, and needs the notices there too.
    if (this.#account.session?.vaultKeyHex) notices.start();
  }

  mayOpen(): boolean {
    return this.#account.mayOpen;
  }

  knowsList(): boolean {
    return this.#account.knowsList;
  }

  /** A backup is being restored, and it isn't known yet which workspaces have a password. */
  awaitsBackedUpList(): boolean {
    return this.#account.restoring === "list";
  }

  async syncWorkspaceRegistry(): Promise<void> {
    await this.#account.engines.registry?.round();
  }

  usedLast(): string | undefined {
    return this.#account.usedLast;
  }

  attachWorkspace(binding: WorkspaceBinding): void {
    if (this.#account.binding?.workspaceId !== binding.workspaceId) this.detachWorkspace();
    this.#account.binding = binding;
    this.#startEngines();
  }

  /** Sends waiting changes of the open workspace. Does nothing if the last attempt failed. */
  async sendOpenWorkspace(): Promise<void> {
    const { open } = this.#account.engines;
    const status = open?.engine.status();
    if (status?.pendingPush && !status.lastError) await open?.round();
  }

  /** False if other devices may have written something that hasn't arrived yet. */
  async readOpenWorkspace(): Promise<boolean> {
    const { session, engines } = this.#account;
    return session === null || (await engines.open?.engine.readToEnd()) === "read";
  }

  /** Stops syncing the open workspace, so that its stores can be closed. The session continues. */
  detachWorkspace(): void {
    this.#account.engines.closeOpen();
    this.#account.binding = null;
  }

  /**
   * Closes all files of a workspace that isn't open, even those with parked changes. The host calls
   * this before it opens, re-keys or deletes the workspace, and doesn't list it until that is done.
   */
  releaseWorkspace(workspaceId: string): void {
    this.#account.engines.closeBackground(workspaceId);
    this.#account.parked.release(workspaceId);
  }

  seenOf(workspaceId: string): Promise<Seen> {
    return seenOf(this.#account, workspaceId);
  }

  unsentIn(workspaceId: string, pendingDb: () => string): number {
    return this.#account.parked.unsentIn(workspaceId, pendingDb);
  }

  hasNewerContent(
    workspaceId: string,
    lastTalkMs: number,
    pendingDb: () => string,
  ): Promise<boolean> {
    return hasNewerContent(this.#account, workspaceId, lastTalkMs, pendingDb);
  }

  async syncNow(): Promise<AccountStatus> {
    await this.#account.rounds.syncAll();
    return this.status();
  }

  sharing(): SharingManager {
    return sharingOf(this.#account);
  }

  sharedWorkspaces(): SharedWorkspaces | undefined {
    return sharedWorkspacesOf(this.#account);
  }

  reconcileSharedWorkspaces(): Promise<boolean> {
    return this.#account.rounds.reconcileShared();
  }

  async declineInvite(inviteId: string): Promise<void> {
    await this.#account.requireTransport().declineInvite(inviteId);
  }

  copyTargets(): string[] {
    return copyTargets(this.#account);
  }

  copyToWorkspace(ids: string[], targetId: string): { copied: number } {
    return copyToWorkspace(this.#account, ids, targetId);
  }

  /** Whether the server's notices arrive. If not, callers have to ask the server regularly. */
  realtimeConnected(): boolean {
    return this.#account.notices.connected;
  }

  /** Stops everything for good. The stored session stays for the next start. */
  close(): void {
    this.#account.isClosed = true;
    this.#account.stopSyncing();
    this.#account.transport?.end();
    this.#account.binding = null;
  }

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
