// "Sign out and forget key" is for a computer that is given away: all that the account has here
// goes. That takes several steps, and this list decides it with the first. It lies outside all that
// is deleted, and can be read without a keychain. If the process dies in between, the next start
// completes the work.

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
  /** Deletes what the browser has kept of the pages that it showed. */
  forgetPages: () => void;
}

export class ForgottenAccounts {
  readonly #options: ForgottenAccountsOptions;
  /** Accounts whose keys are gone, so that nothing can begin to use their files again. */
  readonly #keyless = new Set<string>();

  constructor(options: ForgottenAccountsOptions) {
    this.#options = options;
  }

  /** From here on the account goes, even if the process dies. */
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
