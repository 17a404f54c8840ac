// The settings file of a workspace, or of the device while no workspace is open. It is
// read afresh each time: several stores may write the same file, and none may undo the
// others' fields.

import { readFileSync } from "node:fs";
import type { Settings } from "../../shared/settings.ts";
import { defaultSettings, sanitizeSettings } from "../../shared/settings-rules.ts";
import { readIfThere, setAside, writeFileAtomic } from "../lib/files.ts";

/** Seals the whole text of a protected workspace's file. */
export interface TextCipher {
  encrypt(text: string): string;
  decrypt(text: string): string;
}

export type SettingsListener = (settings: Settings) => void;

export class SettingsStore {
  readonly #path: string;
  readonly #cipher: TextCipher | undefined;
  readonly #accountServerUrl: string;
  readonly #listeners = new Set<SettingsListener>();
  #closed = false;

  constructor(path: string, accountServerUrl: string, cipher?: TextCipher) {
    this.#path = path;
    this.#cipher = cipher;
    this.#accountServerUrl = accountServerUrl;
  }

  /** Never fails: what cannot be read is the default. */
  get(): Settings {
    const defaults = defaultSettings(this.#accountServerUrl);
    try {
      return { ...defaults, ...this.#sanitize(this.#read()) };
    } catch {
      return defaults;
    }
  }

  /** Invalid fields of the patch are left out; the others replace theirs whole. */
  update(patch: unknown): Settings {
    if (this.#closed) throw new Error("The workspace of these settings is closed.");
    const settings = { ...this.get(), ...this.#sanitize(patch) };
    this.setDamagedAside();
    const text = JSON.stringify(settings, null, 2);
    writeFileAtomic(this.#path, this.#cipher?.encrypt(text) ?? text);
    for (const listener of [...this.#listeners]) listener(settings);
    return settings;
  }

  /**
   * From here on nothing is written. The file may be under another key by now, and somebody who
   * finishes late would take it for unreadable and replace it.
   */
  close(): void {
    this.#closed = true;
  }

  /** Hears every update made through this store; returns the way to stop. */
  onUpdate(listener: SettingsListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  #sanitize(raw: unknown): Partial<Settings> {
    return sanitizeSettings(raw, this.#accountServerUrl);
  }

  #read(): unknown {
    const text = readFileSync(this.#path, "utf8");
    return JSON.parse(this.#cipher?.decrypt(text) ?? text);
  }

  /** Sets a damaged file aside; true when there was one. */
  setDamagedAside(): boolean {
    if (!readIfThere(this.#path)) return false;
    try {
      this.#read();
      return false;
    } catch {
      setAside(this.#path);
      return true;
    }
  }
}
