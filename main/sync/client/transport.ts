// The requests for the change log, copies between devices, pairing, devices and the account. Those
// for sharing are in `sharing-calls.ts`.

import { deviceName } from "../../../shared/text.ts";
import { fromBase64, toBase64 } from "../../crypto/encodings.ts";
import {
  answerOf,
  fetchContent,
  hasTexts,
  jsonPost,
  KeyRotatedError,
  SyncApiError,
} from "./net.ts";
import {
  DEFAULT_WORKSPACE,
  partitionMembers,
  partitionQuery,
  workspaceQuery,
  type LogIdentity,
  type PartitionAddress,
} from "./partitions.ts";
import { SharingCalls } from "./sharing-calls.ts";

/**
 * Two minutes, for a chunk in either direction. The other requests here set no time limit of their
 * own.
 */
const CHUNK_TIMEOUT_MS = 120_000;

/**
 * A record as callers get it: `data` holds the decoded bytes, while the server sends base64.
 */
export interface RemoteChange {
  seq: number;
  deviceId: string;
  data: Uint8Array;
  /** Set if it is encrypted with the key of a shared workspace. */
  keyEpoch?: number;
}

export interface ChangePage extends LogIdentity {
  changes: RemoteChange[];
  latest: number;
  /** Changes up to this number may have been deleted. */
  floor: number;
}

/**
 * `createTransfer` checks only that `id` is there, because the later calls build their paths from
 * it.
 */
export interface RelayTransferRow {
  id: string;
  status: string;
  chunkCount: number | null;
  requesterDeviceId: string;
  targetDeviceId: string | null;
  createdAt: string;
  expiresAt: string;
}

export interface DeviceRow {
  id: string;
  name: string;
  kind: string;
  current: boolean;
  lastSeenAt: string | null;
  enrolledAt: string;
  refreshExpiresAt: string | null;
}

interface PairingRow {
  status: string;
  deviceName?: string;
  newDevicePublicKey?: string;
}

export interface VaultKeyRequestRow {
  id: string;
  deviceId: string;
  deviceName: string;
  publicKey: string;
  expiresAt: string;
}

/**
 * An identity can be null or absent, and callers have to treat both as not there.
 */
export interface IdentitiesRow {
  googleEmail?: string | null;
  phone?: string | null;
}

export interface AccountRow {
  email?: string | null;
  deletionScheduledAt?: string | null;
  identities?: IdentitiesRow;
}

/**
 * `ok: false` stands for a conflict only, with the message of the error. All other failures are
 * thrown.
 */
export type KeyRequestAnswer = { ok: true } | { ok: false; message: string };
/**
 * A date is there exactly if the account is not deleted yet. `deleteAccount` checks this when the
 * answer arrives, so callers can rely on the type.
 */
export type DeletionOutcome = { deleted: true } | { deleted: false; scheduledFor: string };

/**
 * Each method builds a path, sends it with an inherited method such as `request`, `read` or
 * `list`, and checks the parts of the answer that matter. The class has no fields of its own: the
 * session and its renewal are handled below it, so a method here never deals with tokens. Ids go
 * through `encodeURIComponent`, except those of transfers. A new method should pass a check
 * wherever a missing field would do harm later.
 */
export class SyncTransport extends SharingCalls {
  /**
   * Sends records to a log. A conflict is let through as a response by the `[409]`, because its
   * body tells whether the key has changed or something else is wrong.
   */
  async pushChanges(
    blobs: Uint8Array[],
    logName = DEFAULT_WORKSPACE,
    address: PartitionAddress = {},
  ): Promise<LogIdentity> {
    // The epoch travels in the body beside the records. If it is undefined, it vanishes from the
    // JSON, as in `{"changes":["YQ=="]}`.
    const { keyEpoch } = address;
    const path = `/v1/sync/changes${partitionQuery(logName, address)}`;
    const response = await this.postRecords(path, blobs, { keyEpoch }, [409]);
    const body = await answerOf<LogIdentity & { error?: { type?: string }; keyEpoch?: number }>(
      response,
    );
    if (response.status !== 409) return body;
    // With epoch 2 sent and `keyEpoch: 3` in the answer, the caller gets an error that carries 3.
    // If the server names no epoch, the error carries null.
    if (body.error?.type === "key_rotated") {
      throw new KeyRotatedError(body.keyEpoch ?? null, "The workspace key has changed");
    }
    // This must throw: returning the body would make a refused push look like a successful one.
    throw new SyncApiError(409, "HTTP 409");
  }

