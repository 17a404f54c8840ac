// The settings of a workspace, or of the device while no workspace is open. The file is read once.
// If that fails, there are no settings: with the defaults, the account server would read the chat.

import { Listeners } from "../../shared/listeners.ts";
import { sameServer } from "../../shared/server-address.ts";
import type { ModelServer, Settings } from "../../shared/settings.ts";
import { ACCOUNT_SERVER, defaultSettings, sanitizeSettings } from "../../shared/settings-rules.ts";
import { SealedFile, type TextCipher } from "../crypto/sealed-file.ts";
import { setAside } from "../lib/files.ts";

export class SettingsStore {
  readonly #file: SealedFile;
  readonly #accountServerUrl: string;
  readonly #listeners = new Listeners<[settings: Settings]>();
  /** Calls the listener after each update through this store. */
  readonly onUpdate = this.#listeners.add;
  #stored: unknown;
  #closed = false;
  /** The file was damaged. It has been kept under another name. */
  wasDamaged = false;

  constructor(path: string, accountServerUrl: string, cipher?: TextCipher) {
    this.#file = new SealedFile(path, cipher);
    this.#accountServerUrl = accountServerUrl;
  }

  /** Whatever is missing or damaged has its default. */
  get(): Settings {
    this.#stored ??= this.#read();
    return { ...defaultSettings(this.#accountServerUrl), ...this.#sanitize(this.#stored) };
  }

  /** Ignores invalid fields of the patch. */
  update(patch: unknown): Settings {
    if (this.#closed) throw new Error("The workspace of these settings is closed.");
    const settings = { ...this.get(), ...this.#sanitize(patch) };
    this.#file.write(this.text(settings));
    this.#stored = settings;
    this.#listeners.call(settings);
    return settings;
  }

  /** For the file, and for the settings of another workspace. */
  text(settings = this.get()): string {
    const isAccounts = ({ url }: ModelServer) => sameServer(url, this.#accountServerUrl);
    const servers = settings.servers.map((server) =>
      isAccounts(server) ? { ...server, url: ACCOUNT_SERVER } : server,
    );
    return JSON.stringify({ ...settings, servers }, null, 2);
  }

  /**
   * After this, updates fail. The file may have another key by now, and a late update would replace
   * it as damaged.
   */
  close(): void {
    this.#closed = true;
  }

  #sanitize(raw: unknown): Partial<Settings> {
    return sanitizeSettings(raw, this.#accountServerUrl);
  }

  #read(): unknown {
    try {
      return JSON.parse(this.#file.read() ?? "{}");
    } catch (error) {
      // A file that can't be read now isn't damaged.
      if ((error as NodeJS.ErrnoException).syscall) throw error;
      setAside(this.#file.path);
      this.wasDamaged = true;
      return {};
    }
  }
}
