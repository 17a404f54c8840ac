// How scripts reach the network. Every redirect comes back as an answer, since where it
// leads has to be granted too; and a name that turns out to lead into this machine or its
// network is refused, unless the user allowed that very name.

import { isUtf8 } from "node:buffer";
import { type Clock, systemClock } from "../lib/clock.ts";
import { decodePage } from "../lib/html.ts";
import { createPublicRequest } from "../lib/public-fetch.ts";
import { PluginError } from "../lib/errors.ts";

const FETCH_TIMEOUT_MS = 30_000;
/** For each host, from all scripts of a workspace together. */
export const SANDBOX_FETCH_PER_MINUTE = 30;

export interface FetchRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  /** The grant names this very host, so it may be one of the home network. */
  isNamed?: boolean;
}

export interface FetchResponse {
  status: number;
  /** By their names in lower case. */
  headers: Record<string, string>;
  text: string;
}

export type SandboxFetch = (request: FetchRequest) => Promise<FetchResponse>;

const requestPublic = createPublicRequest();
const requestNamed = createPublicRequest({ isRefused: () => false });

/** Any status is an answer; the script looks at it. */
export const nodeFetch: SandboxFetch = async (wanted) => {
  const { url: address, method, headers = {}, body, isNamed } = wanted;
  const url = new URL(address);
  const request = isNamed ? requestNamed : requestPublic;
  const signal = AbortSignal.timeout(FETCH_TIMEOUT_MS);
  const response = await request(url, { method, headers, body, signal });
  const bytes = await response.arrayBuffer();
  return {
    status: response.status,
    headers: Object.fromEntries(response.headers),
    // Services name an old encoding by default, and send UTF-8.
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
