// The page that the browser shows at the end of a sign-in.

import type { ServerResponse } from "node:http";
import { cardPage } from "../lib/card-page.ts";

/**
 * `heading` and `text` are put into the page as they stand, so they count as HTML.
 */
export interface LandingPage {
  mark: "done" | "stop";
  heading: string;
  text: string;
}

/**
 * A tick and a cross, drawn for the 48 by 48 `viewBox` of the icon below. A new path must fit
 * inside its circle, which has a radius of 21 around the centre.
 */
const MARKS = {
  done: { light: "#1f8a5b", dark: "#4cc38a", path: "M14 25l7 7 14-15" },
  stop: { light: "#8a5b1f", dark: "#e0a458", path: "M17 17l14 14M31 17L17 31" },
};

function landingPage({ mark, heading, text }: LandingPage): string {
  const { light, dark, path } = MARKS[mark];
  // The colour scheme changes only `--mark`. The icon takes it as its `color`, and the strokes
  // follow through `currentColor`.
  const style = `:root { --mark: ${light} }
@media (prefers-color-scheme: dark) { :root { --mark: ${dark} } }
main { padding: 40px 32px; text-align: center }
svg { width: 56px; height: 56px; color: var(--mark) }
h1 { margin-top: 16px }
p { margin: 0 }`;
  const icon = `<svg viewBox="0 0 48 48" fill="none" stroke="currentColor" stroke-width="3" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><circle cx="24" cy="24" r="21"/><path d="${path}"/></svg>`;
  return cardPage(`${heading} · Velmora`, style, `${icon}<h1>${heading}</h1><p>${text}</p>`);
}

/**
 * `satisfies` checks every page but keeps the exact keys, so a misspelt page name doesn't compile.
 */
export const CONSENT_PAGES = {
  done: {
    mark: "done",
    heading: "You're signed in",
    text: "Return to Velmora to carry on. You can close this tab.",
  },
  declined: {
    mark: "stop",
    heading: "Sign-in cancelled",
    text: "Nothing was shared with Velmora. You can close this tab.",
  },
  failed: {
    mark: "stop",
    heading: "Sign-in didn't finish",
    text: "Return to Velmora to try again. You can close this tab.",
  },
  stale: {
    mark: "stop",
    heading: "This sign-in link has expired",
    text: "Start again from Velmora. You can close this tab.",
  },
} satisfies Record<string, LandingPage>;

/**
 * `no-store` keeps the browser from showing an old result again. Closing the connection matters
 * for a server that lives only as long as the sign-in, because an idle connection could hold it
 * open.
 */
export function sendPage(response: ServerResponse, status: number, page: LandingPage): void {
  response
    .writeHead(status, {
      "content-type": "text/html; charset=utf-8",
      "cache-control": "no-store",
      connection: "close",
    })
    .end(landingPage(page));
}
