// The signed-in client of the account server. Every request carries the session's bearer;
// one that is refused with 401 renews the tokens and is sent once more. The refresh token
// changes with each renewal and only the last two are good, so all who meet a 401 at the
// same time share one renewal.

import { fromBase64, toBase64 } from "../../crypto/encodings.ts";
import { singleFlight } from "../../lib/async.ts";
import { isSessionTokens, type SessionTokens } from "./account-client.ts";
import {
  answerOf,
  errorMessage,
  hasTexts,
  KeyRotatedError,
  netFetch,
  REQUEST_TIMEOUT_MS,
  SyncApiError,
} from "./net.ts";
import {
  DEFAULT_WORKSPACE,
  partitionMembers,
  partitionQuery,
  workspaceQuery,
  type PartitionAddress,
} from "./partitions.ts";

const CHUNK_TIMEOUT_MS = 120_000;

export interface SyncTransportOptions {
  baseUrl: string;
  tokens: SessionTokens;
  timeoutMs?: number;
  /** Saves the session before its refresh token is spent. */
  beforeRefresh?: () => Promise<void>;
  onTokens?: (tokens: SessionTokens) => void;
}

export interface RemoteChange {
  seq: number;
  /** The device that pushed it. */
  deviceId: string;
  data: Uint8Array;
  /** Set when it is sealed under a shared workspace's key. */
  keyEpoch?: number;
}

export interface ChangePage {
  changes: RemoteChange[];
  /** The highest number in the log. */
  latest: number;
  /** Every change above it is held; those at or below may be gone. */
  floor: number;
}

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

export interface VaultKeyRequestRow {
  id: string;
  deviceId: string;
  deviceName: string;
  publicKey: string;
  expiresAt: string;
}

export interface IdentitiesRow {
  googleEmail?: string | null;
  phone?: string | null;
}

export interface AccountRow {
  email?: string | null;
  deletionScheduledAt?: string | null;
  identities?: IdentitiesRow;
}

export interface SharedWorkspaceRow {
  owner: string;
  workspace: string;
  role: "owner" | "member";
  status: string;
  memberStatus: string;
  inviteId: string | null;
  keyEpoch: number;
  sharedFromSeq: number;
}

export type KeyRequestAnswer = { ok: true } | { ok: false; message: string };
export type DeletionOutcome = { deleted: true } | { deleted: false; scheduledFor: string };

export class SyncTransport {
  readonly refresh = singleFlight(() => this.exchangeRefreshToken());
  readonly #options: SyncTransportOptions;
  #tokens: SessionTokens;

  constructor(options: SyncTransportOptions) {
    this.#options = options;
    this.#tokens = options.tokens;
  }

  currentTokens(): SessionTokens {
    return this.#tokens;
  }

