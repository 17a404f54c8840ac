// The account's workspaces that are not open: those that can be written into without a
// password go on syncing, for the others changes are kept until they open.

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

/** Gives a workspace that came from another device its files; false when its key is missing. */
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
 * With which key the files of a closed workspace can be written now; undefined while they cannot.
 * The host alone writes to the one in the window, also while that is locked or about to be.
 */
function accessTo({ registry, keys, frontId }: OpenAccount, meta: WorkspaceMeta) {
  if (meta.pendingSetup || meta.id === (frontId ?? registry.getActiveId())) return undefined;
  const lock = registry.fileLock(meta.id);
  if (!lock) return meta.encrypted ? undefined : { key: undefined };
  const key = keys.get(meta.id);
  return key && keyFits(lock, key) ? { key } : undefined;
}
