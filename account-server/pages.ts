// The pages a person sees in the browser. Their forms carry a token that works once, so
// that no other web page can send them.

import { randomBytes } from "node:crypto";
import type { ServerResponse } from "node:http";
import { cardPage, escapeHtml } from "../main/lib/card-page.ts";
import { MINUTE_MS } from "./routes.ts";

export interface PageCall {
  response: ServerResponse;
  /** The sent form; empty for a plain visit. */
  form: URLSearchParams;
}

export interface Page {
  method: string;
  path: string;
  answer: (call: PageCall) => void | Promise<void>;
}

const LIFE_MS = 10 * MINUTE_MS;

/** Tokens that work once and only for a short time, each with a value. */
export class OneTime<Value> {
  readonly #entries = new Map<string, { value: Value; expiresMs: number }>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  issue(value: Value): string {
    for (const [token, { expiresMs }] of this.#entries) {
      if (expiresMs <= this.#now()) this.#entries.delete(token);
    }
    const token = randomBytes(24).toString("base64url");
    this.#entries.set(token, { value, expiresMs: this.#now() + LIFE_MS });
    return token;
  }

  take(token: string | null): Value | undefined {
    const entry = this.#entries.get(token ?? "");
    this.#entries.delete(token ?? "");
    return entry && entry.expiresMs > this.#now() ? entry.value : undefined;
  }
}

export function showPage(response: ServerResponse, status: number, title: string, body: string) {
  response
    .writeHead(status, {
      "content-type": "text/html; charset=utf-8",
      "cache-control": "no-store",
      "referrer-policy": "no-referrer",
      "x-frame-options": "DENY",
    })
    .end(cardPage(title, STYLE, `<h1>${escapeHtml(title)}</h1>${body}`));
}

const STYLE = `:root { --accent: #ff7a5c; --on-accent: #2a0e07 }
form { margin: 0 }
button, input { width: 100%; margin: 0 0 10px; padding: 12px 16px; border: 1px solid var(--line); border-radius: 12px; background: none; color: inherit; font: inherit }
button { cursor: pointer; background: var(--page); text-align: center }
button:hover, button:focus-visible, input:focus { border-color: var(--accent); outline: 1px solid var(--accent) }
button.main { border-color: var(--accent); background: var(--accent); color: var(--on-accent); font-weight: 600 }
label { display: block; margin: 6px 0; font-size: 14px; color: var(--dim) }
section { padding: 16px 0 6px; border-top: 1px solid var(--line) }`;
