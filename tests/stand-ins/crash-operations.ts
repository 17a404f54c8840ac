// Operations that the crash tests run in a separate process.

import { fromHex } from "../../main/crypto/encodings.ts";
import { migrateToAccountScoped } from "../../main/workspaces/migrations.ts";
import { WorkspaceManager } from "../../main/workspaces/registry.ts";
import { rekeyFolder } from "../../main/workspaces/workspace-files.ts";
import type { WorkspaceLock } from "../../main/workspaces/workspace-lock.ts";

/**
 * `key` is hexadecimal text, which `changePassword` turns into bytes.
 */
export interface LockWithKey {
  lock: WorkspaceLock;
  key: string;
}

/**
 * Null means that there is no key on that side: from null to a lock adds a password, and from a
 * lock to null removes it.
 */
export function changePassword(root: string, from: LockWithKey | null, to: LockWithKey | null) {
  const registry = new WorkspaceManager(root);
  rekeyFolder(registry.dirFor("default"), {
    oldKey: from ? fromHex(from.key) : undefined,
    newKey: to ? fromHex(to.key) : undefined,
    newLock: to?.lock ?? null,
    // The registry learns of the new lock through this callback, so `rekeyFolder` decides at which
    // point of its work that happens.
    record: (lock) => registry.setLock("default", lock),
  });
}

export function addWorkspace(root: string) {
  new WorkspaceManager(root).create({ name: "Second" });
}

/**
 * The entry goes before the files. A crash in between can leave files without an entry, but no
 * entry whose files are gone.
 */
export function deleteWorkspace(root: string, id: string) {
  const registry = new WorkspaceManager(root);
  registry.remove(id);
  registry.deleteFiles(id);
}

export { migrateToAccountScoped };
