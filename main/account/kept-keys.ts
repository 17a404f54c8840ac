// Keeps the vault key here after a sign-out, so that signing in again needs no other device.

import { createHash } from "node:crypto";
import { KEY_CHANGE_CANCELLED } from "../../shared/account.ts";
import type { ActionRequest } from "../../shared/grants.ts";
import { isRecord, parseJson, recordOf } from "../../shared/json.ts";
import { normalizeEmail } from "../../shared/sharing.ts";
import { DAY_MS } from "../../shared/time.ts";
import type { KeyStore, StoredVersion } from "../connections/credential-store.ts";
import type { PairingPayload } from "../crypto/pairing.ts";
import { readIfThere, writeFileAtomic } from "../lib/files.ts";
import { textsOf } from "../tools/arguments.ts";
import type { KeyList } from "../sync/copies/backup-records.ts";
import type { SnapshotPayload } from "../sync/engine/types.ts";
import { readStoredJson, setTextAside } from "./stored-json.ts";
import type { AccountManagerOptions, AccountSession, SessionKey } from "./types.ts";

export const SESSION_CREDENTIAL = "account.session";
const KEPT_VAULT_KEYS_CREDENTIAL = "account.keptVaultKeys";
const NO_NEWER_KEY =
  "The other computer has no newer key than this one. If it has an older one, press “Take the other computer’s key” there.";

export const EARLIER_KEY: ActionRequest = {
  title: "Use an earlier key?",
  text: "This computer has had a newer key meanwhile. If that is somebody else’s who signs in here, go on. But if you have started fresh, press “Cancel”: whoever has a computer that you had lost before could read everything that you write here.",
  action: "Use the earlier key",
  isLoss: true,
};

type NewestKeyOptions = Pick<AccountManagerOptions, "keysFile" | "confirm">;

interface KnownKeys extends KeyList {
  /** The address that has signed in here. After a link, there is none. */
  confirmed?: string;
  /** The address that a link has brought. Somebody else's computer could have sent any. */
  label?: string | null;
}

/** The keys of each account by its id. */
export type KeptVaultKeys = Record<string, KnownKeys & { server?: string }>;

/** Reads also the lists that were set aside while the keychain was locked. */
export async function readKeptVaultKeys(store: KeyStore): Promise<KeptVaultKeys> {
  const lists = await store.versions(KEPT_VAULT_KEYS_CREDENTIAL);
  const kept = lists.map(({ secret }) => keptKeysOf(parseJson(secret ?? "")));
  return Object.assign({}, ...kept.toReversed()) as KeptVaultKeys;
}

/**
 * All keys of the account on this device. Only the first may be used again by itself: somebody who
 * has an earlier one could publish that, and read what is written under it.
 */
export async function keptVaultKeysOf(
  store: KeyStore,
  accountId: string,
  restored: KeyList[] = [],
): Promise<KnownKeys> {
  const [lists, legacy, sessions] = await Promise.all([
    store.versions(KEPT_VAULT_KEYS_CREDENTIAL),
    store.get(legacyCredential(accountId)),
    // With a locked keychain, the user may have signed in twice. Both sessions are used.
    store.versions(SESSION_CREDENTIAL),
  ]);
  const kept = lists.flatMap(
    ({ secret }) => keptKeysOf(parseJson(secret ?? ""))?.[accountId] ?? [],
  );
  const isPresent = ({ id }: StoredVersion) => id === SESSION_CREDENTIAL;
  const keyIn = ({ secret }: StoredVersion): KnownKeys[] => {
    const { accountId: id, vaultKeyHex, keySince, email, emailDoor } = sessionIn(secret);
    if (id !== accountId || !vaultKeyHex) return [];
    const confirmed = (emailDoor && email) ?? undefined;
    return [{ keys: [vaultKeyHex], since: pastTime(keySince), confirmed, label: email }];
  };
  // The present session's key comes first, however old it is: the user has typed a code for it.
  const present = sessions.filter(isPresent).flatMap(keyIn);
  const aside = sessions.filter((session) => !isPresent(session)).flatMap(keyIn);
  const others: KnownKeys[] = [...aside, ...kept, { keys: legacy ? [legacy] : [] }, ...restored];
  others.sort((one, other) => (other.since ?? 0) - (one.since ?? 0));
  const found = [...present, ...others].filter((list) => list.keys.length > 0);
  const keys = [...new Set(found.flatMap((list) => list.keys))];
  // The server may have given several people this id. What counts is whose the newest key is.
  const { since, confirmed, label } = found[0] ?? {};
  return { keys, since, confirmed, label };
}

