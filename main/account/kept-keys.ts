// Keeps the vault key here after a sign-out, so that signing in again needs no other device.

import { createHash, randomUUID } from "node:crypto";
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
import type { AccountManagerOptions, AccountSession, FilesOwner, SessionKey } from "./types.ts";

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

interface KnownKeys extends KeyList, FilesOwner {
  /** The account whose key the newest one was. */
  accountId?: string;
}

/** The keys of each account by its home (`homeOf`). */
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
  home: string,
  restored: KeyList[] = [],
): Promise<KnownKeys> {
  const [lists, legacy, sessions] = await Promise.all([
    store.versions(KEPT_VAULT_KEYS_CREDENTIAL),
    store.get(legacyCredential(home)),
    // With a locked keychain, the user may have signed in twice. Both sessions are used.
    store.versions(SESSION_CREDENTIAL),
  ]);
  const kept = lists.flatMap(({ secret }) => keptKeysOf(parseJson(secret ?? ""))?.[home] ?? []);
  const isPresent = ({ id }: StoredVersion) => id === SESSION_CREDENTIAL;
  const keyIn = ({ secret }: StoredVersion): KnownKeys[] => {
    const session = sessionIn(secret);
    const { accountId, home: other, vaultKeyHex, keySince, email, emailDoor } = session;
    if (other !== home || !vaultKeyHex) return [];
    const confirmed = (emailDoor && email) ?? undefined;
    const since = pastTime(keySince);
    return [{ keys: [vaultKeyHex], since, confirmed, label: email, accountId }];
  };
  // The present session's key comes first, however old it is: the user has typed a code for it.
  const present = sessions.filter(isPresent).flatMap(keyIn);
  const aside = sessions.filter((session) => !isPresent(session)).flatMap(keyIn);
  const others: KnownKeys[] = [...aside, ...kept, { keys: legacy ? [legacy] : [] }, ...restored];
  others.sort((one, other) => (other.since ?? 0) - (one.since ?? 0));
  const found = [...present, ...others].filter((list) => list.keys.length > 0);
  const keys = [...new Set(found.flatMap((list) => list.keys))];
  // Earlier versions could keep the keys of several people here. What counts is whose the newest is.
  const { since, confirmed, label, accountId = home } = found[0] ?? {};
  return { keys, since, confirmed, label, accountId };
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
 * Where an account has its files and keys on this device. Only the server says which account somebody has signed
 * in to. It could name another one each time, or that of somebody else who has used this device. So what counts is
 * the address that has signed in, or the key that a link has brought. If neither tells, the user does.
 */
export async function homeOf(
  {
    credentials,
    ownerOf = () => undefined,
    forgotten,
    confirm,
  }: Pick<AccountManagerOptions, "credentials" | "ownerOf" | "forgotten" | "confirm">,
  { accountId, email, server: here, vaultKeyHex }: Omit<AccountSession, "home">,
): Promise<string> {
  const isOwn = (address?: string | null) =>
    !!address && !!email && normalizeEmail(address) === normalizeEmail(email);
  const kept = await readKeptVaultKeys(credentials);
  // A session may have been set aside while the keychain was locked.
  const sessions = await credentials.versions(SESSION_CREDENTIAL);
  const ids = new Set([
    accountId,
    ...(forgotten?.folders() ?? []),
    ...Object.keys(kept),
    ...sessions.flatMap(({ secret }) => sessionIn(secret).home ?? []),
  ]);
  // Earlier versions moved the files of an account, and left its keys.
  const hasNoFiles = (id: string) => Number(ownerOf(id) === undefined);
  const homes: (KnownKeys & { id: string })[] = [];
  for (const id of [...ids].sort((one, other) => hasNoFiles(one) - hasNoFiles(other))) {
    const known = await keptVaultKeysOf(credentials, id);
    const owner = ownerOf(id);
    // The keychain may be locked, so the note beside the files comes first.
    if (owner || known.keys.length > 0) homes.push({ ...known, ...owner, id });
  }
  // Earlier versions named the home by the account.
  const isOfAccount = ({ id }: { id: string }) => (kept[id]?.accountId ?? id) === accountId;
  // On another server, the same address has another account.
  const isOfThisServer = (home: { id: string }) =>
    isOfAccount(home) || (kept[home.id]?.server ?? here) === here;
  // A link brings the key, and somebody else's computer may have sent it with any address.
  const proven = homes.find((home) =>
    vaultKeyHex ? home.keys[0] === vaultKeyHex : isOwn(home.confirmed) && isOfThisServer(home),
  );
  if (proven) return proven.id;
  // The server may also have moved, or the keychain may be locked.
  for (const home of homes) {
    const mayBeOwn = isOfAccount(home) || isOwn(home.confirmed ?? home.label);
    if (!mayBeOwn) continue;
    const writer = writerOf(home);
    const isAgreed = vaultKeyHex
      ? await mayGoToSender({ confirm }, writer)
      : await areOwnNotes({ confirm }, email, writer);
    if (isAgreed) return home.id;
  }
  // The keychain may be locked and have keys of somebody else under a name that the server chooses.
  return randomUUID();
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
    title: `Bring the notes on this computer into the account ${email ? `of ${email}` : "that you are signing in to"}?`,
    text: `They were written by ${writer}. Whoever uses one of these two accounts can then read what is in both. Press “Cancel” unless both are yours alone: the notes then stay apart.`,
    action: "Bring them in",
  };
  return (await confirm?.(question)) !== false;
}

