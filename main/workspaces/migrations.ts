// Converts profiles of earlier versions. If a step is interrupted, the old files are still there, and
// the next start repeats it.

import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { recordOf } from "../../shared/json.ts";
import { errorText } from "../lib/errors.ts";
import { isSafeId, readJson, writeJson } from "../lib/files.ts";

const MIGRATE_FILES = [
  "documents.db",
  "tasks.db",
  "search.db",
  "sync.db",
  "settings.json",
  "mcp.json",
  "mcp-credentials.json",
  "spotlight.json",
];
const DB_SUFFIXES = ["", "-wal", "-shm"];
const MIGRATE_DIRS = ["google-calendar"];
/** The search index is created again from the documents. */
const REBUILT = ["search.db", "search.db-wal", "search.db-shm"];

export const REGISTRY_FILE = "workspaces.json";
/** The version of a list that belongs to one account. */
const V2_VERSION = 2;

const SESSION_ID = "account.session";
/** Marks that the old session was already moved. */
const SESSION_TAKEN_ID = "account.session.taken";
const DEVICE_CREDENTIALS_FILE = "device-install.json";
const WORKSPACE_CREDENTIALS_FILE = "mcp-credentials.json";
const WORKSPACE_KEYS_FILE = "workspace-keys.json";

type JsonRecord = Record<string, unknown>;

interface OldRegistry {
  version?: unknown;
  activeId?: unknown;
  workspaces: (JsonRecord & { id: string; accountId?: unknown })[];
}

/**
 * Before there were workspaces, all files were in one folder. This moves them into the default
 * workspace. The list of workspaces is written last, and shows that the move is complete.
 */
export function adoptFlatFiles(root: string, writeRegistry: () => void): void {
  const registry = join(root, REGISTRY_FILE);
  if (existsSync(registry) || existsSync(`${registry}.bak`)) return;

  const target = join(root, "workspaces", "default");
  const files = MIGRATE_FILES.flatMap((name) => DB_SUFFIXES.map((suffix) => name + suffix));
  const moves = [...files, ...MIGRATE_DIRS].filter((name) => existsSync(join(root, name)));
  mkdirSync(target, { recursive: true });

  const moved: string[] = [];
  try {
    for (const name of moves) {
      renameSync(join(root, name), join(target, name));
      moved.push(name);
    }
  } catch (error) {
    for (const name of moved.reverse()) {
      try {
        renameSync(join(target, name), join(root, name));
      } catch {
        // The next start continues with the files that are left.
      }
    }
    throw new Error(`workspace migration failed, profile left in place: ${errorText(error)}`, {
      cause: error,
    });
  }
  writeRegistry();
}

/** Older profiles have one list of workspaces for all accounts. This makes one for each account. */
export function migrateToAccountScoped(root: string): void {
  migrateSessionToDevice(root);
  const registryFile = join(root, REGISTRY_FILE);
  deleteCopied(root, readRegistry(`${registryFile}.v1`));
  const registry = readRegistry(registryFile);
  if (!registry || registry.workspaces.length === 0) return;
  if (typeof registry.version === "number" && registry.version >= V2_VERSION) return;

  const accounts = new Map<string, OldRegistry["workspaces"]>();
  for (const { accountId, ...workspace } of registry.workspaces) {
    if (!isSafeId(accountId) || !isSafeId(workspace.id)) continue;
    accounts.set(accountId, [...(accounts.get(accountId) ?? []), workspace]);
  }
  if (accounts.size === 0) return;

  for (const [accountId, workspaces] of accounts) {
    const accountRoot = join(root, "accounts", accountId);
    // The list is written last, so this account is complete.
    if (existsSync(join(accountRoot, REGISTRY_FILE))) continue;
    mkdirSync(join(accountRoot, "workspaces"), { recursive: true });
    refileRememberedKeys(
      root,
      accountId,
      workspaces.map(({ id }) => id),
    );
    for (const { id } of workspaces) {
      moveWorkspace(join(root, "workspaces", id), join(accountRoot, "workspaces", id));
    }
    const keepsActive = workspaces.some(({ id }) => id === registry.activeId);
    writeJson(join(accountRoot, REGISTRY_FILE), {
      version: V2_VERSION,
      activeId: keepsActive ? registry.activeId : workspaces[0]!.id,
      workspaces,
    });
  }
  // Its names would outlast the accounts. What belongs to none stays, with the list.
  const isEmpty = registry.workspaces.every(({ accountId }) => isSafeId(accountId));
  if (isEmpty) rmSync(registryFile);
  else renameSync(registryFile, `${registryFile}.v1`);
}

