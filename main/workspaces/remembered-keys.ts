// The keys of workspaces that open on this device without their password. They are stored only if
// the system's keychain can encrypt them.

import type { CredentialStore } from "../connections/credential-store.ts";
import { fromHex, toHex } from "../crypto/encodings.ts";

export class RememberedKeys {
  readonly #store: CredentialStore;
  readonly #home: string;
  readonly #keys = new Map<string, Uint8Array>();

  private constructor(store: CredentialStore, home: string) {
    this.#store = store;
    this.#home = home;
  }

  static async load(
    store: CredentialStore,
    home: string,
    workspaceIds: string[],
  ): Promise<RememberedKeys> {
    const remembered = new RememberedKeys(store, home);
    for (const id of workspaceIds) {
      const key = await store.get(remembered.#credentialId(id));
      if (key && /^[0-9a-f]{64}$/i.test(key)) remembered.#keys.set(id, fromHex(key));
    }
    return remembered;
  }

  get(workspaceId: string): Uint8Array | undefined {
    return this.#keys.get(workspaceId);
  }

  /** Without a keychain this does nothing, and the workspace asks for its password each time. */
  async remember(workspaceId: string, key: Uint8Array): Promise<void> {
    if (this.#store.encryptsAtRest?.() === false) return this.forget(workspaceId);
    await this.#store.set(this.#credentialId(workspaceId), toHex(key));
    this.#keys.set(workspaceId, key);
  }

  async forget(workspaceId: string): Promise<void> {
    this.#keys.delete(workspaceId);
    await this.#store.delete(this.#credentialId(workspaceId));
  }

  #credentialId(workspaceId: string): string {
    return `workspace.${this.#home}.${workspaceId}.key`;
  }
}
