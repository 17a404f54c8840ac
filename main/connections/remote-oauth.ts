// Signing in to a remote tool server. The client library finds the server's sign-in page and
// exchanges codes for tokens. This file stores those, receives the redirect and opens the user's
// browser. The browser opens only while the user is waiting for a connection they asked for.

import { randomUUID } from "node:crypto";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import type { OAuthClientProvider } from "@modelcontextprotocol/sdk/client/auth.js";
import type {
  OAuthClientInformationMixed,
  OAuthClientMetadata,
  OAuthTokens,
} from "@modelcontextprotocol/sdk/shared/auth.js";
import type { McpServerConfig } from "../../shared/connections.ts";
import type { CredentialStore } from "./credential-store.ts";
import { CONSENT_PAGES, sendPage, type LandingPage } from "./landing-page.ts";

const SIGN_IN_TIMEOUT_MS = 5 * 60_000;

interface RemoteOAuthState {
  clientInformation?: OAuthClientInformationMixed;
  tokens?: OAuthTokens;
}

/** The server requires a sign-in, but the user isn't waiting for one. */
export class SignInNeeded extends Error {
  constructor() {
    super("This server wants you to sign in. Connect it again to open its sign-in page.");
  }
}

export interface RemoteOAuthProvider extends OAuthClientProvider {
  /** Whether the sign-in page may open. */
  readonly interactive: boolean;
  waitForAuthorizationCode(): Promise<string>;
  /** After this no page opens any more, and whoever is waiting for one gets an error. */
  endSignIn(): void;
  /** Tokens and other secrets that must never be shown. */
  secrets(): string[];
}

export interface RemoteOAuthOptions {
  openBrowser: (url: string) => void;
  /** If false, only a stored sign-in is used. */
  interactive: boolean;
  timeoutMs?: number;
}

export type OAuthProviderFactory = (
  config: McpServerConfig,
  credentials: CredentialStore,
  interactive: boolean,
) => Promise<RemoteOAuthProvider>;

export function oauthCredentialId(connectionId: string): string {
  return `${connectionId}:oauth`;
}

/**
 * Prepares the sign-in for one connection attempt. Resolves when the address for the redirect is
 * ready.
 */
export async function createRemoteOAuthProvider(
  config: McpServerConfig,
  credentials: CredentialStore,
  options: RemoteOAuthOptions,
): Promise<RemoteOAuthProvider> {
  const { openBrowser, timeoutMs = SIGN_IN_TIMEOUT_MS } = options;
  const credentialId = oauthCredentialId(config.id);
  const stored = JSON.parse((await credentials.get(credentialId)) || "{}") as RemoteOAuthState;
  const save = () => credentials.set(credentialId, JSON.stringify(stored));
  const listener = options.interactive
    ? await waitForRedirect(portOf(stored.clientInformation), timeoutMs)
    : undefined;
  // Many servers accept only exactly the address that was registered, including its port.
  if (listener && portOf(stored.clientInformation) !== listener.port) {
    delete stored.clientInformation;
  }
  const redirectUrl = `http://127.0.0.1:${listener?.port ?? portOf(stored.clientInformation) ?? 0}`;
  let interactive = options.interactive;
  let verifier: string | undefined;

  return {
    get interactive() {
      return interactive;
    },
    redirectUrl,
    clientMetadata: clientMetadata(redirectUrl),
    state: () => listener?.state ?? randomUUID(),
    clientInformation() {
      if (!stored.clientInformation && !interactive) throw new SignInNeeded();
      return stored.clientInformation;
    },
    async saveClientInformation(information) {
      stored.clientInformation = information;
      await save();
    },
    tokens: () => stored.tokens,
    async saveTokens(tokens) {
      stored.tokens = tokens;
      await save();
    },
    saveCodeVerifier: (value) => void (verifier = value),
    codeVerifier() {
      if (!verifier) throw new Error("No PKCE code verifier saved");
      return verifier;
    },
    async invalidateCredentials(scope) {
      if (scope === "verifier") verifier = undefined;
      if (scope === "tokens" || scope === "all") delete stored.tokens;
      if (scope === "client" || scope === "all") delete stored.clientInformation;
      if (scope !== "verifier" && scope !== "discovery") await save();
    },
    redirectToAuthorization(url) {
      if (!interactive) throw new SignInNeeded();
      if (!isWebPage(url)) {
        throw new Error(`The server's sign-in page is not a safe web address: ${url.origin}`);
      }
      openBrowser(url.href);
    },
    waitForAuthorizationCode: () => listener?.code ?? Promise.reject(new SignInNeeded()),
    endSignIn() {
      interactive = false;
      listener?.end();
    },
    secrets: () =>
      [stored.tokens?.access_token, stored.tokens?.refresh_token].filter(
        (text) => text !== undefined,
      ),
  };
}

function clientMetadata(redirectUrl: string): OAuthClientMetadata {
  return {
    client_name: "Velmora",
    redirect_uris: [redirectUrl],
    grant_types: ["authorization_code", "refresh_token"],
    response_types: ["code"],
    token_endpoint_auth_method: "none",
  };
}

/** The server chooses the address, so it must not be able to start programs or read files. */
function isWebPage(url: URL): boolean {
  const isLoopback = ["127.0.0.1", "localhost", "[::1]"].includes(url.hostname);
  return url.protocol === "https:" || (url.protocol === "http:" && isLoopback);
}

function portOf(client: OAuthClientInformationMixed | undefined): number | undefined {
  const [address] = (client && "redirect_uris" in client && client.redirect_uris) || [];
  return (address && Number(URL.parse(address)?.port)) || undefined;
}

interface RedirectListener {
  port: number;
  state: string;
  code: Promise<string>;
  end(): void;
}

async function waitForRedirect(
  wantedPort: number | undefined,
  timeoutMs: number,
): Promise<RedirectListener> {
  const state = randomUUID();
  const { promise: code, resolve, reject } = Promise.withResolvers<string>();
  // If the stored sign-in is still valid, nobody waits for this code, and then its failure is no
  // error.
  code.catch(() => {});

  const server = createServer((request, response) => {
    const query = new URLSearchParams(request.url?.split("?")[1]);
    const [given, error] = [query.get("code"), query.get("error")];
    if (!given && !error) return void response.writeHead(204, { connection: "close" }).end();
    // This belongs to an earlier attempt, or a page is guessing. The real answer may still come.
    if (query.get("state") !== state) return sendPage(response, 400, CONSENT_PAGES.stale);
    if (error) {
      sendPage(response, 200, CONSENT_PAGES.failed);
      finish(() => reject(new Error(`Sign-in failed: ${error}`)));
    } else {
      sendPage(response, 200, DONE);
      finish(() => resolve(given!));
    }
  });
  const finish = (settle: () => void) => {
    clearTimeout(timer);
    server.close();
    settle();
  };
  const timer = setTimeout(
    () => finish(() => reject(new Error("Sign-in timed out"))),
    timeoutMs,
  ).unref();

  const port = await listen(server, wantedPort).catch(() => listen(server, 0));
  server.on("error", (error) => finish(() => reject(error)));
  server.unref();
  return { port, state, code, end: () => finish(() => reject(new Error("Sign-in was cancelled"))) };
}

const DONE: LandingPage = {
  mark: "done",
  heading: "You're connected.",
  text: "You can close this window and return to Velmora.",
};

function listen(server: Server, port = 0): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", () => {
      server.off("error", reject);
      resolve((server.address() as AddressInfo).port);
    });
  });
}
