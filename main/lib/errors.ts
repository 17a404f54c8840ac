import { failureText } from "../../shared/failure-text.ts";

/** The message of whatever was thrown. */
export const errorText: (error: unknown) => string = failureText;

/** How background work reports a failure: where it happened, and what. */
export type OnError = (context: string, error: unknown) => void;

/** Why a request got no answer. The message of `fetch` itself never tells. */
export function networkErrorText(error: unknown): string {
  const { cause } = error as { cause?: { code?: string; message?: string } };
  return cause?.message || cause?.code || errorText(error);
}

/** A failure that trying again cannot cure. */
export class PermanentError extends Error {
  readonly permanent = true;
}

/** A tool's refusal, in words for the model or the user. Never retried. */
export class PluginError extends PermanentError {}

/** True for any thrown object that says so, whatever its class. */
export function isPermanent(error: unknown): boolean {
  const { permanent, retryable } = (error ?? {}) as { permanent?: unknown; retryable?: unknown };
  return permanent === true || retryable === false;
}
