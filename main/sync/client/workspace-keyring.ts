// The keys of a shared workspace. The owner makes one for each epoch, and a new epoch begins when
// somebody has left. The server stores the keys encrypted for each member. Here they are only kept
// in memory.
//
// Only keys that the owner has encrypted are accepted. Otherwise somebody who can sign in as the
// owner could make the next key and continue to read. But the server names everybody's public key,
// and nothing proves that it is theirs. So the operator of the server could read what members write,
// and nothing else is ever encrypted with these keys.

import { createHash, randomBytes } from "node:crypto";
import { utf8Encode } from "../../crypto/encodings.ts";
import { joinBytes, KEY_BYTES } from "../../crypto/envelope.ts";
import { sharingPublicKey } from "../../crypto/keys.ts";
import { sharedSecret, unwrapKey, wrapKeyForRecipient } from "../../crypto/sealed-box.ts";
import type { WorkspaceKeyring } from "../engine/types.ts";
import { isMissing } from "./net.ts";
import type { WorkspaceKeys } from "./sharing-calls.ts";

const SHARED_WORKSPACE_KEY_LABEL = utf8Encode("assistant/shared-workspace/key/v2");
const EARLIER_KEY_LABEL = utf8Encode("assistant/shared-workspace/key/v1");

/** A key is encrypted for one log and epoch, and can't be opened as the key of another. */
export interface KeyPlace {
  /** The name of the log, as in all requests to the server. */
  workspace: string;
  epoch: number;
}

export function generateWorkspaceKey(): Uint8Array {
  return new Uint8Array(randomBytes(KEY_BYTES));
}

export function wrapWorkspaceKey(
  key: Uint8Array,
  ownerPrivateKey: Uint8Array,
  memberPublicKey: Uint8Array,
  place: KeyPlace,
): Uint8Array {
  const secret = sharedSecret(ownerPrivateKey, memberPublicKey);
  return wrapKeyForRecipient(key, memberPublicKey, labelOf(secret, place));
}

export interface KeyOpener {
  workspace: string;
  memberPrivateKey: Uint8Array;
  /** Undefined for a workspace of one's own. */
  ownerPublicKey: Uint8Array | undefined;
  /** Earlier versions encrypted keys without proof that they come from the owner. */
  isOfEarlierVersion?: boolean | undefined;
}

/** Returns the keys by epoch, without those that can't be opened. */
export function openWorkspaceKeys(
  keys: WorkspaceKeys["keys"],
  { workspace, memberPrivateKey, ownerPublicKey, isOfEarlierVersion }: KeyOpener,
): Map<number, Uint8Array> {
  const ownSecret = sharedSecret(memberPrivateKey, sharingPublicKey(memberPrivateKey));
  const secret = ownerPublicKey ? sharedSecret(memberPrivateKey, ownerPublicKey) : ownSecret;
  const opened = new Map<number, Uint8Array>();
  // The server could give one's own workspace for somebody else's, with one's own key for theirs.
  if (ownerPublicKey && Buffer.from(secret).equals(ownSecret)) return opened;
  for (const { epoch, wrappedKey } of keys) {
    const labels = [
      labelOf(secret, { workspace, epoch }),
      ...(isOfEarlierVersion ? [EARLIER_KEY_LABEL] : []),
    ];
    for (const label of labels) {
      try {
        opened.set(epoch, unwrapKey(wrappedKey, memberPrivateKey, label));
      } catch {
        // It was made for somebody else, or not by the owner.
      }
    }
  }
  return opened;
}

function labelOf(secret: Uint8Array, { workspace, epoch }: KeyPlace): Uint8Array {
  return joinBytes(SHARED_WORKSPACE_KEY_LABEL, secret, utf8Encode(`${epoch}|${workspace}`));
}

/** The workspace's id on all devices of a member. A later invite leads to another id. */
export function memberWorkspaceId(owner: string, workspace: string, inviteId: string): string {
  const hash = createHash("sha256").update(`${owner}|${workspace}|${inviteId}`).digest("hex");
  return `s-${hash.slice(0, 40)}`;
}

