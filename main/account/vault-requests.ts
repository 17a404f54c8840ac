// A signed-in device asks the account's other devices for the vault key, and any device with the
// key can answer. A device with another key can also ask, to replace its own. Anybody who can sign
// in to the account may ask or answer, and all messages go over the server. So the asking device shows
// a code, and whoever answers has to type it.

import { KEY_CHANGE_CANCELLED, type VaultKeyRequestHandle } from "../../shared/account.ts";
import {
  requestKey,
  sealPairingPayload,
  type KeyRequest,
  type PairingPayload,
} from "../crypto/pairing.ts";
import { SerialQueue } from "../lib/async.ts";
import { errorText } from "../lib/errors.ts";
import { pollUntil } from "../lib/poll-until.ts";
import { notYet, throughDrops } from "../sync/client/net.ts";
import type { KeyRequestAnswer, VaultKeyRequestRow } from "../sync/client/transport.ts";
import type { Account } from "./account.ts";
import { askBeforeUsingKey, mayHaveArrived } from "./key-change.ts";
import { keyToStore } from "./kept-keys.ts";
import { keyToSend } from "./other-keys.ts";
import type { RelayCopies, RelayTransfer } from "./relay-copies.ts";
import type { SessionKey } from "./types.ts";
import { makeKeyTheAccounts, withdrawKeyRequest } from "./vault.ts";

const POLL_MS = 1_000;
const REQUEST_TIMEOUT_MS = 5 * 60_000;
const BOOTSTRAP_TIMEOUT_MS = 2 * 60_000;

const refusal = (message: string): KeyRequestAnswer => ({ ok: false, message });

export class VaultKeyRequests {
  readonly #account: Account;
  readonly #copies: RelayCopies;
  readonly #unlock: (key: SessionKey) => Promise<void>;
  readonly #requests = new SerialQueue();
  /** Settles with the latest request of this device. */
  #coming: Promise<void> | undefined;

  constructor(account: Account, copies: RelayCopies, unlock: (key: SessionKey) => Promise<void>) {
    this.#account = account;
    this.#copies = copies;
    this.#unlock = unlock;
  }

  // On the device without the key

  /**
   * The code comes from this device and doesn't wait for the server, which could otherwise show another
   * one meanwhile. A device that already has a key must set `replace`, to get that of another device.
   */
  requestVaultKey({ replace = false } = {}): VaultKeyRequestHandle {
    const account = this.#account;
    const own = account.session?.vaultKeyHex;
    if (own && !replace) throw new Error("this device already has the vault key");
    const request = requestKey({ address: account.session?.email });
    account.keyRequest = {};
    this.#coming = this.#takeKey(request);
    // The failure is reported by `awaitVaultKey`.
    this.#coming.catch(() => {});
    return { code: request.code };
  }

  /** Resolves when the vault is open and has a first copy. */
  async awaitVaultKey(): Promise<void> {
    if (!this.#coming) throw new Error("ask for the key on this device first");
    return this.#coming;
  }

  async #takeKey({ publicKeyB64, open }: KeyRequest): Promise<void> {
    const account = this.#account;
    const { session, keyRequest } = account;
    const before = session?.vaultKeyHex;
    const checkSession = account.sessionCheck();
    // The key may also come from a backup. A second one would split the account's data.
    const cameAnotherWay = () => account.session === session && session?.vaultKeyHex !== before;
    let received: PairingPayload;
    let sender: string;
    try {
      const answer = await this.#answerTo(publicKeyB64);
      received = open(answer.sealedPayload);
      sender = answer.approvedByDevice ?? "";
    } catch (error) {
      if (cameAnotherWay()) return;
      if (account.keyRequest === keyRequest) withdrawKeyRequest(account);
      throw error;
    }
    if (cameAnotherWay()) return;
    const { usedLast } = received;
    account.keyRequest = undefined;
    const key = await keyToStore(account.options, session!, received);
    checkSession();
    account.usedLast = usedLast;
    await account.whileCopying(async () => {
      await this.#unlock(key);
      await account
        .requireTransport()
        .completeVaultKeyRequest(keyRequest!.id!)
        .catch((error: unknown) => account.onError("complete vault-key request", error));
      await this.#bootstrapAfterHandoff(sender);
    });
  }

