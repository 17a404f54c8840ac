// The keys that the user's own model servers ask for. A key is a secret like those of the
// connections and is kept with them: it never enters the settings, which the page, the
// assistant and a copied workspace get to see. It counts only for the address it was entered
// for, so that a changed address doesn't hand it to somebody else.

import type { ModelServer } from "../../shared/settings.ts";
import { sameOrigin, type TokenSource } from "../agent/account-auth.ts";
import type { CredentialStore } from "../connections/credential-store.ts";

type KeyedServer = Pick<ModelServer, "id" | "url">;

export class ModelKeys {
  readonly #credentials: CredentialStore;

  constructor(credentials: CredentialStore) {
    this.#credentials = credentials;
  }

  /** Keeps a key. An empty one removes the key that is kept. */
  async set({ id, url }: KeyedServer, text: string): Promise<void> {
    const key = text.trim();
    if (!key) return this.#credentials.delete(credentialId(id));
    // A header takes no other characters, and the failure to send it would show the key.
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

/** Copies the keys by server id, since copied settings have the same ids. */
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

/** The colon keeps this apart from the id of any connection. */
function credentialId(serverId: string): string {
  return `model-server:${serverId}`;
}
