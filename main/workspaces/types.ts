// What the workspaces need from an open workspace, and what the page can ask of them.

import type { BackendEvent } from "../../bridge/events.ts";
import type {
  PublicWorkspace,
  WorkspaceCreateInput,
  WorkspaceOpenResult,
  WorkspaceState,
} from "../../shared/workspaces.ts";

export interface OpenBackend {
  onEvent(listener: (event: BackendEvent) => void): () => void;
  sweepExpiredCards(): void;
  /** For the user, if something was missing or damaged when the workspace opened. */
  readonly warning?: string;
  close(): Promise<void>;
}

export interface WorkspaceRequests {
  list(): PublicWorkspace[];
  stateAfterSwitch(): Promise<WorkspaceState>;
  retry(): Promise<WorkspaceState>;
  create(input: WorkspaceCreateInput): Promise<WorkspaceOpenResult>;
  switch(id: string): Promise<WorkspaceOpenResult>;
  unlock(input: { id: string; password: string; remember?: boolean }): Promise<WorkspaceOpenResult>;
  fetchAnew(id: string): Promise<WorkspaceState>;
  newsRead(text: string): void;
  lock(): Promise<WorkspaceState>;
  setPassword(input: {
    currentPassword?: string;
    newPassword: string;
    remember?: boolean;
  }): Promise<void>;
  removePassword(input: { currentPassword: string }): Promise<void>;
  rename(id: string, name: string): PublicWorkspace[];
  setIcon(id: string, icon: string): PublicWorkspace[];
  delete(id: string): Promise<PublicWorkspace[]>;
}
