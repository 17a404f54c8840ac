// Every sign-in with Google sends the user to a page of Google, and then exchanges the code from the
// redirect for tokens.

import { parseJson, recordOf } from "../../shared/json.ts";

const GOOGLE_AUTH_URL = "https://accounts.google.com/o/oauth2/v2/auth";
const GOOGLE_TOKEN_URL = "https://oauth2.googleapis.com/token";

/**
 * The signal also covers reading the body, so an answer that stalls halfway fails too.
 */
const TOKEN_TIMEOUT_MS = 20_000;

export interface GoogleClient {
  clientId: string;
  clientSecret: string;
}

interface GoogleTokenOptions {
  tokenUrl?: string;
  fetch?: typeof fetch;
}

/**
 * The caller's query comes last and may hold more than the named fields, such as the `access_type`
 * of the calendar sign-in.
 */
export function googleConsentUrl(
  query: Record<"client_id" | "redirect_uri" | "scope" | "prompt" | "state", string>,
  authUrl = GOOGLE_AUTH_URL,
): string {
  return `${authUrl}?${new URLSearchParams({ response_type: "code", ...query }).toString()}`;
}

/**
 * `redirectUri` must be the one from the consent page, or Google refuses the code. Callers have to
 * check for the token they need, as a successful answer may lack it.
 */
export async function exchangeGoogleCode(
  code: string,
  { redirectUri, ...client }: GoogleClient & { redirectUri: string },
  options?: GoogleTokenOptions,
): Promise<Record<string, unknown>> {
  const grant = { grant_type: "authorization_code", code, redirect_uri: redirectUri };
  const answer = await requestGoogleTokens(client, grant, options);
  const body = await answer.text();
  if (!answer.ok) throw new Error(`Google token exchange failed (${answer.status}): ${body}`);
  return recordOf(parseJson(body));
}

/**
 * Returns refusals as well, because a renewal has to read the error to tell whether the sign-in
 * has ended.
 */
export function requestGoogleTokens(
  { clientId, clientSecret }: GoogleClient,
  grant: Record<string, string>,
  { tokenUrl = GOOGLE_TOKEN_URL, fetch: send = fetch }: GoogleTokenOptions = {},
): Promise<Response> {
  return send(tokenUrl, {
    method: "POST",
    signal: AbortSignal.timeout(TOKEN_TIMEOUT_MS),
    body: new URLSearchParams({ client_id: clientId, client_secret: clientSecret, ...grant }),
  });
}
