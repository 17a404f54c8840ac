// Keeps the vault key here after a sign-out, so that signing in again needs no other device.

import { isRecord, parseJson, recordOf } from "../../shared/json.ts";
import type { KeyStore } from "../connections/credential-store.ts";
import { readStoredJson, setTextAside } from "./stored-json.ts";
import type { AccountSession } from "./types.ts";

export const SESSION_CREDENTIAL = "account.session";
const KEPT_VAULT_KEYS_CREDENTIAL = "account.keptVaultKeys";

/** The keys of each account by its id, in hex and with the newest first. */
export type KeptVaultKeys = Record<
  string,
  { keys: string[]; label: string | null; server?: string }
>;

export async function readKeptVaultKeys(store: KeyStore): Promise<KeptVaultKeys> {
  return keptKeysOf((await readStoredJson(store, KEPT_VAULT_KEYS_CREDENTIAL)).value) ?? {};
}

export async function keptVaultKeysOf(store: KeyStore, accountId: string): Promise<string[]> {
  const [lists, legacy, sessions] = await Promise.all([
    store.versions(KEPT_VAULT_KEYS_CREDENTIAL),
    store.get(legacyCredential(accountId)),
    // With a locked keychain, the user may have signed in twice. Both sessions are used.
    store.versions(SESSION_CREDENTIAL),
  ]);
  const kept = lists.flatMap(
    ({ secret }) => keptKeysOf(parseJson(secret ?? ""))?.[accountId]?.keys ?? [],
  );
  const own = sessions.flatMap(({ secret }) => {
    const session = sessionIn(secret);
    return session.accountId === accountId && session.vaultKeyHex ? [session.vaultKeyHex] : [];
  });
  return distinct([...kept, ...(legacy ? [legacy] : []), ...own]);
}

/**
 * This device's ids in the account. Signing in while the keychain is locked adds a second one, and
 * the earlier session tells the first.
 */
export async function ownDeviceIds(store: KeyStore): Promise<string[]> {
  const sessions = await store.versions(SESSION_CREDENTIAL);
  return sessions.flatMap(({ secret }) => sessionIn(secret).deviceId ?? []);
}

function sessionIn(secret: string | undefined): Partial<AccountSession> {
  return recordOf(parseJson(secret ?? ""));
}

/**
 * Whether the account's key may be stored here but can't be read at the moment. Then it must not be
 * replaced. If the user is signed out, entries from an earlier keychain don't count.
 */
export async function isKeyClosed(
  store: KeyStore,
  { isSignedIn }: { isSignedIn: boolean },
): Promise<boolean> {
  const ids = [SESSION_CREDENTIAL, KEPT_VAULT_KEYS_CREDENTIAL];
  const versions = (await Promise.all(ids.map((id) => store.versions(id)))).flat();
  return versions.some(
    ({ id, secret }) => secret === undefined && (isSignedIn || ids.includes(id)),
  );
}

/**
 * Deletes every key of the account on this device. An entry that can't be read is only deleted if
 * there is no other account to which it may belong.
 */
export async function deleteVaultKeys(
  store: KeyStore,
  accountId: string,
  { isOnlyAccount }: { isOnlyAccount: boolean },
): Promise<void> {
  await forgetKeptVaultKeys(store, accountId);
  for (const { id, secret } of await store.versions(SESSION_CREDENTIAL)) {
    const isOurs = secret === undefined ? isOnlyAccount : sessionIn(secret).accountId === accountId;
    if (isOurs) await store.delete(id);
  }
}

/** Puts the key before the account's older ones, which still open what they have encrypted. */
export async function keepVaultKey(
  store: KeyStore,
  session: AccountSession,
  vaultKeyHex: string,
): Promise<void> {
  const older = await keptVaultKeysOf(store, session.accountId);
  await writeKeys(store, session, [vaultKeyHex, ...older]);
  await store.delete(legacyCredential(session.accountId));
}

/** Adds keys from the platform's key store after those that are already here. */
export async function keepRestoredKeys(
  store: KeyStore,
  session: AccountSession,
  restored: string[],
): Promise<void> {
  const known = await keptVaultKeysOf(store, session.accountId);
  if (restored.every((key) => known.includes(key))) return;
  await writeKeys(store, session, [...known, ...restored]);
}

async function writeKeys(
  store: KeyStore,
  { accountId, email, phone, server }: AccountSession,
  keys: string[],
): Promise<void> {
  const stored = await readStoredJson(store, KEPT_VAULT_KEYS_CREDENTIAL);
  const kept = keptKeysOf(stored.value);
  if (stored.text !== undefined && !kept) {
    await setTextAside(store, KEPT_VAULT_KEYS_CREDENTIAL, stored.text);
  }
  const label = email ?? phone ?? kept?.[accountId]?.label ?? null;
  const record: KeptVaultKeys = { ...kept, [accountId]: { keys: distinct(keys), label, server } };
  await store.set(KEPT_VAULT_KEYS_CREDENTIAL, JSON.stringify(record));
}

export async function forgetKeptVaultKeys(store: KeyStore, accountId: string): Promise<void> {
  for (const { id, secret } of await store.versions(KEPT_VAULT_KEYS_CREDENTIAL)) {
    const kept = keptKeysOf(parseJson(secret ?? ""));
    if (!kept?.[accountId]) continue;
    delete kept[accountId];
    if (Object.keys(kept).length > 0) await store.set(id, JSON.stringify(kept));
    else await store.delete(id);
  }
  await store.delete(legacyCredential(accountId));
}

function keptKeysOf(value: unknown): KeptVaultKeys | undefined {
  if (!isRecord(value)) return undefined;
  const kept: KeptVaultKeys = {};
  for (const [accountId, entry] of Object.entries(value)) {
    const { keys, label, server } = recordOf(entry);
    const texts = Array.isArray(keys) ? keys.filter((key) => typeof key === "string") : [];
    if (texts.length === 0) continue;
    kept[accountId] = {
      keys: texts,
      label: typeof label === "string" ? label : null,
      ...(typeof server === "string" && { server }),
    };
  }
  return kept;
}

/** Earlier versions stored one key for each account under this name. */
function legacyCredential(accountId: string): string {
  return `account.vaultKey.${accountId}`;
}

function distinct(keys: string[]): string[] {
  return [...new Set(keys)];
}
