// At the end of a sign-in, its page sends the user's browser to an address on this computer. This
// waits there for the code.

import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { CONSENT_PAGES, sendPage, type LandingPage } from "./landing-page.ts";

interface RedirectListener {
  port: number;
  /** The sign-in has to send this back. */
  state: string;
  close: () => void;
}

/** Calls `onReturn` once, with the code or else an error. Its `show` answers the browser. */
export async function listenForRedirect(
  onReturn: (result: { code?: string; error?: string }, show: (page: LandingPage) => void) => void,
  wantedPort = 0,
): Promise<RedirectListener> {
  const state = randomUUID();
  const server = createServer((request, response) => {
    const query = new URLSearchParams(request.url?.split("?")[1]);
    const { code, error, state: given } = Object.fromEntries(query);
    if ((!code && !error) || !server.listening) {
      return void response.writeHead(204, { connection: "close" }).end();
    }
    // This belongs to an earlier attempt, or a page is guessing. The real answer may still come.
    if (given !== state) return sendPage(response, 400, CONSENT_PAGES.stale);
    server.close();
    onReturn({ code, error }, (page) => sendPage(response, 200, page));
  });
  server.unref();
  server.listen(wantedPort, "127.0.0.1");
  await once(server, "listening").catch(() => {
    // Another program uses the wanted port.
    server.listen(0, "127.0.0.1");
    return once(server, "listening");
  });
  server.on("error", ({ message }) => onReturn({ error: message }, () => {}));
  return { port: (server.address() as AddressInfo).port, state, close: () => server.close() };
}
