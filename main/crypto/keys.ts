// Makes keys: for an account, for its devices, and from a password. The key pair for sharing is
// made from the vault key, so every device with the vault key has it too.

import {
  createHash,
  createPrivateKey,
  createPublicKey,
  hkdfSync,
  randomBytes,
  scryptSync,
  type KeyObject,
} from "node:crypto";
import { fromHex, toBase64, utf8Encode } from "./encodings.ts";
import { joinBytes, KEY_BYTES } from "./envelope.ts";

export const X25519_KEY_BYTES = 32;
const PKCS8_ED25519_PREFIX = fromHex("302e020100300506032b657004220420");
const SHARING_KEY_LABEL = utf8Encode("assistant/m18/sharing-key/v1");

const PKCS8_X25519_PREFIX = fromHex("302e020100300506032b656e04220420");
/** Header of an X25519 public key in its SubjectPublicKeyInfo form. */
export const SPKI_X25519_PREFIX = fromHex("302a300506032b656e032100");

export interface ScryptParams {
  N: number;
  r: number;
  p: number;
}

export const DEFAULT_SCRYPT_PARAMS: ScryptParams = { N: 32768, r: 8, p: 1 };

export const generateVaultKey = (): Uint8Array => random(KEY_BYTES);
export const generateDocumentKey = (): Uint8Array => random(KEY_BYTES);
export const generateCollectionKey = (): Uint8Array => random(KEY_BYTES);
export const generateSalt = (length = 16): Uint8Array => random(length);

/** Takes a tenth of a second, which slows down anybody who guesses passwords. */
export function deriveKeyFromPassword(
  password: string,
  salt: Uint8Array,
  { N, r, p }: ScryptParams = DEFAULT_SCRYPT_PARAMS,
): Uint8Array {
  // The work area needs 128 * N * r bytes, just above Node's default limit.
  const maxmem = 128 * r * (N + p + 2) + 1024 * 1024;
  return new Uint8Array(scryptSync(utf8Encode(password), salt, KEY_BYTES, { N, r, p, maxmem }));
}

/** The Ed25519 pair of a device: the private half as PEM, the public half as base64. */
export function generateDeviceKeyPair(): { privateKeyPem: string; publicKey: string } {
  return deviceKeyPairOf(random(KEY_BYTES));
}

export function deviceKeyPairOf(seed: Uint8Array): { privateKeyPem: string; publicKey: string } {
  const privateKey = privateKeyOf(PKCS8_ED25519_PREFIX, seed);
  return {
    privateKeyPem: privateKey.export({ format: "pem", type: "pkcs8" }).toString(),
    publicKey: toBase64(createPublicKey(privateKey).export({ format: "der", type: "spki" })),
  };
}

export function deriveSharingPrivateKey(vaultKey: Uint8Array): Uint8Array {
  return hkdf(vaultKey, SHARING_KEY_LABEL);
}

export function sharingPublicKey(privateKey: Uint8Array): Uint8Array {
  const spki = createPublicKey(x25519PrivateKey(privateKey)).export({
    format: "der",
    type: "spki",
  });
  return new Uint8Array(spki.subarray(SPKI_X25519_PREFIX.length));
}

export function x25519PrivateKey(bytes: Uint8Array): KeyObject {
  return privateKeyOf(PKCS8_X25519_PREFIX, bytes);
}

export function x25519PublicKey(bytes: Uint8Array): KeyObject {
  const key = Buffer.from(joinBytes(SPKI_X25519_PREFIX, bytes));
  return createPublicKey({ key, format: "der", type: "spki" });
}

/** HKDF-SHA256 without a salt, giving one symmetric key. */
export function hkdf(inputKey: Uint8Array, info: Uint8Array): Uint8Array {
  // No longer ones are allowed.
  const name = info.length > 1024 ? createHash("sha256").update(info).digest() : info;
  return new Uint8Array(hkdfSync("sha256", inputKey, new Uint8Array(), name, KEY_BYTES));
}

function privateKeyOf(prefix: Uint8Array, bytes: Uint8Array): KeyObject {
  const key = Buffer.from(joinBytes(prefix, bytes));
  return createPrivateKey({ key, format: "der", type: "pkcs8" });
}

function random(length: number): Uint8Array {
  return new Uint8Array(randomBytes(length));
}
