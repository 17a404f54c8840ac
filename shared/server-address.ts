// Where the hosted account and model server answers. A release sets its real address
// here; development and tests name their own through ASSISTANT_SERVER_URL.

export const VELMORA_SERVER_URL = "https://server.velmora.example";

/** Earlier addresses, which stored settings and invites may still contain. */
const RETIRED_SERVER_URLS: ReadonlySet<string> = new Set(["https://server.corvanth.example"]);

export function isRetiredServerUrl(url: string): boolean {
  return RETIRED_SERVER_URLS.has(withoutTrailingSlash(url).toLowerCase());
}

function currentServerUrl(url: string): string {
  return isRetiredServerUrl(url) ? VELMORA_SERVER_URL : withoutTrailingSlash(url);
}

export function sameServer(one: string, other: string): boolean {
  return currentServerUrl(one) === currentServerUrl(other);
}

function withoutTrailingSlash(url: string): string {
  return url.trim().replace(/\/+$/, "");
}
