// Single items shared with other people. People are known by e-mail address, trimmed
// and lower case; an entry is never deleted, only revoked.

export type ShareRole = "viewer" | "editor";

export interface SharePersonInput {
  email: string;
  role: ShareRole;
}

export interface SharePerson extends SharePersonInput {
  inviteId: string;
  status: "pending" | "accepted" | "revoked";
  granteeAccount?: string;
}

export interface ShareConfig {
  collectionId: string;
  people: SharePerson[];
}

export type ShareView = ShareConfig;

export interface SharedCollection {
  collectionId: string;
  role: ShareRole;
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
  reason: string;
  note?: string;
  inviteId?: string;
}
