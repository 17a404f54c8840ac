// A signed-in device asks the account's others for the vault key, and any of them that holds
// it answers with one tap. One that has another key can ask as well, to take theirs. Both show a
// fingerprint of the asking key, each its own reckoning: whoever compares them would notice a
// key that the server put there.

import type { VaultKeyRequest, VaultKeyRequestHandle } from "../../shared/account.ts";
import {
  generatePairingKeyPair,
  keyCode,
  keyFingerprint,
  sealPairingPayload,
  unsealPairingPayload,
  type PairingKeyPair,
} from "../crypto/pairing.ts";
import { pollUntil } from "../lib/poll-until.ts";
import { throughDrops } from "../sync/client/net.ts";
import type { KeyRequestAnswer, VaultKeyRequestRow } from "../sync/client/transport.ts";
import type { Account } from "./account.ts";
import { askBeforeUsingKey } from "./key-change.ts";
import { keptVaultKeysOf } from "./kept-keys.ts";
import { requireShownKey } from "./pairing.ts";
import type { RelayCopies, RelayTransfer, WaitOptions } from "./relay-copies.ts";
import { sharedWorkspacesOf } from "./sharing.ts";
import { OPENING_LIMIT_MS } from "./snapshots.ts";
import { makeKeyTheAccounts, withdrawKeyRequest } from "./vault.ts";

const VAULT_REQUEST_POLL_MS = 2_000;
const VAULT_REQUEST_TIMEOUT_MS = 5 * 60_000;
const VAULT_HANDOFF_POLL_MS = 1_000;
/** How long the approver looks out for the copy that the new device may need. */
const VAULT_HANDOFF_SERVE_MS = 30_000;
const VAULT_HANDOFF_BOOTSTRAP_MS = 2 * 60_000;

export class VaultKeyRequests {
  readonly #account: Account;
  readonly #copies: RelayCopies;
  readonly #unlock: (vaultKeyHex: string) => Promise<void>;
  /** Of the last request; `keyRequestId` of the account says whether it still counts. */
  #keyPair: PairingKeyPair | undefined;
  /** What this device had when it asked; a key that came another way since is not replaced. */
  #keyWhenAsked: string | undefined;
  /** The keys whose fingerprints this device showed, by request. */
  readonly #shownKeys = new Map<string, string>();

  constructor(
    account: Account,
    copies: RelayCopies,
    unlock: (vaultKeyHex: string) => Promise<void>,
  ) {
    this.#account = account;
    this.#copies = copies;
    this.#unlock = unlock;
  }

  // On the device without the key

  /** Only with `replace` does a device ask that has a key: the user wants another one's. */
  async requestVaultKey({ replace = false } = {}): Promise<VaultKeyRequestHandle> {
    const account = this.#account;
    const transport = account.requireTransport();
    const own = account.session?.vaultKeyHex;
    if (own && !replace) throw new Error("this device already has the vault key");
    const keyPair = generatePairingKeyPair();
    const request = await transport.requestVaultKey(keyPair.publicKeyB64);
    this.#keyPair = keyPair;
    this.#keyWhenAsked = own;
    account.keyRequestId = request.requestId;
    return { ...request, fingerprint: keyFingerprint(keyPair.publicKeyB64, request.requestId) };
  }

  /** Resolves with the vault open, and with a first copy when this device needed one. */
  async awaitVaultKey(wait: WaitOptions = {}): Promise<void> {
    const account = this.#account;
    const { keyRequestId: requestId, session, now, timers } = account;
    const keyPair = this.#keyPair;
    if (!requestId || !keyPair) throw new Error("ask for the key on this device first");
    const transport = account.requireTransport();
    const { pollMs = VAULT_REQUEST_POLL_MS, timeoutMs = VAULT_REQUEST_TIMEOUT_MS } = wait;

    const isOurs = () => account.session === session && account.keyRequestId === requestId;
    const drop = () => {
      if (isOurs()) account.keyRequestId = undefined;
    };
    const ask = async () => {
      const answer = await throughDrops(() => transport.pollVaultKeyRequest(requestId), timers);
      // The key came another way, and a second one would split the account's data.
      if (!isOurs()) return answer;
      if (answer.status === "denied") {
        drop();
        throw new Error("Your other device declined to send the key");
      }
      if (answer.status === "expired") {
        drop();
        throw new Error("The request expired before your other device answered");
      }
      return answer.status === "approved" && answer.sealedPayload ? answer : undefined;
    };
    const isStopped = () => account.isClosed || !isOurs();
    const answer = await pollUntil(ask, { pollMs, timeoutMs, isStopped, now, timers });
    const before = this.#keyWhenAsked;
    const hasNewKey = () => session?.vaultKeyHex !== before;
    if (!isOurs()) {
      if (account.session === session && hasNewKey()) return;
      throw new Error("This request was replaced by a newer one");
    }
    if (!answer?.sealedPayload) throw new Error("No answer yet from your other devices");

    // A backup is being restored under a key of its own.
    if (hasNewKey()) return;
    const {
      vaultKeyHex,
      usedLast,
      shares = [],
    } = unsealPairingPayload(answer.sealedPayload, keyPair);
    if (vaultKeyHex.toLowerCase() === before) {
      drop();
      throw new Error(
        "The computer that answered has the same key as this one. Try again, and press “Send the key” on the other computer.",
      );
    }
    await this.#askWhoseKey(vaultKeyHex, requestId, answer.approvedByDevice);
    if (!isOurs()) throw new Error("This request was replaced by a newer one");
    account.usedLast = usedLast;
    await account.whileCopying(async () => {
      await this.#unlock(vaultKeyHex);
      drop();
      await transport.completeVaultKeyRequest(requestId).catch((error: unknown) => {
        account.onError("complete vault-key request", error);
      });
      await this.#bootstrapAfterHandoff(answer.approvedByDevice, shares, wait);
    });
  }

