// What a sync engine takes, asks of others, and says of itself. One engine keeps one
// log on the server in step with one store of documents.
//
// The engine's words:
//
// log          Sealed records on the server, which puts them in order and drops old ones. A
//              workspace gets a new log whenever it becomes shared or private.
// partition    The present log of a workspace, or that of the list of workspaces.
// collection   What is shared singly (a folder, a list, a tag), with a log of its own beside
//              the partition. Its documents go through that log only.
// state        A document's whole history, as this engine's database has it.
// behind       A document is behind while the store has an older version than the state.
//              Edits that are made meanwhile build on that older version.
// private      Only this account may read it, also in a shared workspace. Its records say
//              `isPersonal`. But `emitPersonal` sends whatever goes into the partition.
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
import type { Move } from "../records/log-record.ts";

export interface SyncEngineOptions {
  /** The engine's own database, either open or as a path. One of the two is needed. */
  db?: SqlDriver;
  dbPath?: string;
  store: SyncedStore;
  transport: EngineTransport;
  /** The workspace's id in the account's list, which never changes. */
  workspaceId?: string;
  /** The name of its present log on the server. By default, the workspace's id. */
  logName?: string;
  vaultKey: Uint8Array;
  /** The vault key was made on this device, so nothing older is encrypted with it. */
  isKeyNew?: boolean;
  /** While this is false, the engine only reads. */
  maySend?: () => boolean;
  /** Set for a shared log, also while only its end remains to be read. */
  shared?: SharedPartition;
  /** The name of this device as a writer, in hexadecimal. */
  actorId?: string;
  excludeTypes?: string[];
  /** Reads the log before the store's documents are captured. */
  readBeforeReconcile?: boolean;
  /** Continues after records that the server has deleted. All devices send theirs again. */
  resumeAtFloor?: boolean;
  accountId?: string;
  /**
   * Whether a device of the account has accepted the share, because the server's word isn't enough.
   * `isHere` says that this device already has it, and `mayHaveLeft` that another device of the
   * account may just have given it back.
   */
  hasAccepted?: (collectionId: string, isHere: boolean, mayHaveLeft?: boolean) => Promise<boolean>;
  /** The server no longer lists the share. It can't begin it again: the user has to accept it anew. */
  noteEnd?: (collectionId: string) => void;
  hasEnded?: (collectionId: string) => boolean | undefined;
  /** The address from which the share's invite came. */
  senderOf?: (collectionId: string) => string | undefined;
  /** All invites to one of the account's own collections, if nobody can use any of them any more. */
  overInvites?: (collectionId: string) => string[];
  /** The collection owner's public key that a device of this account has seen first. */
  ownerKey?: (collectionId: string, named: string) => string | undefined;
  /** Deleted accounts of the same user, whose documents now belong to this account. */
  earlierAccounts?: string[];
  onError?: OnError;
  /** A local edit waits to be sent or, without an argument, a whole history. */
  onLocalChange?: (change?: DocumentChange) => void;
  /** A document of this title was deleted, and new words written elsewhere brought it back. */
  onReturn?: (title: string) => void;
  /** `bootstrapRequired`, a list of devices or the success of the last sync has changed. */
  onStatusChange?: () => void;
  now?: Clock;
  timers?: Timers;
  /** A new hexadecimal text each time, to distinguish the runs of one device. */
  nextRunId?: () => string;
}

/**
 * If a document is missing in the store, the engine takes it for deleted and deletes it on every
 * device. So the store can say whether that is true.
 */
export interface SyncedStore extends SyncableStore {
  /** Whether the document was deleted here. It may also be missing because the file was lost. */
  wasDeleted?(id: string): boolean;
  forgetDeletion?(id: string): void;
  /** Called instead of `delete`, with the document's last content. The store may keep it. */
  deleteAs?(id: string, last: Pick<Document, "title" | "data">): void;
  contentVersions?(): Iterable<{ id: string }[]>;
  /** Stores the pictures of a text before it is written, so that the write itself is quick. */
  keepPictures?(body: string): Promise<void>;
  /** Marks a transaction. After a crash, the mark tells whether that had reached the store. */
  setMark?(mark: string): void;
  hasMark?(mark: string): boolean;
  dropMarks?(): void;
  /** Whether the store was lost and created again. Then nobody has deleted what is missing. */
  isRebuilt?(): boolean;
  /** Called when everything that was lost has come back. */
  markComplete?(): void;
}

