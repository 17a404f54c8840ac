// Signs out on this device. This only ends the session. The documents stay, and so does the vault
// key unless the user wants it forgotten.

import { syncFailureText, type ForgetKeyPreview } from "../../shared/account.ts";
import { settledWithin } from "../lib/async.ts";
import type { Account } from "./account.ts";
import {
  deleteVaultKeys,
  keepVaultKeys,
  type KeptVaultKeys,
  ownDeviceIds,
  readKeptVaultKeys,
} from "./kept-keys.ts";
import type { DeletionOutcome } from "../sync/client/transport.ts";
import type { AccountSession } from "./types.ts";
import { backfillSharingKey, holdsKeyElsewhere, withdrawKeyRequest } from "./vault.ts";

export interface SignOutOptions {
  /** Signs out even if changes haven't been sent, because this device may have been removed. */
  force?: boolean;
  /** Deletes everything that the account has on this device, for a computer that is given away. */
  forgetKey?: boolean;
  /** Forgets the key even if the server can't be asked to make its backup unreadable. */
  forgetBackupAnyway?: boolean;
  /** For a deleted account: forgets its key, and how far the open workspace was synced. */
  eraseLocalData?: boolean;
}

/** Leaving now could lose changes that no other device has. */
export class SyncPendingError extends Error {
  readonly code = "sync-pending";
  readonly pending: number;
  readonly lastError: string | null;

  constructor(pending: number, lastError: string | null) {
    const several = pending === 0 ? "some changes may have" : `${pending} changes have`;
    const changes = pending === 1 ? "1 change has" : several;
    const advice =
      lastError === null
        ? "Try again in a moment."
        : `Last attempt failed: ${syncFailureText(lastError)}`;
    super(`This device is still syncing — ${changes} not reached the server yet. ${advice}`);
    this.name = "SyncPendingError";
    this.pending = pending;
    this.lastError = lastError;
  }
}

/** How long the sign-out waits for each of two requests, which then go on in the background. */
const REQUEST_LIMIT_MS = 5000;

/** Changes that haven't been sent after this time count as not sent. */
const FLUSH_LIMIT_MS = 10_000;

const STILL_LOCKED = "they are in a locked workspace. Unlock it to send them.";

export async function signOut(
  account: Account,
  { force = false, eraseLocalData = false, ...options }: SignOutOptions,
): Promise<void> {
  const forgetKey = options.forgetKey === true || eraseLocalData;
  // Read first: another sign-out may end the session meanwhile.
  const { session, transport, binding } = account;
  withdrawKeyRequest(account);
  if (!force) {
    await account.noteLeaving();
    await flushBeforeSignOut(account, forgetKey);
  }
  const { credentials, wasOpenHere = () => true } = account.options;

  // The next sign-in uses the kept key again only if it belongs to the published one.
  const published = forgetKey || force ? Promise.resolve() : backfillSharingKey(account);
  await settledWithin(published, REQUEST_LIMIT_MS);
  if (forgetKey) {
    await account.cloudBackup?.forget({
      anyway: options.forgetBackupAnyway === true || eraseLocalData,
      deleteCloudBackup: eraseLocalData,
    });
  }
  // A computer on which nothing has opened yet may belong to somebody else, or go back to the shop.
  if (session?.vaultKeyHex && !forgetKey && wasOpenHere(session.home)) {
    await keepVaultKeys(credentials, session);
  }

  account.stopSyncing();
  const isGivenAway = session !== null && options.forgetKey === true;
  if (isGivenAway) await forgetAccount(account, session);
  else if (session && forgetKey) {
    await deleteVaultKeys(credentials, session.home);
  }
  if (transport) {
    // The log-out comes last, because it ends the session that the other requests need.
    const loggedOut = published
      .then(() => transport.clearPushToken())
      .catch(() => {})
      .then(() => transport.logout());
    await settledWithin(loggedOut, REQUEST_LIMIT_MS);
  }
  if (isGivenAway) return;
  try {
    await account.forgetSession();
    if (eraseLocalData) binding?.wipeSyncDb();
  } finally {
    account.changed();
  }
}

/** If the process ends after the first step, the next start completes the rest. */
async function forgetAccount(account: Account, session: AccountSession): Promise<void> {
  const { credentials, forgotten } = account.options;
  const others = forgotten?.folders().filter((home) => home !== session.home) ?? [];
  // Nothing may run between these two lines, or somebody could open the files again.
  forgotten?.begin(session.home);
  account.isForgotten = true;
  try {
    await account.forgetSession();
    await deleteVaultKeys(credentials, session.home);
    await forgotten?.deleteKeys();
  } finally {
    account.changed();
  }
  // Not awaited: whoever has pressed the button may have gone already.
  void forgetRest(account, others);
}

