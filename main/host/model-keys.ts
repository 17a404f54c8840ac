// The keys for the user's own model servers. They aren't in the settings, which the page and the
// assistant can read, but with the secrets of the connections. A key only counts for the address it
// was entered for, so that nobody else gets it when the address changes.

import type { ModelServer } from "../../shared/settings.ts";
import { sameOrigin, type TokenSource } from "../agent/account-auth.ts";
import type { CredentialStore } from "../connections/credential-store.ts";

type KeyedServer = Pick<ModelServer, "id" | "url">;

export class ModelKeys {
  readonly #credentials: CredentialStore;

  constructor(credentials: CredentialStore) {
    this.#credentials = credentials;
  }

  /** An empty text deletes the key. */
  async set({ id, url }: KeyedServer, text: string): Promise<void> {
    const key = text.trim();
    if (!key) return this.#credentials.delete(credentialId(id));
    // Other characters can't be sent in a header, and the error message would contain the key.
    if (!/^[\x21-\x7e]+$/.test(key)) {
      throw new Error("This is no key: keys have only plain letters, digits and signs.");
    }
    if (!sameOrigin(url, url)) throw new Error("Enter the server's address before its key.");
    await this.#credentials.set(credentialId(id), JSON.stringify({ url, key }));
  }

  async get({ id, url }: KeyedServer): Promise<string | undefined> {
    const stored = await this.#credentials.get(credentialId(id));
    if (!stored) return undefined;
    const entered = JSON.parse(stored) as { url: string; key: string };
    return sameOrigin(entered.url, url) ? entered.key : undefined;
  }

  /** The key in the same form as the account's token. It can't be renewed. */
  sourceFor(server: KeyedServer): TokenSource {
    return { token: () => this.get(server), refresh: async () => false };
  }
}

/** Copied settings have the same server ids. */
export async function copyModelKeys(
  from: CredentialStore,
  to: CredentialStore,
  servers: readonly ModelServer[],
): Promise<void> {
  const [old, copied] = [new ModelKeys(from), new ModelKeys(to)];
  for (const server of servers) {
    const key = await old.get(server);
    if (key) await copied.set(server, key);
  }
}

/** The ids of connections have no colon, so they are never the same as this. */
function credentialId(serverId: string): string {
  return `model-server:${serverId}`;
}