  /**
   * Reads a page of the log. With `since` 2 and no other arguments the query is
   * `since=2&exclude=self`, so a device that wants its own changes too must pass false.
   */
  async listChanges(
    since: number,
    excludeSelf = true,
    limit?: number,
    logName = DEFAULT_WORKSPACE,
    address: PartitionAddress = {},
  ): Promise<ChangePage> {
    const query = [`since=${since}`];
    if (excludeSelf) query.push("exclude=self");
    // Both undefined and 0 leave the limit out.
    if (limit) query.push(`limit=${limit}`);
    query.push(...partitionMembers(logName, address));

    const path = `/v1/sync/changes?${query.join("&")}`;
    const page = await this.readRecords<ChangePage>(path, since);
    // Without a floor in the answer 0 is used, which means that no change is known to be deleted.
    return { ...page, floor: page.floor ?? 0 };
  }

  // Copies from device to device. The server makes their ids, which need no escaping.

  async createTransfer(
    workspaceId = DEFAULT_WORKSPACE,
    targetDeviceId?: string,
  ): Promise<RelayTransferRow> {
    // Without a target device the body is an empty object, not one with an empty id.
    const body = targetDeviceId ? { targetDeviceId } : {};
    const path = `/v1/sync/transfers${workspaceQuery(workspaceId)}`;
    return answerOf(await this.request(path, jsonPost(body)), (row) => hasTexts(row, "id"));
  }

  async listTransfers(workspaceId = DEFAULT_WORKSPACE): Promise<RelayTransferRow[]> {
    return this.list(`/v1/sync/transfers${workspaceQuery(workspaceId)}`, "transfers");
  }

  /**
   * The bytes travel as base64 within JSON, so every 3 bytes become 4 characters. The longer time
   * limit makes up for the size.
   */
  async uploadTransferChunk(id: string, index: number, data: Uint8Array): Promise<void> {
    const chunk = jsonPost({ index, data: toBase64(data) });
    await this.request(`/v1/sync/transfers/${id}/chunks`, chunk, false, CHUNK_TIMEOUT_MS);
  }

  async completeTransfer(id: string, chunks: number): Promise<void> {
    await this.request(`/v1/sync/transfers/${id}/complete`, jsonPost({ chunks }));
  }

  async downloadTransferChunk(id: string, index: number): Promise<Uint8Array> {
    const path = `/v1/sync/transfers/${id}/chunks/${index}`;
    // No error status is let through here, hence the empty list. It is only there so that
    // `fetchContent` can follow it as the last argument.
    const response = await this.request(path, {}, false, CHUNK_TIMEOUT_MS, [], fetchContent);
    // The check asks for a text of any length, so an empty chunk passes too.
    const chunk = await answerOf<{ data: string }>(
      response,
      (body) => typeof body.data === "string",
    );
    return fromBase64(chunk.data);
  }

  async deleteTransfer(id: string): Promise<void> {
    await this.request(`/v1/sync/transfers/${id}`, { method: "DELETE" });
  }

  /**
   * Nothing is hashed here. The caller must pass the hash and keep the token itself.
   */
  async createPairing(redeemTokenHash: string): Promise<{ pairingId: string; expiresAt: string }> {
    const response = await this.request("/v1/auth/pairings", jsonPost({ redeemTokenHash }));
    return answerOf(response, (body) => hasTexts(body, "pairingId", "expiresAt"));
  }

  async getPairing(pairingId: string): Promise<PairingRow> {
    const path = `/v1/auth/pairings/${encodeURIComponent(pairingId)}`;
    // The status can get into a message, and must be no sentence.
    const isWord = ({ status }: { status?: unknown }) => /^[a-z]+$/.test(String(status));
    // A status with a space, a digit or a capital letter makes the whole answer fail.
    const pairing = await this.read<PairingRow>(path, isWord);
    // The name comes from the other device, so it goes through `deviceName` before anybody sees
    // it. The `&&` leaves a missing name missing.
    return { ...pairing, deviceName: pairing.deviceName && deviceName(pairing.deviceName) };
  }

