// Signing in to a remote tool server. The client library finds the sign-in page and exchanges the
// code for tokens. This stores them, and opens the browser if the user has asked for a connection.

import { randomUUID } from "node:crypto";
import type { OAuthClientProvider } from "@modelcontextprotocol/sdk/client/auth.js";
import type {
  OAuthClientInformationMixed,
  OAuthClientMetadata,
  OAuthTokens,
} from "@modelcontextprotocol/sdk/shared/auth.js";
import type { McpServerConfig } from "../../shared/connections.ts";
import type { CredentialStore } from "./credential-store.ts";
import { CONSENT_PAGES, type LandingPage } from "./landing-page.ts";
import { listenForRedirect } from "./redirect-listener.ts";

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

interface RemoteOAuthOptions {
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

/** Prepares the sign-in for one attempt to connect. */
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
    ? await waitForCode(portOf(stored.clientInformation), timeoutMs)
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

/** The server chooses the address. It must not be able to start programs or read files with it. */
function isWebPage(url: URL): boolean {
  const isLoopback = ["127.0.0.1", "localhost", "[::1]"].includes(url.hostname);
  return url.protocol === "https:" || (url.protocol === "http:" && isLoopback);
}

function portOf(client: OAuthClientInformationMixed | undefined): number | undefined {
  const [address] = (client && "redirect_uris" in client && client.redirect_uris) || [];
  return (address && Number(URL.parse(address)?.port)) || undefined;
}

async function waitForCode(wantedPort: number | undefined, timeoutMs: number) {
  const { promise: code, resolve, reject } = Promise.withResolvers<string>();
  // With a stored sign-in that is still valid, nobody waits for this code.
  code.catch(() => {});
  const { port, state, close } = await listenForRedirect(({ code: given = "", error }, show) => {
    show(error ? CONSENT_PAGES.failed : DONE);
    if (error) reject(new Error(`Sign-in failed: ${error}`));
    else resolve(given);
  }, wantedPort);
  const end = (reason: string) => {
    clearTimeout(timer);
    close();
    reject(new Error(reason));
  };
  const timer = setTimeout(() => end("Sign-in timed out"), timeoutMs).unref();
  return { port, state, code, end: () => end("Sign-in was cancelled") };
}

const DONE: LandingPage = {
  mark: "done",
  heading: "You're connected.",
  text: "You can close this window and return to Velmora.",
};
