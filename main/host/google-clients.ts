// The Google features that this installation is configured for.

import { join } from "node:path";
import { normalizeEmail } from "../../shared/sharing.ts";
import { KeychainCredentialStore } from "../connections/credential-store.ts";
import {
  createGoogleCalendarOAuth,
  type GoogleCalendarOAuth,
} from "../connections/google-calendar-auth.ts";
import {
  createGoogleIdentitySignIn,
  unverifiedIdTokenEmail,
  type SignInAtProvider,
} from "../connections/google-identity.ts";
import {
  adoptLegacyGoogleCalendarFiles,
  findLegacyGoogleCalendarDirs,
} from "../connections/legacy-google-calendar.ts";
import { shellConsentHost } from "../connections/oauth-consent.ts";
import type { DesktopShell } from "../shell/types.ts";
import { AccountClient } from "../sync/client/account-client.ts";
import { ACCOUNT_SERVER_URL } from "./environment.ts";

/** Whether the account server believes every address, so that the user enters it in the window. */
export function asksAddress(environment: NodeJS.ProcessEnv): boolean {
  return Boolean(environment.ASSISTANT_ASKS_ADDRESS);
}

/** Without both values there is no Google button. */
export function configureSignIn(
  shell: DesktopShell,
  environment: NodeJS.ProcessEnv,
): SignInAtProvider | undefined {
  if (asksAddress(environment)) return signInWithAddress;
  const { GOOGLE_OAUTH_CLIENT_ID: id, GOOGLE_OAUTH_CLIENT_SECRET: secret } = environment;
  if (!id || !secret) return undefined;
  return createGoogleIdentitySignIn(id, secret, shellConsentHost(shell));
}

async function signInWithAddress(email?: string): Promise<string> {
  const idToken = await new AccountClient(ACCOUNT_SERVER_URL).identityOf(email);
  // The server could lead the user into the account of somebody else who has used this computer.
  if (email && unverifiedIdTokenEmail(idToken) !== normalizeEmail(email)) {
    throw new Error("The account server has answered for another address.");
  }
  return idToken;
}

export function configureGoogleCalendar(
  shell: DesktopShell,
  environment: NodeJS.ProcessEnv,
): GoogleCalendarOAuth | undefined {
  const { GOOGLE_CALENDAR_OAUTH_CLIENT_ID: id, GOOGLE_CALENDAR_OAUTH_CLIENT_SECRET: secret } =
    environment;
  if (!id || !secret) return undefined;
  const standIn = shell.app.packaged ? undefined : loopback(environment.GOOGLE_STAND_IN_URL);
  return createGoogleCalendarOAuth(id, secret, {
    host: shellConsentHost(shell),
    ...(standIn && {
      authUrl: `${standIn}/o/oauth2/v2/auth`,
      fetch: (input, init) => {
        const { pathname, search } = new URL(input instanceof Request ? input.url : input);
        return fetch(standIn + pathname + search, init);
      },
    }),
  });
}

/** The user's tokens must only go to Google, or to a server on a developer's own machine. */
function loopback(address: string | undefined): string | undefined {
  const url = URL.parse(address ?? "");
  return url?.protocol === "http:" && url.hostname === "127.0.0.1" ? url.origin : undefined;
}

export async function adoptLegacyCalendars(
  shell: Pick<DesktopShell, "secrets">,
  profile: string,
): Promise<void> {
  for (const folder of findLegacyGoogleCalendarDirs(profile)) {
    const store = new KeychainCredentialStore(join(folder, "mcp-credentials.json"), shell.secrets);
    await adoptLegacyGoogleCalendarFiles(folder, store).catch((error: unknown) => {
      console.error("[main] adopting a legacy Google Calendar token failed:", error);
    });
  }
}
