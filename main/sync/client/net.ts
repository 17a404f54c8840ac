// Sends requests to the account server. All have the same time limit, and errors say which host
// couldn't be reached and why.

import { isRecord } from "../../../shared/json.ts";
import { REFUSALS } from "../../../shared/refusals.ts";
import { withRetry } from "../../lib/retry.ts";
import type { Timers } from "../../lib/clock.ts";
import { isPermanent } from "../../lib/errors.ts";

export const REQUEST_TIMEOUT_MS = 20_000;
/** For every 16 bytes, a request gets another millisecond, because connections can be slow. */
const SLOWEST_BYTES_PER_MS = 16;
/** An answer that comes in drops could keep the user waiting for hours. */
const LONGEST_SILENCES = 10;
/** No normal answer is longer, and reading an endless one would keep the program busy. */
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;
/** For documents, with their pictures. */
const MAX_CONTENT_BYTES = 256 * 1024 * 1024;
const LONG_ANSWER_BYTES = 500_000;
/** These attempts take fifteen seconds in total. */
const DROP_RETRIES = { retries: 4, baseDelayMs: 1_000 };

export class SyncNetworkError extends Error {
  readonly code = "network";
  readonly kind: "timeout" | "unreachable";
  /** The host with its port; null if the address is invalid. */
  readonly host: string | null;

  constructor(
    kind: "timeout" | "unreachable",
    host: string | null,
    message: string,
    cause: unknown,
  ) {
    super(message, { cause });
    this.name = "SyncNetworkError";
    this.kind = kind;
    this.host = host;
  }
}

export class SyncApiError extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.name = "SyncApiError";
    this.status = status;
  }

  get retryable(): boolean {
    return this.status < 400 || this.status === 429 || this.status >= 500;
  }
}

/** Whether the server doesn't have what was asked for, or doesn't show it to this account. */
export function isMissing(error: unknown): boolean {
  return error instanceof SyncApiError && error.status === 404;
}

/** The changes were encrypted with an old key of a shared workspace. */
export class KeyRotatedError extends SyncApiError {
  readonly keyEpoch: number | null;

  constructor(keyEpoch: number | null, message: string) {
    super(409, message);
    this.name = "KeyRotatedError";
    this.keyEpoch = keyEpoch;
  }
}

/** Resolves with any status. The time limit starts again with each part of the answer, but not for ever. */
export async function netFetch(
  url: string,
  init: RequestInit,
  silenceMs = REQUEST_TIMEOUT_MS,
  maxBytes = MAX_ANSWER_BYTES,
): Promise<Response> {
  const { body } = init;
  const sentBytes = typeof body === "string" || body instanceof Uint8Array ? body.length : 0;
  const timeoutMs = silenceMs + sentBytes / SLOWEST_BYTES_PER_MS;
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), timeoutMs);
  const startedMs = performance.now();
  const signal = init.signal ? AbortSignal.any([limit.signal, init.signal]) : limit.signal;
  try {
    // With a redirect, tokens could be sent to another host.
    const response = await fetch(url, { ...init, signal, redirect: "manual" });
    if (!response.body) return response;

    const pieces: Uint8Array[] = [];
    let bytes = 0;
    for await (const piece of response.body as AsyncIterable<Uint8Array>) {
      timer.refresh();
      bytes += piece.length;
      const longestMs = LONGEST_SILENCES * timeoutMs + bytes / SLOWEST_BYTES_PER_MS;
      if (performance.now() - startedMs > longestMs) limit.abort();
      if (bytes > maxBytes) throw new Error("the answer is too large");
      pieces.push(piece);
    }
    const { status, statusText, headers } = response;
    // A long answer is read piece by piece.
    const whole = bytes > LONG_ANSWER_BYTES ? streamOf(pieces) : Buffer.concat(pieces);
    return new Response(whole, { status, statusText, headers });
  } catch (error) {
    throw networkError(url, error, limit.signal.aborted ? timeoutMs : null);
  } finally {
    clearTimeout(timer);
  }
}

export const fetchContent = (url: string, init: RequestInit, silenceMs?: number) =>
  netFetch(url, init, silenceMs, MAX_CONTENT_BYTES);

export function jsonPost(body: object): RequestInit {
  return {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  };
}

function streamOf(pieces: Uint8Array[]): ReadableStream {
  return new ReadableStream({
    start(stream) {
      for (const piece of pieces) stream.enqueue(piece);
      stream.close();
    },
  });
}

