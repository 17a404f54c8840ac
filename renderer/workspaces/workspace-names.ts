// Everybody's first workspace is called "Family". Where two names meet, and for what came from
// somebody else, the address tells which is which. It is no part of the name: that syncs, and the
// user may change it.

import type { PublicWorkspace } from "../../shared/workspaces.ts";

/** What tells the workspace from others of its name; undefined when nothing has to. */
export function whoseWorkspace(
  { id, name, shared, ended }: PublicWorkspace,
  all: readonly PublicWorkspace[],
): string | undefined {
  if (!all.some((other) => other.id !== id && other.name === name)) return undefined;
  if (shared?.role === "member") return shared.ownerEmail;
  const [email] = ended?.role === "member" ? ended.emails : [];
  return email && `copy from ${email}`;
}
