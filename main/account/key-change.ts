// Asks the user before the account gets another key. Everything that is shared is tied to the
// present key, so all sharing ends with it. The question says so, and also how to avoid it.

import { KEY_CHANGE_CANCELLED } from "../../shared/account.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import { normalizeEmail } from "../../shared/sharing.ts";
import type { AccountContext } from "./context.ts";
import { EARLIER_KEY, hasNewerKey } from "./kept-keys.ts";
import {
  backfillSharingKey,
  hasVaultElsewhere,
  holdsKeyElsewhere,
  isSharing,
  publishedKeyOf,
} from "./vault.ts";

const SHARING_ENDS =
  "All sharing between you and other people then ends, on all your devices. To share again, you need new invites.";

const RESTORE: ActionRequest = {
  title: "Restore this backup?",
  text: `Your account’s key is not in this backup. If another computer of yours still has it, or a newer backup with a passphrase, press “Cancel” and use that: you then keep everything that is shared.\n\nIf you restore this one, your account gets another key. If a computer that you have removed has that key, too, it can then read what you write. ${SHARING_ENDS}`,
  action: "Restore anyway",
  isLoss: true,
};

/** The server could say that the account still has the backup's key, so the question above wouldn't come. */
const RESTORE_KEY: ActionRequest = {
  title: "Have you started fresh since this backup?",
  text: "If so, press “Cancel”, and take the key from another computer of yours, or from a newer backup. Whoever still has the earlier key could otherwise read what you write.",
  action: "No, restore it",
};

const USE_THIS_KEY: ActionRequest = {
  title: "Use this computer’s key?",
  text: `Another computer of yours has a newer key. If you have typed a code there, or started fresh, press “Cancel”, then “Take the other computer’s key” in the notice at the top: you then keep everything that is shared. If not, somebody else may have that key, so don’t take it.\n\nIf you go on, this computer’s key takes the place of the newer one. If a computer that you have removed has this key, too, it can then read what you write. ${SHARING_ENDS}`,
  action: "Use this key anyway",
  isLoss: true,
};

/** Asks even if nothing is shared, because the data in the account's logs would be lost. */
export async function askBeforeFreshStart(account: AccountContext): Promise<void> {
  if (!(await hasVaultElsewhere(account))) return;
  const remains = account.isKeyClosed
    ? "you keep only what is on this computer"
    : "your account begins empty here";
  // The server chooses the names of computers, and could write a code there.
  const isInUse = (await account.requireTransport().listDevices()).some(holdsKeyElsewhere);
  await ask(account, {
    title: "Start fresh?",
    text: `${isInUse ? IN_USE : ""}If you have a backup, press “Cancel”, then “Restore from a backup”: you then keep your notes and, if it has a passphrase, everything that is shared.\n\nIf you start fresh, ${remains}. ${SHARING_ENDS}`,
    action: "Start fresh anyway",
    isLoss: true,
  });
}

/** Somebody may have signed in with another person's address, and would end their sharing. */
const IN_USE =
  "This account is in use on another computer. Not yours? Press “Cancel”, then “Sign out”.\n\n";

/** For a key whose sending has failed: the server may have it, and could still hand it on. */
export const mayHaveArrived = (failure: string) =>
  `${failure} The key may have arrived all the same. If that computer isn’t to have it, sign out there and forget the key.`;

/**
 * Without a key in the backup, the account gets a new one, which only matters for sharing. Returns
 * whether the key takes the place of another one.
 */
export async function askBeforeRestoring(
  account: AccountContext,
  { vaultKey: backedUp, keySince = 0 }: { vaultKey?: string; keySince?: number },
): Promise<boolean> {
  const isEarlier = !!backedUp && hasNewerKey(account.options, backedUp, keySince);
  if (isEarlier) await ask(account, EARLIER_KEY);
  const isOther = isEarlier || (await hasOtherKey(account, backedUp));
  if (backedUp && !isOther) await ask(account, RESTORE_KEY);
  else if (backedUp || (isOther && (await isSharing(account.requireTransport())))) {
    await ask(account, RESTORE);
  }
  return isOther;
}

/** Others may use the account of the sender, or of a backup, and only the server says which one is here. */
export async function askBeforeTakingKey(account: AccountContext, sender?: string): Promise<void> {
  const { session } = account;
  if (!session || !isOtherAddress(sender, session.email)) return;
  await ask(account, {
    title: `Take the key of ${sender ?? "an account without an address"}?`,
    text: `You have signed in here as ${session.email ?? "somebody without an address"}. Whoever uses one of these two accounts can then read what is in both. Press “Cancel” unless both are yours alone.`,
    action: "Take the key",
  });
}

export async function askBeforeTakingOver(account: AccountContext): Promise<void> {
  const here = account.session?.email ?? "whoever has signed in here";
  await ask(account, {
    title: `Restore it into the account of ${here}?`,
    text: "This backup comes from another account, or yours had another key or address then. This is also so if yours was deleted, and you have signed in again. If you go on, whoever signs in with that address can read what is in the backup.",
    action: "Restore",
  });
}

/** A web page could put such a file among the downloads, with the name of a backup. */
export async function askBeforeReadable(account: AccountContext): Promise<void> {
  await ask(account, {
    title: "Import a backup without a passphrase?",
    text: "Anybody may have written this file, or changed it, and what is in it will count as yours. So go on only if you have made it yourself, and nobody else could get at it.",
    action: "Import",
  });
}

/** An account without an address is another one, too: only the server could say that it isn't. */
export function isOtherAddress(one?: string | null, other?: string | null): boolean {
  return !one || !other || normalizeEmail(one) !== normalizeEmail(other);
}

/** Returns whether this key takes the place of another one. Then it counts as new from now on. */
export async function askBeforeUsingKey(account: AccountContext, key: string): Promise<boolean> {
  if (!(await hasOtherKey(account, key))) return false;
  // The question mentions a notice, which appears after this call.
  await backfillSharingKey(account);
  await ask(account, USE_THIS_KEY);
  return true;
}

async function hasOtherKey(account: AccountContext, key?: string): Promise<boolean> {
  const { publicKey } = await account.requireTransport().getSharingKey();
  return publicKey !== null && publicKey !== (key && publishedKeyOf(key));
}

async function ask(account: AccountContext, question: ActionRequest): Promise<void> {
  const { session, options } = account;
  const isAgreed = (await options.confirm?.(question)) ?? true;
  if (!isAgreed || account.session !== session) throw new Error(KEY_CHANGE_CANCELLED);
}
