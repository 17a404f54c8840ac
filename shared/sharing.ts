// Single items shared with other people. People are known by e-mail address, trimmed
// and lower case; an entry is never deleted, only revoked.

export type ShareRole = "viewer" | "editor";

/** People are compared by this form of their address. */
export const normalizeEmail = (email: string): string => email.trim().toLowerCase();

/** Tags are kept in this form. */
export const normalizeTag = (tag: string): string => tag.trim().toLowerCase();

export interface SharePersonInput {
  email: string;
  role: ShareRole;
}

export interface SharePerson extends SharePersonInput {
  inviteId: string;
  status: "pending" | "accepted" | "revoked";
  granteeAccount?: string;
  /** Revoked by no decision of the owner: they gave it back, or somebody's account began anew. */
  hasLeft?: true;
}

export interface ShareConfig {
  collectionId: string;
  people: SharePerson[];
}

/** A share as the screens list it, with the folder, list or tag document that it hangs on. */
export interface ShareView extends ShareConfig {
  docId: string;
  kind: "folder" | "list" | "tag";
}

export interface SharedCollection {
  collectionId: string;
  role: ShareRole;
  /** The to-dos of a shared tag that may only be read: nothing in a to-do names its share. */
  todoIds?: string[];
  /** What its owner has taken out, and hears of no more. */
  takenOutIds?: string[];
  /** It is shared no longer: what is here may be the last copy. */
  hasEnded?: true;
}

/** Something that another person shares, as it is called here. */
export interface ReceivedShare {
  collectionId: string;
  role: ShareRole;
  kind: ShareView["kind"];
  /** Empty while nothing has arrived. */
  title: string;
}

/** Something shared that has ended without this user's doing. */
export interface EndedShare {
  collectionId: string;
  title: string;
  /** Whose it is, where it was accepted on this device. */
  email?: string;
  /** Of what the user can still read, and not change. */
  kind?: ReceivedShare["kind"];
  /** Since this account began anew, what was in it is a copy of the user's own. */
  isOwnCopy?: true;
  /** Who had it, where it is the user's own. */
  people?: SharePersonInput[];
}

export interface IncomingInvite {
  id: string;
  fromEmail: string | null;
  payload: Record<string, unknown>;
  createdAt: string;
}

export interface BlockedSender {
  email: string;
  createdAt: string;
}

export interface SenderReport {
  email: string;
  /** One of spam, harassment, sexual, violence, illegal, other. */
  reason: string;
  note?: string;
  inviteId?: string;
}
