// Encrypts texts with one random key, which the system's keychain stores.

import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { readIfThere, writeFileAtomic } from "../lib/files.ts";
import type { SecretBox } from "./types.ts";

/** One entry in the system's keychain. Both functions throw if there is no keychain. */
interface KeychainEntry {
  read(): string | null;
  write(secret: string): void;
}

const SERVICE = "Velmora";
const VERSION = 1;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

export function createSecretBox(entry: KeychainEntry): SecretBox {
  let key: Buffer | undefined;
  let failure: Error | undefined;

  const readKey = () => {
    if (key) return key;
    // If the keychain is locked, each attempt would make the system ask the user again.
    if (failure) throw failure;
    try {
      return (key = keychainKey());
    } catch (error) {
      throw (failure = new Error("No keychain is available.", { cause: error }));
    }
  };

  const keychainKey = () => {
    const stored = entry.read();
    if (stored !== null) {
      const bytes = Buffer.from(stored, "base64");
      // A new key would make everything unreadable that was encrypted so far.
      if (bytes.length !== 32) throw new Error("The keychain holds a damaged key for Velmora.");
      return bytes;
    }
    const fresh = randomBytes(32);
    entry.write(fresh.toString("base64"));
    // Some keychains accept a secret but don't store it.
    if (entry.read() !== fresh.toString("base64")) {
      throw new Error("The system's keychain does not keep what it is given.");
    }
    return fresh;
  };

  return {
    available() {
      try {
        readKey();
        return true;
      } catch {
        return false;
      }
    },
    seal(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv("aes-256-gcm", readKey(), nonce);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), body]);
    },
    unseal(sealed) {
      const bytes = Buffer.from(sealed);
      if (bytes[0] !== VERSION || bytes.length < 1 + NONCE_BYTES + TAG_BYTES) {
        throw new Error("This is not a text sealed by Velmora.");
      }
      const nonce = bytes.subarray(1, 1 + NONCE_BYTES);
      const body = bytes.subarray(1 + NONCE_BYTES + TAG_BYTES);
      const decipher = createDecipheriv("aes-256-gcm", readKey(), nonce);
      decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, 1 + NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([decipher.update(body), decipher.final()]).toString("utf8");
    },
  };
}

/**
 * The profile's entry in the keychain, named after the profile's first path. A file in the profile
 * remembers this name, so the key is still found after the folder was moved.
 */
export function profileEntry(
  profile: string,
  entryOf: (name: string) => KeychainEntry,
): KeychainEntry {
  const file = join(profile, "keychain-entry");
  let entry: KeychainEntry | undefined;
  const open = () => (entry ??= entryOf(readIfThere(file)?.toString() || profile));
  return {
    read() {
      const secret = open().read();
      if (secret !== null && !existsSync(file)) {
        try {
          writeFileAtomic(file, profile, { mode: 0o600 });
        } catch {
          // The next start tries again.
        }
      }
      return secret;
    },
    write: (secret) => open().write(secret),
  };
}

export function systemSecretBox(profile: string): SecretBox {
  const entryOf = (name: string): KeychainEntry => {
    // Most starts don't need the keychain, so it is loaded only here.
    const { Entry, findCredentials } = createRequire(import.meta.url)(
      "@napi-rs/keyring",
    ) as typeof import("@napi-rs/keyring");
    const entry = new Entry(SERVICE, name);
    return {
      read() {
        const secret = entry.getPassword();
        // On Linux, the entry is also null if the keychain is locked. Then this search fails, so that
        // no new key replaces the old one.
        if (secret === null && process.platform === "linux") findCredentials(SERVICE);
        return secret;
      },
      write: (secret) => entry.setPassword(secret),
    };
  };
  return createSecretBox(profileEntry(profile, entryOf));
}
