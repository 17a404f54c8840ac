// Texts sealed with one random key, which the system's keychain keeps. The keychain is
// asked for once a run; a machine without one says so, and callers decide what then.

import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { readIfThere, writeFileAtomic } from "../lib/files.ts";
import type { SecretBox } from "./types.ts";

/** One place in the system's keychain. Both calls throw when there is no keychain. */
export interface KeychainEntry {
  read(): string | null;
  write(secret: string): void;
}

const SERVICE = "Velmora";
const VERSION = 1;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

export function createSecretBox(
  backend: ReturnType<SecretBox["backend"]>,
  entry: KeychainEntry,
): SecretBox {
  let key: Buffer | undefined;
  let failure: Error | undefined;

  const readKey = () => {
    if (key) return key;
    // Asked again, a locked keychain would put its question to the user again and again.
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
      // Replacing it would make everything sealed so far unreadable.
      if (bytes.length !== 32) throw new Error("The keychain holds a damaged key for Velmora.");
      return bytes;
    }
    const fresh = randomBytes(32);
    entry.write(fresh.toString("base64"));
    // Some keychains accept a secret and forget it; then nothing sealed could be opened again.
    if (entry.read() !== fresh.toString("base64")) {
      throw new Error("The system's keychain does not keep what it is given.");
    }
    return fresh;
  };

  const available = () => {
    try {
      return readKey().length > 0;
    } catch {
      return false;
    }
  };

  return {
    available,
    backend: () => (available() ? backend : "none"),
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
 * The profile's place in the keychain. It is named after the path that the profile had at first,
 * and the profile remembers that name, so the key is still found once the folder was moved.
 * Nothing is ever written under a second name: some keychains would not give it back.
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
          // The key counts all the same, and the next start tries again.
        }
      }
      return secret;
    },
    write: (secret) => open().write(secret),
  };
}

/** The keychain of this machine: loaded when first needed, since most starts need none. */
export function systemSecretBox(profile: string): SecretBox {
  const backend =
    process.platform === "darwin"
      ? "keychain"
      : process.platform === "win32"
        ? "credential-manager"
        : "secret-service";
  const entryOf = (name: string): KeychainEntry => {
    const { Entry, findCredentials } = createRequire(import.meta.url)(
      "@napi-rs/keyring",
    ) as typeof import("@napi-rs/keyring");
    const entry = new Entry(SERVICE, name);
    return {
      read() {
        const secret = entry.getPassword();
        // That is null for a locked keychain, too. The search fails there; a new key would take the
        // old one's place as soon as the user unlocks.
        if (secret === null && backend === "secret-service") findCredentials(SERVICE);
        return secret;
      },
      write: (secret) => entry.setPassword(secret),
    };
  };
  return createSecretBox(backend, profileEntry(profile, entryOf));
}
