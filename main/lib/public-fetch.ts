// Reads web pages whose address was chosen by somebody else. It may lead to this computer or its
// network by its name, by what the name resolves to, or by a redirect. Each is checked before
// anything is sent.

import { lookup } from "node:dns";
import { request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { isIP, type LookupFunction } from "node:net";
import { Readable, type Transform } from "node:stream";
import { createBrotliDecompress, createGunzip, createInflate } from "node:zlib";

const MAX_REDIRECTS = 10;
const MAX_BYTES = 5 * 1024 * 1024;

export type PublicFetch = (
  url: string,
  init: { headers: Record<string, string>; signal: AbortSignal },
) => Promise<Response>;

export interface PublicFetchOptions {
  lookup?: typeof lookup;
  /** Whether the address to which a name has resolved is refused. */
  isRefused?: (address: string) => boolean;
  maxBytes?: number;
}

export interface PublicRequest {
  method?: string;
  headers: Record<string, string>;
  body?: string;
  signal: AbortSignal;
}

/**
 * Sends one request and follows no redirect. A name that leads to a local address is refused. If
 * the URL itself contains one, the caller has to check that.
 */
export function createPublicRequest(
  options: PublicFetchOptions = {},
): (url: URL, request: PublicRequest) => Promise<Response> {
  const { maxBytes = MAX_BYTES } = options;
  const resolveName = publicLookup(options);
  return (url, request) => send(url, request, resolveName, maxBytes);
}

/** Reads a page with GET. Local addresses and pages that are too long are refused. */
export function createPublicFetch(options: PublicFetchOptions = {}): PublicFetch {
  const request = createPublicRequest(options);

  return async (address, { headers, signal }) => {
    let url = new URL(address);
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      assertPublicUrl(url);
      const response = await request(url, { headers, signal });
      const location = response.headers.get("location");
      if (response.status < 300 || response.status > 399 || !location) return response;
      await response.body?.cancel();
      url = new URL(location, url);
    }
    throw new Error("too many redirects");
  };
}

function assertPublicUrl(url: URL): void {
  if (!/^https?:$/.test(url.protocol)) throw new Error(`not a web address: ${url.protocol}`);
  if (isLocalHostname(url.hostname)) throw new Error("the address is local or private");
}

// The connection uses the address that was checked. Resolved again, the name could lead elsewhere.
function publicLookup(options: PublicFetchOptions): LookupFunction {
  const { lookup: resolve = lookup, isRefused = isLocalHostname } = options;
  return (hostname, lookupOptions, done) => {
    resolve(hostname, { ...lookupOptions, all: true }, (error, addresses) => {
      if (error) return done(error, "");
      const refused = addresses.some(({ address }) => isRefused(address));
      const [first] = addresses;
      if (refused || !first) return done(new Error("the address is local or private"), "");
      if (lookupOptions.all) done(null, addresses);
      else done(null, first.address, first.family);
    });
  };
}

function send(
  url: URL,
  { method = "GET", headers, body: content, signal }: PublicRequest,
  resolveName: LookupFunction,
  maxBytes: number,
): Promise<Response> {
  const open = url.protocol === "https:" ? requestHttps : requestHttp;
  return new Promise((resolve, reject) => {
    const request = open(url, {
      method,
      headers: {
        ...headers,
        "accept-encoding": "gzip, deflate, br",
        // For a DELETE without this header, the server would take the body for the next request.
        ...(content && { "content-length": Buffer.byteLength(content) }),
      },
      signal,
      lookup: resolveName,
      agent: false,
    });
    request.on("error", reject);
    // Some answers, such as a change of protocol, end the connection without another event.
    request.on("close", () => reject(new Error("the connection ended without an answer")));
    request.on("response", (message) => {
      const { statusCode = 0 } = message;
      const received = new Headers();
      for (const [name, value] of Object.entries(message.headersDistinct)) {
        for (const single of value ?? []) received.append(name, single);
      }
      const decoder = decoderFor(message.headers["content-encoding"]);
      // Whoever reads the page is told of an error there. If nobody does, it must not end the
      // process.
      message.on("error", (error) => decoder?.destroy(error));
      decoder?.on("error", () => {});
      const pieces = capped(decoder ? message.pipe(decoder) : message, maxBytes);
      // An empty body can't be unpacked, and an answer to HEAD has none.
      const isEmpty = /^HEAD$/i.test(method) || message.headers["content-length"] === "0";
      const hasBody = !isEmpty && ![204, 205, 304].includes(statusCode);
      if (!hasBody) message.resume();
      try {
        const body = hasBody ? (Readable.toWeb(Readable.from(pieces)) as ReadableStream) : null;
        resolve(new Response(body, { status: statusCode, headers: received }));
      } catch (error) {
        message.destroy();
        reject(error);
      }
    });
    request.end(content);
  });
}

