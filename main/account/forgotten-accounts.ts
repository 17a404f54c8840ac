// "Sign out and forget key" is for a computer that is given away: all that the account has here
// goes. That takes several steps, and is decided by the first: this list, outside all that is
// deleted, and readable without a keychain. What a killed process leaves, the next start ends.

import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { KeyStore } from "../connections/credential-store.ts";
import { isSafeId, readJson, writeJson } from "../lib/files.ts";
import { deleteVaultKeys } from "./kept-keys.ts";

const FILE = "forgotten-accounts.json";

export interface ForgottenAccountsOptions {
  profile: string;
  /** Holds the session and the vault keys. */
  credentials: KeyStore;
  /** Holds the keys of workspaces under a password. */
  workspaceKeys: KeyStore;
  /** The browser may keep something of every page that it showed. */
  forgetPages: () => void;
}

export class ForgottenAccounts {
  readonly #options: ForgottenAccountsOptions;
  /** Their keys are gone, so that nothing can begin to use the files again. */
  readonly #keyless = new Set<string>();

  constructor(options: ForgottenAccountsOptions) {
    this.#options = options;
  }

  /** From here on the account goes, whatever comes between. */
  begin(accountId: string): void {
    this.#write([...this.#read(), accountId]);
    this.#options.forgetPages();
  }

  isForgotten(accountId: string): boolean {
    return this.#read().includes(accountId);
  }

  async deleteKeys(): Promise<void> {
    const { credentials, workspaceKeys } = this.#options;
    const ids = this.#read();
    const isOnlyAccount = this.#folders().every((id) => ids.includes(id));
    for (const id of ids) {
      await deleteVaultKeys(credentials, id, { isOnlyAccount });
      await workspaceKeys.deleteUnder(`workspace.${id}.`);
      this.#keyless.add(id);
    }
  }

  /** The accounts whose files can go, once nobody has them open. */
  readyToDelete(): string[] {
    return [...this.#keyless];
  }

  deleteFiles(accountId: string): void {
    rmSync(join(this.#accounts, accountId), { recursive: true, force: true });
    this.#write(this.#read().filter((id) => id !== accountId));
    this.#keyless.delete(accountId);
  }

  get #accounts(): string {
    return join(this.#options.profile, "accounts");
  }

  #folders(): string[] {
    try {
      return readdirSync(this.#accounts);
    } catch {
      return [];
    }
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
