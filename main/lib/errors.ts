import { failureText } from "../../shared/failure-text.ts";

/** The message of whatever was thrown. */
export const errorText: (error: unknown) => string = failureText;

/** How background work reports a failure: where it happened, and the error. */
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

/** Why a request got no answer. The error of `fetch` itself doesn't say that. */
export function networkErrorText(error: unknown): string {
  const { cause } = error as { cause?: { code?: string; message?: string } };
  return NETWORK_TROUBLE[cause?.code ?? ""] ?? (cause?.message || cause?.code || errorText(error));
}

/** A failure for which trying again won't help. */
export class PermanentError extends Error {
  readonly permanent = true;
}

/** After this failure the same call may be repeated, even if it must not act twice. */
export class RepeatableError extends Error {
  readonly mayRepeat = true;
}

/** With these errors there was no connection. The request reached nobody and can be sent again. */
const UNHEARD =
  /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|UND_ERR_CONNECT_TIMEOUT)$/;

function mayRepeat(error: unknown): boolean {
  const failure = (error ?? {}) as Record<string, unknown>;
  if (failure.mayRepeat === true || UNHEARD.test(String(failure.code))) return true;
  return Boolean(failure.cause) && mayRepeat(failure.cause);
}

/**
 * The error when something failed that must not happen twice, such as sending a message or a
 * payment. It isn't tried again automatically, and its message says to check first.
 */
export function failureOfAction(error: unknown, name: string): unknown {
  if (isPermanent(error) || mayRepeat(error)) return error;
  return new PluginError(
    `${errorText(error)}; "${name}" may have acted all the same, so look before you try again`,
  );
}

/** A tool's refusal, with a message for the model or the user. It isn't tried again. */
export class PluginError extends PermanentError {}

/** Whether the error says that it is permanent, whatever its class. */
export function isPermanent(error: unknown): boolean {
  const { permanent, retryable } = (error ?? {}) as { permanent?: unknown; retryable?: unknown };
  return permanent === true || retryable === false;
}
