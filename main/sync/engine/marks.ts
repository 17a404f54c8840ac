// Every mark in a sync database, that is every key of its table `meta`. A mark is what an engine
// must still know after a crash. Each says what it means, who sets it, who clears it and how long it
// holds; the compiler refuses one that is not listed here.
//
// A position is a record's number in the log on the server. Marks with an id behind the colon are
// kept for each collection (something shared singly), document or workspace.

/**
 * How long a mark holds, unless its module clears it before: as long as the database reads the same
 * log, is under the same key, or belongs to the same account. What ends one ends those before it.
 */
export type Lifetime = "log" | "key" | "account";

export const MARKS = {
  // Who the database belongs to. Set when an engine opens it (engine-store.ts), never cleared.
  /** The account. Under another one, all that is in here goes. */
  accountId: "account",
  /** The log: owner and workspace. Under another one, the reading begins anew. */
  partition: "account",
  /** A fingerprint of the account's key. Under another one, what was sealed goes. */
  keyStamp: "account",
  /** The document store that the states were compared with (reconcile.ts). */
  storeId: "account",
  /** Means nothing: writing it waits until the disk has all that came before (engine-store.ts). */
  flushed: "account",

  // How far the log has been read.
  /** All records up to this position are taken in. Moved by pull.ts and by a copy that comes in. */
  changeCursor: "log",
  /** Names the newest record of the log that was read last (log-reading.ts). */
  logHead: "log",
  /** Up to here this device's own records are wanted too. Set at the first reading (log-reading.ts). */
  ownUntil: "log",
  /**
   * The server has dropped records up to here that were never read: a whole copy is needed. Set and
   * cleared by pull.ts.
   */
  strandedFloor: "log",
  /**
   * 1 while a gap in the log is covered by a copy that came in, or by a key made here. Cleared by
   * pull.ts at the next record.
   */
  snapshotHydrated: "log",
  /**
   * Once the log is read up to here, all histories are sent again. Set by resend.ts
   * `requestReemit`, cleared when they are queued.
   */
  reemitAfter: "log",
  /** Positions of records that did not open, by device (other-keys.ts). */
  unopened: "log",

  // Work that a crash must not end
  /** The store's documents wait until the log has been read (reconcile.ts). */
  sweepOwed: "account",
  /** All histories were sent again for a log pruned up to here (resend.ts). */
  refilledFloor: "account",
  /** A folder has moved: look again which shares its documents belong to (routing.ts). */
  membershipDue: "account",

  // For each collection, by its id
  /** How far its log has been read (collection-log.ts). */
  "col:": "key",
  /** Names the newest record of its log that was read last (collection-log.ts). */
  "colhead:": "key",
  /**
   * The account that shares it. Set with the first grant, cleared with the collection
   * (collection-keys.ts).
   */
  "colowner:": "key",
  /** When its key was made: of two keys the later one counts (collection-keys.ts). */
  "ckmade:": "account",
  /** Its log is being emptied and filled again (collections.ts). */
  "reencrypt:": "key",
  /**
   * Its owner has emptied the log. "1": every document is to be looked through; else the ids that
   * are left (collection-log.ts).
   */
  "refill:": "account",
  /** The user gives it back, and the server may not know yet (received-collections.ts). */
  "leaving:": "account",
  /** Ids of its documents that were here before as the account's own (received-collections.ts). */
  "copy:": "account",
  /** By collection and document: the key under which the owner took it out (collection-log.ts). */
  "out:": "account",
  "memo:": "account",
} as const satisfies Record<string, Lifetime>;

type Listed<Name extends string> = Name extends "memo:"
  ? `memo:${Memo}`
  : Name extends `${string}:`
    ? `${Name}${string}`
    : Name;

export type Mark = Listed<keyof typeof MARKS>;

/** Notes that sharing keeps across a crash, through `keepMemo`, `memo` and `memos` of an engine. */
export type Memo =
  // In a workspace's database, by collection. All belong to sharing-manager.ts.
  /**
   * "1": it is shared no longer, and nobody has read so; "read" afterwards. The engine sets it as
   * well when a grant is gone.
   */
  | `ended:${string}`
  /** The address of the person who shared it. */
  | `from:${string}`
  /** Two keys were made at once: grant the one that counts to everybody. Set by the engine. */
  | `regrant:${string}`
  /** By invite: a change of somebody's role, or a removal, that is under way. */
  | `invite:${string}`

  // In the database of the list of workspaces, by workspace. All belong to shared-workspaces.ts,
  // which sets them before a request and clears them when its answer has been written down.
  | `share:${string}`
  | `unshare:${string}`
  | `leave:${string}`
  /** By workspace and account. */
  | `remove:${string}`
  /** By workspace and invite: the owner takes it back, though it may be accepted by now. */
  | `refuse:${string}`
  /** By invite. */
  | `join:${string}`
  /**
   * The workspace has come back to the list, out of a backup or from a device that slept: ask the
   * server whether it was shared meanwhile.
   */
  | `returned:${string}`;

/** In the file beside a locked workspace, all by pending-changes.ts, which holds what arrives. */
export type ParkedMark =
  /** How far the log has been read. */
  | "cursor"
  /** Up to here this device's own records are read, too. */
  | "ownUntil"
  /** Names the newest record of the log that was read last. */
  | "head"
  /** The records that are held begin behind this position. */
  | "heldAfter"
  /** How many edits wait in the workspace's own database, which nobody can open now. */
  | "unsent";
