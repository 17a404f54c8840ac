// How the vault key comes to this device. A second key would split the account's data in
// two, so one is made only after the server has plainly said that there is none yet: any
// failure to ask fails the question.

import { recordOf } from "../../shared/json.ts";
import { fromHex, toHex } from "../crypto/encodings.ts";
import { deriveSharingPrivateKey, generateVaultKey, sharingPublicKey } from "../crypto/keys.ts";
import { SyncApiError } from "../sync/client/net.ts";
import { DEFAULT_WORKSPACE, REGISTRY_WORKSPACE } from "../sync/client/partitions.ts";
import type { SharedWorkspaceRow } from "../sync/client/sharing-calls.ts";
import type { DeviceRow, SyncTransport } from "../sync/client/transport.ts";
import type { AccountContext } from "./context.ts";
import { keepVaultKey, keptVaultKeysOf } from "./kept-keys.ts";
import type { AccountSession } from "./types.ts";

/** The key was made on this device, so nothing older in any log is sealed under it. */
export function isKeyNew({ session }: AccountContext): boolean {
  return session?.isKeyNew === true;
}

export async function hasVaultElsewhere(account: AccountContext): Promise<boolean> {
  const transport = account.requireTransport();
  const [devices, holdsData] = await Promise.all([
    transport.listDevices(),
    holdsRemoteData(transport),
  ]);
  return holdsData || devices.some(holdsKeyElsewhere);
}

/** Another device of the account that may hold its key; services never do. */
export function holdsKeyElsewhere(device: DeviceRow): boolean {
  return !device.current && device.kind !== "service";
}

/** Whether the server holds anything that a new key could not read. */
export async function holdsRemoteData(transport: SyncTransport): Promise<boolean> {
  const [documents, workspaces, isShared] = await Promise.all([
    transport.listChanges(0, false, 1, DEFAULT_WORKSPACE),
    transport.listChanges(0, false, 1, REGISTRY_WORKSPACE),
    isSharing(transport),
  ]);
  return documents.latest > 0 || workspaces.latest > 0 || isShared;
}

/** Whether anything is shared, in either direction: it ends when the account gets another key. */
export async function isSharing(transport: SyncTransport): Promise<boolean> {
  const [workspaces, received, invites] = await Promise.all([
    sharedWorkspacesOf(transport),
    transport.listSharedWithMe(),
    transport.listOutgoingInvites(),
  ]);
  if (workspaces.some(isTiedToKey) || received.length > 0) return true;
  if (invites.some(({ status }) => status === "pending")) return true;
  // A device without the key knows its own shared folders only by the invites to them.
  const folders = invites.flatMap(({ status, payload }) => {
    const { collectionId } = recordOf(payload);
    return status === "accepted" && typeof collectionId === "string" ? [collectionId] : [];
  });
  const grants = await Promise.all([...new Set(folders)].map((id) => transport.listGrants(id)));
  return grants.flat().some(({ status }) => status === "active");
}

/** Makes the account's key; it exists nowhere else until another device is handed it. */
export async function setupNewVault(account: AccountContext): Promise<void> {
  const session = account.requireSession();
  if (session.vaultKeyHex) throw new Error("vault already set up on this device");
  session.isKeyNew = true;
  session.replacesKey = true;
  await account.storeVaultKey(session, toHex(generateVaultKey()));
}

/**
 * Begins to use a key that comes with a backup, or is made for one. It is stored only when the
 * backup is in. Returns the way to give it up.
 */
export function tryKey(
  session: AccountSession,
  vaultKeyHex: string,
  { isNew }: { isNew: boolean },
): () => void {
  session.vaultKeyHex = vaultKeyHex;
  if (isNew) session.isKeyNew = true;
  session.replacesKey = true;
  return () => {
    delete session.vaultKeyHex;
    delete session.isKeyNew;
    delete session.replacesKey;
  };
}

/** Takes a key that another device or a backup handed over. */
export async function storeReceivedKey(
  account: AccountContext,
  vaultKeyHex: string,
): Promise<void> {
  const session = account.requireSession();
  if (!isVaultKey(vaultKeyHex)) throw new Error("this is not a vault key");
  const key = vaultKeyHex.toLowerCase();
  const before = session.vaultKeyHex;
  const isOther = before !== undefined && before !== key;
  // The account's logs and backups still hold what was sealed under this key.
  if (isOther) await keepVaultKey(account.options.credentials, session, before);
  delete session.isKeyNew;
  delete session.replacesKey;
  await account.storeVaultKey(session, key);
  // Running engines would go on sealing under the old key.
  if (isOther) account.stopSyncing();
}

