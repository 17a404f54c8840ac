// What the account screen says before somebody leaves this computer, and of what it knows.

import {
  syncFailureText,
  type AccountSyncStatus,
  type ForgetKeyPreview,
} from "../../shared/account.ts";
import { timeOfDay } from "../lib/time-labels.ts";

/** Signing out for good, or taking this device off the account: both forget its key. */
export type ForgetKeyAction = "forget" | "remove";

export interface Warning {
  title: string;
  message: string;
}

/** What forgetting the key costs, by who else could give it back. */
export function forgetKeyWarning(
  device: string,
  { keyHolders, otherAccountsKept }: ForgetKeyPreview,
  action: ForgetKeyAction = "forget",
): Warning {
  const isRemoval = action === "remove";
  const others = otherKeysText(device, otherAccountsKept);
  if (keyHolders?.length) {
    return {
      title: isRemoval ? `Remove this ${device}?` : `Forget this ${device}'s key?`,
      message: `You'll be signed out, and this ${device} won't keep the key that unlocks your data. To sign in here again, approve it from ${quotedNames(keyHolders, "or")}.${others}`,
    };
  }

  const lost =
    "Your synced data can't be read again, and shared workspaces you've joined stop syncing until their owner invites you again — signing back in means starting fresh.\n\nAdd another device or export a backup first if you might want this data.";
  if (!keyHolders) {
    const doing = isRemoval ? "removing" : "forgetting it on";
    return {
      title: "Couldn't check your other devices",
      message: `The server couldn't be reached to see whether another device has your key. If none does, ${doing} this ${device} means nothing can bring it back. ${lost}${others}`,
    };
  }
  const opening = isRemoval
    ? `Removing this ${device} forgets its key, and`
    : `If this ${device} forgets it,`;
  return {
    title: "No other device has your key",
    message: `${opening} nothing can bring it back. ${lost}${others}`,
  };
}

function otherKeysText(device: string, count: number): string {
  if (count <= 0) return "";
  const who =
    count === 1
      ? "A key another account kept when it signed out here stays"
      : `Keys ${count} other accounts kept when they signed out here stay`;
  return `\n\n${who} on this ${device}. To remove one, sign in as that account and forget its key too.`;
}

/** “A”, “B” or “C”. */
export function quotedNames(names: readonly string[], link: "and" | "or"): string {
  const quoted = names.map((name) => `“${name.trim() ? name : "Unnamed device"}”`);
  const last = quoted.pop();
  return quoted.length ? `${quoted.join(", ")} ${link} ${last}` : `${last}`;
}

/** What becomes of changes that nobody else has, when the user leaves without them. */
export function unsyncedSignOutMessage(
  device: string,
  pending: number,
  forgetKey: boolean,
): string {
  const isOne = pending === 1;
  const held = `${pending} change${isOne ? "" : "s"} on this ${device} ${isOne ? "has" : "have"} not reached the server.`;
  const them = isOne ? "it" : "them";
  if (forgetKey) {
    return `${held} Forgetting the key deletes what reads ${them}, so ${isOne ? "it is" : "they are"} lost — nowhere else has a copy.`;
  }
  const stays = isOne ? "It stays here and goes" : "They stay here and go";
  return `${held} ${stays} up the next time you sign in on this ${device} — nowhere else has ${them} yet.`;
}

export function signOutChoicesHint(device: string): string {
  return `Signing out keeps your key on this ${device}, so signing back in here needs nothing else. Choose “Sign out and forget key” only for a ${device} you're giving away.`;
}

/** The day as the user writes it; an unreadable date stays as it came. */
export function deletionDate(when: string): string {
  const ms = Date.parse(when);
  if (Number.isNaN(ms)) return when;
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

/** "+1 (555) 010-0199"; numbers of other countries stay as they are. */
export function formatE164(number: string): string {
  return number.replace(/^\+1(\d{3})(\d{3})(\d{4})$/, "+1 ($1) $2-$3");
}
