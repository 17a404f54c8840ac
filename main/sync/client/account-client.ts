// Requests to the account server from a device without a session: for signing in, and for joining
// an account by pairing.

import {
  answerOf,
  checkWhoAnswers,
  errorMessage,
  hasTexts,
  jsonPost,
  netFetch,
  REQUEST_TIMEOUT_MS,
  SyncApiError,
} from "./net.ts";

export interface SessionTokens {
  accessToken: string;
  accessExpiresAt: string;
  refreshToken: string;
  refreshExpiresAt: string;
}

export interface SignInResult extends SessionTokens {
  accountId: string;
  deviceId: string;
  /** Absent if the provider doesn't share it. */
  email?: string;
}

export interface DeviceIntroduction {
  deviceName: string;
  devicePublicKey: string;
  installId: string;
}

export interface PairingPoll {
  /** "approved", "cancelled", "expired" and "completed" are final. */
  status: string;
  sealedPayload?: string;
}

export class AccountClient {
  readonly baseUrl: string;
  readonly #attempt: AbortSignal | undefined;

  /** The signal ends the attempt to sign in, with its requests. */
  constructor(baseUrl: string, attempt?: AbortSignal) {
    this.baseUrl = baseUrl;
    this.#attempt = attempt;
  }

  async signInWithGoogle(params: DeviceIntroduction & { idToken: string }): Promise<SignInResult> {
    return answerOf(await this.#post("/v1/auth/google", params), isSignInResult);
  }

  /** An ID token from a server that is its own identity provider. */
  async identityOf(email?: string): Promise<string> {
    const answer = await this.#post("/v1/auth/address", { email });
    const isToken = (body: Record<string, unknown>) => hasTexts(body, "idToken");
    return (await answerOf<{ idToken: string }>(answer, isToken)).idToken;
  }

  async signInWithApple(
    params: DeviceIntroduction & { identityToken: string; authorizationCode?: string },
  ): Promise<SignInResult> {
    return answerOf(await this.#post("/v1/auth/apple", params), isSignInResult);
  }

  /** An invite can only be used once. */
  async redeemPairing(
    pairingId: string,
    params: { redeemToken: string; newDevicePublicKey: string; deviceName?: string },
  ): Promise<void> {
    await this.#post(`/v1/auth/pairings/${encodeURIComponent(pairingId)}/redeem`, params);
  }

  /** The token is in the body, because addresses may be written to logs. */
  async pollPairing(pairingId: string, redeemToken: string): Promise<PairingPoll> {
    const path = `/v1/auth/pairings/${encodeURIComponent(pairingId)}/poll`;
    return answerOf(await this.#post(path, { redeemToken }), (body) => hasTexts(body, "status"));
  }

  async enrollWithGrant(
    params: DeviceIntroduction & { pairingId: string; grant: string },
  ): Promise<SignInResult> {
    return answerOf(await this.#post("/v1/auth/enroll", params), isSignInResult);
  }

  async #post(path: string, body: object): Promise<Response> {
    this.#attempt?.throwIfAborted();
    // The limit is for the whole answer: later, somebody else may be at the computer.
    const limit = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
    const signal = this.#attempt ? AbortSignal.any([limit, this.#attempt]) : limit;
    const response = await netFetch(this.baseUrl + path, { ...jsonPost(body), signal });
    this.#attempt?.throwIfAborted();
    checkWhoAnswers(response);
    if (!response.ok) throw new SyncApiError(response.status, await errorMessage(response));
    return response;
  }
}

/** Any other token makes no header. The error would quote it, and the server could write a code there. */
const TOKEN = /^[\w.~+/=-]+$/;

export function isSessionTokens(body: Record<string, unknown>): boolean {
  const names = ["accessToken", "accessExpiresAt", "refreshToken", "refreshExpiresAt"];
  return hasTexts(body, ...names) && TOKEN.test(String(body.accessToken));
}

function isSignInResult(body: Record<string, unknown>): boolean {
  return hasTexts(body, "accountId", "deviceId") && isSessionTokens(body);
}
