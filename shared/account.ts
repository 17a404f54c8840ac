// What the host tells of the signed-in account, its devices and its copies.

export interface AccountStatus {
  signedIn: boolean;
  accountId: string | null;
  deviceId: string | null;
  phone: string | null;
  email: string | null;
  /** Whether the user signed in with Google or Apple, where the address came from. */
  emailDoor: "google" | "apple" | null;
  /** The web page where the account is managed and deleted. */
  accountUrl: string;
  /** This device holds the key that opens the account's data. */
  vaultReady: boolean;
  /** Tells the account's keys apart. */
  keyName?: string;
  /** False without a keychain: only the file's access rights then protect sign-in and key. */
  encryptsAtRest: boolean;
  /** The server no longer knows this sign-in: the device was removed, or away for too long. */
  sessionEnded?: true;
  /** This device may have the account's key in a keychain that can't be opened at the moment. */
  keyClosed?: true;
  /** Everything of the account that was signed in last has been removed from this device. */
  forgotten?: true;
  /** Nobody is signed in, but accounts have files on this device. */
  hasNotesHere?: true;
  /** Another device has replaced this device's key, so nothing new is shared with this device. */
  keyReplaced?: true;
  deletionScheduledAt: string | null;
  sync: AccountSyncStatus | null;
  pairing?: PairingProgress;
  /** Devices with another key. They can't read what this device writes, nor the reverse. */
  otherKeyDevices?: string[];
}

/**
 * Names an account with its present key. The first workspace has the same id in every account, and
 * under every key that an account has had.
 */
export function accountAndKey({ accountId, keyName }: AccountStatus): string {
  return `${accountId} ${keyName}`;
}

export interface AccountSyncStatus {
  pendingPush: number;
  lastSyncAt: string | null;
  lastError: string | null;
  /** The server has already deleted changes that this device never saw, so it needs a full copy. */
  bootstrapRequired: boolean;
  bootstrapPending: boolean;
}

/** `lastError` for the user, without the kind of failure, which is for the log. */
export function syncFailureText(lastError: string): string {
  return lastError.replace(/^\w*Error: /, "");
}

export type SignOutOutcome =
  { ok: true } | { ok: false; reason: "sync-pending"; pending: number; message: string };

export interface ForgetKeyPreview {
  /** Null if the list of devices couldn't be read, which isn't the same as an empty one. */
  keyHolders: string[] | null;
  platformBackup?: boolean;
}

export interface AccountIdentities {
  googleEmail: string | null;
  phone: string | null;
}

/** With these messages a screen knows that the user cancelled, and shows no failure. */
export const CONSENT_CANCELLED = "Google sign-in was cancelled.";
export const KEY_CHANGE_CANCELLED = "Nothing was changed.";

export interface PendingConsent {
  title: string;
  inApp?: boolean;
}

export interface PairingProgress {
  pairingId: string;
  side: "old" | "new";
  phase:
    | "awaiting-redeem"
    | "approving"
    | "serving"
    | "awaiting-approval"
    | "enrolling"
    | "bootstrapping"
    | "done";
  transfer?: { chunks: number; bytes: number; totalChunks: number; totalBytes: number };
}

export interface PairingInvite {
  pairingId: string;
  inviteUrl: string;
  expiresAt: string;
}

export interface PairingPollState {
  status: string;
  deviceName?: string;
}

/** What became of the copy that was sent to a new device. The device has joined in any case. */
export interface DeviceApproval {
  /** Whether the device asked for a copy and got it. */
  served: boolean;
  chunks: number;
  bytes: number;
  copyFailure?: string;
}

export interface CopyResult {
  docs: number;
  upToSeq: number;
  workspaces?: { copied: string[]; notCopied: string[] };
}

export interface RelayRequest {
  id: string;
  requesterDeviceId: string;
  requesterName?: string;
  createdAt: string;
  expiresAt: string;
  workspaceName?: string;
}

export interface RelayTransfer {
  id: string;
  expiresAt: string;
}

export interface VaultKeyRequest {
  id: string;
  deviceName: string;
}

export interface VaultKeyRequestHandle {
  /** For the user to type on the device that sends the key. */
  code: string;
}

/** Another device may have answered first; that is an outcome, not an error. */
export type VaultKeyAnswer = { ok: true } | { ok: false; message: string };

export interface DeviceInfo {
  id: string;
  name: string;
  isCurrent: boolean;
  lastSeenAt: string | null;
  enrolledAt: string;
  expiresAt: string;
}

/** The account's devices, for work that only one of them should do. */
export interface AccountDevices {
  /** This device's id; undefined once it has been removed from the account. */
  readonly own: string | undefined;
  /** The device's name; undefined when the account's list doesn't have it, or not yet. */
  nameOf(deviceId: string): string | undefined;
  /**
   * Which of the given devices have left the account; none while the server can't be asked. With
   * `withEarlierSelf`, also the ids that this device had before its present one.
   */
  gone(
    deviceIds: readonly string[],
    options?: { withEarlierSelf?: boolean },
  ): Promise<ReadonlySet<string>>;
  onChange(listener: () => void): () => void;
}

export type SyncNotice =
  | { type: "changes"; latest: number; from: string; workspace: string; owner?: string }
  | { type: "relay-request"; transferId: string; from: string; workspace: string }
  | { type: "devices-changed"; from: string }
  | { type: "vault-key-request"; requestId: string; from: string }
  | {
      type: "shared-workspace";
      owner: string;
      workspace: string;
      change: "invited" | "accepted" | "admitted" | "removed" | "left" | "unshared";
    }
  | {
      type: "share";
      change: "invited" | "accepted" | "granted" | "revoked" | "left" | "changes";
      collection?: string;
    };

export type BackupProtection = "vault" | "passphrase" | "plaintext" | "unknown";
