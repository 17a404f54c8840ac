// The settings of a workspace, or of the device while no workspace is open. The file is read each
// time, because several stores may write to it, and none must undo the others' changes.

import type { Settings } from "../../shared/settings.ts";
import { defaultSettings, sanitizeSettings } from "../../shared/settings-rules.ts";
import { SealedFile, type TextCipher } from "../crypto/sealed-file.ts";
import { setAside } from "../lib/files.ts";

type SettingsListener = (settings: Settings) => void;

export class SettingsStore {
  readonly #file: SealedFile;
  readonly #accountServerUrl: string;
  readonly #listeners = new Set<SettingsListener>();
  #closed = false;

  constructor(path: string, accountServerUrl: string, cipher?: TextCipher) {
    this.#file = new SealedFile(path, cipher);
    this.#accountServerUrl = accountServerUrl;
  }

  /** Whatever is missing or can't be read has its default. */
  get(): Settings {
    const defaults = defaultSettings(this.#accountServerUrl);
    try {
      return { ...defaults, ...this.#sanitize(this.#read()) };
    } catch {
      return defaults;
    }
  }

  /** Ignores invalid fields of the patch. */
  update(patch: unknown): Settings {
    if (this.#closed) throw new Error("The workspace of these settings is closed.");
    const settings = { ...this.get(), ...this.#sanitize(patch) };
    this.setDamagedAside();
    this.#file.write(JSON.stringify(settings, null, 2));
    for (const listener of [...this.#listeners]) listener(settings);
    return settings;
  }

  /**
   * After this, updates fail. The file may have another key by now, and a late update would replace
   * it as damaged.
   */
  close(): void {
    this.#closed = true;
  }

  /** Calls the listener after each update through this store. Returns the function that stops it. */
  onUpdate(listener: SettingsListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Returns whether the file was damaged. */
  setDamagedAside(): boolean {
    try {
      this.#read();
      return false;
    } catch {
      setAside(this.#file.path);
      return true;
    }
  }

  #sanitize(raw: unknown): Partial<Settings> {
    return sanitizeSettings(raw, this.#accountServerUrl);
  }

  #read(): unknown {
    return JSON.parse(this.#file.read() ?? "{}");
  }
}
