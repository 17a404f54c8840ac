// Gets the vault key for this device. A second key would split the account's data, so one is only
// made after the server has said that there is none yet.

import { randomUUID } from "node:crypto";
import { recordOf } from "../../shared/json.ts";
import { fromHex, toHex } from "../crypto/encodings.ts";
import { deriveSharingPrivateKey, generateVaultKey, sharingPublicKey } from "../crypto/keys.ts";
import { isMissing } from "../sync/client/net.ts";
import { DEFAULT_WORKSPACE, REGISTRY_WORKSPACE } from "../sync/client/partitions.ts";
import type { SharedWorkspaceRow } from "../sync/client/sharing-calls.ts";
import type { DeviceRow, SyncTransport } from "../sync/client/transport.ts";
import type { AccountContext } from "./context.ts";
import { areOwnNotes, keepVaultKeys, keptVaultKeysOf, mayUseKey, writerOf } from "./kept-keys.ts";
import type { SessionKey } from "./types.ts";

/** Whether the key was made on this device. Then no log contains anything older with it. */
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

/** Whether this is another device of the account that may have its key. Services never have it. */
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

/** Whether anything is shared with or by others, which ends with a new key of the account. */
export async function isSharing(transport: SyncTransport): Promise<boolean> {
  const [workspaces, received, invites] = await Promise.all([
    sharedWorkspaceRows(transport),
    transport.listSharedWithMe(),
    transport.listOutgoingInvites(),
  ]);
  if (workspaces.some(isTiedToKey) || received.length > 0) return true;
  if (invites.some(({ status }) => status === "pending")) return true;
  // Without the key, only the invites tell which folders the account shares.
  const folders = invites.flatMap(({ status, payload }) => {
    const { collectionId } = recordOf(payload);
    return status === "accepted" && typeof collectionId === "string" ? [collectionId] : [];
  });
  const grants = await Promise.all([...new Set(folders)].map((id) => transport.listGrants(id)));
  return grants.flat().some(({ status }) => status === "active");
}

/** Makes the account's key. It only exists here until another device gets it. */
export async function setupNewVault(account: AccountContext): Promise<void> {
  const session = account.requireSession();
  if (session.vaultKeyHex) throw new Error("vault already set up on this device");
  const vaultKeyHex = toHex(generateVaultKey());
  const key = { vaultKeyHex, keySince: account.now(), isKeyNew: true, replacesKey: true } as const;
  await account.storeVaultKey(session, key);
}

export async function storeReceivedKey(account: AccountContext, key: SessionKey): Promise<void> {
  const session = account.requireSession();
  const isOther = session.vaultKeyHex !== undefined;
  // The account's logs and backups still contain data that was encrypted with the old key.
  if (isOther) await keepVaultKeys(account.options.credentials, session);
  await account.storeVaultKey(session, key);
  if (isOther) account.beginAnew();
}

/** Uses a kept key again. Never rejects, because the user can still get the key in another way. */
export async function adoptKeptVaultKey(
  account: AccountContext,
  startEngines: () => void,
): Promise<boolean> {
  const { session, transport } = account;
  if (!session || !transport) return false;
  if (session.vaultKeyHex) return true;
  try {
    await account.cloudBackup?.restorePlatformKeys(session, transport);
    const { credentials } = account.options;
    const kept = await keptVaultKeysOf(credentials, session.home);
    const { keys, since } = kept;
    // At the sign-in, a locked keychain may have hidden whose they are.
    const address = kept.confirmed ?? kept.label;
    const isOthers = address && address !== session.email;
    if (isOthers && !(await areOwnNotes(account.options, session.email, writerOf(kept)))) {
      await account.whileClosed(async () => {
        session.home = randomUUID();
        await account.persistSession();
      });
      return false;
    }
    // A damaged key is skipped.
    const latest = keys.find(isVaultKey);
    if (!latest) return false;

    const { publicKey } = await transport.getSharingKey();
    // If the account was erased, the new one gets a key of its own.
    const isTheAccounts = publicKey
      ? publishedKeyOf(latest) === publicKey
      : kept.accountId === session.accountId && !(await hasVaultElsewhere(account));
    if (!isTheAccounts || !(await mayUseKey(account.options, latest, since))) return false;
    await account.whileClosed(async () => {
      if (account.session !== session || session.vaultKeyHex) return;
      await account.storeVaultKey(session, { vaultKeyHex: latest, keySince: since });
    });
    if (account.session !== session) return false;
  } catch (error) {
    account.onError("adopt kept vault key", error);
    return false;
  }
  withdrawKeyRequest(account);
  startEngines();
  void account.cloudBackup?.restoreFromCloudIfStranded({ interactive: true, syncFirst: true });
  return true;
}

/** Cancels the request for a key that has come in another way, or a second one would arrive. */
export function withdrawKeyRequest(account: AccountContext): void {
  const { keyRequest, transport, onError } = account;
  account.keyRequest = undefined;
  if (!keyRequest?.id || !transport) return;
  transport
    .withdrawVaultKeyRequest(keyRequest.id)
    .catch((error: unknown) => onError("withdraw vault-key request", error));
}

export function isVaultKey(text: string): boolean {
  return /^[0-9a-f]{64}$/i.test(text);
}

/** Publishes the key with which others encrypt shares. It also shows which kept key is valid. */
export function backfillSharingKey(account: AccountContext): Promise<void> {
  // One after the other, so that a sign-out can wait for the last one.
  account.sharingBackfill = account.sharingBackfill.then(() => publishSharingKey(account));
  return account.sharingBackfill;
}

/**
 * If this device's key replaces the account's, this tells the server, unless it already knows. If it
 * was replaced itself, this asks whether it counts again, because the notice of that can be missed.
 */
export async function publishNewKey(account: AccountContext): Promise<void> {
  if (account.session?.replacesKey || account.isKeyReplaced) await backfillSharingKey(account);
}

async function publishSharingKey(account: AccountContext): Promise<void> {
  const { session, transport } = account;
  if (!session?.vaultKeyHex || !transport || account.restoring) return;
  try {
    const ours = publishedKeyOf(session.vaultKeyHex);
    const { publicKey } = await transport.getSharingKey();
    // A device with an earlier key must not publish it: each of its starts would end all sharing.
    const mayPublish = publicKey === null || session.replacesKey === true;
    if (publicKey !== ours && mayPublish) {
      if (publicKey !== null) {
        // This is stored first, because afterwards nothing shows that there was another key.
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

/** Makes this device's key the account's. Everything that was shared under another key ends. */
export async function makeKeyTheAccounts(account: AccountContext): Promise<void> {
  if (!account.session?.vaultKeyHex) return;
  account.session.replacesKey = true;
  // This is stored first, so that it is done even if the process ends.
  await account.persistSession().catch((error: unknown) => account.onError("replace key", error));
  await backfillSharingKey(account);
}

export function publishedKeyOf(vaultKeyHex: string): string {
  return toHex(sharingPublicKey(deriveSharingPrivateKey(fromHex(vaultKeyHex))));
}

async function sharedWorkspaceRows(transport: SyncTransport): Promise<SharedWorkspaceRow[]> {
  try {
    return await transport.listSharedWorkspaces();
  } catch (error) {
    // A server without shared workspaces has none.
    if (isMissing(error)) return [];
    throw error;
  }
}

function isTiedToKey({ role, status, memberStatus }: SharedWorkspaceRow): boolean {
  if (role === "owner") return status === "active";
  return memberStatus === "active" || memberStatus === "invited";
}