/** Earlier versions copied the workspaces, and left the old ones there. */
function deleteCopied(root: string, old: OldRegistry | undefined): void {
  for (const { id, accountId } of old?.workspaces ?? []) {
    if (!isSafeId(id) || !isSafeId(accountId)) continue;
    const isCopied = existsSync(join(root, "accounts", accountId, "workspaces", id));
    if (isCopied) rmSync(join(root, "workspaces", id), { recursive: true, force: true });
  }
}

/**
 * The session was once stored with the secrets of a workspace, and now belongs to the device. This
 * copies it only once. The old copy stays, and must not sign in a user who has signed out.
 */
function migrateSessionToDevice(root: string): void {
  const deviceFile = join(root, DEVICE_CREDENTIALS_FILE);
  const registryFile = join(root, REGISTRY_FILE);
  const registry = readRegistry(registryFile) ?? readRegistry(`${registryFile}.v1`);
  const ids = (registry?.workspaces ?? []).map(({ id }) => id).filter(isSafeId);
  if (ids.length === 0) return;

  // This file also contains keys. If it is damaged, `readJson` sets it aside.
  const device = recordOf(readJson(deviceFile));
  if (device[SESSION_TAKEN_ID] !== undefined) return;
  const take = (session: unknown) =>
    writeJson(
      deviceFile,
      { ...device, [SESSION_ID]: session, [SESSION_TAKEN_ID]: { enc: false, value: "" } },
      { mode: 0o600 },
    );
  if (device[SESSION_ID] !== undefined) return take(device[SESSION_ID]);

  const isActive = (id: string) => id === registry?.activeId;
  for (const id of [...ids.filter(isActive), ...ids.filter((other) => !isActive(other))]) {
    const file = join(root, "workspaces", id, WORKSPACE_CREDENTIALS_FILE);
    const session = readRecord(file)[SESSION_ID];
    if (session === undefined) continue;

    take(session);
    if (readRecord(deviceFile)[SESSION_ID] === undefined) {
      throw new Error(
        "session migration aborted: the session did not survive the copy; the legacy copy was not touched",
      );
    }
    return;
  }
}

/** The ids of remembered keys now contain the account. */
function refileRememberedKeys(root: string, accountId: string, workspaceIds: string[]): void {
  const file = join(root, WORKSPACE_KEYS_FILE);
  const keys = readRecord(file);
  const refiled: JsonRecord = {};
  for (const id of workspaceIds) {
    const entry = keys[`workspace.${id}.key`];
    if (entry !== undefined) refiled[`workspace.${accountId}.${id}.key`] = entry;
  }
  if (Object.keys(refiled).length === 0) return;

  writeJson(file, { ...refiled, ...keys }, { mode: 0o600 });
  const written = readRecord(file);
  const lost = workspaceIds.find((id) => {
    const name = `workspace.${accountId}.${id}.key`;
    return name in refiled && written[name] === undefined;
  });
  if (lost !== undefined) {
    throw new Error(
      `workspace migration aborted: remembered key for ${lost} did not survive the copy; profile left in place`,
    );
  }
}

/**
 * A copy would stay readable after the workspace has got a password, or after the user has forgotten
 * the key. Earlier versions have made one, which may be incomplete.
 */
function moveWorkspace(from: string, to: string): void {
  if (!existsSync(from)) return;
  for (const name of REBUILT) rmSync(join(from, name), { force: true });
  rmSync(to, { recursive: true, force: true });
  renameSync(from, to);
}

function readRegistry(path: string): OldRegistry | undefined {
  const registry = readRecord(path);
  return Array.isArray(registry.workspaces) ? (registry as unknown as OldRegistry) : undefined;
}

/** Returns an empty record if the file is missing or damaged. Unlike `readJson`, it leaves it there. */
function readRecord(path: string): JsonRecord {
  try {
    return recordOf(JSON.parse(readFileSync(path, "utf8")));
  } catch {
    return {};
  }
}
