// Hands the vault key to another device, in a box that opens only there, once somebody has typed the
// code that it shows. There may also be a link, with a secret that both devices know.

import { createHash, hkdfSync, randomBytes } from "node:crypto";
import { normalizeEmail } from "../../shared/sharing.ts";
import {
  fromBase64,
  fromBase64Url,
  toBase64,
  toBase64Url,
  utf8Decode,
  utf8Encode,
} from "./encodings.ts";
import { joinBytes } from "./envelope.ts";
import { SPKI_X25519_PREFIX, X25519_KEY_BYTES } from "./keys.ts";
import { requestByCode, sealWithCode } from "./typed-code.ts";

const SECRET_BYTES = 32;
const PAIRING_VERSION = 1;
const PAIRING_INVITE_PREFIX = "velmora://pair#";
const OTHER_CODE = "Another code was typed on the other computer, so no key was taken.";

// These labels must not change: two devices with different versions would not understand each other.
const REDEEM_LABEL = "assistant/pairing/redeem/v1";
const REDEEM_SALT = utf8Encode("assistant/pairing/redeem/v2");
const REDEEM_INFO = utf8Encode("token");
const ADDRESS_CHANNEL = "assistant/pairing/address";

/** Both computers add this to the code: the secret of the link, or the address that has signed in. */
export type KnownToBoth = { linkSecret: string } | { address?: string | null };

/** What a device sends when it asks for the key, and what it keeps. */
export interface KeyRequest {
  publicKeyB64: string;
  /** Six digits. Whoever sends the key types them. */
  code: string;
  /** Throws unless the key was sealed with the code. */
  open: (sealedB64: string) => PairingPayload;
}

export interface PairingPayload {
  v: typeof PAIRING_VERSION;
  vaultKeyHex: string;
  /** The address of the account. The server could name another one. */
  email?: string;
  /** The workspace that is open on the sending device. The new device opens it first. */
  usedLast?: string;
  /** Since when this has been the account's key. */
  keySince?: number;
  /** The account's list of workspaces with its history. The server could hold it back. */
  list?: unknown;
  /** With a link, the new device signs in with this. */
  grant?: string;
}

export interface PairingInvite {
  id: string;
  secret: string;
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

/**
 * Without a link, both computers add the address that has signed in there. Only the server says that they
 * belong to one account, and whoever types the code doesn't see who sits at the other one.
 */
export function requestKey(known: KnownToBoth): KeyRequest {
  const { code, publicKey, open } = requestByCode(...secretOf(known));
  return {
    code,
    publicKeyB64: encodePairingPublicKey(publicKey),
    open(sealedB64) {
      let opened: Uint8Array;
      try {
        opened = open(fromBase64(sealedB64));
      } catch (error) {
        const next =
          "linkSecret" in known
            ? "Begin again with a new link."
            : "Ask again: you get a new code. If that computer is signed in with another address, let it show you a link instead.";
        throw new Error(`${OTHER_CODE} ${next}`, { cause: error });
      }
      return readPayload(opened);
    },
  };
}

export function sealPairingPayload(
  content: Omit<PairingPayload, "v">,
  theirPublicKeyB64: string,
  code: string,
  known: KnownToBoth,
): string {
  const payload: PairingPayload = { v: PAIRING_VERSION, ...content };
  const theirs = decodePairingPublicKey(theirPublicKeyB64);
  const message = utf8Encode(JSON.stringify(payload));
  return toBase64(sealWithCode(message, theirs, code, ...secretOf(known)));
}

/** The server knows the address, and could make a link of it. So the two must never mean the same. */
const secretOf = (known: KnownToBoth): [secret: Uint8Array, channel?: string] =>
  "linkSecret" in known
    ? [fromBase64Url(known.linkSecret)]
    : [utf8Encode(normalizeEmail(known.address ?? "")), ADDRESS_CHANNEL];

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

function readPayload(bytes: Uint8Array): PairingPayload {
  const content = requireObject(JSON.parse(utf8Decode(bytes)));
  const { v, vaultKeyHex, email, usedLast, keySince, list, grant } = content;
  if (v !== PAIRING_VERSION) throw new Error(`unsupported pairing payload version ${String(v)}`);
  // This becomes the account's key on this device, so it must be complete.
  if (typeof vaultKeyHex !== "string" || !/^[0-9a-f]{64}$/i.test(vaultKeyHex)) {
    throw new Error("pairing payload missing vaultKeyHex");
  }
  return {
    v,
    vaultKeyHex: vaultKeyHex.toLowerCase(),
    ...(typeof email === "string" && { email }),
    ...(typeof usedLast === "string" && { usedLast }),
    ...(typeof keySince === "number" && { keySince }),
    ...(typeof grant === "string" && { grant }),
    list,
  };
}

export function encodePairingInvite(invite: PairingInvite): string {
  const { id, secret: s, serverUrl: u } = invite;
  const payload = JSON.stringify({ v: PAIRING_VERSION, id, s, u });
  return PAIRING_INVITE_PREFIX + toBase64Url(utf8Encode(payload));
}

/** People paste links in quotes, with the words around them, or without their beginning. */
export function decodePairingInvite(input: string): PairingInvite {
  const [payload = ""] = /[\w-]+/.exec(input.slice(input.lastIndexOf("#") + 1)) ?? [];

  const { v, id, s, u } = invitePayloadOf(payload);
  // No message repeats what is in the link: whoever made it could have written another code there.
  if (v !== PAIRING_VERSION) throw new Error("This link is for another version of Velmora.");
  // Without a secret, it would count as a request by "Send the key".
  if (typeof id !== "string" || typeof s !== "string" || !s || typeof u !== "string") {
    throw new Error("not a pairing invite (missing fields)");
  }
  if (!isAcceptableServerUrl(u)) {
    throw new Error("pairing invite points at an unsupported server URL");
  }
  return { id, secret: s, serverUrl: u };
}

/** Whether the address is encrypted, or on this computer. */
export function isAcceptableServerUrl(url: string): boolean {
  return (
    /^https:\/\/[^\s/?#@]+(?:$|[/?#])/i.test(url.trim()) ||
    /^http:\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?(?:$|[/?#])/i.test(url.trim())
  );
}

function invitePayloadOf(payload: string): Record<string, unknown> {
  try {
    return requireObject(JSON.parse(utf8Decode(fromBase64Url(payload))));
  } catch {
    throw new Error("This isn’t a whole link. Copy it again on the other computer.");
  }
}

function requireObject(value: unknown): Record<string, unknown> {
  if (typeof value !== "object" || value === null) throw new Error("not an object");
  return value as Record<string, unknown>;
}
