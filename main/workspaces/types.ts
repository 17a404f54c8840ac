// What the account's workspaces need from the host that runs one, and what they offer.

import type { BackendEvent } from "../../bridge/events.ts";
import type {
  PublicWorkspace,
  WorkspaceCreateInput,
  WorkspaceOpenResult,
  WorkspaceState,
} from "../../shared/workspaces.ts";

/** An open workspace, as far as the lifecycle, the window and the quit need it. */
export interface OpenBackend {
  onEvent(listener: (event: BackendEvent) => void): () => void;
  /** Removes Spotlight cards whose time has passed. */
  sweepExpiredCards(): void;
  /** Tells the user what was missing or damaged when the workspace opened. */
  readonly warning?: string;
  /** Ends what is running, then closes every store. */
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
