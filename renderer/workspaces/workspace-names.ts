// Everybody's first workspace is called "Family", so two may have the same name. Then the owner's
// address is shown too.

import type { PublicWorkspace } from "../../shared/workspaces.ts";

/** The address that is shown beside the name; undefined if it isn't needed. */
export function whoseWorkspace(
  { id, name, shared, ended }: PublicWorkspace,
  all: readonly PublicWorkspace[],
): string | undefined {
  if (!all.some((other) => other.id !== id && other.name === name)) return undefined;
  if (shared?.role === "member") return shared.ownerEmail;
  const [email] = ended?.role === "member" ? ended.emails : [];
  return email && `copy from ${email}`;
}
