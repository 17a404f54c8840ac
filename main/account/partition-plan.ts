// Says with which partition each workspace syncs. This is looked up each time, because sharing,
// joining and leaving change it, even on another device.

import { fromHex } from "../crypto/encodings.ts";
import { deriveSharingPrivateKey, sharingPublicKey } from "../crypto/keys.ts";
import { closedEpochOf, GuestList } from "../sharing/guest-list.ts";
import { ServerWorkspaceKeyring, WorkspaceKeyError } from "../sync/client/workspace-keyring.ts";
import { partitionStamp } from "../sync/engine/engine-store.ts";
import type { SharedPartition, SyncEngineOptions } from "../sync/engine/types.ts";
import type { AccountContext } from "./context.ts";

export interface PartitionPlan {
  /** The partition's name on the server. */
  workspace: string;
  /** The account that owns the partition, if it isn't this one. */
  owner?: string;
  shared?: SharedPartition;
  /** For a private workspace: whether an epoch was sealed under an earlier key of the account. */
  isLostEpoch?: SyncEngineOptions["isLostEpoch"];
  /** The user has joined, but the owner's device hasn't let them in yet. Nothing syncs. */
  isWaiting: boolean;
  /** Identifies the partition and the role. If it changes, the engine has to be replaced. */
  shape: string;
}

export class PartitionPlans {
  readonly #account: AccountContext;

  constructor(account: AccountContext) {
    this.#account = account;
  }

  of(workspaceId: string): PartitionPlan {
    const entry = () => this.#account.registry()?.entryOf(workspaceId);
    const sharing = entry()?.shared;
    if (!sharing) {
      return {
        workspace: workspaceId,
        isLostEpoch: (epoch) => this.#isLostEpoch(workspaceId, epoch),
        isWaiting: false,
        shape: `private|${workspaceId}`,
      };
    }
    const { owner, workspace, role, status, rejoined } = sharing;
    const leastEpoch = () => entry()?.shared?.epoch;
    if (role === "owner") {
      const { accountId } = this.#account.requireSession();
      return {
        workspace: workspaceId,
        shared: {
          keyring: this.#keyringFor(accountId, workspaceId),
          leastEpoch,
          closedEpoch: () => closedEpochOf(entry()),
          ...(status === "unshared" && { isPrivate: true }),
        },
        isWaiting: false,
        shape: `owner|${workspaceId}|${status}`,
      };
    }
    const place = { workspace, owner };
    if (status === "pending") {
      return { ...place, isWaiting: true, shape: `pending|${owner}|${workspace}` };
    }
    const keyring = this.#keyringFor(owner, workspace, workspaceId);
    return {
      ...place,
      shared: { owner, keyring, leastEpoch, ...(rejoined && { carriesCopy: true }) },
      isWaiting: false,
      shape: `member|${owner}|${workspace}`,
    };
  }

  /** Identifies the workspace's partition in the same form as the server's notices. */
  keyOf(workspaceId: string): string {
    const { owner, workspace } = this.of(workspaceId);
    return partitionKey(owner ?? this.#account.session?.accountId, workspace);
  }

  /**
   * Each engine gets a keyring of its own. After somebody was invited again, a key from an earlier
   * time could have the same number as a new one. `entryId` is the workspace's id in this account's
   * list.
   */
  #keyringFor(owner: string, workspace: string, entryId = workspace): ServerWorkspaceKeyring {
    const account = this.#account;
    const { vaultKeyHex, accountId } = account.requireSession();
    if (!vaultKeyHex) throw new Error("this device does not hold the account's key yet");
    const privateKey = deriveSharingPrivateKey(fromHex(vaultKeyHex));
    const guests = () => {
      const registry = account.registry();
      return registry && new GuestList(registry, entryId);
    };
    return new ServerWorkspaceKeyring(
      {
        // The transport is looked up at each call, because each sign-in makes a new one.
        sharedWorkspaceKeys: async (...of) => account.requireTransport().sharedWorkspaceKeys(...of),
        async ownerKey(...of) {
          if (owner === accountId) return sharingPublicKey(privateKey);
          const answer = await account.requireTransport().sharedWorkspaceOwnerKey(...of);
          return guests()?.firstOwnerKey(answer) ?? answer;
        },
        lastEarlierEpoch: () => guests()?.lastEarlierEpoch() ?? Infinity,
      },
      owner,
      workspace,
      privateKey,
    );
  }

  async #isLostEpoch(workspaceId: string, epoch: number): Promise<boolean> {
    const keyring = this.#keyringFor(this.#account.requireSession().accountId, workspaceId);
    try {
      return await keyring.isLost(epoch);
    } catch (error) {
      // The server still has the workspace as shared, only under another key of the account. So the
      // epoch isn't lost: the device with that key may still have it.
      if (error instanceof WorkspaceKeyError) return false;
      throw error;
    }
  }
}

export function partitionKey(owner: string | undefined, workspace: string): string {
  return `${owner ?? ""}|${workspace}`;
}

/** Identifies the log to which the state on this device belongs. */
export function stampOf({ owner, workspace }: PartitionPlan): string {
  return partitionStamp(workspace, owner);
}
