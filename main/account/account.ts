// Puts the account's parts together. Each lists in its `AccountParts` which others it uses.

import type { AccountSyncStatus } from "../../shared/account.ts";
import { settledWithin } from "../lib/async.ts";
import { pollUntil } from "../lib/poll-until.ts";
import { SyncTransport } from "../sync/client/transport.ts";
import { AccountClock } from "./account-clock.ts";
import { AccountContext } from "./context.ts";
import { PartitionEngines } from "./engines.ts";
import { KnownDevices } from "./known-devices.ts";
import { Notices } from "./notices.ts";
import { OtherKeys } from "./other-keys.ts";
import { ParkedWorkspaces } from "./parked-workspaces.ts";
import { PartitionPlans } from "./partition-plan.ts";
import { RemoteWriteFeed } from "./remote-writes.ts";
import { SyncRounds } from "./rounds.ts";
import { TimerRelay } from "./timer-relay.ts";
import type { AccountSession, WorkspaceBinding } from "./types.ts";
import { isKeyNew } from "./vault.ts";

/** How long a new device waits for the list before it asks for a copy. The sender waits longer. */
const LIST_BEFORE_COPY_MS = 20_000;
/** The host opens the account's workspace right after a sign-in. */
const OPENING_LIMIT_MS = 30_000;

export class Account extends AccountContext {
  readonly clock = new AccountClock(this);
  readonly devices = new KnownDevices(this);
  readonly plans: PartitionPlans = new PartitionPlans(this);
  readonly parked = new ParkedWorkspaces(this);
  readonly remoteWrites = new RemoteWriteFeed();
  readonly timerRelay = new TimerRelay({
    send: async (timer) => this.requireTransport().relayTimer(timer),
    onError: this.onError,
    now: this.clock.now,
    timers: this.timers,
  });
  readonly engines = new PartitionEngines(this);
  readonly rounds = new SyncRounds(this);
  readonly otherKeys = new OtherKeys(this);
  readonly notices = new Notices(this);
  /** A workspace may open before this device has the account's key. */
  #opensWithoutKey = false;

  /** The workspace that the host opens after a sign-in; null if that needs a password first. */
  async boundWorkspace(limitMs = OPENING_LIMIT_MS): Promise<WorkspaceBinding | null> {
    if (this.binding) return this.binding;
    this.#opensWithoutKey = true;
    await settledWithin(Promise.resolve(this.options.onEvent?.()), limitMs);
    this.#opensWithoutKey = false;
    return this.binding;
  }

  /** Without the account's key, it isn't known which workspaces have a password, so none opens. */
  get mayOpen(): boolean {
    return this.session?.vaultKeyHex !== undefined || this.#opensWithoutKey;
  }

  /** Whether the list of workspaces has been read. The server has none under a new key. */
  get knowsList(): boolean {
    if (this.session?.vaultKeyHex === undefined) return this.#opensWithoutKey;
    return isKeyNew(this) || this.engines.registry?.engine.hasReadToEnd() === true;
  }

  /** Like `boundWorkspace`, but first waits for the list: a copy is only stored for listed ones. */
  async firstWorkspace(): Promise<WorkspaceBinding | null> {
    const { session, now, timers } = this;
    if ((await this.boundWorkspace()) || this.knowsList) return this.binding;
    const isStopped = () => this.isClosed || this.session !== session;
    const wait = { pollMs: 250, timeoutMs: LIST_BEFORE_COPY_MS, isStopped, now, timers };
    const isKnown = await pollUntil(async () => this.knowsList || undefined, wait);
    return isKnown ? this.boundWorkspace() : null;
  }

  syncStatus(): AccountSyncStatus | null {
    const { bootstrapPending } = this;
    const { open, openFailure } = this.engines;
    if (!open) {
      if (openFailure === undefined) return null;
      return {
        pendingPush: 0,
        lastSyncAt: null,
        lastError: openFailure,
        bootstrapRequired: false,
        bootstrapPending,
      };
    }
    const { pendingPush, lastSyncAt, lastError, bootstrapRequired } = open.engine.status();
    return { pendingPush, lastSyncAt, lastError, bootstrapRequired, bootstrapPending };
  }

  override stopSyncing(): void {
    this.timerRelay.close();
    this.notices.stop();
    this.cloudBackup?.reset();
    this.engines.closeAll();
    this.parked.close();
  }

  override syncStateChanged(): void {
    this.changed();
    void this.otherKeys.refresh();
    void this.cloudBackup?.restoreFromCloudIfStranded();
  }

  override syncSoon(): void {
    this.rounds.syncSoon();
  }

  protected override buildTransport(session: AccountSession): SyncTransport {
    return new SyncTransport({
      baseUrl: this.serverUrl(),
      tokens: session.tokens,
      ownEmail: session.email,
      // The server only accepts the last two pairs, so tokens that weren't saved are saved first.
      beforeRefresh: () => this.persistSession(),
      onAnswer: (date, sentMs) => this.clock.compare(date, sentMs),
      now: this.now,
      onEnded: () => {
        if (this.sessionEnded || this.session !== session) return;
        session.hasEnded = true;
        // Without this, an offline start would take the session for valid.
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