/**
 * What to store when another device has sent its key. That one may have been removed and have an
 * earlier key, so a device keeps its own if that is newer.
 */
export async function keyToStore(
  options: NewestKeyOptions,
  { vaultKeyHex: own, keySince: ownSince }: Partial<AccountSession>,
  { vaultKeyHex, keySince = Date.now(), list }: PairingPayload,
): Promise<SessionKey> {
  const isNewer = keySince >= (pastTime(ownSince) ?? 0);
  if (own && (own === vaultKeyHex || !isNewer)) throw new Error(NO_NEWER_KEY);
  // With a time that is still to come, an earlier key here would count as newer until then.
  const from = Math.min(keySince, Date.now());
  if (!(await mayUseKey(options, vaultKeyHex, from))) throw new Error(KEY_CHANGE_CANCELLED);
  return { vaultKeyHex, keySince: from, isFromElsewhere: true, list: list as SnapshotPayload };
}

/** Asks the user if this device has had a newer key: somebody else may have an earlier one by now. */
export async function mayUseKey(
  options: NewestKeyOptions,
  key: string,
  since?: number,
): Promise<boolean> {
  if (!hasNewerKey(options, key, since)) return true;
  return (await options.confirm?.(EARLIER_KEY)) !== false;
}

/**
 * Notes all keys that this device has ever had, the newest last. They belong to no account, since the server
 * chooses the ids of these, and stay when the keychain is reset or a key is forgotten: hashes open nothing.
 */
export function noteKey(
  options: NewestKeyOptions,
  { vaultKeyHex, keySince = 0 }: SessionKey,
): void {
  const { keysFile } = options;
  if (!keysFile || !vaultKeyHex) return;
  const { hashes, since } = knownKeys(options);
  if ((pastTime(since) ?? 0) >= keySince) return;
  const hash = hashOf(vaultKeyHex);
  const others = hashes.filter((one) => one !== hash);
  writeFileAtomic(keysFile, JSON.stringify({ hashes: [...others, hash], since: keySince }));
}

/**
 * A clock that was wrong changes nothing in the order of the keys that were here. If the last one has a time
 * that is still to come, any other may be earlier.
 */
export function hasNewerKey(options: NewestKeyOptions, key: string, since = 0): boolean {
  const known = knownKeys(options);
  const hash = hashOf(key);
  if (known.hashes.includes(hash)) return known.hashes.at(-1) !== hash;
  return known.since > since;
}

function knownKeys({ keysFile }: NewestKeyOptions) {
  const text = keysFile && readIfThere(keysFile)?.toString("utf8");
  const { hashes, since } = recordOf(parseJson(text || ""));
  return { hashes: textsOf(hashes) ?? [], since: typeof since === "number" ? since : 0 };
}

const hashOf = (key: string) => createHash("sha256").update(key).digest("hex");

/**
 * Returns the earlier accounts of whoever signs in, whose workspaces on this device go to the new
 * one. A server has one account for each address, so others with the same address were deleted.
 *
 * Only the server says which account this is, and it could name that of somebody else who has used
 * this device. So the user is asked, unless the address that is stored here has just signed in, or
 * the key is the same.
 */
export async function claimNotesHere(
  {
    credentials,
    ownerOf = () => undefined,
    confirm,
  }: Pick<AccountManagerOptions, "credentials" | "ownerOf" | "confirm">,
  { accountId, email, server: here, vaultKeyHex }: AccountSession,
): Promise<string[]> {
  const isOwn = (address?: string | null) =>
    !!address && !!email && normalizeEmail(address) === normalizeEmail(email);
  const own = await keptVaultKeysOf(credentials, accountId);
  // The keychain may be locked, and some disks open the folder of "ab" for an account named "AB".
  const owner = ownerOf(accountId);
  const hasFiles = owner !== undefined;
  const named = Object.entries(await readKeptVaultKeys(credentials)).filter(
    ([id, { label, server = here }]) =>
      id !== accountId &&
      ownerOf(id) !== undefined &&
      isOwn(ownerOf(id) || label) &&
      server === here,
  );
  // The server may have named this address for somebody else who had joined here by a link.
  const confirmed = named.filter(([, list]) => isOwn(list.confirmed));
  // The server may also have led this account's files to another one for a while.
  const earlier = hasFiles ? [] : confirmed.length > 0 ? confirmed : named;
  const found: KnownKeys[] = earlier.map(([, list]) => list);
  // The note beside the files says whose they are, whoever else has had this id.
  if (owner) own.confirmed = owner;
  if (hasFiles || own.keys.length > 0) found.push(own);
  // A link brings the key, and somebody else's computer may have sent it with any address.
  const isProven = ({ keys: [latest], confirmed }: KnownKeys) =>
    vaultKeyHex ? latest === vaultKeyHex : isOwn(confirmed);
  // Each writer is asked about: the user may have used this device, and somebody else, too.
  const writers = new Set(found.filter((list) => !isProven(list)).map(writerOf));
  for (const writer of writers) {
    if (!(await areOwnNotes({ confirm }, email, writer))) throw new Error(KEY_CHANGE_CANCELLED);
  }
  return earlier.map(([id]) => id);
}

