// What a sync engine takes, asks of others, and says of itself. One engine keeps one
// partition of the account's log in step with one store of documents.
//
// The engine's words:
//
// partition    One workspace's log on the server, or that of the list of workspaces. Its
//              records are sealed; the server puts them in order and drops old ones.
// collection   What is shared singly (a folder, a list, a tag), with a log of its own beside
//              the partition. Its documents go through that log only.
// state        A document's whole history, as this engine's database has it.
// behind       A document whose state the store's copy has not caught up with yet, and what
//              the copy was made from. Until they are one, edits of the copy build on that.
// epoch        The time for which one key seals a shared workspace. A new one begins when
//              somebody leaves.
// generation   The same for one document of a collection.
// stranded     The server has dropped records that this device had not read: it needs a whole
//              copy from another device. The floor is where the log begins now.
// parked       Records that wait because what they need isn't there: the workspace is locked,
//              or the key of their document has not come.

import type { Document, DocumentChange, SyncableStore } from "../../../shared/documents.ts";
import type { OnError } from "../../lib/errors.ts";
import type { Clock, Timers } from "../../lib/clock.ts";
import type { SqlDriver } from "../../store/sqlite.ts";
import type { RemoteChange, SyncTransport } from "../client/transport.ts";

export interface SyncEngineOptions {
  /** The engine's own database, as an open handle or a path; one of them is needed. */
  db?: SqlDriver;
  dbPath?: string;
  store: SyncedStore;
  transport: EngineTransport;
  workspaceId?: string;
  vaultKey: Uint8Array;
  /** The vault key was made on this device, so nothing that others wrote before is under it. */
  isKeyNew?: boolean;
  /** For a partition that is shared, or may become so. */
  shared?: SharedPartition;
  /** Without `shared`: whether the log was shared in this epoch under another key of the account. */
  isLostEpoch?: (epoch: number) => Promise<boolean>;
  /** Signs every local change; hexadecimal. */
  actorId?: string;
  /** Document types that never leave the device. */
  excludeTypes?: string[];
  /** Reads the log first, and captures the store's documents afterwards. */
  readBeforeReconcile?: boolean;
  /** Skips a gap in a pruned log. All devices then send again what they have. */
  resumeAtFloor?: boolean;
  accountId?: string;
  /**
   * Whether a device of the account has accepted the collection; the server's word is not enough.
   * `isHere` says that this device has it already.
   */
  hasAccepted?: (collectionId: string, isHere: boolean) => Promise<boolean>;
  /** Erased accounts of the same user, whose documents now belong to this account. */
  earlierAccounts?: string[];
  onError?: OnError;
  /** A local edit, or without an argument a whole history, waits to be pushed. */
  onLocalChange?: (change?: DocumentChange) => void;
  /** A document of this title was deleted, and new words written elsewhere brought it back. */
  onReturn?: (title: string) => void;
  /** `bootstrapRequired` or one of the lists of devices changed, or whether the last round failed. */
  onStatusChange?: () => void;
  now?: Clock;
  timers?: Timers;
  /** A hexadecimal text that no run has used yet. It tells the runs of one device apart. */
  nextRunId?: () => string;
}

/**
 * The engine takes a document that is missing from the store for deleted, and deletes it on every
 * device. So a store says what it knows of that.
 */
export interface SyncedStore extends SyncableStore {
  /**
   * Whether somebody deleted the document here. It may also be missing because the file was lost.
   */
  wasDeleted?(id: string): boolean;
  forgetDeletion?(id: string): void;
  /** Called in place of `delete`, with what the document was at the end. The store may keep it. */
  deleteAs?(id: string, last: Pick<Document, "title" | "data">): void;
  /** Every id, in pages. */
  contentVersions?(): Iterable<{ id: string }[]>;
  /** Stores the pictures of a text before it is written, so that the write itself is quick. */
  keepPictures?(body: string): Promise<void>;
  /**
   * Sets a mark within a transaction. After a crash it tells whether that transaction, and the
   * changes from elsewhere in it, had reached the store.
   */
  setMark?(mark: string): void;
  hasMark?(mark: string): boolean;
  dropMarks?(): void;
  /** True after the store was lost: nobody has deleted what is missing. */
  isRebuilt?(): boolean;
  /** Everything that was lost is back. */
  markComplete?(): void;
}

