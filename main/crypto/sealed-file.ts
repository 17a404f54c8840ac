// A text file of a workspace. If the workspace has a password, the file is encrypted.

import { readIfThere, writeFileAtomic } from "../lib/files.ts";

export interface TextCipher {
  encrypt(text: string): string;
  decrypt(text: string): string;
}

export class SealedFile {
  readonly path: string;
  readonly #cipher: TextCipher | undefined;

  constructor(path: string, cipher?: TextCipher) {
    this.path = path;
    this.#cipher = cipher;
  }

  /** Undefined if the file doesn't exist. Throws if it can't be decrypted. */
  read(): string | undefined {
    const text = readIfThere(this.path)?.toString("utf8");
    // Earlier versions never encrypted the list of connections.
    if (text === undefined || text.startsWith("[")) return text;
    return this.#cipher?.decrypt(text) ?? text;
  }

  write(text: string): void {
    writeFileAtomic(this.path, this.#cipher?.encrypt(text) ?? text, { mode: 0o600 });
  }
}