/** Whether another account owns or has owned the workspace, so others may have written to it. */
export function isMemberWorkspaceId(id: string): boolean {
  return /^s-[0-9a-f]{40}$/.test(id);
}

export interface WorkspaceKeySource {
  sharedWorkspaceKeys(owner: string, workspace: string): Promise<WorkspaceKeys>;
  /** The owner's public key, which proves that the keys come from them. Undefined for one's own workspace. */
  ownerKey(owner: string, workspace: string): Promise<Uint8Array | undefined>;
  isOfEarlierVersion: boolean;
  /** The sharing is over, so no key has to be there for writing. */
  isOver: boolean;
  /** For the owner, this leaves out the keys that none of their devices has made. */
  ownKeysAmong(keys: Map<number, Uint8Array>): Promise<Map<number, Uint8Array>>;
}

export class WorkspaceKeyError extends Error {
  override readonly name = "WorkspaceKeyError";

  constructor() {
    super(
      "Your key no longer fits this workspace, so nothing new arrives. Ask its owner to remove you and to invite you again.",
    );
  }
}

interface LoadedKeys {
  currentEpoch: number | null;
  keys: Map<number, Uint8Array>;
  /** The epochs whose keys can't be opened. */
  lost: Set<number>;
}

/** Requests the keys from the server once, and again only after `refresh`. */
export class ServerWorkspaceKeyring implements WorkspaceKeyring {
  readonly #source: WorkspaceKeySource;
  readonly #owner: string;
  readonly #workspace: string;
  readonly #sharingPrivateKey: Uint8Array;
  #loaded: Promise<LoadedKeys> | undefined;

  constructor(
    source: WorkspaceKeySource,
    owner: string,
    workspace: string,
    sharingPrivateKey: Uint8Array,
  ) {
    this.#source = source;
    this.#owner = owner;
    this.#workspace = workspace;
    this.#sharingPrivateKey = sharingPrivateKey;
  }

  async current(): Promise<{ epoch: number; key: Uint8Array } | null> {
    const { currentEpoch: epoch, keys } = await this.#load();
    if (epoch === null) return null;
    const key = keys.get(epoch);
    if (!key) throw new Error("The newest key of this workspace has not arrived yet.");
    return { epoch, key };
  }

  async key(epoch: number): Promise<Uint8Array | undefined> {
    return (await this.#load()).keys.get(epoch);
  }

  async isLost(epoch: number): Promise<boolean> {
    return (await this.#load()).lost.has(epoch);
  }

  async refresh(): Promise<void> {
    this.#loaded = undefined;
    await this.#load();
  }

  #load(): Promise<LoadedKeys> {
    if (this.#loaded) return this.#loaded;
    const load = this.#fetch();
    this.#loaded = load;
    load.catch(() => {
      // The next caller tries again, unless a newer request has begun.
      if (this.#loaded === load) this.#loaded = undefined;
    });
    return load;
  }

  async #fetch(): Promise<LoadedKeys> {
    try {
      const workspace = this.#workspace;
      const answer = await this.#source.sharedWorkspaceKeys(this.#owner, workspace);
      const ownerKey = await this.#source.ownerKey(this.#owner, workspace);
      const opened = openWorkspaceKeys(answer.keys, {
        workspace,
        memberPrivateKey: this.#sharingPrivateKey,
        ownerPublicKey: ownerKey,
        isOfEarlierVersion: this.#source.isOfEarlierVersion,
      });
      const keys = await this.#source.ownKeysAmong(opened);
      const epochs = answer.keys.map(({ epoch }) => epoch);
      const lost = new Set(epochs.filter((one) => !keys.has(one)));
      // The server could name an earlier key as the newest one, which somebody who has left knows.
      const currentEpoch = answer.keyEpoch === null ? null : Math.max(answer.keyEpoch, ...epochs);
      const isNeeded = currentEpoch !== null && !this.#source.isOver;
      if (isNeeded && lost.has(currentEpoch)) throw new WorkspaceKeyError();
      return { currentEpoch, keys, lost };
    } catch (error) {
      if (!isMissing(error)) throw error;
      return { currentEpoch: null, keys: new Map(), lost: new Set() };
    }
  }
}
