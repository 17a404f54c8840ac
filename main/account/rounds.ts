// Decides when this device syncs: soon after an edit, after a notice about a partition, and once
// after the connection has come back. Several events in a row cause only one sync.

import { shareNextRun } from "../lib/async.ts";
import { runSoon } from "../lib/clock.ts";
import type { AccountContext } from "./context.ts";
import type { ParkedWorkspaces } from "./parked-workspaces.ts";
import type { PartitionEngines } from "./engines.ts";
import { sharedWorkspacesOf } from "./sharing.ts";
import { publishNewKey } from "./vault.ts";

const EDIT_DELAY_MS = 150;
const NOTICE_DELAY_MS = 150;
const RECONNECT_DELAY_MS = 2_000;

interface AccountParts extends AccountContext {
  readonly engines: PartitionEngines;
  readonly parked: ParkedWorkspaces;
}

export class SyncRounds {
  readonly #account: AccountParts;
  readonly #afterEdit;
  readonly #afterNotice;
  readonly #afterReconnect;
  /** The workspaces for the next sync after a notice. The list of workspaces can be one of them. */
  readonly #noticed = new Set<string>();
  #isConnected = false;
  /** Whether everything has been synced since the connection came back. */
  #isCaughtUp = false;

  readonly reconcileShared = shareNextRun(async (): Promise<boolean> => {
    const isChanged = (await sharedWorkspacesOf(this.#account)?.reconcile()) === true;
    if (isChanged) this.#account.changed();
    return isChanged;
  });

  constructor(account: AccountParts) {
    this.#account = account;
    const { timers } = account;
    this.#afterEdit = runSoon(EDIT_DELAY_MS, () => void this.syncAll(), timers);
    this.#afterNotice = runSoon(NOTICE_DELAY_MS, () => this.#syncNoticed(), timers);
    this.#afterReconnect = runSoon(RECONNECT_DELAY_MS, () => this.#syncMissed(), timers);
  }

  /** Syncs every partition once, and never rejects. Each engine stores its own last error. */
  async syncAll(): Promise<void> {
    const { engines, parked, onError } = this.#account;
    // Without the connection, later notices are lost, so another sync is needed when it is back.
    if (this.#isConnected) this.#isCaughtUp = true;
    // Until the server knows a new key, it refuses changes to logs that were shared.
    await publishNewKey(this.#account);
    await this.reconcileShared().catch(() => {});
    try {
      engines.start();
      engines.refreshBackground();
    } catch (error) {
      // The engines that already run still sync.
      onError("sync", error);
    }
    await Promise.all([
      ...engines.all().map(({ round }) => round()),
      parked.park((id) => engines.of(id) !== undefined),
    ]);
  }

  syncSoon(): void {
    this.#afterEdit.ask();
  }

  /** Does nothing for a workspace without an engine. The next full sync reads its changes. */
  syncWorkspaceSoon(workspaceId: string): void {
    this.#noticed.add(workspaceId);
    this.#afterNotice.ask();
  }

  /** Notices are lost while there is no connection, so everything is synced afterwards. */
  connectionChanged(connected: boolean): void {
    this.#isConnected = connected;
    this.#isCaughtUp = false;
    if (connected) this.#afterReconnect.ask();
  }

  /** Cancels the planned syncs. Changes that wait to be sent are stored. */
  stop(): void {
    this.#afterEdit.cancel();
    this.#afterNotice.cancel();
    this.#afterReconnect.cancel();
    this.#noticed.clear();
  }

  #syncNoticed(): void {
    for (const id of this.#noticed) void this.#account.engines.of(id)?.round();
    this.#noticed.clear();
  }

  #syncMissed(): void {
    if (this.#isConnected && !this.#isCaughtUp) void this.syncAll();
  }
}
