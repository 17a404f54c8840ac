// Single items shared with other people. People are known by e-mail address, trimmed
// and lower case; an entry is never deleted, only revoked.

export type ShareRole = "viewer" | "editor";

export const normalizeEmail = (email: string): string => email.trim().toLowerCase();

/** The form in which tags are stored and compared. */
export const normalizeTag = (tag: string): string => tag.trim().toLowerCase();

export interface SharePersonInput {
  email: string;
  role: ShareRole;
}

export interface SharePerson extends SharePersonInput {
  inviteId: string;
  status: "pending" | "accepted" | "revoked";
  granteeAccount?: string;
  /** The person has left or an account got a new key: the owner didn't remove them. */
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
  /** The owner's address, if it is known. */
  email?: string;
  /** All documents of the share, by id. Those that its owner has taken out get no more updates. */
  documents: Record<string, "in" | "out">;
  /** The sharing has ended, so what is here may be the last copy. */
  hasEnded?: true;
}

/** What is shared, under its name on this device. */
export interface SharedPlace {
  collectionId: string;
  kind: ShareView["kind"];
  /** Empty until the first data has arrived. */
  title: string;
}

/** Something that another person shares with this user. */
export interface ReceivedShare extends SharedPlace {
  role: ShareRole;
}

/** A share that ended without this user's doing. */
export interface EndedShare {
  collectionId: string;
  title: string;
  /** The owner's address, if the share was accepted on this device. */
  email?: string;
  /** Set when the user can still read the contents but no longer change them. */
  kind?: ReceivedShare["kind"];
  /** This account got a new key, and the contents are now a copy of the user's own. */
  isOwnCopy?: true;
  /** If it was the user's own share: the people who had it. */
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
  /** One of: spam, harassment, sexual, violence, illegal, other. */
  reason: string;
  note?: string;
  inviteId?: string;
}
