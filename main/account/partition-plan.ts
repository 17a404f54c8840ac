// Says with which partition each workspace syncs. This is looked up each time, because sharing,
// joining and leaving change it, even on another device.

import { fromHex } from "../crypto/encodings.ts";
import { deriveSharingPrivateKey, sharingPublicKey } from "../crypto/keys.ts";
import {
  GuestList,
  hasSharedLog,
  logOf,
  mergedSharing,
  nextLogOf,
  type ListedLog,
} from "../sharing/guest-list.ts";
import { ServerWorkspaceKeyring } from "../sync/client/workspace-keyring.ts";
import { partitionStamp } from "../sync/engine/engine-store.ts";
import type { SharedPartition } from "../sync/engine/types.ts";
import type { AccountContext } from "./context.ts";
import { publishedKeyOf } from "./vault.ts";

interface AccountParts extends AccountContext {
  readonly engines: { readList(): Promise<boolean>; refreshSoon(): void };
}

export interface PartitionPlan {
  /** The workspace's id on the account's devices. */
  id: string;
  /** The partition's name on the server. */
  workspace: string;
  /** The account that owns the partition, if it isn't this one. */
  owner?: string;
  shared?: SharedPartition;
  /** The user has joined, but the owner's device hasn't let them in yet. Nothing syncs. */
  isWaiting: boolean;
  /** Identifies the partition and the role. If it changes, the engine has to be replaced. */
  shape: string;
}

export class PartitionPlans {
  readonly #account: AccountParts;

  constructor(account: AccountParts) {
    this.#account = account;
  }

  of(workspaceId: string): PartitionPlan {
    const { accountId, vaultKeyHex } = this.#account.session ?? {};
    const entry: ListedLog = this.#account.registry()?.entryOf(workspaceId) ?? { id: workspaceId };
    const { shared: sharing } = entry;
    const isOver = sharing?.key && vaultKeyHex && sharing.key !== publishedKeyOf(vaultKeyHex);
    const leastEpoch = () => this.#guestsOf(workspaceId)?.leastEpoch();
    if (isOver || !sharing || sharing.role === "owner") {
      const hasOthers = hasSharedLog(entry);
      const workspace = isOver && hasOthers ? nextLogOf(entry, false) : logOf(entry);
      const plan = { id: workspaceId, workspace, isWaiting: false, shape: `private|${workspace}` };
      if (isOver || !hasOthers || !accountId || !vaultKeyHex) return plan;
      // Somebody else could have made the keys of an earlier version, so nothing is sent under them.
      const isPrivate = sharing?.status !== "active" || workspace === workspaceId;
      const keyring = this.#keyringFor(accountId, workspace, workspaceId);
      const shape = `owner|${workspace}|${isPrivate}`;
      return { ...plan, shared: { keyring, leastEpoch, isPrivate }, shape };
    }
    const { owner, workspace, status } = sharing;
    const place = { id: workspaceId, workspace, owner };
    if (status === "pending") {
      return { ...place, isWaiting: true, shape: `pending|${owner}|${workspace}` };
    }
    const keyring = this.#keyringFor(owner, workspace, workspaceId);
    return {
      ...place,
      shared: { owner, keyring, leastEpoch },
      isWaiting: false,
      shape: `member|${owner}|${workspace}`,
    };
  }

  /**
   * Takes over what another device of the account knows about who is in a workspace. It comes with
   * what that device has written, so the server can't show one without the other.
   */
  hear(workspaceId: string, notes: Record<string, number> = {}): void {
    const registry = this.#account.registry();
    if (!registry?.entryOf(workspaceId)) return;
    this.#guestsOf(workspaceId)?.hear(notes);
    const { shared, ended, guests = {} } = registry.entryOf(workspaceId)!;
    const now = mergedSharing({ id: workspaceId, shared, guests });
    if (now?.status !== shared?.status) registry.setShared(workspaceId, now, ended);
    this.#account.engines.refreshSoon();
  }

  #guestsOf(workspaceId: string): GuestList | undefined {
    const registry = this.#account.registry();
    if (!registry) return undefined;
    const get = (id: string) => registry.entryOf(id);
    return new GuestList({ get, noteGuest: (...note) => registry.noteGuest(...note) }, workspaceId);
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
  #keyringFor(owner: string, workspace: string, entryId: string): ServerWorkspaceKeyring {
    const account = this.#account;
    const { vaultKeyHex, accountId } = account.requireSession();
    if (!vaultKeyHex) throw new Error("this device does not hold the account's key yet");
    const privateKey = deriveSharingPrivateKey(fromHex(vaultKeyHex));
    const guests = () => this.#guestsOf(entryId);
    const isEarlier = workspace === entryId;
    return new ServerWorkspaceKeyring(
      {
        isEarlier,
        // The transport is looked up at each call, because each sign-in makes a new one.
        sharedWorkspaceKeys: async (...of) => account.requireTransport().sharedWorkspaceKeys(...of),
        async ownerKey(...of) {
          if (owner === accountId) return sharingPublicKey(privateKey);
          const answer = await account.requireTransport().sharedWorkspaceOwnerKey(...of);
          return guests()?.firstOwnerKey(answer) ?? answer;
        },
        async madeAmong(keys) {
          if (owner !== accountId || isEarlier) return keys;
          const made = () => guests()?.madeAmong(keys) ?? keys;
          if (made().size === keys.size) return keys;
          // Another device may just have made one: what is written under it must not be skipped.
          if (!(await account.engines.readList()))
            throw new Error("This device can't read the list of workspaces just now.");
          return made();
        },
      },
      owner,
      workspace,
      privateKey,
    );
  }
}

export function partitionKey(owner: string | undefined, workspace: string): string {
  return `${owner ?? ""}|${workspace}`;
}

/** Identifies the log to which the state on this device belongs. */
export function stampOf({ owner, workspace }: PartitionPlan): string {
  return partitionStamp(workspace, owner);
}
