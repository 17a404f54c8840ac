// Adds a new device to the account with an invite that another device shows. The new device then shows
// a code. The key only opens there, and only if somebody has typed this code on the other device.

import { setTimeout as sleep } from "node:timers/promises";
import {
  KEY_CHANGE_CANCELLED,
  type DeviceApproval,
  type PairingInvite,
  type PairingPollState,
  type PairingProgress,
} from "../../shared/account.ts";
import { sameServer } from "../../shared/server-address.ts";
import { generateDeviceKeyPair } from "../crypto/keys.ts";
import {
  decodePairingInvite,
  encodePairingInvite,
  generatePairingSecret,
  redeemTokenHash,
  redeemTokenOf,
  requestKey,
  sealPairingPayload,
  type KeyRequest,
  type PairingPayload,
} from "../crypto/pairing.ts";
import { errorText } from "../lib/errors.ts";
import { pollUntil } from "../lib/poll-until.ts";
import { AccountClient } from "../sync/client/account-client.ts";
import { notYet, throughDrops } from "../sync/client/net.ts";
import type { Account } from "./account.ts";
import { askBeforeTakingKey, askBeforeUsingKey, mayHaveArrived } from "./key-change.ts";
import { keyToStore } from "./kept-keys.ts";
import { keyToSend } from "./other-keys.ts";
import type { RelayCopies, RelayTransfer } from "./relay-copies.ts";
import { makeKeyTheAccounts, withdrawKeyRequest } from "./vault.ts";

const PAIRING_POLL_MS = 1_000;
/** Shorter, because the new device asks for its copy in a moment. */
const PAIRING_ACTIVE_POLL_MS = 500;
const PAIRING_TIMEOUT_MS = 10 * 60_000;
/** A web page can open one link after the other, and whoever has made them can guess the code each time. */
const WRONG_CODE_MS = 5_000;
const NOT_TAKEN =
  "The new device has not taken the key. If another code was typed than it shows, begin again with a new link.";

interface Join {
  pairingId: string;
  attempt: AbortSignal;
  client: AccountClient;
  redeemToken: string;
  open: KeyRequest["open"];
  deviceName: string;
}

export interface JoinedAccount {
  accountId: string;
  deviceId: string;
  docs: number;
  upToSeq: number;
}

export class DevicePairing {
  readonly #account: Account;
  readonly #copies: RelayCopies;
  readonly #startEngines: () => void;
  /** The secrets of the links that this device has shown. */
  readonly #invites = new Map<string, string>();
  #join: Join | undefined;

  constructor(account: Account, copies: RelayCopies, startEngines: () => void) {
    this.#account = account;
    this.#copies = copies;
    this.#startEngines = startEngines;
  }

  // On the device that lets another one in

  async startDevicePairing(): Promise<PairingInvite> {
    const linkSecret = generatePairingSecret();
    const transport = this.#account.requireTransport();
    const { pairingId } = await transport.createPairing(redeemTokenHash(redeemTokenOf(linkSecret)));
    // The page counts the time down, and the server's clock may differ from that of this computer.
    const expiresAt = new Date(Date.now() + PAIRING_TIMEOUT_MS).toISOString();
    this.#invites.set(pairingId, linkSecret);
    this.#show({ pairingId, side: "old", phase: "awaiting-redeem" });
    const inviteUrl = encodePairingInvite({
      id: pairingId,
      secret: linkSecret,
      serverUrl: this.#account.serverUrl(),
    });
    return { pairingId, inviteUrl, expiresAt };
  }

  async pollDevicePairing(pairingId: string): Promise<PairingPollState> {
    this.#linkSecretOf(pairingId);
    const transport = this.#account.requireTransport();
    const pairing = await transport.getPairing(pairingId).catch(notYet);
    const { status = "pending", deviceName } = pairing ?? {};
    return { status, ...(deviceName && { deviceName }) };
  }

