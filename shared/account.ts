// What the host tells of the signed-in account, its devices and its copies.

export interface AccountStatus {
  signedIn: boolean;
  accountId: string | null;
  deviceId: string | null;
  phone: string | null;
  email: string | null;
  /** Which sign-in told the address. */
  emailDoor: "google" | "apple" | null;
  /** The web page where the account is managed and deleted. */
  accountUrl: string;
  /** This device holds the key that opens the account's data. */
  vaultReady: boolean;
  /**
   * False on a computer without a keychain: the sign-in and the key then lie in a file
   * that only the user's own account can read.
   */
  encryptsAtRest: boolean;
  /** The server no longer knows this sign-in: the device was removed, or away for too long. */
  sessionEnded?: true;
  /** The account's key may lie on this device, in a keychain that does not open now. */
  keyClosed?: true;
  /** Nothing is left here of the account that was signed in last. */
  forgotten?: true;
  /** Another device put its key in the place of this one's: nothing new is shared with this device. */
  keyReplaced?: true;
  deletionScheduledAt: string | null;
  sync: AccountSyncStatus | null;
  pairing?: PairingProgress;
  /** Names of devices with another key: what they write does not arrive here, nor the reverse. */
  otherKeyDevices?: string[];
}

export interface AccountSyncStatus {
  pendingPush: number;
  lastSyncAt: string | null;
  lastError: string | null;
  /** The server no longer holds changes this device never saw: it needs a full copy. */
  bootstrapRequired: boolean;
  bootstrapPending: boolean;
}

/** A `lastError` begins with the kind of failure, for the log; this is what is for the reader. */
export function syncFailureText(lastError: string): string {
  return lastError.replace(/^\w*Error: /, "");
}

export type SignOutOutcome =
  { ok: true } | { ok: false; reason: "sync-pending"; pending: number; message: string };

export interface ForgetKeyPreview {
  /** Null when the device list was out of reach; never an empty list then. */
  keyHolders: string[] | null;
  otherAccountsKept: number;
  platformBackup?: boolean;
}

export interface AccountIdentities {
  googleEmail: string | null;
  phone: string | null;
}

/** The messages by which a screen knows the user's own change of mind, which is no failure. */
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
  confirmationCode?: string;
}

/** The device has joined in any case: it has the key. */
export interface DeviceApproval {
  /** Whether it asked for a copy, and got it. */
  served: boolean;
  chunks: number;
  bytes: number;
  /** Why the copy did not reach it. */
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
  requestId: string;
  expiresAt: string;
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

/** For what one device does on behalf of all. */
export interface AccountDevices {
  /** This one; undefined once the account has let it go. */
  readonly own: string | undefined;
  /** As the user knows it; undefined for one that is not, or not yet, in the account's list. */
  nameOf(deviceId: string): string | undefined;
  /** Those of them that have left the account. While the server can't be asked, nobody has. */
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
