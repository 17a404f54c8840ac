// The account server for running from the sources. It is a process of its own, so its work never
// slows down the application.

import { fork } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { makePrivateFolder } from "../main/host/profile-folder.ts";

export interface LocalServer {
  url: string;
  /** The environment variables that make the application use this server. */
  settings: Record<string, string>;
  close(): Promise<void>;
}

/** The commands in the README contain this port. */
const USUAL_PORT = "39085";

export async function startLocalServer(
  dataDir: string,
  environment: Record<string, string> = {},
): Promise<LocalServer> {
  // This may be the first program to create the profile, which only its user may read.
  makePrivateFolder(dataDir);
  // The port should be the same as last time, because devices know the server by its address.
  const portFile = join(dataDir, "port");
  const lastPort = existsSync(portFile) ? readFileSync(portFile, "utf8").trim() : "";
  const server =
    (await startOn(lastPort || USUAL_PORT, dataDir, environment)) ||
    (await startOn("0", dataDir, environment));
  if (!server) throw new Error("The account server did not start.");
  // If another process only uses the stored port just now, it may be free next time.
  if (!lastPort) writeFileSync(portFile, new URL(server.url).port);
  return server;
}

function startOn(
  port: string,
  dataDir: string,
  environment: Record<string, string>,
): Promise<LocalServer | undefined> {
  const child = fork(join(import.meta.dirname, "../account-server/main.ts"), {
    env: {
      ...process.env,
      ...environment,
      ACCOUNT_SERVER_PORT: port,
      ACCOUNT_SERVER_DATA: dataDir,
      // With it, a page of the server could get into a connected calendar.
      GOOGLE_CALENDAR_OAUTH_CLIENT_SECRET: undefined,
    },
    // It is normal that the port is in use, so only other errors are printed.
    stdio: ["ignore", "inherit", port === "0" ? "inherit" : "ignore", "ipc"],
    // With Ctrl+C, the server must not end before the application has closed.
    detached: process.platform !== "win32",
  });
  const exited = once(child, "exit").then(() => undefined);
  const started = once(child, "message").then(([message]) => {
    const { url, settings } = message as Pick<LocalServer, "url" | "settings">;
    const close = async () => {
      child.kill();
      await exited;
    };
    return { url, settings, close };
  });
  return Promise.race([started, exited]);
}
