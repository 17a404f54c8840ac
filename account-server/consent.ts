// Signing in without an outside service: this server is its own identity provider, with a page that
// asks who is there. There is no password, which is only right on one person's own machine. What
// the accounts contain is still encrypted with their vault keys.

import type { ServerResponse } from "node:http";
import { issueIdToken, LOCAL_CLIENT_ID, normalAddress } from "./identity.ts";
import { escapeHtml } from "../main/lib/card-page.ts";
import { OneTime, showPage, type Page } from "./pages.ts";
import { MINUTE_MS, type ServerContext } from "./routes.ts";
import { sameText } from "./tokens.ts";

export const CONSENT_PATH = "/o/oauth2/v2/auth";
export const TOKEN_PATH = "/token";
export const LOCAL_CLIENT_SECRET = "velmora-local";

interface Visit {
  redirectUri: string;
  state: string;
}

interface Code {
  redirectUri: string;
  email: string;
}

export function consentPages(server: ServerContext, autoSignInAs?: string): Page[] {
  const visits = new OneTime<Visit>(server.now);
  const codes = new OneTime<Code>(server.now, 5 * MINUTE_MS);

  const signIn = (response: ServerResponse, visit: Visit, email: string) => {
    const code = codes.issue({ redirectUri: visit.redirectUri, email });
    sendBack(response, visit, { code });
  };

  return [
    {
      method: "GET",
      path: CONSENT_PATH,
      answer({ response, query }) {
        const redirectUri = query.get("redirect_uri") ?? "";
        const isOurs = query.get("client_id") === LOCAL_CLIENT_ID;
        if (!isOurs || !/^http:\/\/127\.0\.0\.1:\d+$/.test(redirectUri)) {
          const reason = "<p>This sign-in did not come from Velmora on this computer.</p>";
          return showPage(response, 400, "Sign-in refused", reason);
        }
        const visit = { redirectUri, state: query.get("state") ?? "" };
        if (autoSignInAs) return signIn(response, visit, autoSignInAs);
        showPage(response, 200, "Sign in to Velmora", chooser(server, visits.issue(visit)));
      },
    },
    {
      method: "POST",
      path: CONSENT_PATH,
      answer({ response, form }) {
        const visit = visits.take(form.get("page"));
        if (!visit) {
          const reason = "<p>Start again from Velmora. You can close this tab.</p>";
          return showPage(response, 400, "This page has expired", reason);
        }
        if (form.has("cancel")) return sendBack(response, visit, { error: "access_denied" });

        const email = normalAddress(form.get("account") ?? form.get("email") ?? "");
        if (!/^[^@\s]+@[^@\s]+$/.test(email)) {
          const problem = `<p role="alert">Enter an e-mail address, such as you@home.example.</p>`;
          const page = problem + chooser(server, visits.issue(visit));
          return showPage(response, 400, "Sign in to Velmora", page);
        }
        signIn(response, visit, email);
      },
    },
    {
      method: "POST",
      path: TOKEN_PATH,
      answer({ response, form }) {
        const code = codes.take(form.get("code"));
        const isGranted =
          code &&
          form.get("grant_type") === "authorization_code" &&
          form.get("client_id") === LOCAL_CLIENT_ID &&
          sameText(form.get("client_secret") ?? "", LOCAL_CLIENT_SECRET) &&
          form.get("redirect_uri") === code.redirectUri;
        response.setHeader("content-type", "application/json");
        response.setHeader("cache-control", "no-store");
        if (!isGranted) {
          response.writeHead(400).end(JSON.stringify({ error: "invalid_grant" }));
          return;
        }
        const { store, url, now } = server;
        const idToken = issueIdToken(store.signingKey, url(), code.email, now());
        response.end(
          JSON.stringify({
            id_token: idToken,
            access_token: "unused",
            token_type: "Bearer",
            expires_in: 3600,
          }),
        );
      },
    },
  ];
}

/**
 * The user's own address comes first: pressing another one by mistake would lead into that account.
 * There are two forms, because Enter in the field would press the first button.
 */
function chooser({ store }: ServerContext, pageToken: string): string {
  const accounts = store.all<{ email: string }>`SELECT email FROM accounts
    WHERE issuer = 'local' AND email IS NOT NULL ORDER BY created_at`;
  const page = `<input type="hidden" name="page" value="${pageToken}">`;
  const known = accounts.map(({ email }) => {
    const address = escapeHtml(email);
    return `<button name="account" value="${address}">Sign in as ${address}</button>`;
  });
  return `
<p>This account server runs on your own computer. Any address will do: nothing is sent to it.</p>
<form method="post">${page}
<label for="email">Your own e-mail address</label>
<input id="email" name="email" type="email" required autocomplete="email" placeholder="you@home.example" autofocus>
<button class="main">Continue</button>
</form>
<form method="post">${page}${known.join("")}
<button class="quiet" name="cancel" value="1">Cancel</button>
</form>`;
}

function sendBack(response: ServerResponse, visit: Visit, answer: Record<string, string>): void {
  const query = new URLSearchParams({ ...answer, state: visit.state });
  response.writeHead(303, { location: `${visit.redirectUri}/?${query.toString()}` }).end();
}
