// What the host hands to the backend of one workspace, and what it asks of it. The
// backend belongs to whoever opened the workspace; the account and the settings store
// outlive it.

import type { Document, RemoteWrites } from "../../../shared/documents.ts";
import type { UserQuestion } from "../../../shared/grants.ts";
import type { AccountManager } from "../../account/account-manager.ts";
import type { CredentialStore } from "../../connections/credential-store.ts";
import type { GoogleCalendarOAuth } from "../../connections/google-calendar-auth.ts";
import type { OAuthProviderFactory } from "../../connections/remote-oauth.ts";
import type { PluginDefinition } from "../../tools/plugin-host.ts";
import type { WorkspaceToolsHost } from "../../plugins/workspaces.ts";
import type { EmbeddingsProvider } from "../../search/types.ts";
import type { SettingsStore } from "../../workspaces/settings-store.ts";

/** What the backend uses of the account. */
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

export type AskUser = (request: UserQuestion) => Promise<boolean>;

export interface BackendOptions {
  /** The workspace's folder. */
  dataDir: string;
  workspaceId: string;
  settings: SettingsStore;
  /** The one account manager of this run. The backend attaches its workspace to it. */
  accountManager: BackendAccount;
  /** Path of the database that keeps changes which arrived while the workspace was closed. */
  pendingDb?: () => string;
  /** How often sharing is checked while the server's notices don't come through; null: never. */
  syncIntervalMs?: number | null;
  /** Opens the databases of a password-protected workspace. */
  encryption?: { key: Uint8Array };
  /** The secrets of the workspace's connections. By default they lie unsealed in a file. */
  credentials?: CredentialStore;
  googleCalendarOAuth?: GoogleCalendarOAuth;
  /** How a connection signs in to a remote server; without it none can. */
  remoteOAuth?: OAuthProviderFactory;
  workspaceTools: WorkspaceToolsHost;
  /** Provides search by meaning; by default the model on this machine. */
  embeddings?: EmbeddingsProvider;
  /** Plugins added after the built-in ones. */
  plugins?: PluginDefinition[];
  /** Whether other people write into the workspace; it can change while it is open. */
  isShared: () => boolean;
  /** Asks the user. A question from while the workspace opens is shown once the window can. */
  confirmGrant: (request: UserQuestion, askInWindow: AskUser) => Promise<boolean>;
  fireEffects: (effects: readonly string[], document: Document) => void;
  /** Takes back the notification of a timer or an alarm that somebody has dismissed or deleted. */
  withdrawNotice?: (id: string) => void;
}
