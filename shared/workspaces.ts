// A workspace as the screens see it, and its place in sharing.

export interface WorkspaceSharing {
  /** Account id of the owner, and the owner's id for the workspace. */
  owner: string;
  workspace: string;
  role: "owner" | "member";
  /** Pending: joined, and not let in yet. Unshared: private again. */
  status: "active" | "pending" | "unshared";
  /** The owner's address, as the invite had it. */
  ownerEmail?: string;
  inviteId?: string;
  /** The id of a kept private copy that a new stint returns into. */
  into?: string;
  rejoined?: boolean;
  /** The latest of its keys that this account has heard of; nothing goes out under an earlier one. */
  epoch?: number;
}

/** What stays of a time of sharing that is over: whoever was in it keeps a copy of their own. */
export interface EndedSharing {
  role: "owner" | "member";
  /** Of a member's copy the owner; of the owner's workspace who else was in it. */
  emails: string[];
  /** Of a member's copy, the owner's id for the workspace. */
  workspace?: string;
  endedAt: number;
  /** It ended without this account's doing, and nobody has read that yet. */
  isNews?: true;
}

export interface PublicWorkspace {
  id: string;
  name: string;
  icon: string;
  encrypted: boolean;
  createdAt: number;
  rememberOnDevice: boolean;
  /** Came from another device and has no files here yet. */
  pendingSetup: boolean;
  shared?: Pick<WorkspaceSharing, "role" | "status" | "owner" | "ownerEmail">;
  ended?: EndedSharing;
  /** Present while it waits for a password that counts on this computer alone. */
  earlierPassword?: EarlierPassword;
}

/** Whether other people are in it, or will be. */
export function isWorkspaceShared({ shared }: Pick<PublicWorkspace, "shared">): boolean {
  return shared !== undefined && shared.status !== "unshared";
}

export interface WorkspaceState {
  activeId: string | null;
  locked: boolean;
  lockedId: string | null;
  /** Why nothing is open although somebody is signed in. */
  failure?: WorkspaceFailure;
  /** A new computer opens none before it has read the account's list of them. */
  awaitsList?: true;
  /** What the user should know of the open workspace: something of it was lost. */
  warning?: string;
  /** What became of workspaces because of another device, until the user has put it aside. */
  news?: readonly string[];
}

/** Another device has changed or removed the password, and the files here are under the old one. */
export interface EarlierPassword {
  isRemoved: boolean;
  /** Changes made here that no other device has. */
  unsent: number;
}

export interface WorkspaceFailure {
  /** The workspace that did not open; null when not even their list could be read. */
  id: string | null;
  message: string;
}

export interface WorkspaceCreateInput {
  name?: string;
  icon?: string;
  password?: string;
  remember?: boolean;
  copySettings?: boolean;
  shared?: boolean;
}

export type WorkspaceOpenResult =
  /** `notShared` says why a new workspace that should have been shared is private. */
  | { status: "open"; activeId: string; notShared?: string }
  | { status: "needs-password"; id: string };

export interface WorkspaceInvite {
  id: string;
  /** When a copy was kept from an earlier time in it, and something was written there since. */
  copyWrittenSince?: number;
  fromEmail?: string | null;
  name: string;
  icon: string;
  expiresAt: string;
}

export interface WorkspaceMember {
  account: string;
  email?: string | null;
  role: "owner" | "member";
}

/** Somebody whom the owner invited, and who is not in the workspace. */
export interface InvitedPerson {
  email: string;
  /** Joining: they accepted, and a device of the owner has yet to let them in. */
  status: "invited" | "joining" | "gone";
}
