// Says with which log each workspace syncs. This is looked up each time, because sharing, joining and
// leaving change it, even on another device.

import { fromHex } from "../crypto/encodings.ts";
import { deriveSharingPrivateKey } from "../crypto/keys.ts";
import {
  GuestList,
  hasSharedLog,
  logOf,
  nextLogOf,
  type ListedWorkspace,
} from "../sharing/guest-list.ts";
import { ServerWorkspaceKeyring } from "../sync/client/workspace-keyring.ts";
import { partitionStamp } from "../sync/engine/engine-store.ts";
import type { SharedPartition } from "../sync/engine/types.ts";
import type { AccountContext } from "./context.ts";
import { publishedKeyOf } from "./vault.ts";

interface AccountParts extends AccountContext {
  readonly engines: { readList(): Promise<boolean> };
}

export interface PartitionPlan {
  workspaceId: string;
  /** The name of the workspace's present log on the server. */
  logName: string;
  /** The account that owns the log, if it isn't this one. */
  owner?: string;
  shared?: SharedPartition;
  /** The user has joined, but the owner's device hasn't let them in yet. Nothing syncs. */
  isWaiting: boolean;
  /** Identifies the log and the role. If it changes, the engine has to be replaced. */
  fingerprint: string;
}

export class PartitionPlans {
  readonly #account: AccountParts;

  constructor(account: AccountParts) {
    this.#account = account;
  }

  of(workspaceId: string): PartitionPlan {
    const { accountId, vaultKeyHex } = this.#account.session ?? {};
    const entry: ListedWorkspace = this.#account.registry()?.entryOf(workspaceId) ?? {
      id: workspaceId,
    };
    const { shared: sharing } = entry;
    const isUnderOtherKey = sharing && vaultKeyHex && sharing.key !== publishedKeyOf(vaultKeyHex);
    const leastEpoch = () => this.#guestsOf(workspaceId)?.leastEpoch();
    if (isUnderOtherKey || !sharing || sharing.role === "owner") {
      const isLogShared = hasSharedLog(entry);
      const logName = isUnderOtherKey && isLogShared ? nextLogOf(entry, "private") : logOf(entry);
      const plan = { workspaceId, logName, isWaiting: false, fingerprint: `private|${logName}` };
      if (isUnderOtherKey || !isLogShared || !accountId || !vaultKeyHex) return plan;
      // Somebody else could have made the keys of an earlier version, so nothing is sent under them.
      const isOver = sharing?.status !== "active" || logName === workspaceId;
      const keyring = this.#keyringFor(accountId, logName, workspaceId, isOver);
      const fingerprint = `owner|${logName}|${isOver}`;
      return { ...plan, shared: { keyring, leastEpoch, isOver }, fingerprint };
    }
    const { owner, workspace: logName, status } = sharing;
    const plan = { workspaceId, logName, owner };
    if (status === "pending") {
      return { ...plan, isWaiting: true, fingerprint: `pending|${owner}|${logName}` };
    }
    const keyring = this.#keyringFor(owner, logName, workspaceId, false);
    return {
      ...plan,
      shared: { owner, keyring, leastEpoch },
      isWaiting: false,
      fingerprint: `member|${owner}|${logName}`,
    };
  }

  #guestsOf(workspaceId: string): GuestList | undefined {
    const registry = this.#account.registry();
    if (!registry) return undefined;
    const get = (id: string) => registry.entryOf(id);
    return new GuestList({ get, noteGuest: (...note) => registry.noteGuest(...note) }, workspaceId);
  }

  /** Identifies the workspace's log in the same form as the server's notices, with its owner. */
  keyOf(workspaceId: string): string {
    const { owner, logName } = this.of(workspaceId);
    return partitionStamp(logName, owner ?? this.#account.session?.accountId);
  }

  /**
   * Each engine gets a keyring of its own. After somebody was invited again, a key from an earlier
   * time could have the same number as a new one.
   */
  #keyringFor(
    owner: string,
    logName: string,
    workspaceId: string,
    isOver: boolean,
  ): ServerWorkspaceKeyring {
    const account = this.#account;
    const { vaultKeyHex, accountId } = account.requireSession();
    if (!vaultKeyHex) throw new Error("this device does not hold the account's key yet");
    const privateKey = deriveSharingPrivateKey(fromHex(vaultKeyHex));
    const guests = () => this.#guestsOf(workspaceId);
    const isOfEarlierVersion = logName === workspaceId;
    return new ServerWorkspaceKeyring(
      {
        isOfEarlierVersion,
        isOver,
        // The transport is looked up at each call, because each sign-in makes a new one.
        sharedWorkspaceKeys: async (...of) => account.requireTransport().sharedWorkspaceKeys(...of),
        async ownerKey(...of) {
          if (owner === accountId) return undefined;
          const answer = await account.requireTransport().sharedWorkspaceOwnerKey(...of);
          return guests()?.firstOwnerKey(answer) ?? answer;
        },
        async ownKeysAmong(keys) {
          if (owner !== accountId || isOfEarlierVersion) return keys;
          const ownKeys = () => guests()?.ownKeysAmong(keys) ?? keys;
          if (ownKeys().size === keys.size) return keys;
          // Another device may just have made one, and what is written under it must not be skipped.
          if (!(await account.engines.readList()))
            throw new Error("This device can't read the list of workspaces just now.");
          return ownKeys();
        },
      },
      owner,
      logName,
      privateKey,
    );
  }
}
