// What the process was started with, read once while the host loads. The env file of
// the profile is read later, so it cannot point the application at another server.

import { VELMORA_SERVER_URL } from "../../shared/server-address.ts";

export const ACCOUNT_SERVER_URL = process.env.ASSISTANT_SERVER_URL?.trim() || VELMORA_SERVER_URL;
