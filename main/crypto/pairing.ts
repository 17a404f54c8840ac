// Hands the vault key to another device, in a box that only the receiver can open and only the
// sender can have made. Both know a secret that follows from their two key pairs, from a link if there
// is one, and from six digits that the sender shows and the user types on the new device. That one
// shows six digits, too, which follow from the secret. The server passes on public keys and could
// replace them with its own, but then these digits are wrong, and the sender sends nothing.

import { createHash, hkdfSync, randomBytes, randomInt } from "node:crypto";
import {
  fromBase64,
  fromBase64Url,
  toBase64,
  toBase64Url,
  utf8Decode,
  utf8Encode,
} from "./encodings.ts";
import { joinBytes } from "./envelope.ts";
import { generateSharingKeyPair, SPKI_X25519_PREFIX, X25519_KEY_BYTES } from "./keys.ts";
import { sharedSecret, unwrapKey, wrapKeyForRecipient } from "./sealed-box.ts";

const SECRET_BYTES = 32;
const CODES = 1_000_000;
const PAIRING_VERSION = 1;
const PAIRING_INVITE_PREFIX = "velmora://pair#";
const SEAL_LABEL = utf8Encode("assistant/pairing/seal/v2");

// These labels must not change: two devices with different versions would not understand each other.
const REDEEM_LABEL = "assistant/pairing/redeem/v1";
const REDEEM_SALT = utf8Encode("assistant/pairing/redeem/v2");
const REDEEM_INFO = utf8Encode("token");
const CONFIRMATION_SALT = utf8Encode("assistant/pairing/confirm/v2");

export interface PairingKeyPair {
  privateKey: Uint8Array;
  publicKey: Uint8Array;
  /** The public key in the form in which it is sent. */
  publicKeyB64: string;
}

export interface PairingPayload {
  v: typeof PAIRING_VERSION;
  vaultKeyHex: string;
  /** The address of the account, and who has confirmed it. The server could name another one. */
  email?: string;
  emailDoor?: "google" | "apple";
  /** The workspace that is open on the sending device. The new device opens it first. */
  usedLast?: string;
  /** Since when this has been the account's key. */
  keySince?: number;
  /** The workspaces in which others may read something. */
  shared?: string[];
}

export interface PairingInvite {
  id: string;
  secret: string;
  /** That of the device that shows the link. */
  publicKeyB64: string;
  serverUrl: string;
}

export function generatePairingSecret(): string {
  return toBase64Url(randomBytes(SECRET_BYTES));
}

/** The new device shows this to the server, and keeps the secret. */
export function redeemTokenOf(secret: string): string {
  const bytes = hkdfSync("sha256", fromBase64Url(secret), REDEEM_SALT, REDEEM_INFO, 32);
  return toBase64Url(new Uint8Array(bytes));
}

