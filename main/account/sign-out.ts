// Leaving an account on this device. It ends the session and nothing else: the documents
// stay, and the vault key stays among the kept ones unless the user wants it forgotten.

import type { ForgetKeyPreview } from "../../shared/account.ts";
import { settledWithin } from "../lib/async.ts";
import { systemClock } from "../lib/clock.ts";
import type { AccountContext } from "./context.ts";
import { forgetKeptVaultKeys, keepVaultKey, readKeptVaultKeys } from "./kept-keys.ts";
import { backfillSharingKey, holdsKeyElsewhere } from "./vault.ts";

export interface SignOutOptions {
  /** Leave without a last word with the server: this device may have been removed. */
  force?: boolean;
  forgetKey?: boolean;
}

/**
 * How long a silent server may hold up the leaving, at each of the two points where it is
 * asked something. What it was told still goes out behind the user's back.
 */
const PATIENCE_MS = 5000;

export async function signOut(
  account: AccountContext,
  { force = false, forgetKey = false }: SignOutOptions,
): Promise<void> {
  const { session, transport } = account;
  const { credentials } = account.options;

  // The kept key is matched against the published one at the next sign-in.
  const published = forgetKey || force ? Promise.resolve() : backfillSharingKey(account);
  await settledWithin(published, PATIENCE_MS);
  if (session && forgetKey) await forgetKeptVaultKeys(credentials, session.accountId);
  else if (session?.vaultKeyHex) await keepVaultKey(credentials, session, session.vaultKeyHex);

  if (transport) {
    // In this order: the log-out ends the session that the rest needs.
    const farewell = published
      .then(() => transport.clearPushToken())
      .catch(() => {})
      .then(() => transport.logout());
    await settledWithin(farewell, PATIENCE_MS);
  }
  try {
    await account.forgetSession();
  } finally {
    account.changed();
  }
}

/** What "Sign out and forget key" would leave behind. Never fails. */
export async function forgetKeyPreview(
  account: AccountContext,
  now = systemClock,
): Promise<ForgetKeyPreview> {
  const kept = await readKeptVaultKeys(account.options.credentials).catch(() => ({}));
  const others = Object.keys(kept).filter((id) => id !== account.session?.accountId);
  let keyHolders: string[] | null = null;
  try {
    keyHolders = await listKeyHolders(account, now());
  } catch (error) {
    account.onError("forget-key preview", error);
  }
  return { keyHolders, otherAccountsKept: others.length, platformBackup: false };
}

/** The other devices that could hand the key back. */
async function listKeyHolders(account: AccountContext, nowMs: number): Promise<string[]> {
  const transport = account.requireTransport();
  const [devices, requests] = await Promise.all([
    transport.listDevices(),
    // Without the requests nobody is known to be waiting for the key.
    account.session?.vaultKeyHex ? transport.listVaultKeyRequests().catch(() => []) : [],
  ]);
  const isLater = (time: string | null) => time !== null && Date.parse(time) > nowMs;
  const waiting = new Set(
    requests.filter((request) => isLater(request.expiresAt)).map((request) => request.deviceId),
  );
  return devices
    .filter((device) => holdsKeyElsewhere(device) && !waiting.has(device.id))
    .filter((device) => isLater(device.refreshExpiresAt))
    .map((device) => device.name);
}

/** Calls a booked deletion off. */
export async function keepAccount(account: AccountContext): Promise<void> {
  await account.requireTransport().keepAccount();
  if (account.session) {
    account.session.deletionScheduledAt = null;
    await account.persistSession();
  }
  account.changed();
}
