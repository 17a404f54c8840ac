// Access to the user's Google calendars. The user agrees once, which gives a refresh token, and that
// gives short-lived access tokens. When Google ends the access, the refresh token is deleted, so the
// next connection asks the user again.

import { parseJson, recordOf } from "../../shared/json.ts";
import { systemClock, type Clock } from "../lib/clock.ts";
import { PluginError } from "../lib/errors.ts";
import type { CredentialStore } from "./credential-store.ts";
import {
  exchangeGoogleCode,
  googleConsentUrl,
  requestGoogleTokens,
  type GoogleClient,
} from "./google-token.ts";
import { authorizeViaLoopback, type ConsentHost } from "./oauth-consent.ts";

export const GOOGLE_CALENDAR_SCOPE = "https://www.googleapis.com/auth/calendar";
export const GOOGLE_CALENDAR_ID = "google-calendar";
const EXPIRY_SKEW_MS = 60_000;

const DEFAULT_LIFE_SECONDS = 3600;
const RECONNECT =
  "Google Calendar needs to be connected again — this computer's authorization is no longer valid.";

/** Google no longer accepts the sign-in. The user has to sign in again. */
export class GrantEnded extends PluginError {}

interface GoogleTokenSet {
  access_token: string;
  refresh_token?: string;
  scope: string;
  token_type: string;
  /** When the token expires, in epoch milliseconds. */
  expiry_date: number;
}

export interface GoogleCalendarOAuth extends GoogleClient {
  /** Asks for the user's consent in their browser. */
  authorize(): Promise<GoogleTokenSet>;
  /** Replaces the network in tests. */
  fetch?: typeof fetch;
}

interface GoogleCalendarOAuthOptions {
  host: ConsentHost;
  authUrl?: string;
  fetch?: typeof fetch;
}

export function createGoogleCalendarOAuth(
  clientId: string,
  clientSecret: string,
  { host, authUrl, fetch: send }: GoogleCalendarOAuthOptions,
): GoogleCalendarOAuth {
  const client = { clientId, clientSecret };
  return {
    ...client,
    fetch: send,
    authorize: () =>
      authorizeViaLoopback(
        {
          title: "Connect Google Calendar",
          authUrl: (redirectUri, state) => {
            const query = {
              client_id: clientId,
              redirect_uri: redirectUri,
              scope: GOOGLE_CALENDAR_SCOPE,
              access_type: "offline",
              prompt: "select_account consent",
              state,
            };
            return googleConsentUrl(query, authUrl);
          },
          exchange: (code, redirectUri) =>
            exchangeCodeForTokens(code, { ...client, redirectUri }, { fetch: send }),
        },
        { host },
      ),
  };
}

export async function exchangeCodeForTokens(
  code: string,
  client: GoogleClient & { redirectUri: string },
  { fetch: send, now = systemClock }: { fetch?: typeof fetch; now?: Clock } = {},
): Promise<GoogleTokenSet> {
  const answer = await exchangeGoogleCode(code, client, { fetch: send });
  const { access_token, refresh_token, scope, token_type } = answer as Partial<GoogleTokenSet>;
  if (!access_token) throw new Error("Google token exchange returned no access_token");
  return {
    access_token,
    ...(refresh_token && { refresh_token }),
    scope: scope ?? GOOGLE_CALENDAR_SCOPE,
    token_type: token_type ?? "Bearer",
    expiry_date: now() + lifeMs(answer),
  };
}

function lifeMs({ expires_in }: Record<string, unknown>): number {
  return (Number(expires_in) || DEFAULT_LIFE_SECONDS) * 1000;
}

/** The id under which a connection's refresh token is stored. */
export function googleRefreshKey(connectionId = GOOGLE_CALENDAR_ID): string {
  return `${connectionId}.refresh`;
}

export interface GoogleTokens {
  accessToken(): Promise<string>;
  /** Call this when Google has refused the last token. */
  invalidate?(): void;
}

interface TokenSourceOptions {
  client: GoogleClient;
  refreshToken: string;
  store: CredentialStore;
  /** The id of the stored refresh token. */
  key: string;
  /** The token that the user's consent has just given. */
  initial?: { accessToken: string; expiresAt: number };
  fetch?: typeof fetch;
  now?: Clock;
}

export class DesktopGoogleTokenSource implements GoogleTokens {
  readonly #options: TokenSourceOptions;
  #cached: { accessToken: string; expiresAt: number } | undefined;

  constructor(options: TokenSourceOptions) {
    this.#options = options;
    this.#cached = options.initial;
  }

  async accessToken(): Promise<string> {
    const { client, refreshToken, fetch: send, now = systemClock } = this.#options;
    if (this.#cached && now() < this.#cached.expiresAt - EXPIRY_SKEW_MS) {
      return this.#cached.accessToken;
    }
    const grant = { grant_type: "refresh_token", refresh_token: refreshToken };
    const response = await requestGoogleTokens(client, grant, { fetch: send });
    const text = await response.text();
    const answer = recordOf(parseJson(text));
    if (!response.ok || typeof answer.access_token !== "string") {
      if (answer.error === "invalid_grant" || answer.error === "unauthorized_client") {
        await this.#forgetGrant();
        throw new GrantEnded(RECONNECT);
      }
      const { error_description: description, error } = answer as Record<string, string>;
      const detail = description ?? error ?? text.slice(0, 200);
      throw new Error(`Google token refresh failed (${response.status}): ${detail}`);
    }
    this.#cached = { accessToken: answer.access_token, expiresAt: now() + lifeMs(answer) };
    return answer.access_token;
  }

  invalidate(): void {
    this.#cached = undefined;
  }

  /** Deletes the refresh token, unless the user has signed in again since. */
  async #forgetGrant(): Promise<void> {
    const { store, key, refreshToken } = this.#options;
    try {
      if ((await store.get(key)) === refreshToken) await store.delete(key);
    } catch {
      // The next refresh will try again.
    }
  }
}