  /**
   * Whoever can sign in as the account's owner may have answered, and all that is written here
   * goes out under that key. The code is the server's to guess only: it never sees the key.
   */
  async #askWhoseKey(vaultKeyHex: string, requestId: string, sender = ""): Promise<void> {
    const { options, session, devices } = this.#account;
    const known = await keptVaultKeysOf(options.credentials, session!.accountId);
    if (known.includes(vaultKeyHex)) return;
    const isAgreed = await options.confirm?.({
      title: `Is “${devices.nameOf(sender) ?? "the other computer"}” yours?`,
      text: `It sent the key to your account. Whoever has that computer reads everything that you write here.\n\nSay yes only if it shows this code: ${keyCode(vaultKeyHex, requestId)}`,
      action: "Yes, it is mine",
      isLoss: true,
    });
    if (isAgreed === false) throw new Error("Nothing was changed.");
  }

  /**
   * Never fails: the key is here by now, and a copy can be asked for at any time. Nobody waits for
   * a password: the other device answers now, and a locked workspace keeps its copy beside it.
   */
  async #bootstrapAfterHandoff(
    approver: string | undefined,
    shares: string[],
    wait: WaitOptions,
  ): Promise<void> {
    const { engines, rounds, onError } = this.#account;
    try {
      await this.#account.firstWorkspace(OPENING_LIMIT_MS);
      // First the list: the log of a workspace that it does not name yet is not read.
      await engines.registry?.round();
      await sharedWorkspacesOf(this.#account)?.takeUpShares(shares);
      await rounds.syncAll();
      // Always: what others once shared is in no log of the account's own.
      const { id } = await this.#copies.requestFullSync(approver);
      const { pollMs, timeoutMs = VAULT_HANDOFF_BOOTSTRAP_MS } = wait;
      await this.#copies.awaitRelayBootstrap(id, { pollMs, timeoutMs });
    } catch (error) {
      onError("vault-key hand-off bootstrap", error);
    }
  }

  // On a device that holds the key

  async listVaultKeyRequests(): Promise<VaultKeyRequest[]> {
    if (!this.#account.session?.vaultKeyHex) return [];
    const requests = await this.#account.requireTransport().listVaultKeyRequests();
    return requests.flatMap((request) => {
      this.#account.devicesWithoutKey.add(request.deviceId);
      const fingerprint = fingerprintOf(request);
      if (!fingerprint) return [];
      // A key that is exchanged while the user compares must not slip in behind the first.
      const shown = this.#shownKeys.get(request.id) ?? request.publicKey;
      this.#shownKeys.set(request.id, shown);
      return shown === request.publicKey ? { ...request, fingerprint } : [];
    });
  }

  async approveVaultKeyRequest(
    requestId: string,
    wait: WaitOptions = {},
  ): Promise<KeyRequestAnswer> {
    const { session, onError } = this.#account;
    const transport = this.#account.requireTransport();
    if (!session?.vaultKeyHex) throw new Error("this device does not hold the vault key");
    const request = (await transport.listVaultKeyRequests()).find(({ id }) => id === requestId);
    if (!request) return { ok: false, message: "That request is no longer waiting." };
    requireShownKey(this.#shownKeys.get(requestId), request.publicKey);
    await askBeforeUsingKey(this.#account, session.vaultKeyHex);
    // Whoever hands over their key keeps it: else two devices could just exchange theirs.
    withdrawKeyRequest(this.#account);

    const known = new Set((await this.#copies.servableRelayRequests()).map(({ id }) => id));
    const { vaultKeyHex } = session;
    const usedLast = this.#account.binding?.workspaceId;
    const shares = sharedWorkspacesOf(this.#account)?.ownShares();
    const sealed = sealPairingPayload({ vaultKeyHex, usedLast, shares }, request.publicKey);
    const answer = await transport.approveVaultKeyRequest(requestId, sealed);
    if (!answer.ok) return answer;
    await makeKeyTheAccounts(this.#account);
    this.#account.devicesWithoutKey.delete(request.deviceId);
    const { pollMs = VAULT_HANDOFF_POLL_MS, timeoutMs = VAULT_HANDOFF_SERVE_MS } = wait;
    // Not another device's: a pairing would go on waiting for the request that was answered here.
    const isTheirs = ({ id, requesterDeviceId }: RelayTransfer) =>
      !known.has(id) && requesterDeviceId === request.deviceId;
    this.#copies
      .serveNextRelayRequest(isTheirs, { pollMs, timeoutMs })
      .catch((error: unknown) => onError("vault-key hand-off serve", error));
    return { ok: true, code: keyCode(vaultKeyHex, requestId) };
  }

  denyVaultKeyRequest(requestId: string): Promise<KeyRequestAnswer> {
    return this.#account.requireTransport().denyVaultKeyRequest(requestId);
  }

  forget(): void {
    this.#keyPair = undefined;
    this.#keyWhenAsked = undefined;
    this.#shownKeys.clear();
  }
}

/** Undefined for what is no key: nothing could be sealed to it. */
function fingerprintOf({ id, publicKey }: VaultKeyRequestRow): string | undefined {
  try {
    return keyFingerprint(publicKey, id);
  } catch {
    return undefined;
  }
}
