// The account's workspaces that aren't open. Those that need no password continue to sync. For the
// others, changes from other devices are stored until they open.

import { existsSync } from "node:fs";
import { join } from "node:path";
import type { BackgroundPartition, BufferedPartition } from "../sharing/workspace-partitions.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { deleteDatabase, openDatabase, openStore } from "../store/sqlite.ts";
import type { OpenAccount } from "./lifecycle.ts";
import type { WorkspaceMeta } from "./registry.ts";
import { keyFits } from "./workspace-lock.ts";

export function backgroundPartitions(account: OpenAccount | undefined): BackgroundPartition[] {
  if (!account) return [];
  const { registry } = account;
  return registry.entries().flatMap((meta) => {
    const access = accessTo(account, meta);
    const file = (name: string) => join(registry.dirFor(meta.id), name);
    if (!access || !existsSync(file("documents.db"))) return [];
    const syncDb = file("sync.db");
    return {
      workspaceId: meta.id,
      openStore: () =>
        openStore(file("documents.db"), access.key, (database) => new DocumentStore(database)),
      syncDb: () => (access.key ? openDatabase(syncDb, access.key) : syncDb),
      wipeSyncDb: () => deleteDatabase(syncDb),
      pendingDb: () => registry.pendingDb(meta.id),
    };
  });
}

export function bufferedPartitions(account: OpenAccount | undefined): BufferedPartition[] {
  if (!account) return [];
  return account.registry
    .entries()
    .filter((meta) => !accessTo(account, meta))
    .map(({ id }) => ({
      workspaceId: id,
      pendingDb: () => account.registry.pendingDb(id),
    }));
}

/** Creates the files of a workspace from another device. Returns false if its key isn't known. */
export function materializeWorkspace(account: OpenAccount | undefined, id: string): boolean {
  const meta = account?.registry.get(id);
  if (!account || !meta) return false;
  const access = accessTo(account, { ...meta, pendingSetup: undefined });
  if (!access) return false;
  const folder = account.registry.prepareFolder(id);
  openStore(
    join(folder, "documents.db"),
    access.key,
    (database) => new DocumentStore(database),
  ).close();
  account.registry.markMaterialized(id);
  return true;
}

/**
 * The key with which the files of a closed workspace can be written; undefined if they can't. Only
 * the host writes to the workspace in the window, even while that is locked.
 */
function accessTo({ registry, keys, frontId }: OpenAccount, meta: WorkspaceMeta) {
  if (meta.pendingSetup || meta.id === (frontId ?? registry.getActiveId())) return undefined;
  const lock = registry.fileLock(meta.id);
  if (!lock) return meta.encrypted ? undefined : { key: undefined };
  const key = keys.get(meta.id);
  return key && keyFits(lock, key) ? { key } : undefined;
}
