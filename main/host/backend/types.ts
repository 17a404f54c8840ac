// The options for the backend of one workspace. Whoever opened the workspace closes the backend.
// The account and the settings store still exist after that.

import type { Document, RemoteWrites } from "../../../shared/documents.ts";
import type { AskUser, UserQuestion } from "../../../shared/grants.ts";
import type { AccountManager } from "../../account/account-manager.ts";
import type { CredentialStore } from "../../connections/credential-store.ts";
import type { GoogleCalendarOAuth } from "../../connections/google-calendar-auth.ts";
import type { OAuthProviderFactory } from "../../connections/remote-oauth.ts";
import type { PluginDefinition } from "../../tools/plugin-host.ts";
import type { WorkspaceToolsHost } from "../../plugins/workspaces.ts";
import type { EmbeddingsProvider } from "../../search/types.ts";
import type { SettingsStore } from "../../workspaces/settings-store.ts";

export type BackendAccount = Pick<
  AccountManager,
  | "attachWorkspace"
  | "clock"
  | "currentAccountId"
  | "currentDeviceId"
  | "detachWorkspace"
  | "devices"
  | "installId"
  | "readOpenWorkspace"
  | "realtimeConnected"
  | "reconcileSharedWorkspaces"
  | "sharing"
  | "syncNow"
  | "tokenSource"
> & { remoteWrites: RemoteWrites };

export interface BackendOptions {
  dataDir: string;
  workspaceId: string;
  settings: SettingsStore;
  accountManager: BackendAccount;
  /** The path of the database with the changes that have arrived while the workspace was closed. */
  pendingDb?: () => string;
  /** How often sharing is checked while the server's notices don't arrive. With null, never. */
  syncIntervalMs?: number | null;
  encryption?: { key: Uint8Array };
  /** The secrets of the connections. By default they are stored unencrypted in a file. */
  credentials?: CredentialStore;
  googleCalendarOAuth?: GoogleCalendarOAuth;
  /** For signing in to remote servers. Without this, no connection can sign in. */
  remoteOAuth?: OAuthProviderFactory;
  workspaceTools: WorkspaceToolsHost;
  /** Provides search by meaning; by default the model on this machine. */
  embeddings?: EmbeddingsProvider;
  plugins?: PluginDefinition[];
  /** Whether other people can write to the workspace. This may change while it is open. */
  isShared: () => boolean;
  /** Asks the user. If there is no window yet, the question waits for it. */
  confirmGrant: (request: UserQuestion, askInWindow: AskUser) => Promise<boolean>;
  fireEffects: (effects: readonly string[], document: Document) => void;
  /**
   * Removes the notification of a timer or alarm that was dismissed or deleted. Without an id, it removes all
   * that the workspace has shown: somebody else may use the computer next.
   */
  withdrawNotification?: (id?: string) => void;
}
