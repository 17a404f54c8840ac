// A workspace as the screens see it, and how it is shared.

export interface WorkspaceSharing {
  /** Account id of the owner, and the name of the workspace's log on the server. */
  owner: string;
  workspace: string;
  role: "owner" | "member";
  /** Pending: joined, but not let in yet. Unshared: private again. */
  status: "active" | "pending" | "unshared";
  /** The owner's address, as it stood in the invite. */
  ownerEmail?: string;
  inviteId?: string;
  /** The number of the latest known key. Nothing is sent under an earlier one. */
  epoch?: number;
  /** The account's public key when it joined. Once it has another key, the sharing is over. */
  key?: string;
}

/** What is known after the sharing has ended. Everybody keeps a copy of their own. */
export interface EndedSharing {
  role: "owner" | "member";
  /** For a member's copy, the owner's address; for the owner's workspace, those of the members. */
  emails: string[];
  /** For a member's copy, the name of the log that they had shared. */
  workspace?: string;
  endedAt: number;
  /** It ended without this account's doing, and the user hasn't seen the notice yet. */
  isNews?: true;
}

export interface PublicWorkspace {
  id: string;
  name: string;
  icon: string;
  encrypted: boolean;
  createdAt: number;
  rememberOnDevice: boolean;
  /** The workspace came from another device and has no files here yet. */
  pendingSetup: boolean;
  shared?: Pick<WorkspaceSharing, "role" | "status" | "owner" | "ownerEmail">;
  ended?: EndedSharing;
  /** Set while the files here still have an earlier password. */
  earlierPassword?: EarlierPassword;
}

/** Whether other people are in the workspace, or are going to be. */
export function isWorkspaceShared({ shared }: Pick<PublicWorkspace, "shared">): boolean {
  return shared !== undefined && shared.status !== "unshared";
}

export interface WorkspaceState {
  activeId: string | null;
  locked: boolean;
  lockedId: string | null;
  /** Names the open workspace: the first one of every account has the same id. */
  place?: string;
  /** Why nothing is open although somebody is signed in. */
  failure?: WorkspaceFailure;
  /** A new computer opens no workspace before it has read the account's list of them. */
  awaitsList?: true;
  /** A message for the user: something in the open workspace was lost. */
  warning?: string;
  /** Messages about what another device did to the workspaces, until the user dismisses them. */
  news?: readonly string[];
}

/** Another device has changed the password, but the files here still have the old one. */
export interface EarlierPassword {
  isRemoved: boolean;
  /** How many changes were made here that no other device has. */
  unsent: number;
}

export interface WorkspaceFailure {
  /** The workspace that couldn't be opened; null if not even their list could be read. */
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
  /** `notShared` says why a new workspace is private although it should have been shared. */
  | { status: "open"; activeId: string; notShared?: string }
  | { status: "needs-password"; id: string };

export interface WorkspaceInvite {
  id: string;
  /** The user's copy from an earlier time, which may have another name by now. */
  copyId?: string;
  copyName?: string;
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

/** A person whom the owner has invited and who isn't in the workspace yet. */
export interface InvitedPerson {
  email: string;
  /** Joining: they have accepted, and one of the owner's devices still has to let them in. */
  status: "invited" | "joining" | "gone";
}
