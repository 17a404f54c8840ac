// The page that the browser shows at the end of a sign-in.

import type { ServerResponse } from "node:http";

export interface LandingPage {
  mark: "done" | "stop";
  heading: string;
  text: string;
}

const MARKS = {
  done: { light: "#1f8a5b", dark: "#4cc38a", path: "M14 25l7 7 14-15" },
  stop: { light: "#8a5b1f", dark: "#e0a458", path: "M17 17l14 14M31 17L17 31" },
};

function landingPage({ mark, heading, text }: LandingPage): string {
  const { light, dark, path } = MARKS[mark];
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${heading} · Velmora</title>
<style>
:root { color-scheme: light dark; --mark: ${light}; --page: #f3ebdf; --card: #fffcf6; --ink: #1d2826; --dim: #4f5b57; --line: #e0d5c4 }
@media (prefers-color-scheme: dark) {
  :root { --mark: ${dark}; --page: #0e1a1c; --card: #16282a; --ink: #dde9e4; --dim: #9bb1ab; --line: #233c3e }
}
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: var(--page); color: var(--ink); font: 16px/1.5 system-ui, sans-serif }
main { box-sizing: border-box; width: min(400px, calc(100vw - 32px)); padding: 40px 32px; border: 1px solid var(--line); border-radius: 20px; background: var(--card); text-align: center }
svg { width: 56px; height: 56px; color: var(--mark) }
h1 { margin: 16px 0 8px; font-size: 22px; line-height: 1.25 }
p { margin: 0; color: var(--dim) }
</style>
</head>
<body>
<main>
<svg viewBox="0 0 48 48" fill="none" stroke="currentColor" stroke-width="3" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><circle cx="24" cy="24" r="21"/><path d="${path}"/></svg>
<h1>${heading}</h1>
<p>${text}</p>
</main>
</body>
</html>
`;
}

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

export function sendPage(response: ServerResponse, status: number, page: LandingPage): void {
  response
    .writeHead(status, {
      "content-type": "text/html; charset=utf-8",
      "cache-control": "no-store",
      connection: "close",
    })
    .end(landingPage(page));
}
