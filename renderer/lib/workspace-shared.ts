import { createContext, useContext } from "react";
import type { PublicWorkspace } from "../../shared/workspaces.ts";

export function isWorkspaceShared(workspace: PublicWorkspace): boolean {
  return workspace.shared !== undefined && workspace.shared.status !== "unshared";
}

/** Whether the open workspace as a whole is shared with other people. */
export const WorkspaceSharedContext = createContext(false);

export function useWorkspaceShared(): boolean {
  return useContext(WorkspaceSharedContext);
}
