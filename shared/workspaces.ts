// A workspace as the screens see it, and its place in sharing.

export interface WorkspaceSharing {
  /** Account id of the owner, and the owner's id for the workspace. */
  owner: string;
  workspace: string;
  role: "owner" | "member";
  /** Pending: joined, and not let in yet. Unshared: private again. */
  status: "active" | "pending" | "unshared";
  inviteId?: string;
  /** The id of a kept private copy that a new stint returns into. */
  into?: string;
  rejoined?: boolean;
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
  shared?: Pick<WorkspaceSharing, "role" | "status" | "owner">;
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
  /** What the user should know of the open workspace: something of it was lost. */
  warning?: string;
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
