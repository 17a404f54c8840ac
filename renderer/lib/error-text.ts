import { CONSENT_CANCELLED, KEY_CHANGE_CANCELLED } from "../../shared/account.ts";

/** What a screen says of a failure: of a host's error only the message reaches the page. */
export function errorText(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure);
}

/** The user's own change of mind, which needs no words. */
export function isCancellation(failure: unknown): boolean {
  return [CONSENT_CANCELLED, KEY_CHANGE_CANCELLED].includes(errorText(failure));
}
