// Environment variables of the process. They are read before the profile's own file of variables,
// which therefore can't choose another server.

import { VELMORA_SERVER_URL } from "../../shared/server-address.ts";

const PAGE_URL = process.env.ASSISTANT_PAGE_URL;

/** A page instead of the built one. It can do everything that the user can, so releases allow none. */
export function developmentPage({ packaged }: { packaged: boolean }): string | undefined {
  return packaged ? undefined : PAGE_URL;
}

export const ACCOUNT_SERVER_URL = process.env.ASSISTANT_SERVER_URL?.trim() || VELMORA_SERVER_URL;
