// Signing in to Google in the user's own browser, which then redirects to this computer. The host
// has only one such sign-in at a time; a new one replaces the old one.

import { CONSENT_CANCELLED, type PendingConsent } from "../../shared/account.ts";
import { Listeners } from "../../shared/listeners.ts";
import { errorText } from "../lib/errors.ts";
import type { DesktopShell } from "../shell/types.ts";
import { CONSENT_PAGES, type LandingPage } from "./landing-page.ts";
import { listenForRedirect } from "./redirect-listener.ts";

const CONSENT_TIMEOUT_MS = 10 * 60_000;
export const CONSENT_EXPIRED = "Google sign-in wasn't finished in the browser in time. Try again.";

interface ConsentFlow<Result> {
  /** What the sign-in is for, as screens show it. */
  title: string;
  authUrl: (redirectUri: string, state: string) => string;
  /** Exchanges the code for the result of the sign-in. */
  exchange: (code: string, redirectUri: string) => Promise<Result>;
}

export interface ConsentHost {
  openBrowser(url: string): void | Promise<void>;
  returnToApp(): void;
}

interface ConsentOptions {
  host: ConsentHost;
  timeoutMs?: number;
}

interface RunningConsent {
  title: string;
  host: ConsentHost;
  /** Known once the local port is open. */
  url?: string;
  cancel: () => void;
}

let running: RunningConsent | undefined;
const listeners = new Listeners<[pending: PendingConsent | null]>();
export const onConsentChange = listeners.add;

export function pendingConsent(): PendingConsent | null {
  return running ? { title: running.title } : null;
}

export function cancelConsent(): void {
  running?.cancel();
}

/** Opens the sign-in page again if the user has closed it. */
export async function reopenConsent(): Promise<void> {
  if (running?.url) await running.host.openBrowser(running.url);
}

/**
 * Opens sign-ins in the system's browser, and brings the first window to the front when they end.
 */
export function shellConsentHost(
  shell: Pick<DesktopShell, "openExternal" | "windows">,
): ConsentHost {
  return {
    openBrowser: (url) => shell.openExternal(url),
    returnToApp: () => shell.windows()[0]?.focus(),
  };
}

/** Resolves with the result of `exchange`. Rejects if the sign-in ends in any other way. */
export function authorizeViaLoopback<Result>(
  flow: ConsentFlow<Result>,
  { host, timeoutMs = CONSENT_TIMEOUT_MS }: ConsentOptions,
): Promise<Result> {
  running?.cancel();

  const { promise: outcome, resolve, reject } = Promise.withResolvers<Result>();
  const end = (finish: () => void) => {
    if (running !== consent) return;
    clearTimeout(timer);
    listening.then((listener) => listener.close()).catch(() => {});
    setRunning(undefined);
    finish();
  };
  const fail = (error: unknown) => end(() => reject(error));
  const timer = setTimeout(() => fail(new Error(CONSENT_EXPIRED)), timeoutMs).unref();
  const consent: RunningConsent = {
    title: flow.title,
    host,
    cancel: () => fail(new Error(CONSENT_CANCELLED)),
  };
  setRunning(consent);

  let redirectUri = "";
  const listening = listenForRedirect(({ code = "", error }, show) => {
    if (!error) return void exchange(code, show);
    const declined = error === "access_denied";
    show(declined ? CONSENT_PAGES.declined : CONSENT_PAGES.failed);
    host.returnToApp();
    fail(new Error(declined ? CONSENT_CANCELLED : `Google sign-in failed: ${error}`));
  });
  void openPage();

  async function openPage(): Promise<void> {
    try {
      const { port, state } = await listening;
      if (running !== consent) return;
      redirectUri = `http://127.0.0.1:${port}`;
      consent.url = flow.authUrl(redirectUri, state);
      await host.openBrowser(consent.url);
    } catch (error) {
      fail(new Error(`Couldn't open your browser for Google sign-in: ${errorText(error)}`));
    }
  }

  async function exchange(code: string, show: (page: LandingPage) => void): Promise<void> {
    try {
      const result = await flow.exchange(code, redirectUri);
      const isWanted = running === consent;
      show(isWanted ? CONSENT_PAGES.done : CONSENT_PAGES.failed);
      if (isWanted) host.returnToApp();
      end(() => resolve(result));
    } catch (failure) {
      show(CONSENT_PAGES.failed);
      if (running === consent) host.returnToApp();
      fail(failure);
    }
  }

  return outcome;
}

function setRunning(consent: RunningConsent | undefined): void {
  running = consent;
  listeners.call(pendingConsent());
}
