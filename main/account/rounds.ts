// When this device talks to the server: soon after an edit, when a notice names a partition,
// and once after each time the line was down. A burst costs one round.

import { runAgainIfAsked } from "../lib/async.ts";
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
  /** Brings the shared workspaces in line with the server; true when that changed anything. */
  readonly reconcileShared: () => Promise<boolean>;
  readonly #account: AccountParts;
  readonly #push;
  readonly #pull;
  readonly #catchUp;
  /** Workspaces that the next coalesced round is for, the list of them among these. */
  readonly #named = new Set<string>();
  #isLineUp = false;
  /** A full round has begun since the line came back. */
  #isCaughtUp = false;

  constructor(account: AccountParts) {
    this.#account = account;
    const { timers } = account;
    this.#push = runSoon(PUSH_DELAY_MS, () => void this.syncAll(), timers);
    this.#pull = runSoon(NOTICE_DELAY_MS, () => this.#pullNamed(), timers);
    this.#catchUp = runSoon(CATCH_UP_DELAY_MS, () => this.#catchUpNow(), timers);

    let isChanged = false;
    const reconcile = runAgainIfAsked(async () => {
      if (await sharedWorkspacesOf(account)?.reconcile()) isChanged = true;
    });
    this.reconcileShared = async () => {
      await reconcile();
      const wasChanged = isChanged;
      isChanged = false;
      if (wasChanged) account.changed();
      return wasChanged;
    };
  }

  /** One round over every partition. Never fails: each engine keeps its own last error. */
  async syncAll(): Promise<void> {
    const { engines, parked, onError } = this.#account;
    // A round that begins while the line is down misses what comes before the line is back.
    if (this.#isLineUp) this.#isCaughtUp = true;
    // Until the server has heard of a new key, logs that were shared take nothing from here.
    await publishNewKey(this.#account);
    await this.reconcileShared().catch(() => {});
    try {
      engines.start();
      engines.refreshBackground();
    } catch (error) {
      // Engines that run already still get their round.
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

  /** A workspace without an engine is left out: the next full round parks its changes. */
  pullSoon(workspaceId: string): void {
    this.#named.add(workspaceId);
    this.#pull.ask();
  }

  /** Notices are lost while the line is down, so a round follows, however recent the last one. */
  lineChanged(connected: boolean): void {
    this.#isLineUp = connected;
    this.#isCaughtUp = false;
    if (connected) this.#catchUp.ask();
  }

  /** Cancels the rounds that are due. What waits to be sent stays in its outbox. */
  stop(): void {
    this.#push.cancel();
    this.#pull.cancel();
    this.#catchUp.cancel();
    this.#named.clear();
  }

  #pullNamed(): void {
    for (const id of this.#named) void this.#account.engines.of(id)?.round();
    this.#named.clear();
  }

  #catchUpNow(): void {
    if (this.#isLineUp && !this.#isCaughtUp) void this.syncAll();
  }
}
