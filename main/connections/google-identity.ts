// Signs in to the account server with Google. This gives an ID token, which the server checks.

import { parseJson, recordOf } from "../../shared/json.ts";
import { addressOf } from "../../shared/text.ts";
import { exchangeGoogleCode, googleConsentUrl, type GoogleClient } from "./google-token.ts";
import { authorizeViaLoopback, type ConsentHost } from "./oauth-consent.ts";

const GOOGLE_IDENTITY_SCOPES = "openid email profile";

interface IdentityGrant {
  idToken: string;
  email?: string;
}

export type GoogleSignIn = () => Promise<IdentityGrant>;

interface GoogleIdentityOptions {
  host: ConsentHost;
  /** The address of another provider with the same protocol, such as the local account server. */
  authUrl?: string;
  tokenUrl?: string;
}

type IdentityClient = GoogleClient & { redirectUri: string };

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
        exchange(code, redirectUri) {
          // Google's own codes begin like this. One could open a calendar, so nobody else may get it.
          if (tokenUrl && code.startsWith("4/"))
            throw new Error("This isn’t from the sign-in page.");
          return exchangeCodeForIdentity(code, { clientId, clientSecret, redirectUri }, tokenUrl);
        },
      },
      { host },
    );
}

export function buildIdentityAuthUrl(
  clientId: string,
  redirectUri: string,
  state: string,
  authUrl?: string,
): string {
  const query = {
    client_id: clientId,
    redirect_uri: redirectUri,
    scope: GOOGLE_IDENTITY_SCOPES,
    prompt: "select_account",
    state,
  };
  return googleConsentUrl(query, authUrl);
}

export async function exchangeCodeForIdentity(
  code: string,
  client: IdentityClient,
  tokenUrl?: string,
): Promise<IdentityGrant> {
  const { id_token: idToken } = await exchangeGoogleCode(code, client, { tokenUrl });
  if (typeof idToken !== "string" || !idToken) {
    throw new Error("Google didn't return an identity token. Try again, or use your phone number.");
  }
  const email = unverifiedIdTokenEmail(idToken);
  return email === undefined ? { idToken } : { idToken, email };
}

/**
 * The e-mail address in the token. The signature isn't checked here, because the token has come from
 * the provider itself.
 */
export function unverifiedIdTokenEmail(idToken: string): string | undefined {
  const payload = Buffer.from(idToken.split(".")[1] ?? "", "base64url").toString("utf8");
  return addressOf(recordOf(parseJson(payload)).email) ?? undefined;
}