/** Repeats a request after a short loss of the connection, so that a long exchange can continue. */
export function throughDrops<T>(call: () => Promise<T>, timers?: Timers): Promise<T> {
  return withRetry(call, DROP_RETRIES, undefined, { timers });
}

/** For a question that is repeated for minutes: while the connection is lost, there is no answer yet. */
export function notYet(error: unknown): undefined {
  if (isPermanent(error)) throw error;
}

export function networkError(
  url: string,
  cause: unknown,
  timedOutAfterMs: number | null,
): SyncNetworkError {
  if (!URL.canParse(url)) {
    const message = `Missing or invalid server address (tried ${url}) — set it in Settings`;
    return new SyncNetworkError("unreachable", null, message, cause);
  }
  const { host } = new URL(url);
  if (timedOutAfterMs !== null) {
    const seconds = Math.round(timedOutAfterMs / 1000);
    const message = `${host} did not answer within ${seconds}s — it may be blocked or unreachable from this network.`;
    return new SyncNetworkError("timeout", host, message, cause);
  }
  const reason = causeCode(cause);
  const message = reason ? `Cannot reach ${host}: ${reason}` : `Cannot reach ${host}`;
  return new SyncNetworkError("unreachable", host, message, cause);
}

/** The most useful text in an error and its causes: the system's error code, or else a message. */
export function causeCode(error: unknown): string | undefined {
  const queue: unknown[] = [error];
  const seen = new Set<unknown>();
  let fallback: string | undefined;
  while (queue.length > 0 && seen.size < 8) {
    const failure = queue.shift();
    if (!(failure instanceof Error) || seen.has(failure)) continue;
    seen.add(failure);

    const { code } = failure as { code?: unknown };
    if (typeof code === "string" && code) return code;
    if (failure.message && failure.message !== "fetch failed") fallback ??= failure.message;
    if (failure.cause !== undefined) queue.push(failure.cause);
    const { errors } = failure as { errors?: unknown };
    if (Array.isArray(errors)) queue.push(...(errors as unknown[]));
  }
  return fallback;
}

export async function errorMessage(response: Response): Promise<string> {
  try {
    const body = (await response.json()) as { error?: { message?: unknown } } | null;
    const message = body?.error?.message;
    if (typeof message === "string" && REFUSALS.has(message)) return message;
  } catch {
    // The answer doesn't come from the account server.
  }
  return `HTTP ${response.status}`;
}

/**
 * Throws if the answer comes from a network that wants its own sign-in, such as that of a hotel. It
 * sends a web page or a redirect. If it answers with 401, that must not end the account's session.
 */
export function checkWhoAnswers({ ok, status, headers }: Response): void {
  const isPage = /^text\/html\b/i.test(headers.get("content-type") ?? "");
  const isRedirect = status >= 300 && status < 400;
  if (isRedirect || (isPage && (ok || status === 401))) {
    throw new SyncApiError(
      502,
      "A web page came in place of the account server's answer. Your Wi-Fi may want you to sign in to it first.",
    );
  }
}

/**
 * Reads an answer and checks its form: a proxy's page must never be read as "there is nothing". All
 * answers are read here, because other errors quote what they couldn't read, and people would see it.
 */
export async function answerOf<Answer>(
  response: Response,
  isAnswer: (body: Record<string, unknown>) => boolean = () => true,
): Promise<Answer> {
  try {
    const body: unknown = await response.json();
    if (isRecord(body) && isAnswer(body)) return body as Answer;
  } catch {
    // An answer that isn't JSON is treated in the same way.
  }
  throw senseless(response);
}

export function senseless({ status }: Response): SyncApiError {
  const message = "The account server's answer made no sense. Try again in a moment.";
  return new SyncApiError(status, message);
}

/** Whether a page continues the log. With any other, reading would skip records or never end. */
export function continuesLog(body: Record<string, unknown>, since: number): boolean {
  const { changes, latest, floor = 0 } = body;
  if (!isCount(latest) || !isCount(floor) || floor > latest || !Array.isArray(changes))
    return false;
  let reached = since;
  for (const { seq } of changes as { seq?: unknown }[]) {
    if (!isCount(seq) || seq <= reached || seq > latest) return false;
    reached = seq;
  }
  return true;
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export function hasTexts(body: Record<string, unknown>, ...names: string[]): boolean {
  return names.every((name) => typeof body[name] === "string" && body[name] !== "");
}