  /** Sends the key, then the copy that the new device asks for. That one shows the code. */
  async approveDevicePairing(pairingId: string, code: string): Promise<DeviceApproval> {
    const linkSecret = this.#linkSecretOf(pairingId);
    const { session } = this.#account;
    if (!session?.vaultKeyHex) {
      throw new Error("Set up or unlock the vault before approving a device");
    }
    const transport = this.#account.requireTransport();
    const pairing = await throughDrops(() => transport.getPairing(pairingId));
    const { status, newDevicePublicKey: key } = pairing;
    if (status !== "redeemed" || !key) {
      throw new Error(`Pairing is ${status}; only a redeemed pairing can be approved`);
    }

    const checkSession = this.#account.sessionCheck();
    const isNew = await askBeforeUsingKey(this.#account, session.vaultKeyHex);

    let known: Set<string>;
    this.#show({ pairingId, side: "old", phase: "approving" });
    try {
      // The new device has no id yet. Its request will be the first one that isn't in this list.
      known = new Set((await this.#copies.servableRelayRequests()).map(({ id }) => id));
      checkSession();
      // From now on it can't be taken back. The user may have done so while the server was slow.
      if (!this.#invites.delete(pairingId)) throw new Error(KEY_CHANGE_CANCELLED);
      if (isNew) session.keySince = this.#account.now();
      const grant = generatePairingSecret();
      const payload = { ...keyToSend(this.#account, session), grant };
      await this.#sendKey(pairingId, sealPairingPayload(payload, key, code, { linkSecret }), grant);
    } catch (error) {
      this.#hide();
      throw error;
    }
    await makeKeyTheAccounts(this.#account);
    this.#show({ pairingId, side: "old", phase: "serving" });
    await this.#untilTaken(pairingId);
    const copy = await this.#serveCopy(pairingId, known);
    if (this.#account.session) this.#show({ pairingId, side: "old", phase: "done" });
    return copy;
  }

  async cancelDevicePairing(pairingId: string): Promise<void> {
    // The key may have been sent already, and the dialog is only closed.
    if (!this.#invites.delete(pairingId)) return;
    if (this.#account.pairing?.pairingId === pairingId) this.#hide();
    await this.#account.requireTransport().cancelPairing(pairingId);
  }

  // On the new device

  async redeemPairingInvite(
    invite: string,
    deviceName: string,
  ): Promise<{ pairingId: string; code: string }> {
    this.#requireNoKey();
    const { id: pairingId, secret: linkSecret, serverUrl } = decodePairingInvite(invite);
    this.#requireSameServer(serverUrl);
    // Otherwise two codes could be shown at the same time.
    withdrawKeyRequest(this.#account);
    const attempt = this.#account.beginAttempt();
    const client = new AccountClient(this.#account.serverUrl(), attempt);
    const { publicKeyB64: newDevicePublicKey, code, open } = requestKey({ linkSecret });
    const redeemToken = redeemTokenOf(linkSecret);
    const device = { redeemToken, newDevicePublicKey, deviceName };
    await throughDrops(() => client.redeemPairing(pairingId, device));
    this.#join = { pairingId, attempt, client, redeemToken, open, deviceName };
    this.#show({ pairingId, side: "new", phase: "awaiting-approval" });
    return { pairingId, code };
  }

  /** Resolves once this device belongs to the account and has its first copy. */
  async awaitPairingApproval(pairingId: string): Promise<JoinedAccount> {
    const join = this.#join;
    if (join?.pairingId !== pairingId) throw new Error("redeem the invite on this device first");
    try {
      this.#show({ pairingId, side: "new", phase: "awaiting-approval" });
      const received = await this.#receivedBy(join);
      await askBeforeTakingKey(this.#account, received.email);
      this.#account.usedLast = received.usedLast;
      this.#show({ pairingId, side: "new", phase: "enrolling" });
      const joined = await this.#enrol(join, received);
      this.#join = undefined;
      this.#show({ pairingId, side: "new", phase: "bootstrapping" });
      const copying = this.#account.whileCopying(() => this.#firstCopy());
      const { docs, upToSeq } = await copying;
      this.#show({ pairingId, side: "new", phase: "done" });
      return { ...joined, docs, upToSeq };
    } catch (error) {
      // The user may have begun again with another link.
      if (this.#join === join) {
        this.#join = undefined;
        this.#hide();
      }
      throw error;
    }
  }

  /** Call this when the page that showed the links and codes has gone. */
  async withdraw(): Promise<void> {
    const { onError } = this.#account;
    const cancel = (id: string) =>
      this.cancelDevicePairing(id).catch((error: unknown) => onError("withdraw invite", error));
    await Promise.all([...this.#invites.keys()].map(cancel));
  }

  /** Ends all invites: after a sign-out, they could still let a device in. */
  forget(): void {
    this.#invites.clear();
  }

  /** The server takes the key only once. So if an answer is lost, this asks whether it has arrived. */
  async #sendKey(pairingId: string, sealedPayload: string, grant: string): Promise<void> {
    const transport = this.#account.requireTransport();
    try {
      await throughDrops(() => transport.approvePairing(pairingId, sealedPayload, grant));
    } catch (error) {
      const asking = throughDrops(() => transport.getPairing(pairingId));
      const status = await asking.then(
        (pairing) => pairing.status,
        () => undefined,
      );
      if (status === "approved" || status === "completed") return;
      throw new Error(mayHaveArrived(errorText(error)));
    }
  }

  /** Only a device that has opened the key can sign in with the link. */
  async #untilTaken(pairingId: string): Promise<void> {
    const transport = this.#account.requireTransport();
    const ask = async () => {
      const pairing = await transport.getPairing(pairingId).catch(notYet);
      return pairing?.status === "completed" || undefined;
    };
    const isStopped = () => this.#account.isClosed || this.#account.transport !== transport;
    const wait = { pollMs: PAIRING_ACTIVE_POLL_MS, timeoutMs: PAIRING_TIMEOUT_MS, isStopped };
    if (await pollUntil(ask, wait)) return;
    this.#hide();
    throw new Error(NOT_TAKEN);
  }

  /** Never rejects. The new device already has the key, and can ask for a copy again. */
  async #serveCopy(pairingId: string, known: Set<string>): Promise<DeviceApproval> {
    // A request to this device alone comes from a device that has asked it for the key.
    const isNew = ({ id, targetDeviceId }: RelayTransfer) => !known.has(id) && !targetDeviceId;
    try {
      const wait = { pollMs: PAIRING_ACTIVE_POLL_MS, timeoutMs: PAIRING_TIMEOUT_MS };
      return await this.#copies.serveNextRelayRequest(isNew, wait, (transfer) => {
        this.#show({ pairingId, side: "old", phase: "serving", transfer });
      });
    } catch (error) {
      this.#account.onError("pairing copy", error);
      return { served: false, chunks: 0, bytes: 0, copyFailure: errorText(error) };
    }
  }

  async #receivedBy(join: Join): Promise<PairingPayload> {
    const sealed = await this.#approvalOf(join);
    try {
      return join.open(sealed);
    } catch (error) {
      await sleep(WRONG_CODE_MS);
      throw error;
    }
  }

  async #approvalOf({ pairingId, attempt, client, redeemToken }: Join) {
    const { now, timers } = this.#account;
    const ask = async () => {
      const poll = await client.pollPairing(pairingId, redeemToken).catch(notYet);
      const { status, sealedPayload } = poll ?? {};
      if (status === "cancelled") throw new Error("The other device denied this pairing");
      if (status === "expired") throw new Error("This pairing invite expired; start a new one");
      if (status === "completed") {
        throw new Error("This pairing invite was already used to add a device");
      }
      return status === "approved" ? sealedPayload : undefined;
    };
    const isStopped = () => this.#account.isClosed || attempt.aborted;
    const wait = { pollMs: PAIRING_POLL_MS, timeoutMs: PAIRING_TIMEOUT_MS };
    const sealed = await pollUntil(ask, { ...wait, isStopped, now, timers });
    attempt.throwIfAborted();
    if (!sealed) throw new Error("Timed out waiting for the other device to approve");
    return sealed;
  }

  /** The session and the key are stored together, so that the device never has only one of them. */
  async #enrol(
    { pairingId, attempt, client, deviceName }: Join,
    received: PairingPayload,
  ): Promise<{ accountId: string; deviceId: string }> {
    const account = this.#account;
    this.#requireSameServer(client.baseUrl);
    this.#requireNoKey();
    const { privateKeyPem, publicKey: devicePublicKey } = generateDeviceKeyPair();
    const installId = await account.installId();
    const { email = null, grant = "" } = received;
    const device = { pairingId, grant, deviceName, devicePublicKey, installId };
    const result = await client.enrollWithGrant(device);
    // By then, the key may have come in another way.
    this.#requireNoKey();
    const key = await keyToStore(account.options, {}, received);
    const identity = { email, devicePrivateKeyPem: privateKeyPem, key };
    await account.adoptSession(result, identity, attempt);
    this.#startEngines();
    return { accountId: result.accountId, deviceId: result.deviceId };
  }

  async #firstCopy(): Promise<{ docs: number; upToSeq: number }> {
    const account = this.#account;
    const open = await account.firstWorkspace();
    try {
      await account.rounds.syncAll();
      const needsAll = !open || (account.registry()?.list() ?? []).length > 1;
      const { id } = needsAll
        ? await this.#copies.requestFullSync()
        : await this.#copies.requestRelayBootstrap();
      return await this.#copies.awaitRelayBootstrap(id);
    } catch (error) {
      const reason = errorText(error);
      const message = `This device has joined your account, but the copy of your data did not arrive. If something is missing, ask for it again on the Account screen. (${reason})`;
      throw new Error(message, { cause: error });
    }
  }

  #linkSecretOf(pairingId: string): string {
    const secret = this.#invites.get(pairingId);
    if (!secret) throw new Error("this device did not create that pairing");
    return secret;
  }

  #requireNoKey(): void {
    if (this.#account.session?.vaultKeyHex) {
      throw new Error("this device already has the vault key");
    }
  }

  /** Throws if the invite is for another server. A link must not lead this device there. */
  #requireSameServer(serverUrl: string): void {
    if (sameServer(serverUrl, this.#account.serverUrl())) return;
    throw new Error("This link is for another account server than this computer’s.");
  }

  #show(progress: PairingProgress): void {
    this.#account.pairing = progress;
    this.#account.changed();
  }

  #hide(): void {
    this.#account.pairing = undefined;
    this.#account.changed();
  }
}
