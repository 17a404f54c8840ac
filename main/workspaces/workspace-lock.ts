// The lock of a workspace with a password. From the password and the lock's salt all devices make the
// same key. The verifier shows whether a key is right without opening a database.

import type { DocumentData } from "../../shared/documents.ts";
import { recordOf } from "../../shared/json.ts";
import type { KdfParams } from "../sharing/workspace-partitions.ts";
import { fromBase64, fromHex, toBase64, toHex } from "../crypto/encodings.ts";
import { decryptJson, decryptString, encryptJson, encryptString } from "../crypto/envelope.ts";
import { DEFAULT_SCRYPT_PARAMS, deriveKeyFromPassword, generateSalt } from "../crypto/keys.ts";
import type { TextCipher } from "../crypto/sealed-file.ts";

export interface WorkspaceLock {
  kdf: KdfParams;
  verifier: string;
}

export function isLock(value: unknown): value is WorkspaceLock {
  const { kdf, verifier } = recordOf(value);
  const { salt, N, r, p } = recordOf(kdf);
  return (
    [verifier, salt].every((text) => typeof text === "string" && text) &&
    [N, r, p].every((figure) => typeof figure === "number")
  );
}

const MARKER = "velmora workspace";

/** The lock also contains the earlier keys, for computers whose files still have one of them. */
export function createLock(
  password: string,
  earlier: readonly Uint8Array[] = [],
): { lock: WorkspaceLock; key: Uint8Array } {
  const salt = generateSalt();
  const key = deriveKeyFromPassword(password, salt, DEFAULT_SCRYPT_PARAMS);
  // Without duplicates, because these would double with each new password.
  const record = { v: 1, marker: MARKER, earlier: [...new Set(earlier.map(toHex))] };
  return {
    lock: {
      kdf: { algo: "scrypt", salt: toHex(salt), ...DEFAULT_SCRYPT_PARAMS },
      verifier: toBase64(encryptJson(key, record)),
    },
    key,
  };
}

/** Returns the key if the password is right. */
export function unlock(lock: WorkspaceLock, password: string): Uint8Array | undefined {
  const { salt, N, r, p } = lock.kdf;
  // The lock may come from another device. No honest one needs this much work.
  if (N > 2 ** 17 || r > 8 || p > 4) return undefined;
  try {
    const key = deriveKeyFromPassword(password, fromHex(salt), { N, r, p });
    return keyFits(lock, key) ? key : undefined;
  } catch {
    return undefined;
  }
}

export function keyFits(lock: WorkspaceLock, key: Uint8Array): boolean {
  return openRecord(lock, key) !== undefined;
}

/** The keys that the workspace had before. Returns none if `key` doesn't fit the lock. */
export function earlierKeys(lock: WorkspaceLock | null, key: Uint8Array): Uint8Array[] {
  const earlier = lock && openRecord(lock, key)?.earlier;
  return Array.isArray(earlier)
    ? earlier.filter((hex) => typeof hex === "string").map(fromHex)
    : [];
}

function openRecord({ verifier }: WorkspaceLock, key: Uint8Array): DocumentData | undefined {
  try {
    const record = recordOf(decryptJson(key, fromBase64(verifier)));
    return record.marker === MARKER ? record : undefined;
  } catch {
    return undefined;
  }
}

export function sameLock(one: WorkspaceLock | null, other: WorkspaceLock | null): boolean {
  return one?.verifier === other?.verifier && one?.kdf.salt === other?.kdf.salt;
}

export function settingsCipher(key: Uint8Array): TextCipher {
  return {
    encrypt: (text) => encryptString(key, text),
    decrypt: (blob) => decryptString(key, blob),
  };
}
