/*
 * Sorts a sign-in error by the words in its text: signs of a connection problem give one fixed
 * offline message, and other errors keep their own text.
 */
import { errorText } from "../lib/error-text.ts";

export interface SignInFailure {
  kind: "offline" | "other";
  message: string;
}

const OFFLINE_WORDS = /network|fetch|internet|offline|timed out|timeout/i;
const OFFLINE_MESSAGE =
  "You're offline. Signing in needs a connection — everything else works offline once this device is set up.";

export function signInFailure(error: unknown): SignInFailure {
  const message = errorText(error);
  return OFFLINE_WORDS.test(message)
    ? { kind: "offline", message: OFFLINE_MESSAGE }
    : { kind: "other", message };
}
