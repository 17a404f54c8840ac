// Decides when this device syncs: soon after an edit, after a notice about a partition, and once
// after the connection has come back. Several events in a row cause only one sync.

import { shareNextRun } from "../lib/async.ts";
import { runSoon } from "../lib/clock.ts";
import type { AccountContext } from "./context.ts";
import type { ParkedWorkspaces } from "./parked-workspaces.ts";
import type { PartitionEngines } from "./engines.ts";
import { sharedWorkspacesOf } from "./sharing.ts";
import { publishNewKey } from "./vault.ts";

const PUSH_DELAY_MS = 150;
const NOTICE_DELAY_MS = 150;
const CATCH_UP_DELAY_MS = 2_000;

interface AccountParts extends AccountContext {
  readonly engines: PartitionEngines;
  readonly parked: ParkedWorkspaces;
}

export class SyncRounds {
  readonly #account: AccountParts;
  readonly #push;
  readonly #pull;
  readonly #catchUp;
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
    this.#push = runSoon(PUSH_DELAY_MS, () => void this.syncAll(), timers);
    this.#pull = runSoon(NOTICE_DELAY_MS, () => this.#pullNoticed(), timers);
    this.#catchUp = runSoon(CATCH_UP_DELAY_MS, () => this.#catchUpNow(), timers);
  }

  /** Syncs every partition once, and never rejects. Each engine stores its own last error. */
  async syncAll(): Promise<void> {
    const { engines, parked, onError } = this.#account;
    // Without the connection for notices, some changes can be missed, so this sync doesn't count.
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

  pushSoon(): void {
    this.#push.ask();
  }

  /** Workspaces without an engine are skipped. The next full sync reads their changes. */
  pullSoon(workspaceId: string): void {
    this.#noticed.add(workspaceId);
    this.#pull.ask();
  }

  /** Notices are lost while there is no connection, so everything is synced afterwards. */
  connectionChanged(connected: boolean): void {
    this.#isConnected = connected;
    this.#isCaughtUp = false;
    if (connected) this.#catchUp.ask();
  }

  /** Cancels the planned syncs. Changes that wait to be sent are stored. */
  stop(): void {
    this.#push.cancel();
    this.#pull.cancel();
    this.#catchUp.cancel();
    this.#noticed.clear();
  }

  #pullNoticed(): void {
    for (const id of this.#noticed) void this.#account.engines.of(id)?.round();
    this.#noticed.clear();
  }

  #catchUpNow(): void {
    if (this.#isConnected && !this.#isCaughtUp) void this.syncAll();
  }
}
