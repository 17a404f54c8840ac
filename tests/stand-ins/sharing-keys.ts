import { randomBytes } from "node:crypto";
import { sharingPublicKey, X25519_KEY_BYTES } from "../../main/crypto/keys.ts";

/** Keys for sharing that belong to no account. */
export function generateSharingKeyPair(): { privateKey: Uint8Array; publicKey: Uint8Array } {
  const privateKey = new Uint8Array(randomBytes(X25519_KEY_BYTES));
  return { privateKey, publicKey: sharingPublicKey(privateKey) };
}