  /** The new device can sign in with the grant, which must also be in the payload. */
  async approvePairing(
    pairingId: string,
    sealedPayload: string,
    enrollmentGrant: string,
  ): Promise<void> {
    // Escaping keeps the id within its own part of the path: "a/b" becomes "a%2Fb" and can't lead
    // to another address.
    const path = `/v1/auth/pairings/${encodeURIComponent(pairingId)}/approve`;
    await this.request(path, jsonPost({ sealedPayload, enrollmentGrant }));
  }

  /** Refuses a device, or deletes an invite that nobody has used. */
  async cancelPairing(pairingId: string): Promise<void> {
    const path = `/v1/auth/pairings/${encodeURIComponent(pairingId)}/cancel`;
    await this.request(path, jsonPost({}));
  }

  async listDevices(): Promise<DeviceRow[]> {
    const devices = await this.list<DeviceRow>("/v1/auth/devices", "devices");
    // Names are treated when they are read, not when they are sent, so this also covers names that
    // other devices have set. `getPairing` and `listVaultKeyRequests` do the same.
    return devices.map((device) => ({ ...device, name: deviceName(device.name) }));
  }

  async renameDevice(deviceId: string, name: string): Promise<void> {
    // Built by hand because `jsonPost` makes a POST.
    const init = { method: "PATCH", body: JSON.stringify({ name }) };
    await this.request(`/v1/auth/devices/${encodeURIComponent(deviceId)}`, init);
  }

  /** Signs the device out for good, even if it is this one. */
  async removeDevice(deviceId: string): Promise<void> {
    await this.request(`/v1/auth/devices/${encodeURIComponent(deviceId)}`, { method: "DELETE" });
  }

  /**
   * Within this method `deviceName` is the parameter and hides the imported function of that name.
   * The answer's `requestId` is what the polling, completing and withdrawing calls need.
   */
  async requestVaultKey(
    publicKey: string,
    deviceName?: string,
  ): Promise<{ requestId: string; expiresAt: string }> {
    const request = jsonPost({ publicKey, deviceName });
    const response = await this.request("/v1/auth/vault-requests", request);
    return answerOf(response, (body) => hasTexts(body, "requestId", "expiresAt"));
  }

  /**
   * Only the status is checked. The other two fields can be absent, so callers must look before
   * they use them.
   */
  async pollVaultKeyRequest(
    requestId: string,
  ): Promise<{ status: string; sealedPayload?: string; approvedByDevice?: string }> {
    return this.read(vaultRequestPath(requestId), (body) => hasTexts(body, "status"));
  }

  /** Says that the key has arrived. The server then deletes its encrypted copy. */
  async completeVaultKeyRequest(requestId: string): Promise<void> {
    await this.request(vaultRequestPath(requestId, "complete"), { method: "POST" });
  }

  async withdrawVaultKeyRequest(requestId: string): Promise<void> {
    await this.request(vaultRequestPath(requestId, "withdraw"), { method: "POST" });
  }

  async listVaultKeyRequests(): Promise<VaultKeyRequestRow[]> {
    const requests = await this.list<VaultKeyRequestRow>("/v1/auth/vault-requests", "requests");
    return requests.map((row) => ({ ...row, deviceName: deviceName(row.deviceName) }));
  }

  async approveVaultKeyRequest(
    requestId: string,
    sealedPayload: string,
  ): Promise<KeyRequestAnswer> {
    return this.#answerVaultKeyRequest(requestId, "approve", jsonPost({ sealedPayload }));
  }

  async denyVaultKeyRequest(requestId: string): Promise<KeyRequestAnswer> {
    return this.#answerVaultKeyRequest(requestId, "deny", { method: "POST" });
  }

