// Everybody's first workspace is called "Family", and a name may also only look like that of another
// one. So it is always shown whose a workspace is, if it belongs to somebody else.

import type { PublicWorkspace } from "../../shared/workspaces.ts";

/** The address that is shown beside the name; undefined for the user's own workspaces. */
export function whoseWorkspace({ shared, ended }: PublicWorkspace): string | undefined {
  if (shared?.role === "member") return shared.ownerEmail ?? "somebody else";
  const [email] = ended?.role === "member" ? ended.emails : [];
  return email && `copy from ${email}`;
}
