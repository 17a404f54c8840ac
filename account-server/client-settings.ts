// The environment variables that point the application at this server and its consent page.

import { CONSENT_PATH, LOCAL_CLIENT_SECRET, TOKEN_PATH } from "./consent.ts";
import { LOCAL_CLIENT_ID } from "./identity.ts";

export function clientSettings(url: string): Record<string, string> {
  return {
    ASSISTANT_SERVER_URL: url,
    GOOGLE_OAUTH_CLIENT_ID: LOCAL_CLIENT_ID,
    GOOGLE_OAUTH_CLIENT_SECRET: LOCAL_CLIENT_SECRET,
    GOOGLE_IDENTITY_AUTH_URL: url + CONSENT_PATH,
    GOOGLE_IDENTITY_TOKEN_URL: url + TOKEN_PATH,
  };
}

/** The same for an address that the user has typed. Undefined if it leads to another computer. */
export function localClientSettings(address: string): Record<string, string> | undefined {
  const url = URL.parse(address.includes("://") ? address : `http://${address}`);
  return url && ["127.0.0.1", "localhost"].includes(url.hostname)
    ? clientSettings(url.origin)
    : undefined;
}
