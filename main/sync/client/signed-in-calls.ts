// Sends requests that need a session. If one is refused with 401, the tokens are renewed and it is
// sent again. Each renewal gives a new refresh token, and only the last two are valid. So requests
// that are refused at the same time share one renewal.

import { singleFlight, unlessAborted } from "../../lib/async.ts";
import { systemClock, type Clock } from "../../lib/clock.ts";
import { gathered, onRecords, sendRecords } from "../records/long-records.ts";
import { isSessionTokens, type SessionTokens } from "./account-client.ts";
import {
  answerOf,
  checkWhoAnswers,
  errorMessage,
  fetchContent,
  jsonPost,
  netFetch,
  REQUEST_TIMEOUT_MS,
  senseless,
  SyncApiError,
} from "./net.ts";

export interface SessionOptions {
  baseUrl: string;
  tokens: SessionTokens;
  ownEmail?: string | null;
  timeoutMs?: number;
  /** Called before a refresh token is used, to save the session. */
  beforeRefresh?: () => Promise<void>;
  onTokens?: (tokens: SessionTokens) => void;
  /** Called for each answer, with its date and the time when the request was sent. */
  onAnswer?: (date: string | null, sentMs: number) => void;
  now?: Clock;
  /** Called when the server refuses to renew the session. The user then has to sign in again. */
  onEnded?: () => void;
}

export abstract class SignedInCalls {
  readonly refresh = singleFlight(() => this.exchangeRefreshToken());
  protected readonly ownEmail: string | null | undefined;
  readonly #options: SessionOptions;
  readonly #ending = new AbortController();
  #tokens: SessionTokens;

  constructor(options: SessionOptions) {
    this.#options = options;
    this.#tokens = options.tokens;
    this.ownEmail = options.ownEmail;
  }

  currentTokens(): SessionTokens {
    return this.#tokens;
  }

  /** Ends all requests. Their answers could come when somebody else has signed in on this device. */
  end(): void {
    this.#ending.abort();
  }

  /** Resolves with a successful answer, or with one whose status is in `allow`. */
  async request(
    path: string,
    init: RequestInit = {},
    retried = false,
    timeoutMs = this.#options.timeoutMs ?? REQUEST_TIMEOUT_MS,
    allow: number[] = [],
    send = netFetch,
  ): Promise<Response> {
    const headers = new Headers({ "content-type": "application/json" });
    new Headers(init.headers).forEach((value, name) => headers.set(name, value));
    headers.set("authorization", `Bearer ${this.#tokens.accessToken}`);

    const { baseUrl, onAnswer, now = systemClock } = this.#options;
    const sentMs = now();
    const { signal } = this.#ending;
    const response = await this.#untilEnd(
      send(baseUrl + path, { ...init, headers, signal }, timeoutMs),
    );
    checkWhoAnswers(response);
    onAnswer?.(response.headers.get("date"), sentMs);
    if (response.status === 401 && !retried) {
      await this.refresh();
      return this.request(path, init, true, timeoutMs, allow, send);
    }
    if (!response.ok && !allow.includes(response.status)) {
      throw new SyncApiError(response.status, await errorMessage(response));
    }
    return response;
  }

  /** For long answers, and for the thread that sends and reads long records: no signal reaches these. */
  async #untilEnd<T>(work: Promise<T>): Promise<T> {
    const { signal } = this.#ending;
    const value = await unlessAborted(work, signal, () => Promise.reject(signal.reason as Error));
    signal.throwIfAborted();
    return value;
  }

  async exchangeRefreshToken(): Promise<void> {
    await this.#options.beforeRefresh?.();
    const { signal } = this.#ending;
    const response = await netFetch(
      `${this.#options.baseUrl}/v1/auth/refresh`,
      { ...jsonPost({ refreshToken: this.#tokens.refreshToken }), signal },
      this.#options.timeoutMs,
    );
    signal.throwIfAborted();
    checkWhoAnswers(response);
    if (response.status === 401) {
      this.#options.onEnded?.();
      throw new SyncApiError(401, "Session expired; sign in again");
    }
    // Another server has answered. The session continues when the right one is back.
    if (response.status === 421) throw new SyncApiError(421, await errorMessage(response));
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

  /** Never rejects. The user can sign out even if the server can't be reached. */
  async logout(): Promise<void> {
    await netFetch(
      `${this.#options.baseUrl}/v1/auth/logout`,
      jsonPost({ refreshToken: this.#tokens.refreshToken }),
    ).catch(() => {});
  }

  protected async read<Answer>(
    path: string,
    isAnswer?: (body: Record<string, unknown>) => boolean,
  ): Promise<Answer> {
    return this.#untilEnd(answerOf(await this.request(path), isAnswer));
  }

  /** Records are sent as base64, and a page of them can be long. */
  protected async readRecords<Page>(path: string, since: number): Promise<Page> {
    const response = await this.request(path, {}, false, undefined, [], fetchContent);
    const unpack = async () => {
      const answer = await gathered(response);
      return onRecords(answer.length, "unpack", answer, since);
    };
    const page = await this.#untilEnd(unpack());
    if (page) return page as Page;
    throw senseless(response);
  }

  protected async postRecords(
    path: string,
    records: Uint8Array[],
    members?: object,
    allow?: number[],
  ): Promise<Response> {
    const send = (url: string, { headers }: RequestInit, timeoutMs?: number) =>
      sendRecords(records, { url, headers: [...new Headers(headers)], members, timeoutMs });
    return this.request(path, { method: "POST" }, false, undefined, allow, send);
  }

  protected async list<Row>(path: string, name: string): Promise<Row[]> {
    const answer = await this.read<Record<string, Row[]>>(path, (body) =>
      Array.isArray(body[name]),
    );
    return answer[name]!;
  }
}
