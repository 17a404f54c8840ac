// Every mark in a sync database: what an engine must still know after a crash. The compiler refuses
// a mark that is not listed here.
//
// A position is a record's number in the log on the server. Marks that end in a colon are kept for
// each collection, document or workspace.

/**
 * What ends a mark, unless its module clears it before: another log, another key of the account, or
 * another account. What ends one kind ends those before it.
 */
export type Lifetime = "log" | "key" | "account";

export const MARKS = {
  // These say whose the database is. An engine sets them when it opens it, and nobody clears them.
  /** Under another account, everything in here goes. */
  accountId: "account",
  /** The log: its owner and workspace. Under another one, the reading begins anew. */
  partition: "account",
  /** A fingerprint of the account's key. Under another one, what was sealed goes. */
  keyStamp: "account",
  /** The document store that the states were compared with (reconcile.ts). */
  storeId: "account",
  /** Means nothing. Writing it waits until the disk has all that came before. */
  flushed: "account",

  // How far the log has been read.
  /** All records up to here are taken in. Moved by pull.ts and by a copy that comes in. */
  changeCursor: "log",
  /** Names the newest record of the log that was read last (log-reading.ts). */
  logHead: "log",
  /** Up to here, this device's own records are wanted too (log-reading.ts). */
  ownUntil: "log",
  /** The server has dropped records up to here that were never read, so a whole copy is needed. */
  strandedFloor: "log",
  /**
   * 1 while a copy that came in, or a key made here, covers a gap in the log. Cleared at the next
   * record.
   */
  snapshotHydrated: "log",
  /** Once the log is read up to here, all histories are sent again (resend.ts). */
  reemitAfter: "log",
  /** Positions of records that did not open, by device (other-keys.ts). */
  unopened: "log",

  // Work that a crash must not end
  /** The store's documents wait until the log has been read (reconcile.ts). */
  sweepOwed: "account",
  /** For a log that was pruned up to here, all histories have been sent again (resend.ts). */
  refilledFloor: "account",
  /** A folder has moved, so its documents may belong to other shares now (routing.ts). */
  membershipDue: "account",

  // For each collection, by its id
  /** How far its log has been read (collection-log.ts). */
  "col:": "key",
  /** Names the newest record of its log that was read last (collection-log.ts). */
  "colhead:": "key",
  /** The account that shares it (collection-keys.ts). */
  "colowner:": "key",
  /** When its key was made: of two keys the later one counts (collection-keys.ts). */
  "ckmade:": "account",
  /** Its log is being emptied and filled again (collections.ts). */
  "reencrypt:": "key",
  /**
   * Its owner has emptied the log, and what it lacks is sent again: "1" for all documents, else the
   * ids that are left (collection-log.ts).
   */
  "refill:": "account",
  /** The user gives it back, and the server may not know yet (received-collections.ts). */
  "leaving:": "account",
  /** The ids of its documents that were the account's own before (received-collections.ts). */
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

/** Notes that sharing keeps across a crash, through an engine's `keepMemo`. */
export type Memo =
  // In a workspace's database, by collection. All belong to sharing-manager.ts.
  /**
   * It is no longer shared: "1" until the user has read so, then "read". The engine sets it as
   * well.
   */
  | `ended:${string}`
  /** The address of the person who shared it. */
  | `from:${string}`
  /** Two keys were made at once: everybody gets the one that counts. Set by the engine. */
  | `regrant:${string}`
  /** By invite: a change of somebody's role, or their removal, is under way. */
  | `invite:${string}`

  // In the database of the list of workspaces, by workspace. shared-workspaces.ts sets them before
  // a request and clears them when its answer has been written down.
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
   * The workspace came back to the list from a backup or an old device. It may have been shared
   * meanwhile.
   */
  | `returned:${string}`;

/** Marks of the file beside a locked workspace (pending-changes.ts). */
export type ParkedMark =
  /** How far the log has been read. */
  | "cursor"
  /** Up to here this device's own records are wanted too. */
  | "ownUntil"
  /** Names the newest record of the log that was read last. */
  | "head"
  /** The records that are held begin behind this position. */
  | "heldAfter"
  /** How many edits wait in the workspace's own database. */
  | "unsent";
