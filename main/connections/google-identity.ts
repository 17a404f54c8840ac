// Signs in to the account server with Google. This gives an ID token, which the server checks.

import { parseJson, recordOf, textOf } from "../../shared/json.ts";
import { exchangeGoogleCode, googleConsentUrl, type GoogleClient } from "./google-token.ts";
import { authorizeViaLoopback, type ConsentHost } from "./oauth-consent.ts";

const GOOGLE_IDENTITY_SCOPES = "openid email profile";

interface IdentityGrant {
  idToken: string;
  email?: string;
}

/** Returns the ID token. An account server without an outside provider needs the address. */
export type SignInAtProvider = (email?: string) => Promise<string>;

type IdentityClient = GoogleClient & { redirectUri: string };

export function createGoogleIdentitySignIn(
  clientId: string,
  clientSecret: string,
  host: ConsentHost,
): SignInAtProvider {
  return () =>
    authorizeViaLoopback(
      {
        title: "Sign in with Google",
        authUrl: (redirectUri, state) => buildIdentityAuthUrl(clientId, redirectUri, state),
        async exchange(code, redirectUri) {
          const client = { clientId, clientSecret, redirectUri };
          return (await exchangeCodeForIdentity(code, client)).idToken;
        },
      },
      { host },
    );
}

export function buildIdentityAuthUrl(clientId: string, redirectUri: string, state: string): string {
  const query = {
    client_id: clientId,
    redirect_uri: redirectUri,
    scope: GOOGLE_IDENTITY_SCOPES,
    prompt: "select_account",
    state,
  };
  return googleConsentUrl(query);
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
 * The e-mail address in the token, if the provider has confirmed it. The signature isn't checked here,
 * because the token has come from the provider itself.
 */
export function unverifiedIdTokenEmail(idToken: string): string | undefined {
  const payload = Buffer.from(idToken.split(".")[1] ?? "", "base64url").toString("utf8");
  const { email: named, email_verified: isVerified } = recordOf(parseJson(payload));
  const email = textOf(named).trim();
  // Some addresses have signs that no other one here may have, such as "ada&tom@home.example".
  return /^[^@\s]+@[^@\s]+$/.test(email) && isVerified !== false ? email : undefined;
}
