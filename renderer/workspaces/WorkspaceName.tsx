// Everybody's first workspace is called "Family", and a name may also only look like that of another
// one. So whoever sees the name also sees who else has the workspace, in a line that no name can push
// away.

import { isWorkspaceShared, type PublicWorkspace } from "../../shared/workspaces.ts";
import "./workspaces.css";

export function WorkspaceName({ workspace }: { workspace: PublicWorkspace }) {
  const whose = whoseWorkspace(workspace);
  return (
    <span className="workspace-name">
      <span className="ellipsis">{workspace.name}</span>
      {whose && (
        <small className="ellipsis" title={whose}>
          {whose}
        </small>
      )}
    </span>
  );
}

/** Undefined for a workspace that is and was the user's alone. */
function whoseWorkspace({ shared, ended }: PublicWorkspace): string | undefined {
  if (shared?.role === "member") return shared.ownerEmail ?? "Somebody else’s";
  if (isWorkspaceShared({ shared })) return "Shared by you";
  return ended?.role === "member" ? `Copy from ${ended.emails[0] ?? "somebody else"}` : undefined;
}
