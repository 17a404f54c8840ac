import { createContext, useContext } from "react";

/** Whether the open workspace as a whole is shared with other people. */
export const WorkspaceSharedContext = createContext(false);

export function useWorkspaceShared(): boolean {
  return useContext(WorkspaceSharedContext);
}
