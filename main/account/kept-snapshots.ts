// Keeps the copies that have arrived for a workspace that can't be written to. They are stored encrypted
// beside the workspace's parked changes, and installed as soon as the workspace opens.

import { rmSync } from "node:fs";
import { readIfThere, writeFileAtomic } from "../lib/files.ts";
import { protectSnapshot, readSnapshotPayload } from "../sync/copies/snapshot-file.ts";
import type { SyncEngine } from "../sync/engine/sync-engine.ts";
import type { InstallOptions, SnapshotPayload } from "../sync/engine/types.ts";

export interface SnapshotToInstall extends InstallOptions {
  body: SnapshotPayload;
}

export async function installWorkspaceSnapshot(
  engine: SyncEngine,
  { body, ...options }: SnapshotToInstall,
): Promise<{ docs: number; upToSeq: number }> {
  // Other devices get the content of a file from here. The mark is set before the first write and
  // again after the last one, because a sync in between may have removed it.
  if (options.isFile) engine.requestReemit(0);
  const installed = await engine.applySnapshotPayload(body, options);
  if (options.isFile) engine.requestReemit(engine.status().changeCursor);
  return installed;
}

export function keepSnapshots(
  pendingDb: string,
  copies: SnapshotToInstall[],
  vaultKey: Uint8Array,
): void {
  writeFileAtomic(fileOf(pendingDb), protectSnapshot(copies, { kind: "vault" }, vaultKey));
}

/** The caller deletes the copies after installing them. Those with another key stay until a new copy comes. */
export function keptSnapshots(pendingDb: string, vaultKey: Uint8Array): SnapshotToInstall[] {
  const bytes = readIfThere(fileOf(pendingDb));
  if (!bytes) return [];
  try {
    // Earlier versions kept only the last one.
    return [readSnapshotPayload(bytes, { vaultKey }) as SnapshotToInstall].flat();
  } catch {
    return [];
  }
}

export function dropKeptSnapshots(pendingDb: string): void {
  rmSync(fileOf(pendingDb), { force: true });
}

const fileOf = (pendingDb: string) => `${pendingDb}.copy`;