  /** Resolves with a success, or with one of the statuses named in `allow`. */
  async request(
    path: string,
    init: RequestInit = {},
    retried = false,
    timeoutMs = this.#options.timeoutMs ?? REQUEST_TIMEOUT_MS,
    allow: number[] = [],
  ): Promise<Response> {
    const headers = new Headers({ "content-type": "application/json" });
    new Headers(init.headers).forEach((value, name) => headers.set(name, value));
    headers.set("authorization", `Bearer ${this.#tokens.accessToken}`);

    const response = await netFetch(this.#options.baseUrl + path, { ...init, headers }, timeoutMs);
    if (response.status === 401 && !retried) {
      await this.refresh();
      return this.request(path, init, true, timeoutMs, allow);
    }
    if (!response.ok && !allow.includes(response.status)) {
      throw new SyncApiError(response.status, await errorMessage(response));
    }
    return response;
  }

  async exchangeRefreshToken(): Promise<void> {
    await this.#options.beforeRefresh?.();
    const response = await netFetch(
      `${this.#options.baseUrl}/v1/auth/refresh`,
      jsonPost({ refreshToken: this.#tokens.refreshToken }),
      this.#options.timeoutMs,
    );
    if (response.status === 401) throw new SyncApiError(401, "Session expired; sign in again");
    const tokens = response.ok
      ? await answerOf<SessionTokens>(response, isSessionTokens).catch(() => undefined)
      : undefined;
    if (!tokens) {
      throw new SyncApiError(
        response.status,
        `The server couldn't renew this session (HTTP ${response.status}). It will try again.`,
      );
    }
    const { accessToken, accessExpiresAt, refreshToken, refreshExpiresAt } = tokens;
    this.#tokens = { accessToken, accessExpiresAt, refreshToken, refreshExpiresAt };
    this.#options.onTokens?.(this.#tokens);
  }

  /** Never fails: a server out of reach must not keep anybody signed in. */
  async logout(): Promise<void> {
    await netFetch(
      `${this.#options.baseUrl}/v1/auth/logout`,
      jsonPost({ refreshToken: this.#tokens.refreshToken }),
    ).catch(() => {});
  }

  // The change log

  async pushChanges(
    blobs: Uint8Array[],
    workspaceId = DEFAULT_WORKSPACE,
    { owner, keyEpoch }: PartitionAddress = {},
  ): Promise<unknown> {
    const path = `/v1/sync/changes${partitionQuery(workspaceId, owner)}`;
    const push = jsonPost({ changes: blobs.map(toBase64), keyEpoch });
    const response = await this.request(path, push, false, undefined, [409]);
    const body = (await response.json()) as {
      error?: { type?: string; message?: string };
      keyEpoch?: number;
    };
    if (response.status !== 409) return body;
    if (body.error?.type === "key_rotated") {
      const message = body.error.message ?? "The workspace key has changed";
      throw new KeyRotatedError(body.keyEpoch ?? null, message);
    }
    throw new SyncApiError(409, body.error?.message ?? "HTTP 409");
  }

  async listChanges(
    since: number,
    excludeSelf = true,
    limit?: number,
    workspaceId = DEFAULT_WORKSPACE,
    { owner }: PartitionAddress = {},
  ): Promise<ChangePage> {
    const query = [`since=${since}`];
    if (excludeSelf) query.push("exclude=self");
    if (limit) query.push(`limit=${limit}`);
    query.push(...partitionMembers(workspaceId, owner));

    const page = await this.#read<{
      changes: (Omit<RemoteChange, "data"> & { data: string })[];
      latest: number;
      floor?: number;
    }>(`/v1/sync/changes?${query.join("&")}`, (body) => {
      return Array.isArray(body.changes) && typeof body.latest === "number";
    });
    return {
      changes: page.changes.map((change) => ({ ...change, data: fromBase64(change.data) })),
      latest: page.latest,
      floor: page.floor ?? 0,
    };
  }

  // Copies from device to device. Their ids are the server's own and need no escaping.

  async createTransfer(
    workspaceId = DEFAULT_WORKSPACE,
    targetDeviceId?: string,
  ): Promise<RelayTransferRow> {
    const body = targetDeviceId ? { targetDeviceId } : {};
    const path = `/v1/sync/transfers${workspaceQuery(workspaceId)}`;
    return answerOf(await this.request(path, jsonPost(body)), (row) => hasTexts(row, "id"));
  }

  async listTransfers(workspaceId = DEFAULT_WORKSPACE): Promise<RelayTransferRow[]> {
    return this.#list(`/v1/sync/transfers${workspaceQuery(workspaceId)}`, "transfers");
  }

  async uploadTransferChunk(id: string, index: number, data: Uint8Array): Promise<void> {
    const chunk = jsonPost({ index, data: toBase64(data) });
    await this.request(`/v1/sync/transfers/${id}/chunks`, chunk, false, CHUNK_TIMEOUT_MS);
  }

  async completeTransfer(id: string, chunks: number): Promise<void> {
    await this.request(`/v1/sync/transfers/${id}/complete`, jsonPost({ chunks }));
  }

  async downloadTransferChunk(id: string, index: number): Promise<Uint8Array> {
    const path = `/v1/sync/transfers/${id}/chunks/${index}`;
    const response = await this.request(path, {}, false, CHUNK_TIMEOUT_MS);
    const chunk = await answerOf<{ data: string }>(
      response,
      (body) => typeof body.data === "string",
    );
    return fromBase64(chunk.data);
  }

  async deleteTransfer(id: string): Promise<void> {
    await this.request(`/v1/sync/transfers/${id}`, { method: "DELETE" });
  }

  // Pairing, on the device that is signed in

  async createPairing(redeemTokenHash: string): Promise<{ pairingId: string; expiresAt: string }> {
    const response = await this.request("/v1/auth/pairings", jsonPost({ redeemTokenHash }));
    return answerOf(response, (body) => hasTexts(body, "pairingId", "expiresAt"));
  }

  async getPairing(
    pairingId: string,
  ): Promise<{ status: string; deviceName?: string; newDevicePublicKey?: string }> {
    return this.#read(`/v1/auth/pairings/${encodeURIComponent(pairingId)}`, (body) =>
      hasTexts(body, "status"),
    );
  }

  /** Lets the joining device enrol. */
  async approvePairing(pairingId: string, sealedPayload: string): Promise<unknown> {
    const path = `/v1/auth/pairings/${encodeURIComponent(pairingId)}/approve`;
    return (await this.request(path, jsonPost({ sealedPayload }))).json();
  }

  /** Turns a device away, or drops an invite that nobody used. */
  async cancelPairing(pairingId: string): Promise<unknown> {
    const path = `/v1/auth/pairings/${encodeURIComponent(pairingId)}/cancel`;
    return (await this.request(path, jsonPost({}))).json();
  }

  // Devices

  async listDevices(): Promise<DeviceRow[]> {
    return this.#list("/v1/auth/devices", "devices");
  }

  async renameDevice(deviceId: string, name: string): Promise<void> {
    const init = { method: "PATCH", body: JSON.stringify({ name }) };
    await this.request(`/v1/auth/devices/${encodeURIComponent(deviceId)}`, init);
  }

  /** Signs the device out for good, this one included. */
  async removeDevice(deviceId: string): Promise<void> {
    await this.request(`/v1/auth/devices/${encodeURIComponent(deviceId)}`, { method: "DELETE" });
  }

  // Requests for the vault key

  async requestVaultKey(
    publicKey: string,
    deviceName?: string,
  ): Promise<{ requestId: string; expiresAt: string }> {
    const request = jsonPost({ publicKey, deviceName });
    const response = await this.request("/v1/auth/vault-requests", request);
    return answerOf(response, (body) => hasTexts(body, "requestId", "expiresAt"));
  }

  async pollVaultKeyRequest(
    requestId: string,
  ): Promise<{ status: string; sealedPayload?: string; approvedByDevice?: string }> {
    return this.#read(vaultRequestPath(requestId), (body) => hasTexts(body, "status"));
  }

  /** The server then destroys the sealed key. */
  async completeVaultKeyRequest(requestId: string): Promise<void> {
    await this.request(vaultRequestPath(requestId, "complete"), { method: "POST" });
  }

  async withdrawVaultKeyRequest(requestId: string): Promise<void> {
    await this.request(vaultRequestPath(requestId, "withdraw"), { method: "POST" });
  }

  async listVaultKeyRequests(): Promise<VaultKeyRequestRow[]> {
    return this.#list("/v1/auth/vault-requests", "requests");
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
    try {
      await this.request(vaultRequestPath(requestId, answer), init);
      return { ok: true };
    } catch (error) {
      if (error instanceof SyncApiError && error.status === 409) {
        return { ok: false, message: error.message };
      }
      throw error;
    }
  }

  // The account

  async me(): Promise<AccountRow> {
    return this.#read("/v1/auth/me", () => true);
  }

  async linkGoogle(idToken: string): Promise<IdentitiesRow> {
    return answerOf(await this.request("/v1/auth/link/google", jsonPost({ idToken })), () => true);
  }

  async linkApple(identityToken: string, authorizationCode?: string): Promise<IdentitiesRow> {
    const init = jsonPost({ identityToken, authorizationCode });
    return answerOf(await this.request("/v1/auth/link/apple", init), () => true);
  }

  /**
   * Only a plain yes counts as deleted: what follows erases the account's keys here, and
   * must not happen to an account that lives on.
   */
  async deleteAccount(): Promise<DeletionOutcome> {
    const response = await this.request("/v1/auth/account", { method: "DELETE" });
    if ((await response.clone().text()) === "") return { deleted: true };
    return answerOf(
      response,
      (body) => body.deleted === true || (body.deleted === false && hasTexts(body, "scheduledFor")),
    );
  }

  /** Calls a booked deletion off. */
  async keepAccount(): Promise<void> {
    await this.request("/v1/auth/account/keep", jsonPost({}));
  }

  // Phones, and timers on their lock screens

  async registerPushToken(token: string, environment: string, platform = "ios"): Promise<void> {
    await this.request("/v1/auth/push-token", jsonPost({ token, environment, platform }));
  }

  async clearPushToken(): Promise<void> {
    await this.request("/v1/auth/push-token", { method: "DELETE" });
  }

  async registerLiveActivityToken(input: object): Promise<void> {
    await this.request("/v1/live-activities/tokens", jsonPost(input));
  }

  async forgetLiveActivityToken(timerId: string): Promise<void> {
    await this.request("/v1/live-activities/forget", jsonPost({ timerId }));
  }

  /** The one thing that leaves the device readable: the timer's label and end. */
  async relayTimer(input: object): Promise<void> {
    await this.request("/v1/live-activities/timer", jsonPost(input));
  }

  // Backup shares

  async putBackupShare(shareId: string, r: string): Promise<void> {
    const init = { method: "PUT", body: JSON.stringify({ r }) };
    await this.request(backupSharePath(shareId), init);
  }

  async getBackupShare(shareId: string): Promise<string | null> {
    const response = await this.request(backupSharePath(shareId), {}, false, undefined, [404]);
    if (response.status === 404) return null;
    return (await answerOf<{ r: string }>(response, (body) => hasTexts(body, "r"))).r;
  }

  async deleteBackupShare(shareId: string): Promise<void> {
    await this.request(backupSharePath(shareId), { method: "DELETE" });
  }

  /** The server keeps what lies above these marks. */
  async confirmBackup(workspaces: { workspace: string; upToSeq: number }[]): Promise<void> {
    await this.request("/v1/backup/confirmed", jsonPost({ workspaces }));
  }

  async reportAiResponse(input: {
    reason: string;
    content: string;
    prompt?: string;
    note?: string;
  }): Promise<unknown> {
    return (await this.request("/v1/reports/ai-response", jsonPost(input))).json();
  }

  // Sharing

  /** The account's own published key, as hex; nobody else's can be looked up. */
  async getSharingKey(): Promise<{ publicKey: string | null }> {
    return this.#read("/v1/sharing/key", (body) => {
      return body.publicKey === null || hasTexts(body, "publicKey");
    });
  }

  async publishSharingKey(publicKey: string): Promise<void> {
    const init = { method: "PUT", body: JSON.stringify({ publicKey }) };
    await this.request("/v1/sharing/key", init);
  }

  async listSharedWorkspaces(): Promise<SharedWorkspaceRow[]> {
    return this.#list("/v1/shared-workspaces", "workspaces");
  }

  async #read<Answer>(
    path: string,
    isAnswer: (body: Record<string, unknown>) => boolean,
  ): Promise<Answer> {
    return answerOf(await this.request(path), isAnswer);
  }

  async #list<Row>(path: string, name: string): Promise<Row[]> {
    const answer = await this.#read<Record<string, Row[]>>(path, (body) =>
      Array.isArray(body[name]),
    );
    return answer[name]!;
  }
}

function jsonPost(body: object): RequestInit {
  return {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  };
}

function vaultRequestPath(requestId: string, step?: string): string {
  const path = `/v1/auth/vault-requests/${encodeURIComponent(requestId)}`;
  return step ? `${path}/${step}` : path;
}

function backupSharePath(shareId: string): string {
  return `/v1/backup/shares/${encodeURIComponent(shareId)}`;
}