/**
 * Asks about the accounts whose files are still here. After a sign-out, one of them may be the user's
 * own, too: the server can give an account another id, and nothing here would show that.
 */
export async function forgetRest(account: Account, ids: string[]): Promise<void> {
  if (ids.length === 0) return;
  const { options } = account;
  const kept = await readKeptVaultKeys(options.credentials).catch((): KeptVaultKeys => ({}));
  const names = ids.map((id) => {
    const { confirmed, label } = { ...kept[id], ...options.ownerOf?.(id) };
    return confirmed ?? label ?? "somebody who has signed out";
  });
  const question = {
    title: "Delete the notes that are still on this computer?",
    text: `They were written by ${[...new Set(names)].join(" and ")}. If you give this computer away, delete them: whoever has it can read them. What is on no other computer is then gone for good. If you press “Cancel”, they stay.`,
    action: "Delete them",
    isLoss: true as const,
  };
  if (!(await options.confirm?.(question))) return;
  for (const id of ids) options.forgotten?.begin(id);
  if (!account.session) account.isForgotten = true;
  // If this fails, the next start completes it.
  await options.forgotten?.deleteKeys().catch((error) => account.onError("forget the rest", error));
  account.changed();
}

async function flushBeforeSignOut(account: Account, forgetKey: boolean): Promise<void> {
  const { engines, parked, rounds } = account;
  if (engines.all().length > 0) await settledWithin(rounds.syncAll(), FLUSH_LIMIT_MS);

  const statuses = engines.all().map(({ engine }) => engine.status());
  const waiting = statuses.filter((status) => status.pendingPush + status.pendingCollections > 0);
  const unsent = waiting.reduce(
    (sum, { pendingPush, pendingCollections }) => sum + pendingPush + pendingCollections,
    0,
  );
  const locked = parked.unsent();
  const failed = engines.openFailure ?? statuses.find(({ lastError }) => lastError)?.lastError;
  // What couldn't sync doesn't know all that is missing elsewhere, and would be deleted here.
  if (unsent + locked === 0 && !(forgetKey && failed)) return;
  const lastError = failed ?? null;
  throw new SyncPendingError(
    unsent + locked,
    locked === 0 || unsent > 0 ? lastError : STILL_LOCKED,
  );
}

/** What "Sign out and forget key" would leave behind. Never fails. */
export async function forgetKeyPreview(account: Account): Promise<ForgetKeyPreview> {
  let keyHolders: string[] | null = null;
  const reading = listKeyHolders(account).then(
    (names) => void (keyHolders = names),
    (error: unknown) => account.onError("forget-key preview", error),
  );
  await settledWithin(reading, REQUEST_LIMIT_MS);
  return {
    keyHolders,
    platformBackup: account.cloudBackup !== undefined,
  };
}

/** The names of other devices that could send the key back. */
async function listKeyHolders(account: Account): Promise<string[]> {
  const transport = account.requireTransport();
  const [devices, requests, own] = await Promise.all([
    transport.listDevices(),
    // If this fails, no device is known to be waiting for the key.
    account.session?.vaultKeyHex ? transport.listVaultKeyRequests().catch(() => []) : [],
    ownDeviceIds(account.options.credentials),
  ]);
  const isLater = (time: string | null) => time !== null && Date.parse(time) > account.now();
  // A device that was refused the key no longer waits for it, but doesn't have it either.
  const waiting = new Set([
    ...account.devicesWithoutKey,
    ...requests.filter((request) => isLater(request.expiresAt)).map(({ deviceId }) => deviceId),
  ]);
  return (
    devices
      .filter((device) => holdsKeyElsewhere(device) && !waiting.has(device.id))
      .filter((device) => !own.includes(device.id))
      // A device with another key never received what was written here.
      .filter((device) => !account.otherKeys.has(device.id))
      .filter((device) => isLater(device.refreshExpiresAt))
      .map((device) => device.name)
  );
}

/** Signs out only after the server has answered, because the deletion needs the session. */
export async function deleteAccount(account: Account): Promise<DeletionOutcome> {
  const { session } = account;
  const outcome = await account.requireTransport().deleteAccount();
  if (outcome.deleted) {
    await signOut(account, { force: true, eraseLocalData: true });
  } else if (session) {
    session.deletionScheduledAt = outcome.scheduledFor;
    await account.persistSession();
    account.changed();
  }
  return outcome;
}

export async function keepAccount(account: Account): Promise<void> {
  await account.requireTransport().keepAccount();
  if (account.session) {
    account.session.deletionScheduledAt = null;
    await account.persistSession();
  }
  account.changed();
}
