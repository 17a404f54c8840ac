// All marks in a sync database: notes that an engine still needs after a crash. The compiler
// refuses marks that aren't in this list.
//
// A position is a record's number in the log on the server. If the name of a mark ends with a
// colon, there is one such mark for each collection, document or workspace.

/**
 * What deletes a mark, unless its module does so earlier: another log, another key of the account,
 * or another account. Each of these also deletes the marks of the kinds before it.
 */
export type Lifetime = "log" | "key" | "account";

export const MARKS = {
  // These say to whom the database belongs. An engine sets them when it opens the database.
  /** For another account, everything in the database is deleted. */
  accountId: "account",
  /** The owner and the name of the log. If they change, reading starts again. */
  partition: "account",
  /** A hash of the account's key. If it changes, data encrypted with the old key is deleted. */
  keyStamp: "account",
  /** The id of the document store with which the states were compared (reconcile.ts). */
  storeId: "account",
  /** Has no meaning. Writing it waits until the disk has stored everything before. */
  flushed: "account",

  // How far the log has been read.
  /** All records up to here are merged. Moved by pull.ts, and when a copy is installed. */
  changeCursor: "log",
  /** Names the newest record of the log that was read last (log-reading.ts). */
  logHead: "log",
  /** Up to here, this device's own records have to be read as well (log-reading.ts). */
  ownUntil: "log",
  /** The server has deleted unread records up to here, so a complete copy is needed. */
  strandedFloor: "log",
  /** Reading has skipped records up to here, because the server had deleted them (pull.ts). */
  skippedTo: "log",
  /** 1 if a copy, or a key made here, makes up for missing records. The next record clears it. */
  snapshotHydrated: "log",
  /** When the log has been read up to here, all histories are sent again (resend.ts). */
  reemitAfter: "log",
  /** The positions of records that could not be decrypted, by device (unopened-records.ts). */
  unopened: "log",

  // Work that a crash must not end
  /** The store's documents are captured only after the log has been read (reconcile.ts). */
  sweepOwed: "account",
  /** After the log was deleted up to here, all histories were sent again (resend.ts). */
  refilledFloor: "account",
  /** A folder was moved or shared, so documents may belong to other shares now (routing.ts). */
  membershipDue: "account",

  // For each collection, by its id
  /** How far its log has been read (collection-log.ts). */
  "col:": "key",
  /** Identifies the newest record of its log at the last reading (collection-log.ts). */
  "colhead:": "key",
  /** The account that shares it (collection-keys.ts). */
  "colowner:": "key",
  /** The public key of that account, and what it has encrypted for this one (collection-keys.ts). */
  "colgrants:": "key",
  /** When its key was made. Of two keys, the later one is used (collection-keys.ts). */
  "ckmade:": "account",
  /** The invites that were over before its key came: the server chooses the order. */
  "over:": "key",
  /** Its log is being emptied and filled again (collections.ts). */
  "reencrypt:": "key",
  /** What its log still lacks after it was emptied: "1" for all, else ids (collection-log.ts). */
  "refill:": "account",
  /** The user leaves the share, but the server may not know yet (received-collections.ts). */
  "leaving:": "account",
  /** By document: it had private words when somebody else put it into their share again. */
  "apart:": "account",
  /** For each document that the owner has taken out, or put in again: when (`Move`, log-record.ts). */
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
  /** The share has ended: "1" until the user has read that, then "read". The engine sets it too. */
  | `ended:${string}`
  /** The address of the person who shared it. */
  | `from:${string}`
  /** Two keys were made at once: everybody gets the one that counts. Set by the engine. */
  | `regrant:${string}`
  /** By invite: a change of somebody's role, or their removal, is under way. */
  | `invite:${string}`

  // In the database of the list of workspaces, by workspace. shared-workspaces.ts sets them before
  // a request and clears them when its answer has been written down.
  | `leave:${string}`
  | `unshare:${string}`
  /** By invite. */
  | `join:${string}`;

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
