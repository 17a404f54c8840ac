// Pictures from the web, for notes. Only the host asks for them, when they are pasted or the user wants
// to see them. So drawing a note tells nobody anything, whatever stands in its addresses.

import { createPublicFetch } from "../lib/public-fetch.ts";

const LIMIT_MS = 30_000;
/** Some websites refuse a request without it. */
const HEADERS = { "user-agent": "Mozilla/5.0" };

/** Returns the picture itself as an address, so that it can stay in the note. */
export async function readWebPicture(
  address: string,
  fetchPicture = createPublicFetch(),
): Promise<string> {
  const signal = AbortSignal.timeout(LIMIT_MS);
  const response = await fetchPicture(address, { headers: HEADERS, signal });
  const [type] = /^image\/[\w.+-]+/.exec(response.headers.get("content-type") ?? "") ?? [];
  if (!response.ok || !type) throw new Error("There is no picture at this address.");
  return `data:${type};base64,${Buffer.from(await response.arrayBuffer()).toString("base64")}`;
}
