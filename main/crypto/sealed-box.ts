// Seals a key for the owner of an X25519 public key. A box only opens with the label for which it was
// made, so it can't be used for another purpose.
//   sealed box  1, ephemeral public key (32), IV (12), ciphertext, tag (16)

import { diffieHellman, randomBytes } from "node:crypto";
import { utf8Encode } from "./encodings.ts";
import { decrypt, encryptWithIv, GCM_IV_BYTES, GCM_TAG_BYTES, joinBytes } from "./envelope.ts";
import {
  hkdf,
  sharingPublicKey,
  X25519_KEY_BYTES,
  x25519PrivateKey,
  x25519PublicKey,
} from "./keys.ts";

const SEALED_BOX_VERSION = 1;
const SEALED_BOX_LABEL = utf8Encode("assistant/m18/sharing/sealed-box/v1");

const EMPTY_BOX_BYTES = 1 + X25519_KEY_BYTES + GCM_IV_BYTES + GCM_TAG_BYTES;

export function wrapKeyForRecipient(
  plaintext: Uint8Array,
  recipientPublicKey: Uint8Array,
  label = SEALED_BOX_LABEL,
): Uint8Array {
  const ephemeralSecret = randomBytes(X25519_KEY_BYTES);
  return sealBox(plaintext, recipientPublicKey, ephemeralSecret, randomBytes(GCM_IV_BYTES), label);
}

/** Must be called with a new secret for every box, as `wrapKeyForRecipient` does. */
export function sealBox(
  plaintext: Uint8Array,
  recipientPublicKey: Uint8Array,
  ephemeralSecret: Uint8Array,
  iv: Uint8Array,
  label = SEALED_BOX_LABEL,
): Uint8Array {
  if (recipientPublicKey.length !== X25519_KEY_BYTES) {
    throw new Error("recipient public key must be 32 bytes");
  }
  const ephemeralPublicKey = sharingPublicKey(ephemeralSecret);
  const secret = sharedSecret(ephemeralSecret, recipientPublicKey);
  const key = deriveSealedBoxKey(secret, ephemeralPublicKey, recipientPublicKey, label);
  return joinBytes(
    Uint8Array.of(SEALED_BOX_VERSION),
    ephemeralPublicKey,
    encryptWithIv(key, plaintext, iv),
  );
}

export function unwrapKey(
  box: Uint8Array,
  recipientPrivateKey: Uint8Array,
  label = SEALED_BOX_LABEL,
): Uint8Array {
  if (box.length < EMPTY_BOX_BYTES) throw new Error("sealed box too short");
  if (box[0] !== SEALED_BOX_VERSION) {
    throw new Error(`unsupported sealed-box version ${box[0]}`);
  }
  const ephemeralPublicKey = box.subarray(1, 1 + X25519_KEY_BYTES);
  const secret = sharedSecret(recipientPrivateKey, ephemeralPublicKey);
  const recipientPublicKey = sharingPublicKey(recipientPrivateKey);
  const key = deriveSealedBoxKey(secret, ephemeralPublicKey, recipientPublicKey, label);
  return decrypt(key, box.subarray(1 + X25519_KEY_BYTES));
}

function deriveSealedBoxKey(
  secret: Uint8Array,
  ephemeralPublicKey: Uint8Array,
  recipientPublicKey: Uint8Array,
  label: Uint8Array,
): Uint8Array {
  return hkdf(secret, joinBytes(label, ephemeralPublicKey, recipientPublicKey));
}

/** Both sides get the same secret, each from its own private key and the other's public key. */
export function sharedSecret(privateKey: Uint8Array, publicKey: Uint8Array): Uint8Array {
  return diffieHellman({
    privateKey: x25519PrivateKey(privateKey),
    publicKey: x25519PublicKey(publicKey),
  });
}
