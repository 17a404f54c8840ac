// What the account stores, and what the host passes to it.

import type { SyncNotice } from "../../shared/account.ts";
import type { SyncableStore } from "../../shared/documents.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import type { CredentialStore, KeyStore } from "../connections/credential-store.ts";
import type { Clock, Timers } from "../lib/clock.ts";
import type { OnError } from "../lib/errors.ts";
import type { SqlDriver } from "../store/sqlite.ts";
import type { PlatformBackupOptions } from "../sync/copies/platform-backup.ts";
import type { SessionTokens } from "../sync/client/account-client.ts";
import type { SyncTransport } from "../sync/client/transport.ts";
import type { SnapshotPayload } from "../sync/engine/types.ts";
import type {
  BackgroundPartition,
  BufferedPartition,
  WorkspaceRegistryBacking,
} from "../sharing/workspace-partitions.ts";

export interface AccountManagerOptions {
  /** Called for each use, because the address may change. */
  serverUrl: () => string;
  /** Contains the session and the kept vault keys. */
  credentials: KeyStore;
  /** Contains the install id, which a sign-out doesn't delete. By default, `credentials`. */
  installCredentials?: CredentialStore;
  /** A plain file that stays after "forget key" (`noteKey` in kept-keys.ts). */
  keysFile?: string;
  /** With null, there is no connection for the server's notices. */
  syncIntervalMs?: number | null;
  /** Called after each change. Resolves when the workspace is open or waits for a password. */
  onEvent?: () => void | Promise<void>;
  onNotice?: (notice: SyncNotice) => void;
  /** Asks the user. Without this, the answer is always yes. */
  confirm?: (question: ActionRequest) => Promise<boolean>;
  /** Called when this device has got a key, so that questions about that can be closed. */
  onKey?: () => void;
  /** A document of this title was deleted, and new words written elsewhere brought it back. */
  onReturn?: (title: string) => void;
  onRealtimeChange?: (connected: boolean) => void;
  /** The closed workspaces that can be written to at the moment. Calling this doesn't open any. */
  backgroundPartitions?: () => BackgroundPartition[];
  /** The closed workspaces that can't be written to, so their changes have to wait. */
  bufferedPartitions?: () => BufferedPartition[];
  /** Creates the files for a workspace from another device. Returns false if its key is missing. */
  materializeWorkspace?: (workspaceId: string) => boolean;
  /** Whose the files in a home are, as far as it is known; undefined if there are none. */
  ownerOf?: (home: string) => FilesOwner | undefined;
  /** Whether its account has ever got as far as a workspace on this computer. */
  wasOpenHere?: (home: string) => boolean;
  /** Carries out "forget key". Without this, only the keys are deleted. */
  forgotten?: {
    begin(home: string): void;
    deleteKeys(): Promise<void>;
    folders(): string[];
  };
  /** Tells the server of timers, with readable names, for phones. Off until there are any. */
  relayTimers?: boolean;
  /** The user's own key store and cloud, where the platform has them. */
  platformBackup?: Pick<PlatformBackupOptions, "keys" | "snapshots">;
  onError?: OnError;
  now?: Clock;
  timers?: Timers;
}

export interface FilesOwner {
  /** The address that has signed in. */
  confirmed?: string;
  /** The address that a link has brought. Somebody else's computer could have sent any. */
  label?: string | null;
}

/** The account's keys and workspaces in the user's own key store and cloud; see cloud-backup.ts. */
export interface PlatformCopies {
  restorePlatformKeys(session: AccountSession, transport: SyncTransport): Promise<void>;
  restoreFromCloudIfStranded(options?: {
    interactive?: boolean;
    syncFirst?: boolean;
  }): Promise<void>;
  backUpAfterWorkspaceRemoved(): void;
  forget(options: { anyway?: boolean; deleteCloudBackup?: boolean }): Promise<void>;
  reset(): void;
}

/** Stored as one text. Fields of later versions are kept unchanged. */
export interface AccountSession {
  accountId: string;
  /** Names the account's files and keys on this device (`homeOf` in kept-keys.ts). */
  home: string;
  server?: string;
  /** Each sign-in gives a new one. */
  deviceId: string;
  phone: string | null;
  email: string | null;
  /** The provider that has confirmed the e-mail address. */
  emailDoor?: "google" | "apple";
  tokens: SessionTokens;
  hasEnded?: true;
  /** The user has pressed "Sign out". Closing the window or the next start completes it. */
  isLeaving?: true;
  /** The process may have ended while a backup was being restored. Then the next start signs out. */
  isRestoring?: true;
  devicePrivateKeyPem: string;
  /** 64 hex digits; absent until the account's key is on this device. */
  vaultKeyHex?: string;
  /** Since when this has been the account's key. */
  keySince?: number;
  /** This key may not be that of the workspaces here, which then get new ids before anything syncs. */
  isFromElsewhere?: true;
  /** The list of workspaces that came with the key, until it is merged with the one here. */
  list?: SnapshotPayload;
  /** The key was made on this device, so no log contains anything older with this key. */
  isKeyNew?: true;
  /** The user has replaced the account's key with this one, and the server does not know yet. */
  replacesKey?: true;
  /** The account had another key before. What was shared under that one has ended. */
  hasReplacedKey?: true;
  /** How far this computer's clock was ahead of the server's; absent while it is right. */
  clockAheadMs?: number;
  deletionScheduledAt?: string | null;
}

/** The account's key with all that is only true of this key. */
export type SessionKey = Pick<
  AccountSession,
  "vaultKeyHex" | "keySince" | "isFromElsewhere" | "list" | "isKeyNew" | "replacesKey"
>;

export interface SessionIdentity {
  email: string | null;
  emailDoor?: "google" | "apple";
  devicePrivateKeyPem: string;
  /** Only if the sign-in itself has brought the key. */
  key?: SessionKey;
}

export interface AccountScope {
  workspaceRegistry: WorkspaceRegistryBacking;
  registrySyncDb: () => string | SqlDriver;
  /** Deleted accounts of the same user, to which these workspaces belonged. */
  earlierAccounts?: string[];
}

/**
 * The open workspace. Its backend attaches it, and detaches it before it closes the stores. Before
 * the workspace opens, `releaseWorkspace` has closed the account's own files of it.
 */
export interface WorkspaceBinding {
  workspaceId: string;
  store: SyncableStore;
  syncDb: () => string | SqlDriver;
  wipeSyncDb: () => void;
  pendingDb?: () => string;
}