  async #answerTo(publicKey: string) {
    const account = this.#account;
    const { keyRequest: request, now, timers } = account;
    const transport = account.requireTransport();
    const isOurs = () => request !== undefined && account.keyRequest === request;
    // One after the other: the server only keeps the one that comes last.
    await this.#requests.run(async () => {
      if (!isOurs()) return;
      const { requestId } = await transport.requestVaultKey(publicKey);
      request!.id = requestId;
      if (!isOurs()) await transport.withdrawVaultKeyRequest(requestId);
    });
    const ask = async () => {
      const answer = await transport.pollVaultKeyRequest(request!.id!).catch(notYet);
      const { status, sealedPayload, approvedByDevice } = answer ?? {};
      if (status === "denied") throw new Error("Your other device declined to send the key");
      if (status === "expired") {
        throw new Error("The request expired before your other device answered");
      }
      return status === "approved" && sealedPayload
        ? { sealedPayload, approvedByDevice }
        : undefined;
    };
    const isStopped = () => account.isClosed || !isOurs();
    const wait = { pollMs: POLL_MS, timeoutMs: REQUEST_TIMEOUT_MS, isStopped, now, timers };
    const answer = await pollUntil(ask, wait);
    if (!isOurs()) throw new Error("This request was replaced by a newer one");
    if (!answer) throw new Error("No answer yet from your other devices");
    return answer;
  }

  /**
   * Never rejects: the device has the key and can ask for a copy again. This doesn't wait for a
   * password: the other device answers now, and the copy of a locked workspace is kept.
   */
  async #bootstrapAfterHandoff(sender: string): Promise<void> {
    const { engines, rounds, onError } = this.#account;
    try {
      await this.#account.firstWorkspace();
      // The list comes first, because only the logs of listed workspaces are read.
      await engines.registry?.round();
      await rounds.syncAll();
      // A copy is always needed, as documents of other people are in none of the account's logs.
      const { id } = await this.#copies.requestFullSync(sender);
      await this.#copies.awaitRelayBootstrap(id, { timeoutMs: BOOTSTRAP_TIMEOUT_MS });
    } catch (error) {
      onError("vault-key hand-off bootstrap", error);
    }
  }

  // On a device that holds the key

  async listVaultKeyRequests(): Promise<VaultKeyRequestRow[]> {
    if (!this.#account.session?.vaultKeyHex) return [];
    const requests = await this.#account.requireTransport().listVaultKeyRequests();
    for (const { deviceId } of requests) this.#account.devicesWithoutKey.add(deviceId);
    return requests;
  }

  /** The code is the one that the asking device shows. */
  async approveVaultKeyRequest(requestId: string, code: string): Promise<KeyRequestAnswer> {
    const account = this.#account;
    const { session, onError, now, timers } = account;
    const transport = account.requireTransport();
    if (!session?.vaultKeyHex) throw new Error("this device does not hold the vault key");
    const waiting = await this.listVaultKeyRequests();
    const request = waiting.find(({ id }) => id === requestId);
    if (!request) return refusal("That request is no longer waiting.");
    const { deviceId, publicKey } = request;
    const isNew = await askBeforeUsingKey(account, session.vaultKeyHex);
    // A device that sends its key must not replace it too, or two devices could just swap theirs.
    withdrawKeyRequest(account);

    const known = new Set((await this.#copies.servableRelayRequests()).map(({ id }) => id));
    if (account.session !== session) throw new Error(KEY_CHANGE_CANCELLED);
    if (isNew) session.keySince = now();
    const key = keyToSend(account, session);
    const sealed = sealPairingPayload(key, publicKey, code, { address: session.email });
    let tries = 0;
    const send = () => {
      tries++;
      return transport.approveVaultKeyRequest(requestId, sealed);
    };
    const answer = await throughDrops(send, timers).catch((error: unknown) => {
      throw new Error(mayHaveArrived(errorText(error)));
    });
    // The server takes the key only once. After a lost answer, a refusal means that it has it.
    if (!answer.ok && tries === 1) return refusal(mayHaveArrived(answer.message));
    await makeKeyTheAccounts(account);
    // The copy is only for this device. A pairing may be waiting for the request of another one.
    const isFromThem = ({ id, requesterDeviceId }: RelayTransfer) =>
      !known.has(id) && requesterDeviceId === deviceId;
    this.#copies
      .serveNextRelayRequest(isFromThem, { pollMs: POLL_MS, timeoutMs: REQUEST_TIMEOUT_MS })
      // Without the copy, another code may have been typed, and the key wasn't taken.
      .then(({ served }) => served && account.devicesWithoutKey.delete(deviceId))
      .catch((error: unknown) => onError("vault-key hand-off serve", error));
    return { ok: true };
  }

  denyVaultKeyRequest(requestId: string): Promise<KeyRequestAnswer> {
    return this.#account.requireTransport().denyVaultKeyRequest(requestId);
  }
}
