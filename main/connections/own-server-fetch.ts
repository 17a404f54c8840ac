// The HTTP client of one remote tool server. A sign-in sends requests on to addresses
// that the server names, so the connection's key and headers are added here, and only
// for the server's own origin. No answer may fill the memory either.

import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";
import { networkErrorText } from "../lib/errors.ts";

/** As much as a local command may send in one message. */
const MESSAGE_LIMIT_BYTES = 10 * 1024 * 1024;

export function ownServerFetch(
  server: URL,
  headers: Record<string, string>,
  send: FetchLike = fetch,
): FetchLike {
  return async (address, init) => {
    const target = new URL(address);
    const all = new Headers(init?.headers);
    if (target.origin === server.origin) {
      for (const [name, value] of Object.entries(headers)) {
        if (!all.has(name)) all.set(name, value);
      }
    }
    // Never followed blindly: fetch would take most headers along to another host.
    const redirect = init?.redirect ?? "manual";
    try {
      return limited(await send(address, { ...init, headers: all, redirect }));
    } catch (error) {
      if (init?.signal?.aborted) throw error;
      throw new Error(`Couldn't reach ${target.host}: ${networkErrorText(error)}`, {
        cause: error,
      });
    }
  };
}

/** Counts each line of an event stream for itself, since a stream may run for days. */
function limited(response: Response): Response {
  if (!response.body) return response;
  const isStream = response.headers.get("content-type")?.includes("text/event-stream");
  let length = 0;
  const counted = response.body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        const lineEnd = isStream ? chunk.lastIndexOf(10) : -1;
        length = lineEnd < 0 ? length + chunk.length : chunk.length - lineEnd - 1;
        if (length > MESSAGE_LIMIT_BYTES) {
          controller.error(new Error("The server's answer is too long."));
        } else {
          controller.enqueue(chunk);
        }
      },
    }),
  );
  const { status, statusText, headers } = response;
  const copy = new Response(counted, { status, statusText, headers });
  // The constructor leaves it empty, and redirects are told from it.
  Object.defineProperty(copy, "url", { value: response.url });
  return copy;
}
