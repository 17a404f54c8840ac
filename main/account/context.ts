// The state that the account's modules share: the session, the server client made from
// it, what the host attached, and what runs for it. The session holds the only copy of the vault
// key on this device, so it is written whole, one write at a time, and is in the store before
// anything counts on it.

import { randomUUID } from "node:crypto";
import type { PairingProgress } from "../../shared/account.ts";
import type { WorkspaceRegistryBacking } from "../sharing/workspace-partitions.ts";
import { SerialQueue, settledWithin } from "../lib/async.ts";
import { systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";
import { errorText, type OnError } from "../lib/errors.ts";
import { pollUntil } from "../lib/poll-until.ts";
import type { SignInResult } from "../sync/client/account-client.ts";
import { SyncTransport } from "../sync/client/transport.ts";
import type { CloudBackup } from "./cloud-backup.ts";
import { PartitionEngines } from "./engines.ts";
import { AccountClock } from "./account-clock.ts";
import { KnownDevices } from "./known-devices.ts";
import { isKeyClosed, SESSION_CREDENTIAL } from "./kept-keys.ts";
import { Notices } from "./notices.ts";
import { OtherKeys } from "./other-keys.ts";
import { ParkedWorkspaces } from "./parked-workspaces.ts";
import { PartitionPlans } from "./partition-plan.ts";
import { RemoteWriteFeed } from "./remote-writes.ts";
import { SyncRounds } from "./rounds.ts";
import { readStoredJson, setTextAside } from "./stored-json.ts";
import { stopSyncing } from "./syncing.ts";
import { TimerRelay } from "./timer-relay.ts";
import type {
  AccountManagerOptions,
  AccountScope,
  AccountSession,
  SessionIdentity,
  WorkspaceBinding,
} from "./types.ts";

const INSTALL_CREDENTIAL = "device.install";
/** The device that sent the key looks out a little longer than this for the wish for a copy. */
const LIST_BEFORE_COPY_MS = 20_000;

export class AccountContext {
  readonly options: AccountManagerOptions;
  session: AccountSession | null = null;
  transport: SyncTransport | null = null;
  scope: AccountScope | null = null;
  binding: WorkspaceBinding | null = null;
  /** Never fails. */
  sharingBackfill: Promise<void> = Promise.resolve();
  /** For good: whatever still runs for somebody else stops at its next turn. */
  isClosed = false;

  /** What the screens show of a pairing under way, on either side. */
  pairing: PairingProgress | undefined;
  /** This device asked the others for the key, and no answer has been taken. */
  keyRequestId: string | undefined;
  /**
   * Devices that were seen asking for the key and did not get it from here. Another may have
   * sent it since, but then that one has it too.
   */
  readonly devicesWithoutKey = new Set<string>();
  /** Absent on a platform without stores for it, such as the desktop. */
  cloudBackup: CloudBackup | undefined;
  /** Changes of what single items are shared with. */
  readonly sharingQueue = new SerialQueue();
  /** Changes of shared workspaces that run just now, and that no start has to end. */
  readonly sharingUnderWay = new Set<string>();

  readonly now: Clock;
  readonly timers: Timers;
  readonly random: () => number;
  readonly plans: PartitionPlans;
  readonly engines: PartitionEngines;
  readonly parked: ParkedWorkspaces;
  readonly rounds: SyncRounds;
  readonly notices: Notices;
  readonly clock: AccountClock;
  readonly devices: KnownDevices;
  readonly otherKeys: OtherKeys;
  readonly timerRelay: TimerRelay;
  /** What reaches the open workspace from other devices; there before any engine is. */
  readonly remoteWrites = new RemoteWriteFeed();
  /** What this device keeps of the account can't be opened now: the keychain is locked. */
  isKeyClosed = false;
  /**
   * What is being taken in of a backup, whose key may still be given up. No workspace opens before
   * the list is there.
   */
  restoring: "list" | "content" | undefined;
  /** The workspace that was open where the key, or the backup, comes from. */
  usedLast: string | undefined;
  /** The last account here was forgotten, and nothing of it is left to come back to. */
  isForgotten = false;
  /** Another device has set the account up anew: what others share is sealed to its key. */
  isKeyReplaced = false;
  #copiesUnderWay = 0;
  #wantsFirst = false;

  readonly #writes = new SerialQueue();
  #installId: string | undefined;

  constructor(options: AccountManagerOptions) {
    this.options = options;
    this.now = options.now ?? systemClock;
    this.timers = options.timers ?? systemTimers;
    this.random = options.random ?? Math.random;
    this.plans = new PartitionPlans(this);
    this.engines = new PartitionEngines(this);
    this.parked = new ParkedWorkspaces(this);
    this.rounds = new SyncRounds(this);
    this.notices = new Notices(this);
    this.clock = new AccountClock(this);
    this.devices = new KnownDevices(this);
    this.otherKeys = new OtherKeys(this);
    this.timerRelay = new TimerRelay({
      send: async (timer) => this.requireTransport().relayTimer(timer),
      onError: this.onError,
      now: this.clock.now,
      timers: this.timers,
    });
  }

  get sessionEnded(): boolean {
    return this.session?.hasEnded === true;
  }

  /** The account's list of workspaces, while it is open. */
  registry(): WorkspaceRegistryBacking | undefined {
    return this.scope?.workspaceRegistry;
  }

  /** What the host opens once it has heard of a new session; null while that needs a password. */
  async boundWorkspace(limitMs: number): Promise<WorkspaceBinding | null> {
    if (this.binding) return this.binding;
    this.#wantsFirst = true;
    await settledWithin(Promise.resolve(this.options.onEvent?.()), limitMs);
    this.#wantsFirst = false;
    return this.binding;
  }

  /** Without the account's key nobody knows which of its workspaces has a password. */
  get mayOpenFirst(): boolean {
    return this.session?.vaultKeyHex !== undefined || this.#wantsFirst;
  }

  /**
   * Whether it is known, in this run, which workspaces have a password. Under a key that was made
   * here, or is about to be, the server has no list to tell.
   */
  get knowsList(): boolean {
    if (this.session?.vaultKeyHex === undefined) return this.#wantsFirst;
    return this.session.isKeyNew === true || this.engines.registry?.engine.hasReadToEnd() === true;
  }

  /** After the key has come. A copy that arrived before the list would have no place to go. */
  async firstWorkspace(limitMs: number): Promise<WorkspaceBinding | null> {
    const { session, now, timers } = this;
    if ((await this.boundWorkspace(limitMs)) || this.knowsList) return this.binding;
    const isStopped = () => this.isClosed || this.session !== session;
    const wait = { pollMs: 250, timeoutMs: LIST_BEFORE_COPY_MS, isStopped, now, timers };
    const isKnown = await pollUntil(async () => this.knowsList || undefined, wait);
    return isKnown ? this.boundWorkspace(limitMs) : null;
  }

  /** A copy is on its way, or being taken in: what is missing here is still to come. */
  get bootstrapPending(): boolean {
    return this.#copiesUnderWay > 0;
  }

  async whileCopying<T>(work: () => Promise<T>): Promise<T> {
    this.#copiesUnderWay++;
    this.changed();
    try {
      return await work();
    } finally {
      this.#copiesUnderWay--;
      this.changed();
    }
  }

  serverUrl(): string {
    return this.options.serverUrl().trim().replace(/\/+$/, "");
  }

  requireTransport(): SyncTransport {
    if (!this.transport) throw new Error("sign in first");
    return this.transport;
  }

  requireSession(): AccountSession {
    if (!this.session) throw new Error("sign in first");
    return this.session;
  }

  changed = (): void => {
    void this.options.onEvent?.();
  };

  /** An engine fell behind, or caught up, or meets another key. */
  syncStateChanged = (): void => {
    this.changed();
    void this.otherKeys.refresh();
    void this.cloudBackup?.restoreFromCloudIfStranded();
  };

  onError: OnError = (context, error) => {
    if (this.options.onError) this.options.onError(context, error);
    else console.error(`[account] ${context}: ${errorText(error)}`);
  };

  /** Takes up the session of an earlier run; without a readable one this device is signed out. */
  async restoreSession(): Promise<void> {
    await this.options.forgotten?.deleteKeys();
    const stored = await readStoredJson(this.options.credentials, SESSION_CREDENTIAL).catch(
      // The application still opens, and signing in then says what is wrong with the file.
      (error: unknown) => void this.onError("resume", error),
    );
    const session = isSession(stored?.value) ? stored.value : undefined;
    const isSignedIn = session !== undefined;
    this.isKeyClosed = await isKeyClosed(this.options.credentials, { isSignedIn }).catch(
      () => false,
    );
    if (!session) return;
    this.session = session;
    this.transport = this.#buildTransport(session);
  }

  /**
   * The one way in: every door ends here. A device without a key may join another account
   * while it is signed in; what the host has open then belongs to the old one.
   */
  async adoptSession(result: SignInResult, identity: SessionIdentity): Promise<void> {
    const { accountId, deviceId } = result;
    const { accessToken, accessExpiresAt, refreshToken, refreshExpiresAt } = result;
    const session: AccountSession = {
      accountId,
      deviceId,
      phone: identity.phone,
      email: identity.email,
      emailDoor: identity.emailDoor,
      server: this.serverUrl(),
      tokens: { accessToken, accessExpiresAt, refreshToken, refreshExpiresAt },
      devicePrivateKeyPem: identity.devicePrivateKeyPem,
      ...(identity.vaultKeyHex && { vaultKeyHex: identity.vaultKeyHex }),
    };
    const { credentials } = this.options;
    await this.#writes.run(async () => {
      const old = await readStoredJson(credentials, SESSION_CREDENTIAL);
      if (old.text !== undefined && !isSession(old.value)) {
        await setTextAside(credentials, SESSION_CREDENTIAL, old.text);
      }
      await credentials.set(SESSION_CREDENTIAL, JSON.stringify(session));
    });
    stopSyncing(this);
    if (this.session && this.session.accountId !== accountId) {
      this.scope = null;
      this.binding = null;
    }
    this.session = session;
    this.transport = this.#buildTransport(session);
    this.isForgotten = false;
    this.isKeyClosed = await isKeyClosed(credentials, { isSignedIn: true }).catch(() => false);
  }

  async persistSession(): Promise<void> {
    await this.#writes.run(async () => {
      if (!this.session) return;
      await this.options.credentials.set(SESSION_CREDENTIAL, JSON.stringify(this.session));
    });
  }

  /** Puts a vault key into the session; one that could not be stored is not kept either. */
  async storeVaultKey(session: AccountSession, vaultKeyHex: string): Promise<void> {
    const before = session.vaultKeyHex;
    session.vaultKeyHex = vaultKeyHex;
    try {
      await this.persistSession();
    } catch (error) {
      session.vaultKeyHex = before;
      throw error;
    }
    this.options.onKey?.();
  }

  async forgetSession(): Promise<void> {
    this.pairing = undefined;
    this.keyRequestId = undefined;
    this.session = null;
    this.transport = null;
    this.scope = null;
    this.binding = null;
    await this.#writes.run(() => this.options.credentials.delete(SESSION_CREDENTIAL));
  }

  /** Names this installation to the account through every sign-out and sign-in. */
  async installId(): Promise<string> {
    if (this.#installId) return this.#installId;
    const store = this.options.installCredentials ?? this.options.credentials;
    const stored = await store.get(INSTALL_CREDENTIAL);
    const id = stored?.trim() || randomUUID();
    if (id !== stored) await store.set(INSTALL_CREDENTIAL, id);
    this.#installId = id;
    return id;
  }

  #buildTransport(session: AccountSession): SyncTransport {
    return new SyncTransport({
      baseUrl: this.serverUrl(),
      tokens: session.tokens,
      // A pair whose saving failed earlier is saved before it is spent: the server knows
      // only the last two.
      beforeRefresh: () => this.persistSession(),
      onAnswer: (date, sentMs) => this.clock.heard(date, sentMs),
      now: this.now,
      onEnded: () => {
        if (this.sessionEnded || this.session !== session) return;
        session.hasEnded = true;
        // Else the next start, without a line, would act for the account.
        this.persistSession().catch((error) => this.onError("persist ended session", error));
        this.devices.changed();
        this.changed();
      },
      onTokens: (tokens) => {
        session.tokens = tokens;
        delete session.hasEnded;
        this.persistSession().catch((error) => this.onError("persist rotated tokens", error));
      },
    });
  }
}

function isSession(value: unknown): value is AccountSession {
  const session = value as Partial<AccountSession> | null | undefined;
  return (
    typeof session?.accountId === "string" &&
    typeof session.deviceId === "string" &&
    typeof session.tokens?.accessToken === "string" &&
    typeof session.tokens.refreshToken === "string"
  );
}
