// A sign-out leaves the vault key on this device, so that signing in again needs no other
// device. A kept key comes back only when it is proven to be the account's key still: the
// public key that the account publishes is derived from it.

import type { CredentialStore } from "../connections/credential-store.ts";
import type { AccountContext } from "./context.ts";
import { refreshAccount } from "./devices.ts";
import { readStoredJson, setTextAside } from "./stored-json.ts";
import type { AccountSession } from "./types.ts";
import { hasVaultElsewhere, isVaultKey, publishedKeyOf, withdrawKeyRequest } from "./vault.ts";

export const SESSION_CREDENTIAL = "account.session";
const KEPT_VAULT_KEYS_CREDENTIAL = "account.keptVaultKeys";
const FORGOTTEN_CREDENTIAL = "account.forgotten";

/** By account id; keys as hex, the newest first. */
export type KeptVaultKeys = Record<string, { keys: string[]; label: string | null }>;

export async function readKeptVaultKeys(store: CredentialStore): Promise<KeptVaultKeys> {
  return keptKeysOf((await readStoredJson(store, KEPT_VAULT_KEYS_CREDENTIAL)).value) ?? {};
}

export async function keptVaultKeysOf(
  store: CredentialStore,
  accountId: string,
): Promise<string[]> {
  const [kept, legacy, sessions = []] = await Promise.all([
    readKeptVaultKeys(store),
    store.get(legacyCredential(accountId)),
    store.setAside?.(SESSION_CREDENTIAL),
  ]);
  const earlier = sessions.flatMap((text) => vaultKeyIn(text, accountId));
  return distinct([...(kept[accountId]?.keys ?? []), ...(legacy ? [legacy] : []), ...earlier]);
}

/** A session that the keychain did not open held the key, and the user signed in once more. */
function vaultKeyIn(text: string, accountId: string): string[] {
  try {
    const session = JSON.parse(text) as Partial<AccountSession> | null;
    return session?.accountId === accountId && session.vaultKeyHex ? [session.vaultKeyHex] : [];
  } catch {
    return [];
  }
}

/** The account's key may lie here and not open just now: nothing may be put in its place. */
export async function isKeyClosed(store: CredentialStore): Promise<boolean> {
  if (!store.isClosed) return false;
  return (
    (await store.isClosed(SESSION_CREDENTIAL)) || (await store.isClosed(KEPT_VAULT_KEYS_CREDENTIAL))
  );
}

/** Accounts whose data is still to go from this computer. */
export async function forgottenAccounts(store: CredentialStore): Promise<string[]> {
  const { value } = await readStoredJson(store, FORGOTTEN_CREDENTIAL);
  return Array.isArray(value) ? value.filter((id) => typeof id === "string") : [];
}

export async function setForgotten(store: CredentialStore, ids: string[]): Promise<void> {
  if (ids.length === 0) await store.delete(FORGOTTEN_CREDENTIAL);
  else await store.set(FORGOTTEN_CREDENTIAL, JSON.stringify(distinct(ids)));
}

/** Older keys of the account stay behind it: only they open what was sealed under them. */
export async function keepVaultKey(
  store: CredentialStore,
  session: AccountSession,
  vaultKeyHex: string,
): Promise<void> {
  const older = await keptVaultKeysOf(store, session.accountId);
  await writeKeys(store, session, [vaultKeyHex, ...older]);
  await store.delete(legacyCredential(session.accountId));
}

/** Keys that the platform gave back; those that are here keep their places. */
export async function keepRestoredKeys(
  store: CredentialStore,
  session: AccountSession,
  restored: string[],
): Promise<void> {
  const known = await keptVaultKeysOf(store, session.accountId);
  if (restored.every((key) => known.includes(key))) return;
  await writeKeys(store, session, [...known, ...restored]);
}

async function writeKeys(
  store: CredentialStore,
  { accountId, email, phone }: AccountSession,
  keys: string[],
): Promise<void> {
  const stored = await readStoredJson(store, KEPT_VAULT_KEYS_CREDENTIAL);
  const kept = keptKeysOf(stored.value);
  if (stored.text !== undefined && !kept) {
    await setTextAside(store, KEPT_VAULT_KEYS_CREDENTIAL, stored.text);
  }
  const label = email ?? phone ?? kept?.[accountId]?.label ?? null;
  const record: KeptVaultKeys = { ...kept, [accountId]: { keys: distinct(keys), label } };
  await store.set(KEPT_VAULT_KEYS_CREDENTIAL, JSON.stringify(record));
}

/**
 * Other accounts that went by this one's address when they were left on this device. An
 * address leads to one account only, so the server has erased them.
 */
export async function earlierAccounts(account: AccountContext): Promise<string[]> {
  const { session, options } = account;
  if (!session) return [];
  const kept = Object.entries(await readKeptVaultKeys(options.credentials)).filter(
    ([id]) => id !== session.accountId,
  );
  if (kept.length === 0) return [];
  // Whoever joined by another device's link has yet to learn whom the account belongs to.
  if (session.email === null) await refreshAccount(account);
  return kept.flatMap(([id, { label }]) => (label !== null && label === session.email ? [id] : []));
}

/** Leaves the keys of other accounts alone. */
export async function forgetKeptVaultKeys(
  store: CredentialStore,
  accountId: string,
): Promise<void> {
  const kept = await readKeptVaultKeys(store);
  if (kept[accountId]) {
    delete kept[accountId];
    if (Object.keys(kept).length > 0) {
      await store.set(KEPT_VAULT_KEYS_CREDENTIAL, JSON.stringify(kept));
    } else {
      await store.delete(KEPT_VAULT_KEYS_CREDENTIAL);
    }
  }
  await store.delete(legacyCredential(accountId));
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
    // A damaged one must not keep the others from being tried.
    const kept = listed.filter(isVaultKey);
    if (kept.length === 0) return false;

    const { publicKey } = await transport.getSharingKey();
    const chosen = publicKey
      ? kept.find((key) => publishedKeyOf(key) === publicKey)
      : (await hasVaultElsewhere(account))
        ? undefined
        : kept[0];
    if (!chosen || account.session !== session || session.vaultKeyHex) return false;
    await account.storeVaultKey(session, chosen);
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

function keptKeysOf(value: unknown): KeptVaultKeys | undefined {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return undefined;
  const kept: KeptVaultKeys = {};
  for (const [accountId, entry] of Object.entries(value as Record<string, unknown>)) {
    const { keys, label } = (entry ?? {}) as { keys?: unknown; label?: unknown };
    const texts = Array.isArray(keys) ? keys.filter((key) => typeof key === "string") : [];
    if (texts.length === 0) continue;
    kept[accountId] = { keys: texts, label: typeof label === "string" ? label : null };
  }
  return kept;
}

/** Earlier versions kept one key for each account. */
function legacyCredential(accountId: string): string {
  return `account.vaultKey.${accountId}`;
}

function distinct(keys: string[]): string[] {
  return [...new Set(keys)];
}
