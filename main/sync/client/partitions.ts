// Where documents live on the account server: each workspace is a partition of its owner's log, and
// so is the list of workspaces.

export const DEFAULT_WORKSPACE = "default";
export const REGISTRY_WORKSPACE = "_registry";

export interface PartitionAddress {
  /** The account that owns the workspace, when this one reads or writes as a member. */
  owner?: string;
  /** The epoch of the shared key that sealed the pushed changes. */
  keyEpoch?: number;
  /** The newest record of the log that this device knows. */
  known?: string | undefined;
}

/** Shows a reader that the log is another one, as after the server was put back from a backup. */
export interface LogIdentity {
  /** Names the newest record. The next reading gives it back. */
  head?: string;
  /** The log lacks the record that the reader knew. */
  isOther?: boolean;
}

export function workspaceQuery(workspaceId: string): string {
  return partitionQuery(workspaceId);
}

export function partitionQuery(workspaceId: string, address: PartitionAddress = {}): string {
  const members = partitionMembers(workspaceId, address);
  return members.length > 0 ? `?${members.join("&")}` : "";
}

/** The server assumes the default workspace and the caller's own account. */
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
