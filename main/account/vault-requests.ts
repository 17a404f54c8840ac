// A signed-in device asks the account's other devices for the vault key, and any device with the
// key can answer. A device with another key can also ask, to replace its own. Anybody who can sign
// in to the account may ask or answer, and all messages go over the server. So the user types on each
// of the two devices a code that the other one shows.
//
// The asking device first sends only a hash of its public key, then gets that of the other device, and
// only then sends its own in a second request. So nobody in between can choose keys that fit theirs.

import { KEY_CHANGE_CANCELLED, type VaultKeyRequestHandle } from "../../shared/account.ts";
import {
  answeringCode,
  generatePairingKeyPair,
  isCommitment,
  commitmentTo,
  newPairingCode,
  sealPairingPayload,
  secretBetween,
  unsealPairingPayload,
  type PairingKeyPair,
  type PairingPayload,
} from "../crypto/pairing.ts";
import { errorText } from "../lib/errors.ts";
import { pollUntil } from "../lib/poll-until.ts";
import { throughDrops } from "../sync/client/net.ts";
import type { KeyRequestAnswer, VaultKeyRequestRow } from "../sync/client/transport.ts";
import type { Account } from "./account.ts";
import { askBeforeUsingKey, isOwnDevice, mayHaveArrived, whileComparing } from "./key-change.ts";
import { keyToStore, NO_NEWER_KEY } from "./kept-keys.ts";
import { keyToSend } from "./other-keys.ts";
import type { RelayCopies, RelayTransfer } from "./relay-copies.ts";
import type { SessionKey } from "./types.ts";
import { makeKeyTheAccounts, withdrawKeyRequest } from "./vault.ts";

const POLL_MS = 1_000;
const REQUEST_TIMEOUT_MS = 5 * 60_000;
/** The asking device sends its key automatically, unless the application was closed. */
const SHOWN_KEY_TIMEOUT_MS = 20_000;
const BOOTSTRAP_TIMEOUT_MS = 2 * 60_000;

const refusal = (message: string): KeyRequestAnswer => ({ ok: false, message });

interface ReceivedKey extends PairingPayload {
  sender: string;
}

export class VaultKeyRequests {
  readonly #account: Account;
  readonly #copies: RelayCopies;
  readonly #unlock: (key: SessionKey) => Promise<void>;
  /** The latest request of this device. Its id is in `keyRequest` of the account. */
  #asked: { keyPair: PairingKeyPair; coming: Promise<void> } | undefined;

  constructor(account: Account, copies: RelayCopies, unlock: (key: SessionKey) => Promise<void>) {
    this.#account = account;
    this.#copies = copies;
    this.#unlock = unlock;
  }

  // On the device without the key

  /** A device that already has a key must set `replace`, to get that of another device instead. */
  async requestVaultKey({ replace = false } = {}): Promise<VaultKeyRequestHandle> {
    const account = this.#account;
    const own = account.session?.vaultKeyHex;
    if (own && !replace) throw new Error("this device already has the vault key");
    const keyPair = generatePairingKeyPair();
    const commitment = commitmentTo(keyPair.publicKeyB64);
    const request = await account.requireTransport().requestVaultKey(commitment);
    account.keyRequest = { id: request.requestId };
    const coming = this.#takeKey(keyPair);
    // The failure is reported by `awaitVaultKey`.
    coming.catch(() => {});
    this.#asked = { keyPair, coming };
    return request;
  }

  /** Resolves when the vault is open and has a first copy. */
  async awaitVaultKey(): Promise<void> {
    if (!this.#asked) throw new Error("ask for the key on this device first");
    return this.#asked.coming;
  }

  async #takeKey(keyPair: PairingKeyPair): Promise<void> {
    const account = this.#account;
    const { session } = account;
    const before = session?.vaultKeyHex;
    // The key may also come from a backup. A second one would split the account's data.
    const cameAnotherWay = () => account.session === session && session?.vaultKeyHex !== before;
    let received: ReceivedKey;
    try {
      received = await this.#receive(keyPair);
    } catch (error) {
      if (cameAnotherWay()) return;
      if (this.#asked?.keyPair === keyPair) withdrawKeyRequest(account);
      throw error;
    }
    if (cameAnotherWay()) return;
    const { usedLast, sender } = received;
    const { id: requestId } = account.keyRequest!;
    account.keyRequest = undefined;
    const key = await keyToStore(account.options.credentials, session!.accountId, received);
    if (key.vaultKeyHex === before) throw new Error(NO_NEWER_KEY);
    account.usedLast = usedLast;
    await account.whileCopying(async () => {
      await this.#unlock(key);
      await account
        .requireTransport()
        .completeVaultKeyRequest(requestId)
        .catch((error: unknown) => account.onError("complete vault-key request", error));
      await this.#bootstrapAfterHandoff(sender);
    });
  }

  /** Throws unless the user confirms that the key comes from a device of theirs. */
  async #receive(keyPair: PairingKeyPair): Promise<ReceivedKey> {
    const account = this.#account;
    const { sealedPayload: theirKey, approvedByDevice: sender = "" } = await this.#answer();
    const request = account.keyRequest!;
    // The user may have taken another way meanwhile, and must not be asked about two computers.
    const checkRequest = () => {
      if (account.keyRequest !== request) throw new Error("This request is over.");
    };
    const { requestId } = await account.requireTransport().requestVaultKey(keyPair.publicKeyB64);
    checkRequest();
    request.id = requestId;

    const secretFor = (code: string) => secretBetween(keyPair, theirKey, code);
    const { received, code } = await whileComparing(
      account,
      (shown) => answeringCode(secretFor(shown), theirKey, keyPair.publicKeyB64),
      this.#answer(),
    );
    checkRequest();
    return { ...unsealPairingPayload(received.sealedPayload, keyPair, secretFor(code)), sender };
  }

