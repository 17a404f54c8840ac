// The state that the account's modules share: the session, the server client made from it, and
// what the host attached. The session holds the only copy of the vault key on this device, so it
// is written whole, one write at a time, and is in the store before anything counts on it.

import { randomUUID } from "node:crypto";
import type { PairingProgress } from "../../shared/account.ts";
import type { WorkspaceRegistryBacking } from "../sharing/workspace-partitions.ts";
import { SerialQueue } from "../lib/async.ts";
import { systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";
import { errorText, type OnError } from "../lib/errors.ts";
import type { SignInResult } from "../sync/client/account-client.ts";
import type { SyncTransport } from "../sync/client/transport.ts";
import { isKeyClosed, SESSION_CREDENTIAL } from "./kept-keys.ts";
import { readStoredJson, setTextAside } from "./stored-json.ts";
import type {
  AccountManagerOptions,
  AccountScope,
  AccountSession,
  PlatformCopies,
  SessionIdentity,
  WorkspaceBinding,
} from "./types.ts";

const INSTALL_CREDENTIAL = "device.install";

export abstract class AccountContext {
  readonly options: AccountManagerOptions;
  session: AccountSession | null = null;
  transport: SyncTransport | null = null;
  scope: AccountScope | null = null;
  binding: WorkspaceBinding | null = null;
  /** The publishing of this account's sharing key, while it is under way. Never fails. */
  sharingBackfill: Promise<void> = Promise.resolve();
  /** Set for good: everything that still runs stops at its next step. */
  isClosed = false;

  /** What the screens show of a pairing under way, on either side. */
  pairing: PairingProgress | undefined;
  /** The request by which this device asks the others for the key, until an answer is taken. */
  keyRequestId: string | undefined;
  /**
   * Devices that asked for the key and did not get it from here. Another device may have sent it
   * since, but then that one has it, too.
   */
  readonly devicesWithoutKey = new Set<string>();
  /** Absent on a platform without such stores, such as the desktop. */
  cloudBackup: PlatformCopies | undefined;
  /** Runs changes of single shared items one after the other. */
  readonly sharingQueue = new SerialQueue();
  /** Changes of shared workspaces that run just now, so that reconciling leaves them alone. */
  readonly sharingUnderWay = new Set<string>();

  readonly now: Clock;
  readonly timers: Timers;
  readonly random: () => number;
  /** The account's key may lie on this device, but the keychain is locked. */
  isKeyClosed = false;
  /**
   * What is being taken in of a backup. Its key may still be given up. No workspace opens before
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

  readonly #writes = new SerialQueue();
  #installId: string | undefined;

  constructor(options: AccountManagerOptions) {
    this.options = options;
    this.now = options.now ?? systemClock;
    this.timers = options.timers ?? systemTimers;
    this.random = options.random ?? Math.random;
  }

  /** Closes every database and connection of the session. */
  abstract stopSyncing(): void;

  /** An engine fell behind, or caught up, or meets another key. */
  abstract syncStateChanged(): void;

  /** Something was written here that other devices are to have. */
  abstract syncSoon(): void;

  protected abstract buildTransport(session: AccountSession): SyncTransport;

  get sessionEnded(): boolean {
    return this.session?.hasEnded === true;
  }

  /** The account's list of workspaces, while it is open. */
  registry(): WorkspaceRegistryBacking | undefined {
    return this.scope?.workspaceRegistry;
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

  onError: OnError = (context, error) => {
    if (this.options.onError) this.options.onError(context, error);
    else console.error(`[account] ${context}: ${errorText(error)}`);
  };

  /** Takes up the session of an earlier run; without a readable one this device is signed out. */
  async restoreSession(): Promise<void> {
    await this.options.forgotten?.deleteKeys();
    const stored = await readStoredJson(this.options.credentials, SESSION_CREDENTIAL).catch(
      // The application still opens. Signing in then says what is wrong with the file.
      (error: unknown) => void this.onError("resume", error),
    );
    const session = isSession(stored?.value) ? stored.value : undefined;
    const isSignedIn = session !== undefined;
    this.isKeyClosed = await isKeyClosed(this.options.credentials, { isSignedIn }).catch(
      () => false,
    );
    if (!session) return;
    this.session = session;
    this.transport = this.buildTransport(session);
  }

  /**
   * Every way of signing in ends here. A device without a key may join another account while it is
   * signed in; what the host has open then belongs to the old one.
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
    this.stopSyncing();
    if (this.session && this.session.accountId !== accountId) {
      this.scope = null;
      this.binding = null;
    }
    this.session = session;
    this.transport = this.buildTransport(session);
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
