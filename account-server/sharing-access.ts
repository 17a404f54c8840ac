// Checks what an account may reach of another one. A refusal looks the same as for something that
// does not exist.

import { notFound, type ServerContext } from "./routes.ts";

export interface SharedWorkspace {
  owner: string;
  workspace: string;
  status: "active" | "unshared";
  key_epoch: number;
  shared_from_seq: number;
}

/** An account's time in a workspace. After a new invite, another one begins. */
export interface Stint {
  invite: string;
  owner: string;
  workspace: string;
  account: string;
  status: "invited" | "active" | "left" | "removed";
  removed_epoch: number | null;
}

export function sharedWorkspaceOf(
  { store }: ServerContext,
  owner: string,
  workspace: string,
): SharedWorkspace | undefined {
  return store.one<SharedWorkspace>`SELECT * FROM shared_workspaces
    WHERE owner = ${owner} AND workspace = ${workspace}`;
}

export function liveStints(
  { store }: ServerContext,
  { owner, workspace }: { owner: string; workspace: string },
): Stint[] {
  return store.all<Stint>`SELECT * FROM stints WHERE owner = ${owner}
    AND workspace = ${workspace} AND status IN ('invited', 'active') ORDER BY created_at, rowid`;
}

export function activeMembers(
  server: ServerContext,
  shared: { owner: string; workspace: string },
): string[] {
  return liveStints(server, shared)
    .filter(({ status }) => status === "active")
    .map(({ account }) => account);
}

/** The log of a workspace, for its owner and the members of a shared one. */
export function requirePartition(
  server: ServerContext,
  account: string,
  owner: string,
  workspace: string,
): { shared?: SharedWorkspace; isMember: boolean } {
  const row = sharedWorkspaceOf(server, owner, workspace);
  const shared = row?.status === "active" ? row : undefined;
  if (owner === account) return { shared, isMember: false };
  if (!shared || !activeMembers(server, shared).includes(account)) throw notFound();
  return { shared, isMember: true };
}
