// Signing in to Google in the user's own browser, which then redirects to this computer. The host
// has only one such sign-in at a time; a new one replaces the old one.

import { randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { CONSENT_CANCELLED, type PendingConsent } from "../../shared/account.ts";
import { errorText } from "../lib/errors.ts";
import type { DesktopShell } from "../shell/types.ts";
import { CONSENT_PAGES, sendPage } from "./landing-page.ts";

const CONSENT_TIMEOUT_MS = 10 * 60_000;
export const CONSENT_EXPIRED = "Google sign-in wasn't finished in the browser in time. Try again.";

export interface ConsentFlow<Result> {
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

export interface ConsentOptions {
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
const listeners = new Set<(pending: PendingConsent | null) => void>();

export function pendingConsent(): PendingConsent | null {
  return running ? { title: running.title } : null;
}

/** Returns the function that stops listening. */
export function onConsentChange(listener: (pending: PendingConsent | null) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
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

  const state = randomUUID();
  let resolve!: (result: Result) => void;
  let reject!: (error: unknown) => void;
  const outcome = new Promise<Result>((yes, no) => ([resolve, reject] = [yes, no]));
  const server = createServer((request, response) => void answer(request, response));
  let redirectUri = "";
  let answered = false;
  let ended = false;

  const end = (settle: () => void) => {
    if (ended) return;
    ended = true;
    clearTimeout(timer);
    server.close();
    if (running === consent) {
      running = undefined;
      announce();
    }
    settle();
  };
  const fail = (error: unknown) => end(() => reject(error));

  const consent: RunningConsent = {
    title: flow.title,
    host,
    cancel: () => fail(new Error(CONSENT_CANCELLED)),
  };
  const timer = setTimeout(() => fail(new Error(CONSENT_EXPIRED)), timeoutMs);
  timer.unref();
  running = consent;
  announce();

  server.on("error", fail);
  server.listen(0, "127.0.0.1", () => {
    if (ended) return void server.close();
    redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    void show();
  });

  async function show(): Promise<void> {
    try {
      consent.url = flow.authUrl(redirectUri, state);
      await host.openBrowser(consent.url);
    } catch (error) {
      fail(new Error(`Couldn't open your browser for Google sign-in: ${errorText(error)}`));
    }
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const query = new URLSearchParams(request.url?.split("?")[1]);
    const code = query.get("code");
    const error = query.get("error");
    if ((!code && !error) || answered) {
      response.writeHead(204, { connection: "close" }).end();
      return;
    }
    if (ended || query.get("state") !== state) return sendPage(response, 400, CONSENT_PAGES.stale);
    answered = true;

    if (error) {
      const declined = error === "access_denied";
      sendPage(response, 200, declined ? CONSENT_PAGES.declined : CONSENT_PAGES.failed);
      host.returnToApp();
      return fail(new Error(declined ? CONSENT_CANCELLED : `Google sign-in failed: ${error}`));
    }

    try {
      const result = await flow.exchange(code!, redirectUri);
      if (ended) return sendPage(response, 200, CONSENT_PAGES.failed);
      sendPage(response, 200, CONSENT_PAGES.done);
      host.returnToApp();
      end(() => resolve(result));
    } catch (failure) {
      sendPage(response, 200, CONSENT_PAGES.failed);
      if (!ended) host.returnToApp();
      fail(failure);
    }
  }

  return outcome;
}

function announce(): void {
  const pending = pendingConsent();
  for (const listener of [...listeners]) listener(pending);
}