export interface SharedPartition {
  /** The account that owns the partition, when it is another one. */
  owner?: string;
  keyring: WorkspaceKeyring;
  /** It was shared once, and its owner is alone in it again. */
  isPrivate?: boolean;
  /** The first epoch whose key may be used. Somebody who was removed may know the earlier ones. */
  leastEpoch?: () => number | undefined;
  /** The engine brings a kept copy back into a workspace that was joined again. */
  carriesCopy?: boolean;
}

export interface WorkspaceKeyring {
  /** Null when the workspace is not shared, or not shared with this account any more. */
  current(): Promise<{ epoch: number; key: Uint8Array } | null>;
  key(epoch: number): Promise<Uint8Array | undefined>;
  /** Whether the key was sealed to an earlier key of this account, and will never open. */
  isLost?(epoch: number): Promise<boolean>;
  refresh(): Promise<void>;
}

/** Where the reading of a partition stands. The parking store goes on from here. */
export interface ReadPosition {
  cursor: number;
  /** Up to here this device reads its own changes as well; null before the first read. */
  ownUntil: number | null;
  /** Names the newest record of the log. */
  head?: string | undefined;
}

/** Changes that were read while the workspace could not be written into. */
export interface ParkedChanges {
  /** Everything above `heldAfter` up to `cursor` is in the list, or was this device's own. */
  cursor(): number;
  /**
   * The parked records begin behind this position. An engine that has not come that far must read
   * the log itself.
   */
  heldAfter(): number;
  /** Oldest first. */
  list(): RemoteChange[];
  hasKeyedChanges(): boolean;
  clearUpTo(seq: number): void;
}

export type EngineTransport = Pick<
  SyncTransport,
  | "pushChanges"
  | "listChanges"
  | "createCollection"
  | "resetCollection"
  | "pushCollectionChanges"
  | "pullCollectionChanges"
  | "listSharedWithMe"
  | "leaveCollection"
>;

export interface SyncEngineStatus {
  /** Records, and documents not captured yet, that the server doesn't have. */
  pendingPush: number;
  pendingCollections: number;
  changeCursor: number;
  lastSyncAt: string | null;
  lastError: string | null;
  /** The server has pruned changes that this device never read. */
  bootstrapRequired: boolean;
  strandedFloor: number;
  /** Devices whose changes never arrive, because they are sealed under another key. */
  otherKeyDevices: string[];
}

export type ReadToEnd = "read" | "stranded" | "failed";

/** A whole partition as one device holds it; bytes are base64. */
export interface SnapshotPayload {
  v: 1;
  accountId: string;
  /** The workspace that the copy is for, when another device gets it. */
  workspace?: string;
  /** A position in this partition's own log, and in no other. */
  upToSeq: number;
  createdAt: string;
  docs: { docId: string; state: string }[];
  sharing?: {
    registry: {
      collectionId: string;
      rule: string | null;
      own: number;
      role: string;
      ck: string;
      madeAt: number;
    }[];
    docKeys: { docId: string; gen: number; dk: string }[];
    membership: { docId: string; collectionId: string }[];
    docCols: { docId: string; collectionId: string }[];
  };
  /** Only in a readable export. */
  documents?: Document[];
}

export interface SnapshotInstall {
  docs: number;
  upToSeq: number;
}

export interface InstallOptions {
  /** Goes on reporting the gap that the copy does not fill. */
  keepGap?: boolean;
  /**
   * False when nobody knows which partition the copy came from. Its position then means nothing.
   */
  isFromThisPartition?: boolean;
}
