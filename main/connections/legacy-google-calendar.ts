// An earlier version used an outside calendar server, which stored its sign-in in plain files. This
// moves it into the keychain.

import { existsSync, readdirSync, readFileSync, rmdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { McpServerConfig } from "../../shared/connections.ts";
import type { CredentialStore } from "./credential-store.ts";
import { googleRefreshKey } from "./google-calendar-auth.ts";

const FOLDER = "google-calendar";
const TOKENS = /^(.+)-tokens\.json$/;
const PACKAGE = "@cocal/google-calendar-mcp";

/** Folders in which such files may be: the profile's own and those of its workspaces. */
export function findLegacyGoogleCalendarDirs(root: string): string[] {
  const accounts = foldersIn(join(root, "accounts"));
  return [
    root,
    ...[root, ...accounts].flatMap((base) => foldersIn(join(base, "workspaces"))),
  ].filter(
    (folder) =>
      foldersIn(folder).includes(join(folder, FOLDER)) &&
      readdirSync(join(folder, FOLDER)).some((name) => TOKENS.test(name)),
  );
}

function foldersIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map((entry) => join(folder, entry.name));
  } catch {
    return [];
  }
}

/**
 * Returns the ids of the connections whose sign-ins were moved. Without a keychain they are only
 * deleted, and the user has to sign in again.
 */
export async function adoptLegacyGoogleCalendarFiles(
  folder: string,
  store: CredentialStore,
): Promise<string[]> {
  const legacy = join(folder, FOLDER);
  if (!existsSync(legacy)) return [];
  const adopted: string[] = [];
  for (const name of readdirSync(legacy)) {
    const connectionId = TOKENS.exec(name)?.[1];
    if (!connectionId) continue;
    const token = legacyRefreshToken(join(legacy, name));
    const key = googleRefreshKey(connectionId);
    if (token && store.encryptsAtRest?.() !== false && (await store.get(key)) === undefined) {
      await store.set(key, token);
      adopted.push(connectionId);
    }
    rmSync(join(legacy, name), { force: true });
    rmSync(join(legacy, `${connectionId}-oauth.keys.json`), { force: true });
  }
  try {
    rmdirSync(legacy);
  } catch {
    // The folder contains something else too, so it stays.
  }
  return adopted;
}

function legacyRefreshToken(file: string): string | undefined {
  try {
    const stored = JSON.parse(readFileSync(file, "utf8")) as {
      refresh_token?: unknown;
      normal?: { refresh_token?: unknown };
    };
    const token = (stored.normal ?? stored).refresh_token;
    return typeof token === "string" && token ? token : undefined;
  } catch {
    return undefined;
  }
}

export function isLegacyGoogleCalendarConfig({ transport }: McpServerConfig): boolean {
  return (
    transport.type === "stdio" &&
    (transport.args ?? []).some((argument) => argument.startsWith(PACKAGE))
  );
}
