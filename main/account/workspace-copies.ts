// Copies items from the open workspace into another one that can be written to. The copies go
// through the store to which that workspace's engine listens, or they would not be synced.

import { copyDocuments } from "../sharing/copy-documents.ts";
import type { Account } from "./account.ts";

export function copyTargets({ engines }: Account): string[] {
  engines.refreshBackground();
  return [...engines.background.keys()];
}

export function copyToWorkspace(
  { engines, binding }: Account,
  ids: string[],
  targetId: string,
): { copied: number } {
  if (!binding) throw new Error("No workspace is open.");
  if (targetId === binding.workspaceId) throw new Error("That's the workspace you're in.");
  engines.refreshBackground();
  const target = engines.background.get(targetId);
  if (!target) {
    throw new Error(
      "That workspace isn't open on this device. Unlock it (or open it here once), then try again.",
    );
  }
  return { copied: copyDocuments(binding.store, ids, target.store).copied };
}
