// The account's devices, and the identities that sign in to it.

import type { AccountIdentities, DeviceInfo } from "../../shared/account.ts";
import { addressOf } from "../../shared/text.ts";
import type { DeviceRow, IdentitiesRow } from "../sync/client/transport.ts";
import type { Account } from "./account.ts";

/** The server removes a device that hasn't connected for this long. */
const DEVICE_RETENTION_MS = 30 * 24 * 60 * 60 * 1000;

export async function listDevices(account: Account): Promise<DeviceInfo[]> {
  const devices = await account.requireTransport().listDevices();
  return devices.map((device) => {
    return { ...device, isCurrent: device.current, expiresAt: expiryOf(device) };
  });
}

function expiryOf({ lastSeenAt, enrolledAt, refreshExpiresAt }: DeviceRow): string {
  const times = [
    Date.parse(lastSeenAt ?? enrolledAt) + DEVICE_RETENTION_MS,
    Date.parse(refreshExpiresAt ?? ""),
  ].filter((time) => !Number.isNaN(time));
  return times.length > 0 ? new Date(Math.min(...times)).toISOString() : enrolledAt;
}

export async function renameDevice(
  account: Account,
  deviceId: string,
  name: string,
): Promise<void> {
  await account.requireTransport().renameDevice(deviceId, name);
  void account.devices.refresh();
  account.changed();
}

export async function removeDevice(account: Account, deviceId: string): Promise<void> {
  await account.requireTransport().removeDevice(deviceId);
  void account.devices.refresh();
  account.changed();
}

/**
 * The transport is that of the session in which this began, and ends with it. Whose the notes on this computer
 * are stays as it was: only the server says whether the other address is now one of this account.
 */
export async function linkGoogle(
  account: Account,
  idToken: string | Promise<string>,
): Promise<AccountIdentities> {
  const transport = account.requireTransport();
  return identitiesOf(await transport.linkGoogle(await idToken));
}

export async function readIdentities(account: Account): Promise<AccountIdentities> {
  return identitiesOf((await account.requireTransport().me()).identities);
}

export async function refreshAccount(account: Account): Promise<void> {
  const { session, transport } = account;
  if (!session || !transport) return;
  // The server also names an address. It could be that of somebody else.
  const { deletionScheduledAt = null } = await transport.me();
  const isNews = deletionScheduledAt !== (session.deletionScheduledAt ?? null);
  if (account.session !== session || !isNews) return;
  session.deletionScheduledAt = deletionScheduledAt;
  await account.persistSession();
  account.changed();
}

function identitiesOf({ googleEmail, phone }: IdentitiesRow = {}): AccountIdentities {
  const isNumber = /^\+\d{1,15}$/.test(phone ?? "");
  return { googleEmail: addressOf(googleEmail), phone: isNumber ? phone! : null };
}