/** The server recognises the token by this hash. */
export function redeemTokenHash(token: string): string {
  return createHash("sha256").update(`${REDEEM_LABEL}|${token}`).digest("hex");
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

/**
 * Without one of the two private keys, nobody can work this out, even if they have seen the link.
 * Somebody who has come in between has a secret with each device, but doesn't know the code that the
 * sending one shows.
 */
export function secretBetween(
  { privateKey }: PairingKeyPair,
  theirPublicKeyB64: string,
  code: string,
  linkSecret = "",
): string {
  const shared = sharedSecret(privateKey, decodePairingPublicKey(theirPublicKeyB64));
  return toBase64Url(joinBytes(shared, utf8Encode(code), fromBase64Url(linkSecret)));
}

/**
 * The hash of a public key. A device sends it first, and the key only when the other device has sent
 * its own. Otherwise the server could look for a key of its own that gives the same code.
 */
export function commitmentTo(publicKeyB64: string): string {
  return createHash("sha256").update(publicKeyB64).digest("hex");
}

export function isCommitment(text: string): boolean {
  return /^[0-9a-f]{64}$/.test(text);
}

const sealLabel = (secret: string) => joinBytes(SEAL_LABEL, fromBase64Url(secret));

export function sealPairingPayload(
  content: Omit<PairingPayload, "v">,
  recipientPublicKeyB64: string,
  secret: string,
): string {
  const payload: PairingPayload = { v: PAIRING_VERSION, ...content };
  const recipient = decodePairingPublicKey(recipientPublicKeyB64);
  return toBase64(
    wrapKeyForRecipient(utf8Encode(JSON.stringify(payload)), recipient, sealLabel(secret)),
  );
}

export function unsealPairingPayload(
  sealedB64: string,
  { privateKey }: Pick<PairingKeyPair, "privateKey">,
  secret: string,
): PairingPayload {
  let opened: Uint8Array;
  try {
    opened = unwrapKey(fromBase64(sealedB64), privateKey, sealLabel(secret));
  } catch (error) {
    const message =
      "The key did not come from the computer that you confirmed, so it was not taken. Begin again.";
    throw new Error(message, { cause: error });
  }
  const content = requireObject(JSON.parse(utf8Decode(opened)));
  const { v, vaultKeyHex, email, emailDoor, usedLast, keySince, shared } = content;
  if (v !== PAIRING_VERSION) throw new Error(`unsupported pairing payload version ${String(v)}`);
  // This becomes the account's key on this device, so it must be complete.
  if (typeof vaultKeyHex !== "string" || !/^[0-9a-f]{64}$/i.test(vaultKeyHex)) {
    throw new Error("pairing payload missing vaultKeyHex");
  }
  return {
    v,
    vaultKeyHex: vaultKeyHex.toLowerCase(),
    ...(typeof email === "string" &&
      (emailDoor === "google" || emailDoor === "apple") && { email, emailDoor }),
    ...(typeof usedLast === "string" && { usedLast }),
    ...(typeof keySince === "number" && { keySince }),
    ...(Array.isArray(shared) && { shared: shared.filter((id) => typeof id === "string") }),
  };
}

/** Six digits that the sending device shows. Nobody else knows them before the user types them. */
export function newPairingCode(): string {
  return sixDigits(randomInt(CODES));
}

/**
 * The six digits with which the new device answers. Without a link, the sender's public key takes the
 * place of the id.
 */
export function answeringCode(
  secret: string,
  pairingId: string,
  newDevicePublicKeyB64: string,
): string {
  const info = utf8Encode(`${pairingId}|${newDevicePublicKeyB64}`);
  const bytes = hkdfSync("sha256", fromBase64Url(secret), CONFIRMATION_SALT, info, 32);
  return sixDigits(new DataView(bytes).getBigUint64(0) % BigInt(CODES));
}

const sixDigits = (code: number | bigint) => code.toString().padStart(6, "0");

export function encodePairingInvite(invite: PairingInvite): string {
  const { id, secret: s, publicKeyB64: k, serverUrl: u } = invite;
  const payload = JSON.stringify({ v: PAIRING_VERSION, id, s, k, u });
  return PAIRING_INVITE_PREFIX + toBase64Url(utf8Encode(payload));
}

/** People paste links in quotes or brackets, or without their beginning. */
export function decodePairingInvite(input: string): PairingInvite {
  const link = withoutQuotes(input.trim());
  const payload = link.slice(link.lastIndexOf("#") + 1).trim();
  if (payload === "") throw new Error("not a pairing invite (empty payload)");

  const { v, id, s, k, u } = invitePayloadOf(payload);
  if (v !== PAIRING_VERSION) throw new Error(`unsupported pairing invite version ${String(v)}`);
  const isWhole = typeof id === "string" && typeof s === "string" && typeof k === "string";
  if (!isWhole || typeof u !== "string") {
    throw new Error("not a pairing invite (missing fields)");
  }
  if (!isAcceptableServerUrl(u)) {
    throw new Error("pairing invite points at an unsupported server URL");
  }
  return { id, secret: s, publicKeyB64: k, serverUrl: u };
}

/** Whether the address is encrypted, or on this computer. */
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
    return requireObject(JSON.parse(utf8Decode(fromBase64Url(payload))));
  } catch {
    throw new Error("not a pairing invite (unreadable payload)");
  }
}

function requireObject(value: unknown): Record<string, unknown> {
  if (typeof value !== "object" || value === null) throw new Error("not an object");
  return value as Record<string, unknown>;
}