/**
 * Takes a kept key back; true when the session then holds a key. Never fails: without it
 * the user goes the way they would have gone anyway.
 */
export async function adoptKeptVaultKey(
  account: AccountContext,
  startEngines: () => void,
): Promise<boolean> {
  const { session, transport } = account;
  if (!session || !transport) return false;
  if (session.vaultKeyHex) return true;
  try {
    await account.cloudBackup?.restorePlatformKeys(session, transport);
    const listed = await keptVaultKeysOf(account.options.credentials, session.accountId);
    // A damaged one must not keep the next from being tried. But none that was replaced here comes
    // back: whoever took it along, and can sign in, could publish it again and read on.
    const latest = listed.find(isVaultKey);
    if (!latest) return false;

    const { publicKey } = await transport.getSharingKey();
    const isTheAccounts = publicKey
      ? publishedKeyOf(latest) === publicKey
      : !(await hasVaultElsewhere(account));
    if (!isTheAccounts || account.session !== session || session.vaultKeyHex) return false;
    await account.storeVaultKey(session, latest);
  } catch (error) {
    account.onError("adopt kept vault key", error);
    return false;
  }
  withdrawKeyRequest(account);
  startEngines();
  account.changed();
  void account.cloudBackup?.restoreFromCloudIfStranded({ interactive: true, syncFirst: true });
  return true;
}

/** The key came another way. An answer to the request would bring a second one. */
export function withdrawKeyRequest(account: AccountContext): void {
  const { keyRequestId, transport, onError } = account;
  account.keyRequestId = undefined;
  if (!keyRequestId || !transport) return;
  transport
    .withdrawVaultKeyRequest(keyRequestId)
    .catch((error: unknown) => onError("withdraw vault-key request", error));
}

export function isVaultKey(text: string): boolean {
  return /^[0-9a-f]{64}$/i.test(text);
}

/** Publishes the key that others seal to. It also shows which kept key is the account's. */
export function backfillSharingKey(account: AccountContext): Promise<void> {
  // These run one at a time, so that a sign-out can wait for the one under way.
  account.sharingBackfill = account.sharingBackfill.then(() => publishSharingKey(account));
  return account.sharingBackfill;
}

/** Tells the server of a key that replaces the account's, if it does not know yet. */
export async function publishNewKey(account: AccountContext): Promise<void> {
  if (account.session?.replacesKey) await backfillSharingKey(account);
}

async function publishSharingKey(account: AccountContext): Promise<void> {
  const { session, transport } = account;
  if (!session?.vaultKeyHex || !transport || account.restoring) return;
  try {
    const ours = publishedKeyOf(session.vaultKeyHex);
    const { publicKey } = await transport.getSharingKey();
    // A device with an earlier key than the account's must not publish it: that would end all
    // sharing, each time one of the two starts.
    const mayPublish = publicKey === null || session.replacesKey === true;
    if (publicKey !== ours && mayPublish) {
      if (publicKey !== null) {
        // This is noted first: afterwards nothing shows that there was another key.
        session.hasReplacedKey = true;
        await account.persistSession();
      }
      await transport.publishSharingKey(ours);
    }
    const isReplaced = publicKey !== ours && !mayPublish;
    if (isReplaced !== account.isKeyReplaced) {
      account.isKeyReplaced = isReplaced;
      account.changed();
    }
    if (!session.replacesKey) return;
    delete session.replacesKey;
    await account.persistSession();
  } catch (error) {
    account.onError("sharing-key backfill", error);
  }
}

/**
 * The user says that this device's key is the account's, as by handing it to another device. What
 * was shared under another one ends.
 */
export async function makeKeyTheAccounts(account: AccountContext): Promise<void> {
  if (!account.session?.vaultKeyHex) return;
  account.session.replacesKey = true;
  // This is stored, so that it is done even if the process ends.
  await account.persistSession().catch((error: unknown) => account.onError("replace key", error));
  await backfillSharingKey(account);
}

/** The public key that an account with this vault key publishes, as hex. */
export function publishedKeyOf(vaultKeyHex: string): string {
  return toHex(sharingPublicKey(deriveSharingPrivateKey(fromHex(vaultKeyHex))));
}

async function sharedWorkspacesOf(transport: SyncTransport): Promise<SharedWorkspaceRow[]> {
  try {
    return await transport.listSharedWorkspaces();
  } catch (error) {
    // A server without shared workspaces has none.
    if (error instanceof SyncApiError && error.status === 404) return [];
    throw error;
  }
}

function isTiedToKey({ role, status, memberStatus }: SharedWorkspaceRow): boolean {
  if (role === "owner") return status === "active";
  return memberStatus === "active" || memberStatus === "invited";
}
