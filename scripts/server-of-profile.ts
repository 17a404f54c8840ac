// Decides which account server a profile uses. An account exists only on its server. On another
// one, the same address would get a new account, and everything shared would end. So a profile with
// an account stays with its server, even if a launch doesn't name it.

import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { localClientSettings } from "../account-server/client-settings.ts";
import { makePrivateFolder } from "../main/host/profile-folder.ts";
import { readIfThere } from "../main/lib/files.ts";

/** Undefined means the profile's own server. `given` is the server that this launch names. */
export function serverOf(profile: string, given?: string): string | undefined {
  const file = join(profile, "signs-in-at");
  const textOf = (path: string) => readIfThere(path)?.toString().trim();
  const addressOf = (text?: string) =>
    text && (localClientSettings(text)?.ASSISTANT_SERVER_URL ?? text);
  const ownPort = textOf(join(profile, "account-server", "port"));
  const own = ownPort && `http://127.0.0.1:${ownPort}`;
  const known = existsSync(join(profile, "accounts"))
    ? (addressOf(textOf(file)) ?? own)
    : undefined;
  const named = addressOf(given);
  if (known && named && known !== named) {
    throw new Error(
      `The account in ${profile} is at ${known}, not at ${named}. Leave ASSISTANT_SERVER_URL out, or name another folder in ASSISTANT_DATA_DIR. If it is the same server at a new address, write that into ${file}.`,
    );
  }
  const server = named || known;
  if (!server || server === own) {
    rmSync(file, { force: true });
    return undefined;
  }
  makePrivateFolder(profile);
  writeFileSync(file, server);
  return server;
}
