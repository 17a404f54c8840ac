import { failureText } from "../../shared/failure-text.ts";

export const errorText: (error: unknown) => string = failureText;

export type OnError = (context: string, error: unknown) => void;

const NETWORK_TROUBLE: Record<string, string> = {
  ECONNREFUSED: "nothing answers there",
  ENOTFOUND: "there is no such address, or no network",
  EAI_AGAIN: "there is no network",
  ENETUNREACH: "there is no network",
  ECONNRESET: "the connection broke off",
  UND_ERR_SOCKET: "the connection broke off",
  ERR_SSL_WRONG_VERSION_NUMBER: "it doesn't take https",
};

/** Why a request got no answer, which the error of `fetch` itself doesn't say. */
export function networkErrorText(error: unknown): string {
  const { cause } = error as { cause?: { code?: string; message?: string } };
  return NETWORK_TROUBLE[cause?.code ?? ""] ?? (cause?.message || cause?.code || errorText(error));
}

/** After this failure, trying again won't help. */
export class PermanentError extends Error {
  readonly permanent = true;
}

/** After this failure, even a call that must not act twice may be repeated. */
export class RepeatableError extends Error {
  readonly mayRepeat = true;
}

/** There was no connection, so the request reached nobody and can be sent again. */
const NOT_CONNECTED =
  /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|UND_ERR_CONNECT_TIMEOUT)$/;

function mayRepeat(error: unknown): boolean {
  const failure = (error ?? {}) as Record<string, unknown>;
  if (failure.mayRepeat === true || NOT_CONNECTED.test(String(failure.code))) return true;
  return Boolean(failure.cause) && mayRepeat(failure.cause);
}

/**
 * The error when something failed that must not happen twice, such as a payment. It isn't tried
 * again, and its message says to check first.
 */
export function failureOfAction(error: unknown, name: string): unknown {
  if (isPermanent(error) || mayRepeat(error)) return error;
  return new PluginError(
    `${errorText(error)}; "${name}" may have acted all the same, so look before you try again`,
  );
}

/** A tool's refusal, with a message for the model or the user. */
export class PluginError extends PermanentError {}

/** Errors of any class can say that they are permanent. */
export function isPermanent(error: unknown): boolean {
  const { permanent, retryable } = (error ?? {}) as { permanent?: unknown; retryable?: unknown };
  return permanent === true || retryable === false;
}
