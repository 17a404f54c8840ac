// How the account server addresses documents. Each workspace is a partition of its owner's log, and
// so is the list of workspaces.

export const DEFAULT_WORKSPACE = "default";
export const REGISTRY_WORKSPACE = "_registry";

export interface PartitionAddress {
  /** The account that owns the workspace, if this account is only a member. */
  owner?: string;
  keyEpoch?: number;
  /** The newest record of the log that this device knows. */
  known?: string | undefined;
}

/** Shows whether this is still the same log. A server from a backup has another one. */
export interface LogIdentity {
  /** Identifies the newest record. The next request sends it back. */
  head?: string;
  /** The log doesn't contain the record that the reader has named. */
  isOther?: boolean;
}

export function workspaceQuery(workspaceId: string): string {
  return partitionQuery(workspaceId);
}

export function partitionQuery(workspaceId: string, address: PartitionAddress = {}): string {
  const members = partitionMembers(workspaceId, address);
  return members.length > 0 ? `?${members.join("&")}` : "";
}

/** Left out for the default workspace and the caller's own account, which the server assumes. */
export function partitionMembers(
  workspaceId: string,
  { owner, known }: PartitionAddress,
): string[] {
  const members: string[] = [];
  if (workspaceId !== DEFAULT_WORKSPACE)
    members.push(`workspace=${encodeURIComponent(workspaceId)}`);
  if (owner) members.push(`owner=${encodeURIComponent(owner)}`);
  if (known) members.push(`known=${encodeURIComponent(known)}`);
  return members;
}
