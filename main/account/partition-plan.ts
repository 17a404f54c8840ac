// Where a workspace of this device syncs. That changes when it is shared, joined or left,
// also on another device, so the list of workspaces is asked each time.

import { fromHex } from "../crypto/encodings.ts";
import { deriveSharingPrivateKey, sharingPublicKey } from "../crypto/keys.ts";
import { GuestList } from "../sharing/guest-list.ts";
import { ServerWorkspaceKeyring, WorkspaceKeyError } from "../sync/client/workspace-keyring.ts";
import { partitionStamp } from "../sync/engine/engine-store.ts";
import type { SharedPartition, SyncEngineOptions } from "../sync/engine/types.ts";
import type { AccountContext } from "./context.ts";

export interface PartitionPlan {
  /** The partition's name on the server. */
  workspace: string;
  /** The account that owns the partition, when it is another one. */
  owner?: string;
  /** Present for a shared workspace. */
  shared?: SharedPartition;
  /** For a private workspace: whether an epoch was sealed under an earlier key of the account. */
  isLostEpoch?: SyncEngineOptions["isLostEpoch"];
  /** Joined, and not let in yet: nothing syncs. */
  isWaiting: boolean;
  /** Names partition and role; an engine is built anew when it changes. */
  shape: string;
}

export class PartitionPlans {
  readonly #account: AccountContext;
  readonly #keyrings = new Map<string, ServerWorkspaceKeyring>();

  constructor(account: AccountContext) {
    this.#account = account;
  }

  of(workspaceId: string): PartitionPlan {
    const sharing = this.#account.registry()?.sharingOf(workspaceId);
    if (!sharing) {
      return {
        workspace: workspaceId,
        isLostEpoch: (epoch) => this.#isLostEpoch(workspaceId, epoch),
        isWaiting: false,
        shape: `private|${workspaceId}`,
      };
    }
    const { owner, workspace, role, status, rejoined } = sharing;
    const leastEpoch = () => this.#account.registry()?.sharingOf(workspaceId)?.epoch;
    if (role === "owner") {
      const { accountId } = this.#account.requireSession();
      return {
        workspace: workspaceId,
        shared: {
          keyring: this.keyringFor(accountId, workspaceId),
          leastEpoch,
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
    const keyring = this.keyringFor(owner, workspace, workspaceId);
    return {
      ...place,
      shared: { owner, keyring, leastEpoch, ...(rejoined && { carriesCopy: true }) },
      isWaiting: false,
      shape: `member|${owner}|${workspace}`,
    };
  }

  /** Names the workspace's partition in the same way as the server's notices. */
  keyOf(workspaceId: string): string {
    const { owner, workspace } = this.of(workspaceId);
    return partitionKey(owner ?? this.#account.session?.accountId, workspace);
  }

  /**
   * There is one keyring for each shared partition, for as long as the session lasts. `entryId` is
   * the workspace's id in this account's own list.
   */
  keyringFor(owner: string, workspace: string, entryId = workspace): ServerWorkspaceKeyring {
    const id = partitionKey(owner, workspace);
    let keyring = this.#keyrings.get(id);
    if (!keyring) {
      const { vaultKeyHex, accountId } = this.#account.requireSession();
      if (!vaultKeyHex) throw new Error("this device does not hold the account's key yet");
      const privateKey = deriveSharingPrivateKey(fromHex(vaultKeyHex));
      keyring = new ServerWorkspaceKeyring(
        {
          // Uses the session of that moment, which may be another one by then.
          sharedWorkspaceKeys: async (...of) =>
            this.#account.requireTransport().sharedWorkspaceKeys(...of),
          ownerKey: async (...of) =>
            owner === accountId
              ? sharingPublicKey(privateKey)
              : this.#account.requireTransport().sharedWorkspaceOwnerKey(...of),
          lastEarlierEpoch: () => {
            const registry = this.#account.registry();
            return registry ? new GuestList(registry, entryId).lastEarlierEpoch() : Infinity;
          },
        },
        owner,
        workspace,
        privateKey,
      );
      this.#keyrings.set(id, keyring);
    }
    return keyring;
  }

  forgetKeyrings(): void {
    this.#keyrings.clear();
  }

  async #isLostEpoch(workspaceId: string, epoch: number): Promise<boolean> {
    const keyring = this.keyringFor(this.#account.requireSession().accountId, workspaceId);
    try {
      await keyring.refresh();
    } catch (error) {
      // The key is sealed to another key of the account, under which the workspace is still shared.
      if (error instanceof WorkspaceKeyError) return false;
      throw error;
    }
    return keyring.isLost(epoch);
  }
}

export function partitionKey(owner: string | undefined, workspace: string): string {
  return `${owner ?? ""}|${workspace}`;
}

/** Names the log that the state on this device belongs to. */
export function stampOf({ owner, workspace }: PartitionPlan): string {
  return partitionStamp(workspace, owner);
}
