// The AES-256-GCM envelope around everything that is stored or sent encrypted. Stored files and
// other devices hold these bytes, so the layouts never change:
//   envelope            IV (12), ciphertext, tag (16)
//   versioned envelope  1, envelope

import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { fromBase64, toBase64, utf8Decode, utf8Encode } from "./encodings.ts";

export const GCM_IV_BYTES = 12;
export const GCM_TAG_BYTES = 16;
export const KEY_BYTES = 32;
const SYM_ENVELOPE_VERSION = 1;

export function encrypt(key: Uint8Array, plaintext: Uint8Array): Uint8Array {
  return encryptWithIv(key, plaintext, randomBytes(GCM_IV_BYTES));
}

/** A key must never use an IV twice, so this is only for keys that encrypt a single message. */
export function encryptWithIv(
  key: Uint8Array,
  plaintext: Uint8Array,
  iv: Uint8Array,
): Uint8Array<ArrayBuffer> {
  const cipher = createCipheriv("aes-256-gcm", key, iv, { authTagLength: GCM_TAG_BYTES });
  return joinBytes(iv, cipher.update(plaintext), cipher.final(), cipher.getAuthTag());
}

export function decrypt(key: Uint8Array, envelope: Uint8Array): Uint8Array {
  if (envelope.length < GCM_IV_BYTES + GCM_TAG_BYTES) throw new Error("ciphertext too short");
  const iv = envelope.subarray(0, GCM_IV_BYTES);
  const tagAt = envelope.length - GCM_TAG_BYTES;
  const decipher = createDecipheriv("aes-256-gcm", key, iv, { authTagLength: GCM_TAG_BYTES });
  decipher.setAuthTag(envelope.subarray(tagAt));
  return joinBytes(decipher.update(envelope.subarray(GCM_IV_BYTES, tagAt)), decipher.final());
}

export function encryptString(key: Uint8Array, text: string): string {
  return toBase64(encrypt(key, utf8Encode(text)));
}

export function decryptString(key: Uint8Array, text: string): string {
  return utf8Decode(decrypt(key, fromBase64(text)));
}

export function encryptJson(key: Uint8Array, value: unknown): Uint8Array {
  return encrypt(key, utf8Encode(JSON.stringify(value)));
}

export function decryptJson(key: Uint8Array, envelope: Uint8Array): unknown {
  return JSON.parse(utf8Decode(decrypt(key, envelope)));
}

function sealSymmetric(key: Uint8Array, plaintext: Uint8Array, iv?: Uint8Array): Uint8Array {
  const envelope = encryptWithIv(key, plaintext, iv ?? randomBytes(GCM_IV_BYTES));
  return joinBytes(Uint8Array.of(SYM_ENVELOPE_VERSION), envelope);
}

export function openSymmetric(key: Uint8Array, blob: Uint8Array): Uint8Array {
  if (blob.length === 0) throw new Error("envelope too short");
  if (blob[0] !== SYM_ENVELOPE_VERSION) {
    throw new Error(`unsupported envelope version ${blob[0]}`);
  }
  return decrypt(key, blob.subarray(1));
}

export function encryptForKey(key: Uint8Array, value: unknown, iv?: Uint8Array): Uint8Array {
  return sealSymmetric(key, utf8Encode(JSON.stringify(value)), iv);
}

export function decryptForKey(key: Uint8Array, blob: Uint8Array): unknown {
  return JSON.parse(utf8Decode(openSymmetric(key, blob)));
}

export function wrapDocumentKey(
  key: Uint8Array,
  wrappingKey: Uint8Array,
  iv?: Uint8Array,
): Uint8Array {
  return sealSymmetric(wrappingKey, asKey(key), iv);
}

export function unwrapDocumentKey(blob: Uint8Array, wrappingKey: Uint8Array): Uint8Array {
  return asKey(openSymmetric(wrappingKey, blob));
}

/**
 * Keys come from other people, and are then encrypted with the account's own key, like the records of its
 * logs. Without this check, somebody could send a whole record as a key, and get it back encrypted.
 */
function asKey(bytes: Uint8Array): Uint8Array {
  if (bytes.length !== KEY_BYTES) throw new Error("This is no key.");
  return bytes;
}

/** The result has its own memory, and not a part of Node's shared buffers. */
export function joinBytes(...parts: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}
