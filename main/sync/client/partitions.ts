// How the account server addresses logs. A log has an owner and a name, which requests call
// `workspace`. The first log of a workspace has the workspace's id as its name.

export const DEFAULT_WORKSPACE = "default";
export const REGISTRY_WORKSPACE = "_registry";

export interface PartitionAddress {
  /** The account that owns the log, if this account is only a member. */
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

export function partitionQuery(name: string, address: PartitionAddress = {}): string {
  const members = partitionMembers(name, address);
  return members.length > 0 ? `?${members.join("&")}` : "";
}

/** Without a name or an owner, the server takes the default workspace and the caller's account. */
export function partitionMembers(name: string, { owner, known }: PartitionAddress): string[] {
  const members: string[] = [];
  if (name !== DEFAULT_WORKSPACE) members.push(`workspace=${encodeURIComponent(name)}`);
  if (owner) members.push(`owner=${encodeURIComponent(owner)}`);
  if (known) members.push(`known=${encodeURIComponent(known)}`);
  return members;
}
