/*
 * Hands one flag down the tree; without a provider it is false.
 */
import { createContext, useContext } from "react";

export const WorkspaceSharedContext = createContext(false);

export function useWorkspaceShared(): boolean {
  return useContext(WorkspaceSharedContext);
}
