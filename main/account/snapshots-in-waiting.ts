// A copy that came for a workspace while nobody could write into it. It lies sealed beside
// the workspace's parked changes, and goes in as soon as the workspace opens.

import { rmSync } from "node:fs";
import { readIfThere, writeFileAtomic } from "../lib/files.ts";
import { protectSnapshot, readSnapshotPayload } from "../sync/copies/snapshot-file.ts";
import type { SyncEngine } from "../sync/engine/sync-engine.ts";
import type { InstallOptions, SnapshotPayload } from "../sync/engine/types.ts";

export interface SnapshotToInstall extends InstallOptions {
  body: SnapshotPayload;
  /** From a file: the log may hold nothing of it under the present key. */
  isFile?: boolean;
}

export async function installWorkspaceSnapshot(
  engine: SyncEngine,
  { body, isFile = false, ...options }: SnapshotToInstall,
): Promise<{ docs: number; upToSeq: number }> {
  // The other devices then get it from here. Owed before the first write, and again for what
  // came after a round that paid meanwhile.
  if (isFile) engine.requestReemit(0);
  const installed = await engine.applySnapshotPayload(body, options);
  if (isFile) engine.requestReemit(engine.status().changeCursor);
  return installed;
}

export function keepSnapshot(
  pendingDb: string,
  copy: SnapshotToInstall,
  vaultKey: Uint8Array,
): void {
  writeFileAtomic(fileOf(pendingDb), protectSnapshot(copy, { kind: "vault" }, vaultKey));
}

/** To be dropped once it is in. One of an earlier key is of no use to anybody. */
export function keptSnapshot(
  pendingDb: string,
  vaultKey: Uint8Array,
): SnapshotToInstall | undefined {
  const bytes = readIfThere(fileOf(pendingDb));
  if (!bytes) return undefined;
  try {
    return readSnapshotPayload(bytes, { vaultKey }) as SnapshotToInstall;
  } catch (error) {
    dropKeptSnapshot(pendingDb);
    throw error;
  }
}

export function dropKeptSnapshot(pendingDb: string): void {
  rmSync(fileOf(pendingDb), { force: true });
}

const fileOf = (pendingDb: string) => `${pendingDb}.copy`;
