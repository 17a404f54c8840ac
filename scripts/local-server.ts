// The account server that a run from the sources signs in to. A process of its own: it
// ends with its parent, and its work never holds up the application's.

import { fork } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { makePrivateFolder } from "../main/host/profile-folder.ts";

export interface LocalServer {
  url: string;
  /** The variables that point the application at it. */
  settings: Record<string, string>;
  close(): Promise<void>;
}

/** The README's commands name it. */
const USUAL_PORT = "39085";

export async function startLocalServer(
  dataDir: string,
  environment: Record<string, string> = {},
): Promise<LocalServer> {
  // It may be the first to make the profile, which is its user's alone.
  makePrivateFolder(dataDir);
  // The same port as last time where it is free: devices know the server by its address.
  const portFile = join(dataDir, "port");
  const lastPort = existsSync(portFile) ? readFileSync(portFile, "utf8").trim() : "";
  const server =
    (await startOn(lastPort || USUAL_PORT, dataDir, environment)) ||
    (await startOn("0", dataDir, environment));
  if (!server) throw new Error("The account server did not start.");
  // Where it is taken for once, by a start while the application runs, it is ours again next time.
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
    },
    // A taken port is no news; any other failure is.
    stdio: ["ignore", "inherit", port === "0" ? "inherit" : "ignore", "ipc"],
    // Ctrl+C must not end it before the application has said goodbye.
    detached: process.platform !== "win32",
  });
  const exited = new Promise<undefined>((resolve) => {
    child.once("exit", () => resolve(undefined));
  });
  const started = new Promise<LocalServer>((resolve) => {
    child.once("message", (message) => {
      const { url, settings } = message as Pick<LocalServer, "url" | "settings">;
      const close = async () => {
        child.kill();
        await exited;
      };
      resolve({ url, settings, close });
    });
  });
  return Promise.race([started, exited]);
}
