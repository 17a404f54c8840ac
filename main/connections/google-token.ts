// The last step of every sign-in with Google: exchanges the code from the redirect for tokens.

export const GOOGLE_AUTH_URL = "https://accounts.google.com/o/oauth2/v2/auth";
export const GOOGLE_TOKEN_URL = "https://oauth2.googleapis.com/token";

export const TOKEN_TIMEOUT_MS = 20_000;

export interface GoogleClient {
  clientId: string;
  clientSecret: string;
}

export async function exchangeGoogleCode(
  code: string,
  client: GoogleClient & { redirectUri: string },
  { tokenUrl = GOOGLE_TOKEN_URL, fetch: send = fetch } = {},
): Promise<Record<string, unknown>> {
  const answer = await send(tokenUrl, {
    method: "POST",
    signal: AbortSignal.timeout(TOKEN_TIMEOUT_MS),
    body: new URLSearchParams({
      code,
      client_id: client.clientId,
      client_secret: client.clientSecret,
      redirect_uri: client.redirectUri,
      grant_type: "authorization_code",
    }),
  });
  const body = await answer.text();
  if (!answer.ok) throw new Error(`Google token exchange failed (${answer.status}): ${body}`);
  return (JSON.parse(body) ?? {}) as Record<string, unknown>;
}
