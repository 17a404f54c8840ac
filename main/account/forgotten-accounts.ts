// "Sign out and forget key" deletes everything that the account has on this computer. The first
// step adds the account to this list, so that the next start completes what was interrupted. The
// list isn't deleted with the account, and needs no keychain.

import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { KeyStore } from "../connections/credential-store.ts";
import { isSafeId, readJson, writeJson } from "../lib/files.ts";
import { deleteVaultKeys } from "./kept-keys.ts";

const FILE = "forgotten-accounts.json";

export interface ForgottenAccountsOptions {
  profile: string;
  /** Contains the session and the vault keys. */
  credentials: KeyStore;
  workspaceKeys: KeyStore;
  /** Deletes what the browser has stored of the pages. */
  forgetPages: () => void;
}

export class ForgottenAccounts {
  readonly #options: ForgottenAccountsOptions;
  /** Accounts whose keys are deleted. From then on, nobody can open their files again. */
  readonly #keyless = new Set<string>();

  constructor(options: ForgottenAccountsOptions) {
    this.#options = options;
  }

  /** After this, the account will be deleted even if the process ends. */
  begin(home: string): void {
    this.#write([...this.#read(), home]);
    this.#options.forgetPages();
  }

  async deleteKeys(): Promise<void> {
    const { credentials, workspaceKeys } = this.#options;
    const ids = this.#read();
    // Damaged files were set aside with the keys in them, and earlier versions left whole workspaces.
    const isAll = ids.length > 0 && this.folders().length === 0;
    const aside = isAll ? readdirSync(this.#options.profile) : [];
    for (const name of aside.filter((one) => /\.unreadable-|^workspaces(\.json|$)/.test(one)))
      rmSync(join(this.#options.profile, name), { recursive: true, force: true });
    // Earlier versions could leave an account's key under several names.
    if (isAll) {
      await credentials.deleteUnder("account.");
      await workspaceKeys.deleteUnder("workspace.");
    }
    for (const id of ids) {
      await deleteVaultKeys(credentials, id);
      await workspaceKeys.deleteUnder(`workspace.${id}.`);
      this.#keyless.add(id);
    }
  }

  /** The accounts whose files can be deleted as soon as nobody has them open. */
  readyToDelete(): string[] {
    return [...this.#keyless];
  }

  deleteFiles(home: string): void {
    rmSync(join(this.#accounts, home), { recursive: true, force: true });
    this.#write(this.#read().filter((id) => id !== home));
    this.#keyless.delete(home);
  }

  /** All other accounts that have files here, whatever the server or the keychain says. */
  folders(): string[] {
    const ids = this.#read();
    try {
      return readdirSync(this.#accounts).filter((id) => !ids.includes(id));
    } catch {
      return [];
    }
  }

  get #accounts(): string {
    return join(this.#options.profile, "accounts");
  }

  #read(): string[] {
    const ids = readJson(join(this.#options.profile, FILE));
    return Array.isArray(ids) ? ids.filter(isSafeId) : [];
  }

  #write(ids: string[]): void {
    const file = join(this.#options.profile, FILE);
    if (ids.length > 0) writeJson(file, [...new Set(ids)]);
    else rmSync(file, { force: true });
  }
}
