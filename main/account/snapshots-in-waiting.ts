// A copy that came for a workspace while nobody could write into it. It lies sealed beside
// the workspace's parked changes, and goes in as soon as the workspace opens.

import { rmSync } from "node:fs";
import { readIfThere, writeFileAtomic } from "../lib/files.ts";
import { protectSnapshot, readSnapshotPayload } from "../sync/copies/snapshot-file.ts";
import type { SyncEngine } from "../sync/engine/sync-engine.ts";
import type { InstallOptions, SnapshotPayload } from "../sync/engine/types.ts";

export interface SnapshotToInstall extends InstallOptions {
  body: SnapshotPayload;
  /** The copy is from a file, so the log may hold nothing of it under the present key. */
  isFile?: boolean;
}

export async function installWorkspaceSnapshot(
  engine: SyncEngine,
  { body, isFile = false, ...options }: SnapshotToInstall,
): Promise<{ docs: number; upToSeq: number }> {
  // The other devices get the content of a file from here. The mark is set before the first write,
  // and again after the last: a round in between may have cleared it.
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

/** The caller drops it once it is in. A copy under an earlier key can't be opened, and goes. */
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
