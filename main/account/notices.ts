// Handles notices of the account server. They only name what changed, and this device reads that.

import type { SyncNotice } from "../../shared/account.ts";
import { REGISTRY_WORKSPACE } from "../sync/client/partitions.ts";
import { partitionStamp } from "../sync/engine/engine-store.ts";
import type { AccountContext } from "./context.ts";
import type { SyncRounds } from "./rounds.ts";
import type { OtherKeys } from "./other-keys.ts";
import type { PartitionEngines } from "./engines.ts";
import type { KnownDevices } from "./known-devices.ts";
import { SyncSocketClient } from "./notice-socket.ts";
import type { PartitionPlans } from "./partition-plan.ts";
import { backfillSharingKey } from "./vault.ts";

/** Changes that end a share. */
const ENDS = ["removed", "left", "unshared", "revoked"];

interface AccountParts extends AccountContext {
  readonly devices: KnownDevices;
  readonly engines: PartitionEngines;
  readonly otherKeys: OtherKeys;
  readonly plans: PartitionPlans;
  readonly rounds: SyncRounds;
}

export class Notices {
  readonly #account: AccountParts;
  #socket: SyncSocketClient | undefined;

  constructor(account: AccountParts) {
    this.#account = account;
  }

  get connected(): boolean {
    return this.#socket?.connected ?? false;
  }

  start(): void {
    const account = this.#account;
    const { options, timers } = account;
    if (this.#socket || options.syncIntervalMs === null) return;
    this.#socket = new SyncSocketClient({
      serverUrl: () => account.serverUrl(),
      // The server would only refuse an ended session.
      accessToken: () =>
        account.sessionEnded ? undefined : account.transport?.currentTokens().accessToken,
      onNotice: (notice) => this.handle(notice),
      onConnectionChange: (connected) => {
        account.rounds.connectionChanged(connected);
        options.onRealtimeChange?.(connected);
      },
      // Changes still arrive this way. It also renews the access token: the attempt may have failed
      // because that ran out while the computer slept.
      onFailedAttempt: () => void account.rounds.syncAll(),
      timers,
    });
    this.#socket.start();
  }

  stop(): void {
    const socket = this.#socket;
    this.#socket = undefined;
    socket?.stop();
    this.#account.rounds.stop();
  }

  reconnect(): void {
    this.#socket?.stop();
    this.#socket?.start();
  }

  handle(notice: SyncNotice): void {
    if (notice.type === "changes") this.#pull(notice);
    if (notice.type === "share" && notice.change === "changes") this.#pullShare(notice.collection);
    if (notice.type === "shared-workspace") {
      if (notice.change === "invited") this.#account.changed();
      else this.#reconcile();
    }
    if (notice.type === "devices-changed") {
      void this.#account.devices.refresh();
      void this.#account.otherKeys.refresh();
    }
    // A share also ends when another device gives the account a new key. This finds that out, and
    // whether this device's key counts again.
    const hasEnded = "change" in notice && ENDS.includes(notice.change);
    if (hasEnded || this.#account.isKeyReplaced) void backfillSharingKey(this.#account);
    this.#account.options.onNotice?.(notice);
  }

  #pull({ owner, workspace }: Extract<SyncNotice, { type: "changes" }>): void {
    const { rounds, session, plans } = this.#account;
    if (!owner && workspace === REGISTRY_WORKSPACE)
      return rounds.syncWorkspaceSoon(REGISTRY_WORKSPACE);

    const partition = partitionStamp(workspace, owner ?? session?.accountId);
    const target = this.#running().find((id) => plans.keyOf(id) === partition);
    if (target !== undefined) rounds.syncWorkspaceSoon(target);
    // Something new in a workspace where this account waits may mean that it was let in.
    if (owner && this.#isJoining(partition)) this.#reconcile();
  }

  #pullShare(collection: string | undefined): void {
    if (!collection) return;
    const { engines, rounds } = this.#account;
    for (const id of this.#running()) {
      if (engines.of(id)?.engine.holdsCollection(collection)) rounds.syncWorkspaceSoon(id);
    }
  }

  /** The ids of all workspaces with an engine, the open one first. */
  #running(): string[] {
    const { binding, engines } = this.#account;
    return [...(binding ? [binding.workspaceId] : []), ...engines.background.keys()];
  }

  #isJoining(partition: string): boolean {
    const workspaces = this.#account.registry()?.list() ?? [];
    return workspaces.some(
      ({ shared }) =>
        shared?.status === "pending" &&
        partitionStamp(shared.workspace, shared.owner) === partition,
    );
  }

  #reconcile(): void {
    const { rounds, onError } = this.#account;
    rounds.reconcileShared().catch((error: unknown) => onError("shared-workspace:notice", error));
  }
}