export function writerOf({ confirmed, label }: KnownKeys): string {
  return confirmed ?? `somebody who has signed out${label ? `, as ${label}` : ""}`;
}

export async function areOwnNotes(
  { confirm }: Pick<AccountManagerOptions, "confirm">,
  email: string | null,
  writer: string,
): Promise<boolean> {
  const question = {
    title: "Are the notes on this computer yours?",
    text: `They were written by ${writer}. If you go on, they come into the account ${email ? `of ${email}` : "that you are signing in to"}, and whoever uses that can read them.`,
    action: "Yes, they are mine",
  };
  return (await confirm?.(question)) !== false;
}

/**
 * The other ids that the server has given the account of this session. It can say that somebody has
 * another account than before, or name that of somebody else, but it doesn't know the key.
 */
export async function otherIdsOf(
  store: KeyStore,
  { accountId, vaultKeyHex }: AccountSession,
): Promise<string[]> {
  const kept = Object.entries(await readKeptVaultKeys(store));
  return kept.flatMap(([id, { keys }]) =>
    id !== accountId && vaultKeyHex && keys[0] === vaultKeyHex ? id : [],
  );
}

/** This device has several ids if somebody signed in again while the keychain was locked. */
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

/** An entry that can't be read stays, as it may belong to another account. */
export async function deleteVaultKeys(store: KeyStore, accountId: string): Promise<void> {
  for (const { id, secret } of await store.versions(KEPT_VAULT_KEYS_CREDENTIAL)) {
    const kept = keptKeysOf(parseJson(secret ?? ""));
    if (!kept?.[accountId]) continue;
    delete kept[accountId];
    if (Object.keys(kept).length > 0) await store.set(id, JSON.stringify(kept));
    else await store.delete(id);
  }
  await store.delete(legacyCredential(accountId));
  for (const { id, secret } of await store.versions(SESSION_CREDENTIAL)) {
    if (sessionIn(secret).accountId === accountId) await store.delete(id);
  }
}

/** Keeps all keys of the account, as the older ones still open what they have encrypted. */
export async function keepVaultKeys(
  store: KeyStore,
  { accountId, email, phone, server }: AccountSession,
  restored?: KeyList[],
): Promise<void> {
  const list = await keptVaultKeysOf(store, accountId, restored);
  const stored = await readStoredJson(store, KEPT_VAULT_KEYS_CREDENTIAL);
  const kept = keptKeysOf(stored.value);
  if (stored.text !== undefined && !kept) {
    await setTextAside(store, KEPT_VAULT_KEYS_CREDENTIAL, stored.text);
  }
  const label = email ?? phone ?? kept?.[accountId]?.label ?? null;
  const record: KeptVaultKeys = { ...kept, [accountId]: { ...list, label, server } };
  await store.set(KEPT_VAULT_KEYS_CREDENTIAL, JSON.stringify(record));
  await store.delete(legacyCredential(accountId));
}

function keptKeysOf(value: unknown): KeptVaultKeys | undefined {
  if (!isRecord(value)) return undefined;
  const kept: KeptVaultKeys = {};
  for (const [accountId, entry] of Object.entries(value)) {
    const { keys, since, label, confirmed, server } = recordOf(entry);
    const texts = Array.isArray(keys) ? keys.filter((key) => typeof key === "string") : [];
    if (texts.length === 0) continue;
    kept[accountId] = {
      keys: texts,
      since: pastTime(since),
      label: typeof label === "string" ? label : null,
      ...(typeof confirmed === "string" && { confirmed }),
      ...(typeof server === "string" && { server }),
    };
  }
  return kept;
}

/** A clock may be some hours ahead. One that was years ahead would make its key the newest for as long. */
function pastTime(time: unknown): number | undefined {
  const isKnown = typeof time === "number" && time < Date.now() + DAY_MS;
  return isKnown ? Math.min(time, Date.now()) : undefined;
}

/** Earlier versions stored one key for each account under this name. */
function legacyCredential(accountId: string): string {
  return `account.vaultKey.${accountId}`;
}