function decoderFor(encoding: string | undefined): Transform | undefined {
  switch (encoding?.toLowerCase()) {
    case "gzip":
    case "x-gzip":
      return createGunzip();
    case "deflate":
      return createInflate();
    case "br":
      return createBrotliDecompress();
    default:
      return undefined;
  }
}

// A small answer can unpack to any size.
async function* capped(content: Readable, maxBytes: number): AsyncIterable<Uint8Array> {
  let bytes = 0;
  for await (const chunk of content as AsyncIterable<Buffer>) {
    bytes += chunk.length;
    if (bytes > maxBytes) throw new Error("the page is too long");
    yield chunk;
  }
}

export function isLocalHostname(hostname: string): boolean {
  const host = hostname
    .toLowerCase()
    .replace(/^\[|\]$/g, "")
    .replace(/\.$/, "");
  if (host === "localhost" || host.endsWith(".localhost") || host.endsWith(".local")) return true;
  if (isIP(host) === 4) return isPrivateIpv4(host);
  if (isIP(host) === 6) return isPrivateIpv6(host);
  return false;
}

function isPrivateIpv4(address: string): boolean {
  const [a = 0, b = 0] = address.split(".").map(Number);
  return (
    a === 0 ||
    a === 10 ||
    a === 127 ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && b === 168) ||
    (a === 100 && b >= 64 && b <= 127)
  );
}

function isPrivateIpv6(address: string): boolean {
  const groups = ipv6Groups(address);
  const [first = 0] = groups;
  if (first >= 0xfc00 && first <= 0xfdff) return true;
  if (first >= 0xfe80 && first <= 0xfebf) return true;
  const inner = carriedIpv4(groups);
  return inner !== undefined && isPrivateIpv4(inner);
}

/** The IPv4 address to which an IPv6 address leads, if there is one. */
function carriedIpv4(groups: number[]): string | undefined {
  const [first, second] = groups;
  const dotted = ([high = 0, low = 0]: number[]) =>
    [high >> 8, high & 255, low >> 8, low & 255].join(".");
  // Mapped, translated and compatible addresses. "::" and "::1" become 0.0.0.x.
  if (groups.slice(0, 4).every((group) => group === 0)) return dotted(groups.slice(6));
  if (first === 0x64 && second === 0xff9b) return dotted(groups.slice(6));
  if (first === 0x2002) return dotted(groups.slice(1, 3));
  // This kind of tunnel contains the address of its other end with all bits inverted.
  if (first === 0x2001 && second === 0) return dotted(groups.slice(6).map((g) => g ^ 0xffff));
  return undefined;
}

function ipv6Groups(address: string): number[] {
  // The part after "%" names a network card and isn't allowed in URLs.
  const { hostname } = new URL(`http://[${address.split("%")[0]}]/`);
  const [start = "", end] = hostname.slice(1, -1).split("::");
  const read = (text = "") => (text ? text.split(":").map((group) => parseInt(group, 16)) : []);
  const [before, after] = [read(start), read(end)];
  return [...before, ...Array<number>(8 - before.length - after.length).fill(0), ...after];
}
