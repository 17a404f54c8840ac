// What the account keeps and what the host hands it.

import type { SyncNotice } from "../../shared/account.ts";
import type { SyncableStore } from "../../shared/documents.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import type { CredentialStore, KeyStore } from "../connections/credential-store.ts";
import type { Clock, Timers } from "../lib/clock.ts";
import type { OnError } from "../lib/errors.ts";
import type { SqlDriver } from "../store/sqlite.ts";
import type { NoticeSocket } from "./notice-socket.ts";
import type { PlatformBackupOptions } from "../sync/copies/platform-backup.ts";
import type { SessionTokens } from "../sync/client/account-client.ts";
import type { SyncTransport } from "../sync/client/transport.ts";
import type {
  BackgroundPartition,
  BufferedPartition,
  WorkspaceRegistryBacking,
} from "../sharing/workspace-partitions.ts";

export interface AccountManagerOptions {
  /** The address is read at each use. */
  serverUrl: () => string;
  /** Holds the session and the kept vault keys. */
  credentials: KeyStore;
  /** Holds the install id, which outlives every sign-out; the same store when absent. */
  installCredentials?: CredentialStore;
  /** With null, no connection for the server's notices is ever opened. */
  syncIntervalMs?: number | null;
  /**
   * Called when anything about the account has changed: read `status` again. Resolves once what the
   * account has is open, or waits for a password.
   */
  onEvent?: () => void | Promise<void>;
  onNotice?: (notice: SyncNotice) => void;
  /**
   * Asks the user before something ends that can't be taken back. Without this, everything is
   * agreed to. The signal says that the question no longer arises.
   */
  confirm?: (question: ActionRequest, signal?: AbortSignal) => Promise<boolean>;
  /** Called when a key has come to this device: questions from the time without it can go. */
  onKey?: () => void;
  /** A document of this title was deleted, and new words written elsewhere brought it back. */
  onReturn?: (title: string) => void;
  /** The connection for notices was made or lost. */
  onRealtimeChange?: (connected: boolean) => void;
  /** The closed workspaces that can be written into now. Opens nothing: ask it at any time. */
  backgroundPartitions?: () => BackgroundPartition[];
  /** The closed workspaces whose changes can only be parked. */
  bufferedPartitions?: () => BufferedPartition[];
  /** Gives a workspace that came from another device its files; false when its key is missing. */
  materializeWorkspace?: (workspaceId: string) => boolean;
  /** Where "forget key" is carried out. Without this, only the keys are deleted. */
  forgotten?: { begin(accountId: string): void; deleteKeys(): Promise<void> };
  /**
   * Tells the server of timers, with readable names, for the lock screens of phones. Off until
   * there are any.
   */
  relayTimers?: boolean;
  /** The user's own key store and cloud, where the platform has them. */
  platformBackup?: Pick<PlatformBackupOptions, "keys" | "snapshots">;
  onError?: OnError;
  now?: Clock;
  timers?: Timers;
  random?: () => number;
  /** Opens the connection for notices. */
  connectSocket?: (url: string, protocols: string[]) => NoticeSocket;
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

/** Stored as one text; members it gains in later versions are kept as they are. */
export interface AccountSession {
  accountId: string;
  /** The account server where the account is. */
  server?: string;
  /** Each sign-in gives a new one. */
  deviceId: string;
  phone: string | null;
  email: string | null;
  /** Which identity the e-mail came from. */
  emailDoor?: "google" | "apple";
  tokens: SessionTokens;
  /** The server no longer accepts this session. */
  hasEnded?: true;
  devicePrivateKeyPem: string;
  /** 64 hex digits; absent until the account's key is on this device. */
  vaultKeyHex?: string;
  /** The key was made on this device: nothing older in any log is under it. */
  isKeyNew?: true;
  /** The user has replaced the account's key with this one, and the server does not know yet. */
  replacesKey?: true;
  /** The account had another key before. What was shared under that one has ended. */
  hasReplacedKey?: true;
  /** How far this computer's clock was ahead of the server's; absent while it is right. */
  clockAheadMs?: number;
  /** When a booked deletion of the account takes effect. */
  deletionScheduledAt?: string | null;
}

export interface SessionIdentity {
  phone: string | null;
  email: string | null;
  emailDoor?: "google" | "apple";
  devicePrivateKeyPem: string;
  /** Present when the key came with the sign-in itself. */
  vaultKeyHex?: string;
}

/** The open account's list of workspaces, attached after a sign-in. */
export interface AccountScope {
  accountId: string;
  workspaceRegistry: WorkspaceRegistryBacking;
  registrySyncDb: () => string | SqlDriver;
  /** Erased accounts of the same user, to which these workspaces belonged. */
  earlierAccounts?: string[];
}

/**
 * The workspace that is open, attached by its backend and detached before its stores close.
 * By then the account has let go of its files, for `releaseWorkspace` comes first.
 */
export interface WorkspaceBinding {
  workspaceId: string;
  store: SyncableStore;
  syncDb: () => string | SqlDriver;
  wipeSyncDb: () => void;
  pendingDb?: () => string;
}
