// What the account knows of the workspaces on this device: the list that is the same on all
// devices, and the closed workspaces that it can sync.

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

export interface SyncedWorkspace {
  id: string;
  name: string;
  icon: string;
  encrypted: boolean;
  createdAt: number;
  kdf?: KdfParams;
  /** Shows whether a password is right without opening a database. */
  verifier?: string;
  /** The lock of a password that another device has set at the same time, and that isn't used. */
  rival?: { kdf: KdfParams; verifier: string };
  shared?: WorkspaceSharing;
  ended?: EndedSharing;
  /** The entries of guest-list.ts, with the time of each. */
  guests?: Record<string, number>;
  /** For a deleted workspace, how much its device had read. Devices with more keep theirs. */
  seen?: Seen;
}

/** What a device had read of a workspace that it deleted: the log up to `upTo`. */
export interface Seen {
  upTo: number;
  /** Earlier versions don't name it. */
  log?: string;
  /** The device. Only earlier versions look at this. */
  by: string;
  /** The time of this by the account's clock. */
  at: number;
}

export interface WorkspaceChange {
  id: string;
  kind: "create" | "update" | "delete";
  /** For a deleted workspace, its last entry. It tells other devices why it was deleted. */
  last?: SyncedWorkspace;
}

export interface WorkspaceRegistryBacking {
  /** This device has lost its list and made a new one. Nobody has deleted what is missing there. */
  isRebuilt(): boolean;
  /** Whether this device deleted the workspace. An older list from a backup may also lack it. */
  wasRemoved(id: string): boolean;
  markComplete(): void;
  list(): SyncedWorkspace[];
  get(id: string): SyncedWorkspace | undefined;
  /** Like `get`, but also for a deleted workspace whose files are still on this device. */
  entryOf(id: string): SyncedWorkspace | undefined;
  /** Stores an entry from another device, without announcing it. */
  applyRemote(workspace: SyncedWorkspace): void;
  /**
   * Another device has deleted the workspace. Whether it is also deleted here is decided later.
   * Until then it keeps the entry `last`, because it would otherwise be without its password.
   */
  removeRemote(id: string, last?: SyncedWorkspace): void;
  onLocalChange(listener: (change: WorkspaceChange) => void): () => void;
  setShared(id: string, shared?: WorkspaceSharing, ended?: EndedSharing): void;
  noteGuest(id: string, key: string, at: number): void;
  /** Adds a workspace that was joined, unless it is already in the list. */
  addWorkspace(workspace: SyncedWorkspace): void;
  /** Removes a workspace whose owner never let us in. False if it has content or is open. */
  removeJoined(id: string): boolean;
  /**
   * Moves the files of all workspaces to new, private ones, and leaves the ids to those that the
   * account's list has. Call this while the account is closed.
   */
  setApart(): void;
}

export type ClosableStore = SyncableStore & { close(): void };

export interface BackgroundPartition {
  workspaceId: string;
  /** Opens its documents. The caller has to close them. Throws if they can't be read. */
  openStore: () => ClosableStore;
  syncDb: () => string | SqlDriver;
  wipeSyncDb: () => void;
  /** The file for changes that arrive while the workspace can't be written to. */
  pendingDb: () => string;
}

/** A workspace that can't be written to, so its changes have to wait. */
export interface BufferedPartition {
  workspaceId: string;
  pendingDb: () => string;
}
