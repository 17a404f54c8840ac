// Handing the vault key to another device. The receiver makes a key pair for the occasion
// and gets the vault key in a box that only it can open. The server carries both, so people
// compare a code or a fingerprint: a key put in on the way gives another one.

import { createHash, hkdfSync, randomBytes } from "node:crypto";
import {
  fromBase64,
  fromBase64Url,
  fromHex,
  toBase64,
  toBase64Url,
  toHex,
  utf8Decode,
  utf8Encode,
} from "./encodings.ts";
import { joinBytes } from "./envelope.ts";
import {
  deriveKeyFromPassword,
  generateSharingKeyPair,
  SPKI_X25519_PREFIX,
  X25519_KEY_BYTES,
} from "./keys.ts";
import { unwrapKey, wrapKeyForRecipient } from "./sealed-box.ts";

const SECRET_BYTES = 32;
const PAIRING_VERSION = 1;
const PAIRING_INVITE_PREFIX = "velmora://pair#";
export const PAIRING_SEAL_LABEL = utf8Encode("assistant/pairing/seal/v1");

// The same on every device, and the first one on the server as well.
const REDEEM_LABEL = "assistant/pairing/redeem/v1";
const REDEEM_SALT = utf8Encode("assistant/pairing/redeem/v2");
const REDEEM_INFO = utf8Encode("token");
const CONFIRMATION_SALT = utf8Encode("assistant/pairing/confirm/v1");
const FINGERPRINT_SALT = utf8Encode("assistant/vault-requests/fingerprint/2");

export interface PairingKeyPair {
  privateKey: Uint8Array;
  publicKey: Uint8Array;
  /** As it travels. */
  publicKeyB64: string;
}

export interface PairingPayload {
  v: typeof PAIRING_VERSION;
  vaultKeyHex: string;
  /** The workspace that is open where the key comes from: the new device begins with it. */
  usedLast?: string;
  /** The workspaces that the account shares under this key: a device with another can't know. */
  shares?: string[];
}

export interface PairingInvite {
  id: string;
  secret: string;
  serverUrl: string;
}

export function generatePairingSecret(): string {
  return toBase64Url(randomBytes(SECRET_BYTES));
}

/** What the new device shows the server. The secret stays between the devices: the code follows from it. */
export function redeemTokenOf(secret: string): string {
  const bytes = hkdfSync("sha256", fromBase64Url(secret), REDEEM_SALT, REDEEM_INFO, 32);
  return toBase64Url(new Uint8Array(bytes));
}

/** What the server may know of a token before it is used. */
export function redeemTokenHash(secret: string): string {
  return createHash("sha256").update(`${REDEEM_LABEL}|${secret}`).digest("hex");
}

export function generatePairingKeyPair(): PairingKeyPair {
  const pair = generateSharingKeyPair();
  return { ...pair, publicKeyB64: encodePairingPublicKey(pair.publicKey) };
}

function encodePairingPublicKey(publicKey: Uint8Array): string {
  if (publicKey.length !== X25519_KEY_BYTES) {
    throw new Error("pairing public key must be 32 bytes");
  }
  return toBase64(joinBytes(SPKI_X25519_PREFIX, publicKey));
}

export function decodePairingPublicKey(text: string): Uint8Array {
  const bytes = fromBase64(text);
  if (bytes.length === X25519_KEY_BYTES) return bytes;

  const hasHeader = SPKI_X25519_PREFIX.every((byte, index) => bytes[index] === byte);
  if (!hasHeader || bytes.length !== SPKI_X25519_PREFIX.length + X25519_KEY_BYTES) {
    throw new Error("unsupported pairing public key (expected SPKI x25519)");
  }
  return bytes.slice(SPKI_X25519_PREFIX.length);
}

export function sealPairingPayload(
  { vaultKeyHex, usedLast, shares }: Omit<PairingPayload, "v">,
  recipientPublicKeyB64: string,
): string {
  const payload: PairingPayload = { v: PAIRING_VERSION, vaultKeyHex, usedLast, shares };
  const recipient = decodePairingPublicKey(recipientPublicKeyB64);
  return toBase64(
    wrapKeyForRecipient(utf8Encode(JSON.stringify(payload)), recipient, PAIRING_SEAL_LABEL),
  );
}

