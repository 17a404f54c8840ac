// What was typed into forms and not saved when the window closed. It waits in the folder of
// its workspace, under the same key as the settings, and is no item until the user says so.

import { join } from "node:path";
import { recordOf } from "../../shared/json.ts";
import { readIfThere, writeFileAtomic } from "../lib/files.ts";
import type { TextCipher } from "./settings-store.ts";

export const DRAFTS_FILE = "drafts.json";

export type FormDrafts = Record<string, unknown>;

export class FormDraftStore {
  readonly #path: string;
  readonly #cipher: TextCipher | undefined;

  constructor(folder: string, cipher?: TextCipher) {
    this.#path = join(folder, DRAFTS_FILE);
    this.#cipher = cipher;
  }

  get(): FormDrafts {
    try {
      const text = readIfThere(this.#path)?.toString("utf8");
      return text === undefined ? {} : recordOf(JSON.parse(this.#cipher?.decrypt(text) ?? text));
    } catch {
      // A damaged draft must not keep the screen from opening.
      return {};
    }
  }

  replaceAll(drafts: FormDrafts): void {
    const text = JSON.stringify(drafts);
    writeFileAtomic(this.#path, this.#cipher?.encrypt(text) ?? text, { mode: 0o600 });
  }
}
