// Proves to the account server who is signing in: a consent in the browser ends in an ID
// token, which the server checks itself.

import { execFile } from "node:child_process";
import { hostname } from "node:os";
import { promisify } from "node:util";
import { authorizeViaLoopback, type ConsentHost } from "./oauth-consent.ts";

export const GOOGLE_IDENTITY_SCOPES = "openid email profile";
export const GOOGLE_IDENTITY_AUTH_URL = "https://accounts.google.com/o/oauth2/v2/auth";
export const GOOGLE_IDENTITY_TOKEN_URL = "https://oauth2.googleapis.com/token";

const EXCHANGE_TIMEOUT_MS = 20_000;

export interface IdentityGrant {
  idToken: string;
  email?: string;
}

export type GoogleSignIn = () => Promise<IdentityGrant>;

export interface GoogleIdentityOptions {
  host: ConsentHost;
  /** Another provider that speaks the same protocol, such as the local account server's. */
  authUrl?: string;
  tokenUrl?: string;
}

export interface IdentityClient {
  clientId: string;
  clientSecret: string;
  redirectUri: string;
}

export function createGoogleIdentitySignIn(
  clientId: string,
  clientSecret: string,
  { host, authUrl, tokenUrl }: GoogleIdentityOptions,
): GoogleSignIn {
  return () =>
    authorizeViaLoopback(
      {
        title: "Sign in with Google",
        authUrl: (redirectUri, state) =>
          buildIdentityAuthUrl(clientId, redirectUri, state, authUrl),
        exchange: (code, redirectUri) =>
          exchangeCodeForIdentity(code, { clientId, clientSecret, redirectUri }, tokenUrl),
      },
      { host },
    );
}

export function buildIdentityAuthUrl(
  clientId: string,
  redirectUri: string,
  state: string,
  authUrl = GOOGLE_IDENTITY_AUTH_URL,
): string {
  const query = new URLSearchParams({
    client_id: clientId,
    redirect_uri: redirectUri,
    response_type: "code",
    scope: GOOGLE_IDENTITY_SCOPES,
    prompt: "select_account",
    state,
  });
  return `${authUrl}?${query.toString()}`;
}

export async function exchangeCodeForIdentity(
  code: string,
  { clientId, clientSecret, redirectUri }: IdentityClient,
  tokenUrl = GOOGLE_IDENTITY_TOKEN_URL,
): Promise<IdentityGrant> {
  const answer = await fetch(tokenUrl, {
    method: "POST",
    signal: AbortSignal.timeout(EXCHANGE_TIMEOUT_MS),
    body: new URLSearchParams({
      code,
      client_id: clientId,
      client_secret: clientSecret,
      redirect_uri: redirectUri,
      grant_type: "authorization_code",
    }),
  });
  const body = await answer.text();
  if (!answer.ok) throw new Error(`Google token exchange failed (${answer.status}): ${body}`);

  const idToken = (JSON.parse(body) as { id_token?: unknown } | null)?.id_token;
  if (typeof idToken !== "string" || !idToken) {
    throw new Error("Google didn't return an identity token. Try again, or use your phone number.");
  }
  const email = unverifiedIdTokenEmail(idToken);
  return email === undefined ? { idToken } : { idToken, email };
}

/** For display only: the signature is checked by the account server, not here. */
export function unverifiedIdTokenEmail(idToken: string): string | undefined {
  try {
    const payload = Buffer.from(idToken.split(".")[1] ?? "", "base64url").toString("utf8");
    const email = (JSON.parse(payload) as { email?: unknown } | null)?.email;
    return typeof email === "string" ? email : undefined;
  } catch {
    return undefined;
  }
}

export interface ComputerNameOptions {
  platform?: NodeJS.Platform;
  systemName?: () => Promise<string>;
  hostName?: () => string;
}

/** The name this computer proposes for itself. */
export async function computerName({
  platform = process.platform,
  systemName = macComputerName,
  hostName = hostname,
}: ComputerNameOptions = {}): Promise<string> {
  const given = platform === "darwin" ? (await systemName().catch(() => "")).trim() : "";
  return (
    given ||
    hostName()
      .trim()
      .replace(/\.local$/i, "") ||
    "Desktop"
  );
}

async function macComputerName(): Promise<string> {
  const { stdout } = await promisify(execFile)("/usr/sbin/scutil", ["--get", "ComputerName"], {
    timeout: 2000,
  });
  return stdout;
}
