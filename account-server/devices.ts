// An account's devices and their sessions.

import { randomUUID } from "node:crypto";
import {
  DAY_MS,
  isoTime,
  MINUTE_MS,
  notFound,
  openRoute,
  Refusal,
  route,
  textOf,
  type Caller,
  type Route,
  type ServerContext,
} from "./routes.ts";
import { accessToken, readAccessToken, readRefreshToken, refreshToken } from "./tokens.ts";

const SESSION_DAYS = 30;

interface DeviceRow {
  id: string;
  account: string;
  name: string;
  enrolled_at: string;
  last_seen_at: string | null;
  refresh_gen: number;
  refresh_expires_at: string | null;
}

export interface NewDevice {
  account: string;
  deviceName: string;
  devicePublicKey: string;
  installId: string;
}

/**
 * Adds a device and begins its session. An earlier device of the same installation is removed: it
 * is this very computer, and would count as another one that has the account's key.
 */
export function enrolDevice(server: ServerContext, device: NewDevice): Record<string, unknown> {
  const { store, now } = server;
  const older = store.one<DeviceRow>`SELECT * FROM devices
    WHERE account = ${device.account} AND install_id = ${device.installId}`;
  if (older) removeDevice(server, older.id);

  const id = randomUUID();
  store.run`INSERT INTO devices VALUES (${id}, ${device.account}, ${device.installId},
    ${device.deviceName}, ${device.devicePublicKey}, ${isoTime(now())}, NULL, 1,
    ${isoTime(now() + SESSION_DAYS * DAY_MS)})`;
  server.notify({ account: device.account, device: id }, { type: "devices-changed" });
  return { accountId: device.account, deviceId: id, ...tokensOf(server, id) };
}

export function readDeviceIntroduction(body: Record<string, unknown>): Omit<NewDevice, "account"> {
  return {
    deviceName: textOf(body, "deviceName"),
    devicePublicKey: textOf(body, "devicePublicKey"),
    installId: textOf(body, "installId"),
  };
}

export function callerOf({ store, now }: ServerContext, token: string): Caller | undefined {
  const claim = readAccessToken(store.secret, token);
  if (!claim || claim.expiresMs <= now()) return undefined;
  const device = store.one<DeviceRow>`SELECT * FROM devices
    WHERE id = ${claim.device} AND refresh_expires_at IS NOT NULL`;
  if (!device) return undefined;

  if (!device.last_seen_at || Date.parse(device.last_seen_at) <= now() - MINUTE_MS) {
    store.run`UPDATE devices SET last_seen_at = ${isoTime(now())} WHERE id = ${device.id}`;
  }
  return { account: device.account, device: device.id };
}

/** Removes devices that haven't been here for as long as a session can last. */
export function dropSilentDevices(server: ServerContext): void {
  const silent = server.store.all<{ id: string }>`SELECT id FROM devices
    WHERE coalesce(last_seen_at, enrolled_at) < ${isoTime(server.now() - SESSION_DAYS * DAY_MS)}`;
  for (const { id } of silent) removeDevice(server, id);
}

export function deviceRoutes(server: ServerContext): Route[] {
  const { store, now } = server;

  return [
    openRoute("POST", "/v1/auth/refresh", ({ body }) => {
      const claim = readRefreshToken(store.secret, textOf(body, "refreshToken"));
      // Another server had this address. By signing in again here, people would get a new account.
      if (!claim) {
        throw new Refusal(
          421,
          "This is not the account server you signed in at. Start that one instead. If it is gone for good, sign out and in again.",
          "another_server",
        );
      }
      const device = store.one<DeviceRow>`SELECT * FROM devices
        WHERE id = ${claim.device} AND refresh_expires_at > ${isoTime(now())}`;
      // The last answer may have got lost, so the token before it is accepted too. So is a later
      // one than the stored generation: then this server was restored from a backup.
      if (!device || device.refresh_gen - claim.generation > 1) {
        throw new Refusal(401, "This device is signed out.", "signed_out");
      }
      store.run`UPDATE devices SET refresh_gen = ${claim.generation + 1},
        refresh_expires_at = ${isoTime(now() + SESSION_DAYS * DAY_MS)} WHERE id = ${device.id}`;
      return tokensOf(server, device.id);
    }),

    // The device stays listed: it still keeps its vault key.
    openRoute("POST", "/v1/auth/logout", ({ body }) => {
      const claim = readRefreshToken(store.secret, textOf(body, "refreshToken"));
      if (!claim) return;
      const device = store.one<DeviceRow>`SELECT * FROM devices
        WHERE id = ${claim.device} AND refresh_gen - ${claim.generation} <= 1`;
      if (!device) return;
      store.run`UPDATE devices SET refresh_expires_at = NULL WHERE id = ${device.id}`;
      server.disconnect(device.id);
      server.notify({ account: device.account, device: device.id }, { type: "devices-changed" });
    }),

    route("GET", "/v1/auth/devices", ({ account, device }) => {
      dropSilentDevices(server);
      const rows = store.all<DeviceRow>`SELECT * FROM devices
        WHERE account = ${account} ORDER BY enrolled_at, rowid`;
      return {
        devices: rows.map((row) => ({
          id: row.id,
          name: row.name,
          kind: "device",
          current: row.id === device,
          lastSeenAt: row.last_seen_at,
          enrolledAt: row.enrolled_at,
          refreshExpiresAt: row.refresh_expires_at,
        })),
      };
    }),

    route("PATCH", "/v1/auth/devices/:id", ({ account, device, params, body }) => {
      const renamed = store.run`UPDATE devices SET name = ${textOf(body, "name")}
        WHERE id = ${params.id!} AND account = ${account}`;
      if (renamed === 0) throw notFound();
      server.notify({ account, device }, { type: "devices-changed" });
    }),

    route("DELETE", "/v1/auth/devices/:id", ({ account, device, params }) => {
      const row = store.one`SELECT 1 FROM devices
        WHERE id = ${params.id!} AND account = ${account}`;
      if (!row) throw notFound();
      removeDevice(server, params.id!);
      server.notify({ account, device }, { type: "devices-changed" });
    }),
  ];
}

function removeDevice(server: ServerContext, id: string): void {
  const { store } = server;
  // Devices that it has approved and that haven't joined yet can't join any more.
  store.run`UPDATE pairings SET status = 'cancelled', sealed_payload = NULL, grant_token = NULL
    WHERE status <> 'completed'
      AND id IN (SELECT pairing FROM pairing_devices WHERE device = ${id})`;
  store.run`UPDATE vault_requests SET status = 'denied', sealed_payload = NULL
    WHERE status = 'approved' AND approved_by = ${id}`;
  store.run`DELETE FROM devices WHERE id = ${id}`;
  server.disconnect(id);
}

function tokensOf({ store, now, accessTtlMs }: ServerContext, id: string): Record<string, string> {
  const device = store.one<DeviceRow>`SELECT * FROM devices WHERE id = ${id}`!;
  const expiresMs = now() + accessTtlMs;
  return {
    accessToken: accessToken(store.secret, { device: id, expiresMs }),
    accessExpiresAt: isoTime(expiresMs),
    refreshToken: refreshToken(store.secret, { device: id, generation: device.refresh_gen }),
    refreshExpiresAt: device.refresh_expires_at!,
  };
}
