// The real account server, running in this process with its own folder. People sign in through its
// consent page.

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
import {
  buildIdentityAuthUrl,
  exchangeCodeForIdentity,
} from "../../main/connections/google-identity.ts";
import { generateDeviceKeyPair } from "../../main/crypto/keys.ts";
import { AccountClient, type SignInResult } from "../../main/sync/client/account-client.ts";
import { SyncTransport } from "../../main/sync/client/transport.ts";

export interface TestServer extends AccountServer {
  /** The environment variables that make the application use this server. */
  settings: Record<string, string>;
  /** An ID token for this address, as the consent page issues it. */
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

export async function startTestServer(
  options: Partial<AccountServerOptions> = {},
): Promise<TestServer> {
  const dataDir = options.dataDir ?? mkdtempSync(join(tmpdir(), "account-server-"));
  const failures = new Set<{
    matches: (line: string, device?: string) => boolean;
    fault: Fault;
    left: number;
  }>();
  const server = await startAccountServer({
    port: 0,
    fault(line, device) {
      const failure = [...failures].find(({ matches }) => matches(line, device));
      if (failure && --failure.left <= 0) failures.delete(failure);
      return failure?.fault;
    },
    ...options,
    dataDir,
  });

  const identityOf = async (email: string) => {
    const code = await consentCode(server.url, email);
    const { GOOGLE_OAUTH_CLIENT_ID, GOOGLE_OAUTH_CLIENT_SECRET, GOOGLE_IDENTITY_TOKEN_URL } =
      clientSettings(server.url);
    const client = {
      clientId: GOOGLE_OAUTH_CLIENT_ID!,
      clientSecret: GOOGLE_OAUTH_CLIENT_SECRET!,
      redirectUri: REDIRECT,
    };
    return (await exchangeCodeForIdentity(code, client, GOOGLE_IDENTITY_TOKEN_URL)).idToken;
  };

  return {
    ...server,
    settings: clientSettings(server.url),
    identityOf,
    fail(route, fault, { times = 1, device } = {}) {
      const matches = (line: string, from?: string) =>
        (typeof route === "string" ? line === route : route.test(line)) &&
        (!device || device === from);
      const failure = { matches, fault, left: times };
      failures.add(failure);
      return () => void failures.delete(failure);
    },
    async signIn(email, { installId = randomUUID(), deviceName = "Test device" } = {}) {
      const session = await new AccountClient(server.url).signInWithGoogle({
        idToken: await identityOf(email),
        deviceName,
        devicePublicKey: generateDeviceKeyPair().publicKey,
        installId,
      });
      return { session, transport: new SyncTransport({ baseUrl: server.url, tokens: session }) };
    },
    async close() {
      await server.close();
      if (!options.dataDir) rmSync(dataDir, { recursive: true });
    },
  };
}

const REDIRECT = "http://127.0.0.1:9";

/** Fills in the consent page and takes the code from the redirect. */
async function consentCode(url: string, email: string): Promise<string> {
  const { GOOGLE_OAUTH_CLIENT_ID, GOOGLE_IDENTITY_AUTH_URL } = clientSettings(url);
  const address = buildIdentityAuthUrl(
    GOOGLE_OAUTH_CLIENT_ID!,
    REDIRECT,
    "state",
    GOOGLE_IDENTITY_AUTH_URL,
  );
  const page = await (await fetch(address)).text();
  const answer = await fetch(address, {
    method: "POST",
    body: new URLSearchParams({ page: /name="page" value="([^"]+)"/.exec(page)![1]!, email }),
    redirect: "manual",
  });
  return new URL(answer.headers.get("location")!).searchParams.get("code")!;
}
