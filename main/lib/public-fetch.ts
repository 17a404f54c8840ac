// Reads web pages whose address was chosen by somebody else. It may lead to this computer or its
// network by its name, by what the name resolves to, or by a redirect. Each is checked before
// anything is sent.

import { lookup } from "node:dns";
import { request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { networkInterfaces } from "node:os";
import { BlockList, isIP, isIPv6, type LookupFunction } from "node:net";
import { Readable, type Transform } from "node:stream";
import { createBrotliDecompress, createGunzip, createInflate } from "node:zlib";

const MAX_REDIRECTS = 10;
const MAX_BYTES = 5 * 1024 * 1024;

const PRIVATE_ADDRESSES = privateAddresses();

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

/** Whether nobody outside can say where the name leads. */
export function isLocalName(hostname: string): boolean {
  const host = hostname.toLowerCase().replace(/\.$/, "");
  const isOfNetwork = !host.includes(".") || /\.(lan|home|internal|home\.arpa)$/.test(host);
  return isOfNetwork || isLocalHostname(host);
}

export function isLocalHostname(hostname: string): boolean {
  const host = hostname
    .toLowerCase()
    .replace(/^\[|\]$/g, "")
    .replace(/\.$/, "");
  if (host === "localhost" || host.endsWith(".localhost") || host.endsWith(".local")) return true;
  // The part after "%" names a network card.
  const [address = ""] = host.split("%");
  const family = isIPv6(address) ? "ipv6" : "ipv4";
  const isLocal = (list: BlockList) => list.check(address, family);
  return isIP(address) > 0 && (isLocal(PRIVATE_ADDRESSES) || isLocal(networksHere()));
}

/** With IPv6, each computer at home has a public address. A laptop moves, so this isn't kept. */
function networksHere(): BlockList {
  const list = new BlockList();
  for (const { cidr, family } of Object.values(networkInterfaces()).flatMap((each) => each ?? [])) {
    const [address, bits] = cidr?.split("/") ?? [];
    if (address) list.addSubnet(address, Number(bits), family === "IPv6" ? "ipv6" : "ipv4");
  }
  return list;
}

function privateAddresses(): BlockList {
  const list = new BlockList();
  const networks = [
    ["0.0.0.0", 8],
    ["10.0.0.0", 8],
    ["100.64.0.0", 10],
    ["127.0.0.0", 8],
    ["169.254.0.0", 16],
    ["172.16.0.0", 12],
    ["192.168.0.0", 16],
  ] as const;
  for (const [network, bits] of networks) {
    list.addSubnet(network, bits);
    // These IPv6 addresses contain the IPv4 address to which they lead.
    for (const prefix of ["::", "::ffff:0:", "64:ff9b::"]) {
      list.addSubnet(prefix + network, 96 + bits, "ipv6");
    }
    const [high = 0, low = 0] = network.split(".").map(Number);
    list.addSubnet(`2002:${((high << 8) | low).toString(16)}::`, 16 + bits, "ipv6");
  }
  list.addSubnet("fc00::", 7, "ipv6");
  list.addSubnet("fe80::", 10, "ipv6");
  // These lead to IPv4 addresses as well. Their first bits don't tell to which, so none is allowed.
  list.addSubnet("2001::", 32, "ipv6");
  list.addSubnet("64:ff9b:1::", 48, "ipv6");
  return list;
}