/** The computer that has made the link can name any address, also that of whoever wrote the notes. */
async function mayGoToSender(
  { confirm }: Pick<AccountManagerOptions, "confirm">,
  writer: string,
): Promise<boolean> {
  const question = {
    title: "Give the notes on this computer to the one with the link?",
    text: `They were written by ${writer}. Whoever uses the computer that has made the link can then read them, whatever address it names. Press “Cancel” unless it is yours alone: the notes then stay apart.`,
    action: "Give them",
  };
  return (await confirm?.(question)) !== false;
}

/** This device has several ids if somebody signed in again while the keychain was locked. */
export async function ownDeviceIds(store: KeyStore): Promise<string[]> {
  const sessions = await store.versions(SESSION_CREDENTIAL);
  return sessions.flatMap(({ secret }) => sessionIn(secret).deviceId ?? []);
}

function sessionIn(secret: string | undefined): Partial<AccountSession> {
  return withHome(recordOf(parseJson(secret ?? "")));
}

/** Earlier versions named the home by the account. */
export function withHome<Session extends Partial<AccountSession>>(session: Session): Session {
  return { ...session, home: session.home ?? session.accountId };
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
export async function deleteVaultKeys(store: KeyStore, home: string): Promise<void> {
  for (const { id, secret } of await store.versions(KEPT_VAULT_KEYS_CREDENTIAL)) {
    const kept = keptKeysOf(parseJson(secret ?? ""));
    if (!kept?.[home]) continue;
    delete kept[home];
    if (Object.keys(kept).length > 0) await store.set(id, JSON.stringify(kept));
    else await store.delete(id);
  }
  await store.delete(legacyCredential(home));
  for (const { id, secret } of await store.versions(SESSION_CREDENTIAL)) {
    if (sessionIn(secret).home === home) await store.delete(id);
  }
}

/** Keeps all keys of the account, as the older ones still open what they have encrypted. */
export async function keepVaultKeys(
  store: KeyStore,
  { accountId, home, email, phone, server }: AccountSession,
  restored?: KeyList[],
): Promise<void> {
  const list = await keptVaultKeysOf(store, home, restored);
  const stored = await readStoredJson(store, KEPT_VAULT_KEYS_CREDENTIAL);
  const kept = keptKeysOf(stored.value);
  if (stored.text !== undefined && !kept) {
    await setTextAside(store, KEPT_VAULT_KEYS_CREDENTIAL, stored.text);
  }
  const label = email ?? phone ?? kept?.[home]?.label ?? null;
  const record: KeptVaultKeys = { ...kept, [home]: { ...list, label, server, accountId } };
  await store.set(KEPT_VAULT_KEYS_CREDENTIAL, JSON.stringify(record));
  await store.delete(legacyCredential(home));
}

function keptKeysOf(value: unknown): KeptVaultKeys | undefined {
  if (!isRecord(value)) return undefined;
  const kept: KeptVaultKeys = {};
  for (const [home, entry] of Object.entries(value)) {
    const { keys, since, label, confirmed, server, accountId } = recordOf(entry);
    const texts = Array.isArray(keys) ? keys.filter((key) => typeof key === "string") : [];
    if (texts.length === 0) continue;
    kept[home] = {
      keys: texts,
      since: pastTime(since),
      label: typeof label === "string" ? label : null,
      ...(typeof confirmed === "string" && { confirmed }),
      ...(typeof server === "string" && { server }),
      ...(typeof accountId === "string" && { accountId }),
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
function legacyCredential(home: string): string {
  return `account.vaultKey.${home}`;
}
