// The state that the account's modules share: the session, the server client made from it, and
// what the host attached. The session holds the only copy of the vault key on this device, so it
// is written whole, one write at a time, and is in the store before anything counts on it.

import { randomUUID } from "node:crypto";
import type { PairingProgress } from "../../shared/account.ts";
import type { WorkspaceRegistryBacking } from "../sharing/workspace-partitions.ts";
import { nextTurn, SerialQueue } from "../lib/async.ts";
import { isSafeId } from "../lib/files.ts";
import { systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";
import { errorText, type OnError } from "../lib/errors.ts";
import type { SignInResult } from "../sync/client/account-client.ts";
import type { SyncTransport } from "../sync/client/transport.ts";
import {
  homeOf,
  isKeyClosed,
  keepVaultKeys,
  noteKey,
  SESSION_CREDENTIAL,
  withHome,
} from "./kept-keys.ts";
import { readStoredJson, setTextAside } from "./stored-json.ts";
import type {
  AccountManagerOptions,
  AccountScope,
  AccountSession,
  PlatformCopies,
  SessionIdentity,
  SessionKey,
  WorkspaceBinding,
} from "./types.ts";

/** Enough for Google's page, or for walking to another computer. */
const ATTEMPT_LIMIT_MS = 15 * 60_000;
const INSTALL_CREDENTIAL = "device.install";

export abstract class AccountContext {
  readonly options: AccountManagerOptions;
  session: AccountSession | null = null;
  transport: SyncTransport | null = null;
  scope: AccountScope | null = null;
  binding: WorkspaceBinding | null = null;
  /** The session or its key is being changed, so nothing may be open (`whileClosed`). */
  isChanging = false;
  /** Resolves when this account's sharing key has been published. Never rejects. */
  sharingBackfill: Promise<void> = Promise.resolve();
  isClosed = false;

  pairing: PairingProgress | undefined;
  /** This object tells one request from another. The server chooses the ids, and could repeat one. */
  keyRequest: { id?: string } | undefined;
  /** Devices that have asked for the key and didn't get it from this one. */
  readonly devicesWithoutKey = new Set<string>();
  cloudBackup: PlatformCopies | undefined;
  readonly sharingQueue = new SerialQueue();
  /** Shared workspaces that are being changed, so that updates from the server skip them. */
  readonly sharingUnderWay = new Set<string>();

  readonly now: Clock;
  readonly timers: Timers;
  /** The account's key may lie on this device, but the keychain is locked. */
  isKeyClosed = false;
  /**
   * The part of a backup that is being restored. No workspace opens before the list has been
   * restored. If the restore fails, its key is given up.
   */
  restoring: "list" | "content" | undefined;
  /** The workspace that was open on the device that has sent the key or made the backup. */
  usedLast: string | undefined;
  isForgotten = false;
  /** Another device has given the account a new key, so other people now share with that one. */
  isKeyReplaced = false;
  #copiesUnderWay = 0;
  #attempt: AbortController | undefined;
  #attemptSince = 0;

  readonly #changes = new SerialQueue();
  readonly #writes = new SerialQueue();
  #installId: string | undefined;

  constructor(options: AccountManagerOptions) {
    this.options = options;
    this.now = options.now ?? systemClock;
    this.timers = options.timers ?? systemTimers;
  }

  abstract stopSyncing(): void;

  /** Called when an engine fell behind, caught up or noticed another key. */
  abstract syncStateChanged(): void;

  abstract syncSoon(): void;

  protected abstract buildTransport(session: AccountSession): SyncTransport;

  get sessionEnded(): boolean {
    return this.session?.hasEnded === true;
  }

  /**
   * The list of workspaces, for as long as the account has its present key. Under another one, the same id can
   * mean another workspace, so whoever has waited with this list can't go on.
   */
  registry(): WorkspaceRegistryBacking | undefined {
    const { workspaceRegistry: list } = this.scope ?? {};
    const check = this.sessionCheck();
    const get = (_: object, name: keyof WorkspaceRegistryBacking) => {
      check();
      return list![name].bind(list);
    };
    return list && (new Proxy({}, { get }) as WorkspaceRegistryBacking);
  }

  /** Whether a copy is on its way or being installed, which may bring missing documents. */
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

  async restoreSession(): Promise<void> {
    await this.options.forgotten?.deleteKeys();
    const stored = await readStoredJson(this.options.credentials, SESSION_CREDENTIAL).catch(
      // The application still opens. Signing in then says what is wrong with the file.
      (error: unknown) => void this.onError("resume", error),
    );
    const session = isSession(stored?.value) ? withHome(stored.value) : undefined;
    const isSignedIn = session !== undefined;
    this.isKeyClosed = await isKeyClosed(this.options.credentials, { isSignedIn }).catch(
      () => false,
    );
    if (!session) return;
    this.session = session;
    this.transport = this.buildTransport(session);
  }

  /**
   * Begins an attempt to sign in or to join, which the signal ends. Any other attempt and a sign-out
   * end it, too: its answer could come when somebody else is at the computer.
   */
  beginAttempt(): AbortSignal {
    this.#endAttempt();
    this.#attempt = new AbortController();
    this.#attemptSince = this.now();
    return this.#attempt.signal;
  }

  #endAttempt(): void {
    this.#attempt?.abort(new Error("This attempt to sign in is over."));
  }

  /**
   * Changes the session or its key after the host has closed everything. The first workspaces of all
   * accounts and keys have the same id, so what is still open could go on in another one.
   */
  whileClosed(change: () => Promise<void>): Promise<void> {
    return this.#changes.run(async () => {
      this.isChanging = true;
      try {
        await this.options.onEvent?.();
        this.stopSyncing();
        this.scope = null;
        this.binding = null;
        await change();
      } finally {
        this.isChanging = false;
        this.changed();
      }
    });
  }

  /** Starts the session after any kind of sign-in. */
  async adoptSession(
    result: SignInResult,
    identity: SessionIdentity,
    attempt: AbortSignal,
  ): Promise<void> {
    const { accountId, deviceId } = result;
    // Files and changes have these names, and the assistant reads them. So they must not be words of the
    // server. Some disks don't tell "A" from "a".
    if (!isSafeId(accountId) || !isServerId(accountId))
      throw new Error("The account has an id that cannot be used.");
    if (!isServerId(deviceId)) throw new Error("This device has an id that cannot be used.");
    const { accessToken, accessExpiresAt, refreshToken, refreshExpiresAt } = result;
    const known = {
      accountId,
      deviceId,
      phone: null,
      email: identity.email,
      emailDoor: identity.emailDoor,
      server: this.serverUrl(),
      tokens: { accessToken, accessExpiresAt, refreshToken, refreshExpiresAt },
      devicePrivateKeyPem: identity.devicePrivateKeyPem,
      ...identity.key,
    };
    const session: AccountSession = { ...known, home: await homeOf(this.options, known) };
    await this.whileClosed(async () => {
      // The user may have given up while a long answer was read, or closed the lid long ago.
      await nextTurn();
      if (this.now() - this.#attemptSince > ATTEMPT_LIMIT_MS) this.#endAttempt();
      attempt.throwIfAborted();
      const { credentials } = this.options;
      await this.#writes.run(async () => {
        const old = await readStoredJson(credentials, SESSION_CREDENTIAL);
        if (!isSession(old.value)) {
          if (old.text !== undefined) await setTextAside(credentials, SESSION_CREDENTIAL, old.text);
        } else if (old.value.vaultKeyHex) {
          // Nobody has signed out: the file couldn't be read when the application started.
          await keepVaultKeys(credentials, withHome(old.value));
        }
        await this.#write(session);
      });
      this.transport?.end();
      this.session = session;
      this.transport = this.buildTransport(session);
      this.isForgotten = false;
      this.isKeyClosed = await isKeyClosed(credentials, { isSignedIn: true }).catch(() => false);
    });
  }

  /**
   * For work that takes long: the returned function throws if the user has signed out since, or the account
   * has got another key. The first workspaces of all accounts and keys have the same id.
   */
  sessionCheck(): () => void {
    const { session } = this;
    const key = session?.vaultKeyHex;
    return () => {
      if (!session || this.session !== session) throw new Error("sign in first");
      if (session.vaultKeyHex !== key) throw new Error("Your key has come meanwhile. Try again.");
    };
  }

  /**
   * Ends whatever waits for the server, as after a new sign-in. Under another key of the account, it
   * could go on in another workspace that has the same id, and that others may read.
   */
  beginAnew(): void {
    this.transport?.end();
    this.session = { ...this.requireSession() };
    this.transport = this.buildTransport(this.session);
  }

  async persistSession(): Promise<void> {
    await this.#writes.run(async () => {
      if (this.session) await this.#write(this.session);
    });
  }

  async #write(session: AccountSession): Promise<void> {
    const known = { ...session };
    // The key of a backup is only tried, and may be given up.
    if (this.restoring) replaceKey(known, {});
    noteKey(this.options, known);
    await this.options.credentials.set(SESSION_CREDENTIAL, JSON.stringify(known));
  }

  async noteLeaving(): Promise<void> {
    if (!this.session) return;
    this.session.isLeaving = true;
    // If the keychain is locked, the sign-out itself will say so.
    await this.persistSession().catch((error: unknown) => this.onError("signing out", error));
  }

  /** Adds a vault key to the session. If it can't be stored, it is removed again. */
  async storeVaultKey(session: AccountSession, key: SessionKey): Promise<void> {
    const before = { ...session };
    replaceKey(session, key);
    try {
      await this.persistSession();
    } catch (error) {
      replaceKey(session, before);
      throw error;
    }
    this.options.onKey?.();
  }

  async forgetSession(): Promise<void> {
    this.#endAttempt();
    this.pairing = undefined;
    this.keyRequest = undefined;
    this.session = null;
    this.transport?.end();
    this.transport = null;
    this.scope = null;
    this.binding = null;
    await this.#writes.run(() => this.options.credentials.delete(SESSION_CREDENTIAL));
  }

  /** The id of this installation. It stays the same through every sign-out and sign-in. */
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

const isServerId = (id: string) => /^([0-9a-f]{2}|-)+$/.test(id);

function isSession(value: unknown): value is AccountSession {
  const session = value as Partial<AccountSession> | null | undefined;
  return (
    typeof session?.accountId === "string" &&
    typeof session.deviceId === "string" &&
    typeof session.tokens?.accessToken === "string" &&
    typeof session.tokens.refreshToken === "string"
  );
}

/** Also replaces what was only true of the earlier key, or the new one would inherit it. */
export function replaceKey(session: AccountSession, key: SessionKey): void {
  const { vaultKeyHex, keySince, isFromElsewhere, list, isKeyNew, replacesKey } = key;
  Object.assign(session, { vaultKeyHex, keySince, isFromElsewhere, list, isKeyNew, replacesKey });
}
