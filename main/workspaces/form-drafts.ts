// What was typed into forms and not saved when the window closed.

import { join } from "node:path";
import { recordOf } from "../../shared/json.ts";
import { SealedFile, type TextCipher } from "../crypto/sealed-file.ts";

export const DRAFTS_FILE = "drafts.json";

type FormDrafts = Record<string, unknown>;

export class FormDraftStore {
  readonly #file: SealedFile;

  constructor(folder: string, cipher?: TextCipher) {
    this.#file = new SealedFile(join(folder, DRAFTS_FILE), cipher);
  }

  get(): FormDrafts {
    try {
      return recordOf(JSON.parse(this.#file.read() ?? "{}"));
    } catch {
      // Damaged drafts must not keep the screen from opening.
      return {};
    }
  }

  replaceAll(drafts: FormDrafts): void {
    this.#file.write(JSON.stringify(drafts));
  }
}
