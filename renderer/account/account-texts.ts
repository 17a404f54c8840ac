import {
  syncFailureText,
  type AccountSyncStatus,
  type ForgetKeyPreview,
} from "../../shared/account.ts";
import { timeOfDay } from "../lib/time-labels.ts";

/** Both do the same. Only the text on the button differs. */
export type ForgetKeyAction = "forget" | "remove";

export interface Warning {
  title: string;
  message: string;
}

/** Everything is deleted from this device, so the question says where else it still exists. */
export function forgetKeyWarning({
  keyHolders,
  hasOtherKey,
}: ForgetKeyPreview & { hasOtherKey: boolean }): Warning {
  return {
    title: `Delete everything of this account from this computer?`,
    message: `${whereElse(keyHolders, hasOtherKey)}\n\nConversations with the assistant, scheduled jobs and your connections are only on this computer, and are deleted in any case.`,
  };
}

function whereElse(keyHolders: string[] | null, hasOtherKey: boolean): string {
  // The server only knows which devices are signed in, not which of them have the key.
  const elsewhere = keyHolders?.length
    ? `Your notes, to-dos and calendars should also be on ${quotedNames(keyHolders)}. Check that they open there: a computer that never got your key has none of them.`
    : "";
  if (hasOtherKey) {
    return `${elsewhere} Another computer of yours has a different key, so what you wrote here is not there. To keep it, press “Cancel” and do what the notice at the top says first.`.trim();
  }
  if (elsewhere) return elsewhere;
  if (keyHolders) {
    return "Your notes, to-dos and calendars are nowhere else. Export a backup first, or they are gone for good.";
  }
  return "The server can’t be reached to see whether your notes, to-dos and calendars are anywhere else. If they are not, they are gone for good. Export a backup first.";
}

/** The names in quotes: “A”, “B” and “C”. */
export function quotedNames(names: readonly string[]): string {
  const quoted = names.map((name) => `“${name.trim() ? name : "Unnamed device"}”`);
  const last = quoted.pop();
  return quoted.length ? `${quoted.join(", ")} and ${last}` : `${last}`;
}

/** What happens to changes that are only on this device if the user signs out anyway. */
export function unsyncedSignOutMessage(pending: number, forgetKey: boolean): string {
  const isOne = pending === 1;
  const changes = pending === 0 ? "Some changes" : `${pending} change${isOne ? "" : "s"}`;
  const have = pending === 0 ? "may have" : isOne ? "has" : "have";
  const unsent = `${changes} on this computer ${have} not reached the server.`;
  const them = isOne ? "it" : "them";
  if (forgetKey) {
    return `${unsent} ${isOne ? "It is" : "They are"} deleted with everything else here, and no other device has ${them}.`;
  }
  const stays = isOne ? "It stays here and goes" : "They stay here and go";
  return `${unsent} ${stays} up the next time you sign in on this computer — nowhere else has ${them} yet.`;
}

/** The date in the user's language. The server could send a sentence in its place. */
export function deletionDate(when: string): string {
  const ms = Date.parse(when);
  // The server could show a code as the year.
  if (!(ms < Date.parse("9999-12-31"))) return "an unknown date";
  return new Date(ms).toLocaleDateString(undefined, {
    year: "numeric",
    month: "long",
    day: "numeric",
  });
}

export function syncLine(sync: AccountSyncStatus | null): string {
  if (!sync) return "Not running";
  const { lastError, lastSyncAt, pendingPush } = sync;
  if (lastError) return `Error: ${syncFailureText(lastError)}`;
  if (!lastSyncAt) return "Waiting for first sync…";
  const pending = pendingPush > 0 ? ` — ${pendingPush} pending` : "";
  return `Last synced ${timeOfDay(Date.parse(lastSyncAt))}${pending}`;
}

/** A telephone number such as "+1 (555) 010-0199". Numbers of other countries stay as they are. */
export function formatE164(number: string): string {
  return number.replace(/^\+1(\d{3})(\d{3})(\d{4})$/, "+1 ($1) $2-$3");
}
