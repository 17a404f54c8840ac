// Sends the requests of one remote connection. During a sign-in some go to other addresses, which
// the server names. So the connection's key and headers are added here, only for its own server.

import { setTimeout as sleep } from "node:timers/promises";
import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";
import { networkErrorText } from "../lib/errors.ts";

/** Enough for a large picture. Longer answers would block the main thread, which reads them. */
export const MESSAGE_LIMIT_BYTES = 5 * 1024 * 1024;

const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 10_000;

export function ownServerFetch(
  server: URL,
  headers: Record<string, string>,
  send: FetchLike = fetch,
): FetchLike {
  const nextStream = growingPause();
  return async (address, init) => {
    const target = new URL(address);
    const all = new Headers(init?.headers);
    if (target.origin === server.origin) {
      for (const [name, value] of Object.entries(headers)) {
        if (!all.has(name)) all.set(name, value);
      }
    }
    // When fetch follows a redirect, it sends most headers to the other host too.
    const redirect = init?.redirect ?? "manual";
    try {
      if (all.get("accept") === "text/event-stream") await nextStream(init?.signal);
      return limited(await send(address, { ...init, headers: all, redirect }));
    } catch (error) {
      if (init?.signal?.aborted) throw error;
      throw new Error(`Couldn't reach ${target.host}: ${networkErrorText(error)}`, {
        cause: error,
      });
    }
  };
}

/** The client library reopens an ended stream as soon as the server allows, perhaps at once. */
function growingPause(): (signal?: AbortSignal | null) => Promise<void> {
  let lastMs = -Infinity;
  let pauseMs = 0;
  return async (signal) => {
    const sinceMs = performance.now() - lastMs;
    const isSteady = sinceMs > 2 * LONGEST_PAUSE_MS;
    pauseMs = isSteady ? 0 : Math.min(Math.max(FIRST_PAUSE_MS, 2 * pauseMs), LONGEST_PAUSE_MS);
    if (sinceMs < pauseMs)
      await sleep(pauseMs - sinceMs, undefined, { signal: signal ?? undefined });
    lastMs = performance.now();
  };
}

/** Limits the size of an answer. A stream may run for days, so there each event counts by itself. */
function limited(response: Response): Response {
  if (!response.body) return response;
  const isStream = response.headers.get("content-type")?.includes("text/event-stream");
  let length = 0;
  let lineLength = 0;
  const counted = response.body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        length += chunk.length;
        for (let at = 0; isStream && at < chunk.length; at++) {
          if (chunk[at] === LINE_FEED) {
            // An empty line ends an event.
            if (lineLength === 0) length = chunk.length - at;
            lineLength = 0;
          } else if (chunk[at] !== CARRIAGE_RETURN) lineLength++;
        }
        if (length > MESSAGE_LIMIT_BYTES)
          controller.error(new Error("The server's answer is too long."));
        else controller.enqueue(chunk);
      },
    }),
  );
  const { status, statusText, headers } = response;
  const copy = new Response(counted, { status, statusText, headers });
  // The constructor leaves the address empty, but it is needed to recognise redirects.
  Object.defineProperty(copy, "url", { value: response.url });
  return copy;
}
