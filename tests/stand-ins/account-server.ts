// The real account server, running in this process with its own folder.

import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { clientSettings } from "../../account-server/client-settings.ts";
import {
  startAccountServer,
  type AccountServer,
  type AccountServerOptions,
  type Fault,
} from "../../account-server/server.ts";
import { generateDeviceKeyPair } from "../../main/crypto/keys.ts";
import { AccountClient, type SignInResult } from "../../main/sync/client/account-client.ts";
import { SyncTransport } from "../../main/sync/client/transport.ts";

/**
 * `fail` and the `fault` callback of the server share one set of failures, so a test can change
 * the server's behaviour while it runs.
 */
export interface TestServer extends AccountServer {
  /** The environment variables that make the application use this server. */
  settings: Record<string, string>;
  /** An ID token for this address. */
  identityOf(email: string): Promise<string>;
  /** Signs in a new device of this person. */
  signIn(email: string, device?: { installId?: string; deviceName?: string }): Promise<TestDevice>;
  /**
   * Makes the next requests fail whose method and path match, such as "POST /v1/sync/changes".
   * Returns the function that ends this.
   */
  fail(
    route: string | RegExp,
    fault: Fault,
    more?: { times?: number; device?: string },
  ): () => void;
}

export interface TestDevice {
  session: SignInResult;
  transport: SyncTransport;
}

/**
 * Without a `dataDir`, the server gets a new temporary folder, which `close` deletes. A given
 * folder stays, so that a test can start another server on the same data.
 */
export async function startTestServer(
  options: Partial<AccountServerOptions> = {},
): Promise<TestServer> {
  const dataDir = options.dataDir ?? mkdtempSync(join(tmpdir(), "account-server-"));
  const failures = new Set<{
    matches: (line: string, device?: string) => boolean;
    fault: Fault;
    left: number;
  }>();
  // The order of the fields matters. The port and `fault` come before the options, so a caller can
  // replace them, and with a `fault` of its own `fail` no longer has any effect. `dataDir` comes
  // last, because an undefined one in the options would otherwise win.
  const server = await startAccountServer({
    port: 0,
    fault(line, device) {
      // If several failures match, the one added first counts, and the others keep their number.
      // With `times: 2`, the first match lowers `left` to 1, the second to 0; that removes the
      // entry, but its fault is still returned for this request.
      const failure = [...failures].find(({ matches }) => matches(line, device));
      if (failure && --failure.left <= 0) failures.delete(failure);
      return failure?.fault;
    },
    ...options,
    dataDir,
  });

  const identityOf = (email: string) => new AccountClient(server.url).identityOf(email);

  return {
    ...server,
    settings: clientSettings(server.url),
    identityOf,
    fail(route, fault, { times = 1, device } = {}) {
      // A string must equal the whole line, while a RegExp may match a part of it. Without
      // `device`, requests from all devices match.
      const matches = (line: string, from?: string) =>
        (typeof route === "string" ? line === route : route.test(line)) &&
        (!device || device === from);
      const failure = { matches, fault, left: times };
      failures.add(failure);
      return () => void failures.delete(failure);
    },
    // A random `installId` is used unless the caller gives one, so a test that needs the same
    // installation twice must pass it. The private key isn't kept: only the public one goes to the
    // server.
    async signIn(email, { installId = randomUUID(), deviceName = "Test device" } = {}) {
      const session = await new AccountClient(server.url).signInWithGoogle({
        idToken: await identityOf(email),
        deviceName,
        devicePublicKey: generateDeviceKeyPair().publicKey,
        installId,
      });
      return { session, transport: new SyncTransport({ baseUrl: server.url, tokens: session }) };
    },
    // This replaces the `close` that the spread above copied. The server has to end first, since
    // its files lie in the folder that is deleted next.
    async close() {
      await server.close();
      if (!options.dataDir) rmSync(dataDir, { recursive: true });
    },
  };
}
