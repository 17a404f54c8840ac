// Network access for scripts. Redirects aren't followed, because their target may not be granted. A
// host name may only lead to this computer or the local network if the grant has exactly this name, and
// nobody outside can say where it leads.

import { isUtf8 } from "node:buffer";
import { type Clock, systemClock } from "../lib/clock.ts";
import { decodePage } from "../lib/html.ts";
import { createPublicRequest, isLocalName } from "../lib/public-fetch.ts";
import { PluginError } from "../lib/errors.ts";

const FETCH_TIMEOUT_MS = 30_000;
/** The limit for each host, for all scripts of a workspace together. */
export const SANDBOX_FETCH_PER_MINUTE = 30;

interface FetchRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  /** The grant contains exactly this host name, so it may be in the local network. */
  isNamed?: boolean;
}

interface FetchResponse {
  status: number;
  /** The names are in lower case. */
  headers: Record<string, string>;
  text: string;
}

export type SandboxFetch = (request: FetchRequest) => Promise<FetchResponse>;

const requestPublic = createPublicRequest();
const requestNamed = createPublicRequest({ isRefused: () => false });

export const nodeFetch: SandboxFetch = async (wanted) => {
  const { url: address, method, headers = {}, body, isNamed } = wanted;
  const url = new URL(address);
  const request = isNamed && isLocalName(url.hostname) ? requestNamed : requestPublic;
  const signal = AbortSignal.timeout(FETCH_TIMEOUT_MS);
  const response = await request(url, { method, headers, body, signal });
  const bytes = await response.arrayBuffer();
  return {
    status: response.status,
    headers: Object.fromEntries(response.headers),
    // Many services claim an old encoding by default but send UTF-8.
    text: isUtf8(bytes) ? new TextDecoder().decode(bytes) : decodePage(bytes, response.headers),
  };
};

export function rateLimitedFetch(
  base: SandboxFetch,
  { perMinute, now = systemClock }: { perMinute: number; now?: Clock },
): SandboxFetch {
  const sentAt = new Map<string, number[]>();
  return async (request) => {
    const host = new URL(request.url).hostname.toLowerCase();
    const time = now();
    const recent = (sentAt.get(host) ?? []).filter((sent) => sent > time - 60_000);
    sentAt.set(host, recent);
    if (recent.length >= perMinute) {
      throw new PluginError(
        `rate limit: ${perMinute} requests/minute to ${host} exhausted — do not retry in a loop`,
      );
    }
    recent.push(time);
    return base(request);
  };
}
