// What the account sees of the workspaces on this device: the list that it keeps the
// same on every device, and the ones it may sync while they are not open.

import type { SyncableStore } from "../../shared/documents.ts";
import type { EndedSharing, WorkspaceSharing } from "../../shared/workspaces.ts";
import type { SqlDriver } from "../store/sqlite.ts";

export interface KdfParams {
  algo: "scrypt";
  /** Hex of 16 random bytes. */
  salt: string;
  N: number;
  r: number;
  p: number;
}

/** A workspace as it travels between the account's devices. */
export interface SyncedWorkspace {
  id: string;
  name: string;
  icon: string;
  encrypted: boolean;
  createdAt: number;
  kdf?: KdfParams;
  /** Proves a password right without opening a database. */
  verifier?: string;
  /** The lock of a password that another device set at the same time, and that does not count. */
  rival?: { kdf: KdfParams; verifier: string };
  shared?: WorkspaceSharing;
  ended?: EndedSharing;
  /** When somebody was invited or taken out; see guest-list.ts. */
  guests?: Record<string, number>;
  /** In a deleted workspace's entry: what was read of it. Devices that have more keep theirs. */
  seen?: Seen;
}

/** What a device had of a workspace that it deleted: the log up to `upTo`, and its own edits. */
export interface Seen {
  upTo: number;
  by: string;
  /** When, by the account's clock. */
  at: number;
}

export interface WorkspaceChange {
  id: string;
  kind: "create" | "update" | "delete";
  /** For a deleted workspace: its last entry, from which other devices learn why. */
  last?: SyncedWorkspace;
}

export interface WorkspaceRegistryBacking {
  /**
   * True when this device lost its list and made it anew: a workspace missing from it
   * was then not deleted by anybody.
   */
  isRebuilt(): boolean;
  /** Whether this device deleted the workspace; an old list put back lacks newer ones as well. */
  wasRemoved(id: string): boolean;
  /** The list is whole again. */
  markComplete(): void;
  list(): SyncedWorkspace[];
  get(id: string): SyncedWorkspace | undefined;
  /** How a workspace is shared. Works for a deleted one, too, as long as it is on this device. */
  sharingOf(id: string): WorkspaceSharing | undefined;
  /** Takes over what another device says; not announced. */
  applyRemote(workspace: SyncedWorkspace): void;
  /**
   * Another device deleted the workspace. Whether it goes here too is decided later. Until then,
   * and if it stays, it has the entry `last`, or it would be back without its password.
   */
  removeRemote(id: string, last?: SyncedWorkspace): void;
  onLocalChange(listener: (change: WorkspaceChange) => void): () => void;
  setShared(id: string, shared?: WorkspaceSharing, ended?: EndedSharing): void;
  noteGuest(id: string, key: string, at: number): void;
  /** Adds a workspace that was joined; nothing when it is listed. */
  addWorkspace(workspace: SyncedWorkspace): void;
  /** Drops a joined workspace that was never let in; false when it has content or is in use. */
  removeJoined(id: string): boolean;
}

export type ClosableStore = SyncableStore & { close(): void };

/** A workspace that is not open but can be written into. */
export interface BackgroundPartition {
  workspaceId: string;
  /** Opens its documents, and the caller closes them. Throws when they cannot be read. */
  openStore: () => ClosableStore;
  syncDb: () => string | SqlDriver;
  wipeSyncDb: () => void;
  /** Where changes are parked while the workspace cannot be written into. */
  pendingDb: () => string;
}

/** A workspace whose changes can only be parked. */
export interface BufferedPartition {
  workspaceId: string;
  pendingDb: () => string;
}
