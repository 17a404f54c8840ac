// What the process was started with, read once while the host loads. The env file of
// the profile is read later, so it cannot point the application at another server.

import { VELMORA_SERVER_URL } from "../../shared/server-address.ts";

const PAGE_URL = process.env.ASSISTANT_PAGE_URL;

/** A page in place of the built one. It could do all that the user can, so a release takes none. */
export function developmentPage({ packaged }: { packaged: boolean }): string | undefined {
  return packaged ? undefined : PAGE_URL;
}

export const ACCOUNT_SERVER_URL = process.env.ASSISTANT_SERVER_URL?.trim() || VELMORA_SERVER_URL;