  async #answer(): Promise<{ sealedPayload: string; approvedByDevice?: string }> {
    const account = this.#account;
    const { keyRequest: request, now, timers } = account;
    const transport = account.requireTransport();
    const isOurs = () => request !== undefined && account.keyRequest === request;
    const ask = async () => {
      const answer = await throughDrops(() => transport.pollVaultKeyRequest(request!.id), timers);
      const { status, sealedPayload, approvedByDevice } = answer;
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
    // The second request of a device is meant only for the device that has answered the first.
    return requests.filter(({ publicKey }) => isCommitment(publicKey));
  }

  async approveVaultKeyRequest(requestId: string): Promise<KeyRequestAnswer> {
    const account = this.#account;
    const { session, onError, now, timers } = account;
    const transport = account.requireTransport();
    if (!session?.vaultKeyHex) throw new Error("this device does not hold the vault key");
    const waiting = await this.listVaultKeyRequests();
    const request = waiting.find(({ id }) => id === requestId);
    if (!request) return refusal("That request is no longer waiting.");
    const { deviceId, publicKey: commitment } = request;
    const isNew = await askBeforeUsingKey(account, session.vaultKeyHex);
    // A device that sends its key must not replace it too, or two devices could just swap theirs.
    withdrawKeyRequest(account);

    // Read now, because nothing may fail between the last code and the sending of the key.
    const known = new Set((await this.#copies.servableRelayRequests()).map(({ id }) => id));
    const keyPair = generatePairingKeyPair();
    const greeted = await transport.approveVaultKeyRequest(requestId, keyPair.publicKeyB64);
    if (!greeted.ok) return greeted;
    const findKey = async () => {
      const requests = await throughDrops(() => transport.listVaultKeyRequests(), timers);
      return requests.find(({ publicKey }) => commitmentTo(publicKey) === commitment);
    };
    const wait = { pollMs: POLL_MS / 2, timeoutMs: SHOWN_KEY_TIMEOUT_MS, now, timers };
    const shown = await pollUntil(findKey, { ...wait, isStopped: () => account.isClosed });
    const ended = refusal("That computer no longer asks for the key.");
    if (!shown) return ended;

    const code = newPairingCode();
    const secret = secretBetween(keyPair, shown.publicKey, code);
    const expected = answeringCode(secret, keyPair.publicKeyB64, shown.publicKey);
    const asking = new AbortController();
    const end = () => asking.abort();
    // While the server can't be reached, the other device may go on asking.
    const isGone = () =>
      findKey().then(
        (key) => (key ? undefined : true),
        () => undefined,
      );
    const isStopped = () => account.isClosed || asking.signal.aborted;
    void pollUntil(isGone, { ...wait, timeoutMs: REQUEST_TIMEOUT_MS, isStopped }).then(end, end);
    const isTheirs = await isOwnDevice(account, { shown: code, expected }, asking.signal);
    if (asking.signal.aborted) return ended;
    end();
    if (account.session !== session) throw new Error(KEY_CHANGE_CANCELLED);
    if (!isTheirs) return transport.denyVaultKeyRequest(shown.id);

    if (isNew) session.keySince = now();
    const sealed = sealPairingPayload(keyToSend(account, session), shown.publicKey, secret);
    const sending = transport.approveVaultKeyRequest(shown.id, sealed);
    const answer = await sending.catch((error: unknown) => refusal(errorText(error)));
    if (!answer.ok) return refusal(mayHaveArrived(answer.message));
    await makeKeyTheAccounts(account);
    account.devicesWithoutKey.delete(deviceId);
    // The copy is only for this device. A pairing may be waiting for the request of another one.
    const isFromThem = ({ id, requesterDeviceId }: RelayTransfer) =>
      !known.has(id) && requesterDeviceId === deviceId;
    // This may take until the user of the other device has confirmed this one.
    this.#copies
      .serveNextRelayRequest(isFromThem, { pollMs: POLL_MS, timeoutMs: REQUEST_TIMEOUT_MS })
      .catch((error: unknown) => onError("vault-key hand-off serve", error));
    return answer;
  }

  denyVaultKeyRequest(requestId: string): Promise<KeyRequestAnswer> {
    return this.#account.requireTransport().denyVaultKeyRequest(requestId);
  }
}