export function unsealPairingPayload(
  sealedB64: string,
  { privateKey }: Pick<PairingKeyPair, "privateKey">,
): PairingPayload {
  const opened = unwrapKey(fromBase64(sealedB64), privateKey, PAIRING_SEAL_LABEL);
  const { v, vaultKeyHex, usedLast, shares } = membersOf(JSON.parse(utf8Decode(opened)));
  if (v !== PAIRING_VERSION) throw new Error(`unsupported pairing payload version ${String(v)}`);
  // It becomes the account's key on this device for good: half a key must not.
  if (typeof vaultKeyHex !== "string" || !/^[0-9a-f]{64}$/i.test(vaultKeyHex)) {
    throw new Error("pairing payload missing vaultKeyHex");
  }
  return {
    v,
    vaultKeyHex: vaultKeyHex.toLowerCase(),
    ...(typeof usedLast === "string" && { usedLast }),
    ...(Array.isArray(shares) && { shares: shares.filter((id) => typeof id === "string") }),
  };
}

/** Six digits that both devices show. */
export function confirmationCode(
  secret: string,
  pairingId: string,
  newDevicePublicKeyB64: string,
): string {
  const info = utf8Encode(`${pairingId}|${newDevicePublicKeyB64}`);
  const bytes = hkdfSync("sha256", fromBase64Url(secret), CONFIRMATION_SALT, info, 32);
  const code = new DataView(bytes).getBigUint64(0) % 1_000_000n;
  return code.toString().padStart(6, "0");
}

/**
 * Always computed from the key at hand: one told by the server would prove nothing. Slow, and new
 * with each request, or the server could find a key of its own that looks the same.
 */
export function keyFingerprint(publicKeyB64: string, requestId: string): string {
  return shortFormOf(decodePairingPublicKey(publicKeyB64), requestId);
}

/** Of the account's key: the device that sent it shows the same as the one that got it. */
export function keyCode(vaultKeyHex: string, requestId: string): string {
  return shortFormOf(fromHex(vaultKeyHex), requestId);
}

function shortFormOf(key: Uint8Array, requestId: string): string {
  const salt = joinBytes(FINGERPRINT_SALT, utf8Encode(requestId));
  const digits = toHex(deriveKeyFromPassword(toHex(key), salt)).toUpperCase();
  return `${digits.slice(0, 4)}-${digits.slice(4, 8)}`;
}

export function encodePairingInvite({ id, secret, serverUrl }: PairingInvite): string {
  const payload = JSON.stringify({ v: PAIRING_VERSION, id, s: secret, u: serverUrl });
  return PAIRING_INVITE_PREFIX + toBase64Url(utf8Encode(payload));
}

/** Takes the link as people paste it: with quotes or brackets around, or without its start. */
export function decodePairingInvite(input: string): PairingInvite {
  const link = withoutQuotes(input.trim());
  const payload = link.slice(link.lastIndexOf("#") + 1).trim();
  if (payload === "") throw new Error("not a pairing invite (empty payload)");

  const { v, id, s, u } = invitePayloadOf(payload);
  if (v !== PAIRING_VERSION) throw new Error(`unsupported pairing invite version ${String(v)}`);
  if (typeof id !== "string" || typeof s !== "string" || typeof u !== "string") {
    throw new Error("not a pairing invite (missing fields)");
  }
  if (!isAcceptableServerUrl(u)) {
    throw new Error("pairing invite points at an unsupported server URL");
  }
  return { id, secret: s, serverUrl: u };
}

/** Encrypted, or on this very machine. */
export function isAcceptableServerUrl(url: string): boolean {
  return (
    /^https:\/\/[^\s/?#@]+(?:$|[/?#])/i.test(url.trim()) ||
    /^http:\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?(?:$|[/?#])/i.test(url.trim())
  );
}

function withoutQuotes(text: string): string {
  let [from, to] = [0, text.length];
  while (from < to && `<"'`.includes(text[from]!)) from++;
  while (to > from && `>"'`.includes(text[to - 1]!)) to--;
  return text.slice(from, to);
}

function invitePayloadOf(payload: string): Record<string, unknown> {
  try {
    return membersOf(JSON.parse(utf8Decode(fromBase64Url(payload))));
  } catch {
    throw new Error("not a pairing invite (unreadable payload)");
  }
}

function membersOf(value: unknown): Record<string, unknown> {
  if (typeof value !== "object" || value === null) throw new Error("not an object");
  return value as Record<string, unknown>;
}
