import { CONSENT_CANCELLED, KEY_CHANGE_CANCELLED } from "../../shared/account.ts";

/** From errors in the host, only the message reaches the page. */
export function errorText(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure);
}

export function isCancellation(failure: unknown): boolean {
  return [CONSENT_CANCELLED, KEY_CHANGE_CANCELLED].includes(errorText(failure));
}
