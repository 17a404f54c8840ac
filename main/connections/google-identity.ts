// Proves to the account server who is signing in: a consent in the browser ends in an ID
// token, which the server checks itself.

import {
  exchangeGoogleCode,
  GOOGLE_AUTH_URL,
  GOOGLE_TOKEN_URL,
  type GoogleClient,
} from "./google-token.ts";
import { authorizeViaLoopback, type ConsentHost } from "./oauth-consent.ts";

const GOOGLE_IDENTITY_SCOPES = "openid email profile";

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

export type IdentityClient = GoogleClient & { redirectUri: string };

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
  authUrl = GOOGLE_AUTH_URL,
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
  client: IdentityClient,
  tokenUrl = GOOGLE_TOKEN_URL,
): Promise<IdentityGrant> {
  const { id_token: idToken } = await exchangeGoogleCode(code, client, { tokenUrl });
  if (typeof idToken !== "string" || !idToken) {
    throw new Error("Google didn't return an identity token. Try again, or use your phone number.");
  }
  const email = unverifiedIdTokenEmail(idToken);
  return email === undefined ? { idToken } : { idToken, email };
}

/** For display only: the signature is checked by the account server, not here. */
function unverifiedIdTokenEmail(idToken: string): string | undefined {
  try {
    const payload = Buffer.from(idToken.split(".")[1] ?? "", "base64url").toString("utf8");
    const email = (JSON.parse(payload) as { email?: unknown } | null)?.email;
    return typeof email === "string" ? email : undefined;
  } catch {
    return undefined;
  }
}