export interface SharedPartition {
  /** The account that owns the partition, if it isn't this one. */
  owner?: string;
  keyring: WorkspaceKeyring;
  /** The sharing is over, and the account's devices only read what was written until then. */
  isOver?: boolean;
  /** The first epoch whose key may be used. People who were removed may know earlier ones. */
  leastEpoch?: () => number | undefined;
}

export interface WorkspaceKeyring {
  /** Null when the workspace is not shared, or not shared with this account any more. */
  current(): Promise<{ epoch: number; key: Uint8Array } | null>;
  key(epoch: number): Promise<Uint8Array | undefined>;
  /** Whether the key was encrypted for an earlier key of this account, and can never be opened. */
  isLost?(epoch: number): Promise<boolean>;
  refresh(): Promise<void>;
}

/** Up to where a partition was read. While the workspace is closed, reading continues there. */
export interface ReadPosition {
  cursor: number;
  /** Up to here, this device's own changes are read as well. Null before the first reading. */
  ownUntil: number | null;
  /** Names the newest record of the log. */
  head?: string | undefined;
}

/** The epoch of a member's change that was stored under the account's own key. Real ones begin at 1. */
export const PARKED_EPOCH = 0;

/** Changes that were read while the workspace could not be written to. */
export interface ParkedChanges {
  /** The list has everything between `heldAfter` and `cursor`, except this device's changes. */
  cursor(): number;
  /** The list begins after this. An engine that hasn't read so far has to read the log itself. */
  heldAfter(): number;
  /** Oldest first. */
  list(): RemoteChange[];
  /** Whether an earlier version has stored some under the members' keys. */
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
  /** How many records, and documents that haven't been captured yet, the server doesn't have. */
  pendingPush: number;
  pendingCollections: number;
  changeCursor: number;
  lastSyncAt: string | null;
  lastError: string | null;
  /** The server has deleted changes that this device never read. */
  bootstrapRequired: boolean;
  strandedFloor: number;
  /** Devices whose changes can't be read, because they use another key. */
  otherKeyDevices: string[];
  /** Those whose latest changes could be read. */
  sameKeyDevices: string[];
}

export type ReadToEnd = "read" | "stranded" | "failed";

/** The content of a whole partition on one device. Bytes are in base64. */
export interface SnapshotPayload {
  v: 1;
  accountId: string;
  /** The log to which the position refers. */
  log?: string;
  /** The workspace for which the copy is meant, if it is for another device. */
  workspace?: string;
  upToSeq: number;
  createdAt: string;
  /** Members of a shared workspace don't get what was deleted before that was shared. */
  docs: { docId: string; state: string; wasNeverShared?: true }[];
  sharing?: {
    registry: {
      collectionId: string;
      rule: string | null;
      own: number;
      role: string;
      ck: string;
      madeAt: number;
    }[];
    docKeys: { docId: string; gen: number; dk: string; moves?: Move[] }[];
    membership: { docId: string; collectionId: string; outSince?: number }[];
    docCols: { docId: string; collectionId: string }[];
  };
  /** Only in a readable export. */
  documents?: Document[];
  /** Anybody may have written the file from which this comes. */
  isReadable?: boolean;
}

export interface SnapshotInstall {
  docs: number;
  upToSeq: number;
}

export interface InstallOptions {
  /** Changes that are missing in the copy are still reported as missing. */
  keepGap?: boolean;
  /** False if the copy may be of another workspace. Then its position means nothing. */
  isFromThisPartition?: boolean;
  /** The copy comes from a file, so the log may not contain its documents under the present key. */
  isFile?: boolean;
}