  /** Another device may have answered first, which is no error. */
  async #answerVaultKeyRequest(
    requestId: string,
    answer: "approve" | "deny",
    init: RequestInit,
  ): Promise<KeyRequestAnswer> {
    // The `await` has to stay within the `try`. If the promise were returned instead, its
    // rejection would pass by the `catch`.
    try {
      await this.request(vaultRequestPath(requestId, answer), init);
      return { ok: true };
    } catch (error) {
      // Only a 409 means that the request has been answered already. A lost connection or another
      // status must not look like that, so it is thrown again.
      if (error instanceof SyncApiError && error.status === 409) {
        return { ok: false, message: error.message };
      }
      throw error;
    }
  }

  async me(): Promise<AccountRow> {
    // No check is passed, which fits the type: all its fields are optional.
    return this.read("/v1/auth/me");
  }

  async linkGoogle(idToken: string): Promise<IdentitiesRow> {
    return answerOf(await this.request("/v1/auth/link/google", jsonPost({ idToken })));
  }

  async linkApple(identityToken: string, authorizationCode?: string): Promise<IdentitiesRow> {
    const init = jsonPost({ identityToken, authorizationCode });
    return answerOf(await this.request("/v1/auth/link/apple", init));
  }

  /** Only a clear yes counts, because the account's keys on this device are deleted next. */
  async deleteAccount(): Promise<DeletionOutcome> {
    const response = await this.request("/v1/auth/account", { method: "DELETE" });
    // An empty body counts as a yes, because `request` has already thrown if the server refused.
    // The text is read from a clone, since a body can be read only once and `answerOf` still needs
    // it.
    if ((await response.clone().text()) === "") return { deleted: true };
    // `{"deleted":false}` without a date is rejected, and so is a `deleted` that is the text
    // "true".
    return answerOf(
      response,
      (body) => body.deleted === true || (body.deleted === false && hasTexts(body, "scheduledFor")),
    );
  }

  /** Cancels a deletion that is planned. */
  async keepAccount(): Promise<void> {
    await this.request("/v1/auth/account/keep", jsonPost({}));
  }

  async registerPushToken(token: string, environment: string, platform = "ios"): Promise<void> {
    await this.request("/v1/auth/push-token", jsonPost({ token, environment, platform }));
  }

  async clearPushToken(): Promise<void> {
    await this.request("/v1/auth/push-token", { method: "DELETE" });
  }

  /**
   * The object is sent as it is, without a check or a selection of fields. So the caller decides
   * what the server gets to see, as with `relayTimer`.
   */
  async registerLiveActivityToken(input: object): Promise<void> {
    await this.request("/v1/live-activities/tokens", jsonPost(input));
  }

  async forgetLiveActivityToken(timerId: string): Promise<void> {
    await this.request("/v1/live-activities/forget", jsonPost({ timerId }));
  }

  /** The timer's label and end are sent unencrypted, because phones show them when locked. */
  async relayTimer(input: object): Promise<void> {
    await this.request("/v1/live-activities/timer", jsonPost(input));
  }

  /** `r` is the key that encrypts this installation's backup of the vault keys. */
  async putBackupShare(shareId: string, r: string): Promise<void> {
    const init = { method: "PUT", body: JSON.stringify({ r }) };
    await this.request(backupSharePath(shareId), init);
  }

  async getBackupShare(shareId: string): Promise<string | null> {
    // The 404 is let through so that it can be told apart from failures.
    const response = await this.request(backupSharePath(shareId), {}, false, undefined, [404]);
    // Null means that the server has no such share. Any other failure throws, so a caller never
    // takes a lost connection for a missing share.
    if (response.status === 404) return null;
    return (await answerOf<{ r: string }>(response, (body) => hasTexts(body, "r"))).r;
  }

  async deleteBackupShare(shareId: string): Promise<void> {
    await this.request(backupSharePath(shareId), { method: "DELETE" });
  }

  /** The server then keeps everything after these positions. */
  async confirmBackup(workspaces: { workspace: string; upToSeq: number }[]): Promise<void> {
    await this.request("/v1/backup/confirmed", jsonPost({ workspaces }));
  }

  async reportAiResponse(input: {
    reason: string;
    content: string;
    prompt?: string;
    note?: string;
  }): Promise<void> {
    await this.request("/v1/reports/ai-response", jsonPost(input));
  }
}

/**
 * Without a step this is the address of the request itself. For "a/b" and "deny" it is
 * `/v1/auth/vault-requests/a%2Fb/deny`. The step is not escaped, so it must be a fixed word.
 */
function vaultRequestPath(requestId: string, step?: string): string {
  const path = `/v1/auth/vault-requests/${encodeURIComponent(requestId)}`;
  return step ? `${path}/${step}` : path;
}

/**
 * Storing, reading and deleting use this one path, so they can't come to differ in how they escape
 * the id.
 */
function backupSharePath(shareId: string): string {
  return `/v1/backup/shares/${encodeURIComponent(shareId)}`;
}
