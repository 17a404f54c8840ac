// One process for each profile. The first one listens on a socket named after the
// profile; a later launch finds it there, hands over its arguments and ends.

import { createHash } from "node:crypto";
import { lstatSync, rmSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join, resolve } from "node:path";

export interface InstanceClaim {
  /** Frees the profile for the next launch. */
  release(): void;
}

const HANDOVER_LIMIT_MS = 3_000;

/** Undefined when another process holds the profile; it has the arguments then. */
export async function claimInstance(
  profile: string,
  argv: string[],
  onSecondLaunch: (argv: string[]) => void,
): Promise<InstanceClaim | undefined> {
  const address = socketAddress(profile);
  for (let attempt = 0; attempt < 3; attempt++) {
    const server = await listen(address, onSecondLaunch);
    if (server) {
      server.unref();
      return { release: () => void server.close() };
    }
    if (isForeign(address)) throw new Error(`Another user of this machine holds ${address}.`);
    if (await handOver(address, argv)) return undefined;
    // Nobody answers: the socket is the leaving of a killed process.
    if (process.platform !== "win32") rmSync(address, { force: true });
  }
  throw new Error("Another copy of Velmora holds this profile and does not answer.");
}

function socketAddress(profile: string): string {
  const tag = createHash("sha256").update(resolve(profile)).digest("hex").slice(0, 16);
  if (process.platform === "win32") return `\\\\.\\pipe\\velmora-${tag}`;
  // Not in the profile: socket paths may hold only about a hundred characters.
  const folder = process.env.XDG_RUNTIME_DIR ?? tmpdir();
  return join(folder, `velmora-${userInfo().uid}-${tag}.sock`);
}

/** The arguments may hold a pairing secret, and anybody can make a file in a shared folder. */
function isForeign(address: string): boolean {
  if (process.platform === "win32") return false;
  return (
    (lstatSync(address, { throwIfNoEntry: false })?.uid ?? process.getuid?.()) !==
    process.getuid?.()
  );
}

function listen(
  address: string,
  onSecondLaunch: (argv: string[]) => void,
): Promise<Server | undefined> {
  const server = createServer((socket) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("error", () => {});
    socket.on("data", (piece: string) => {
      text += piece;
      if (!text.endsWith("\n")) return;
      const argv = readArguments(text);
      socket.end("taken\n");
      if (argv) onSecondLaunch(argv);
    });
  });
  return new Promise((resolve) => {
    server.once("error", () => resolve(undefined));
    server.listen(address, () => resolve(server));
  });
}

function readArguments(text: string): string[] | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) ? value.map(String) : undefined;
  } catch {
    return undefined;
  }
}

function handOver(address: string, argv: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.write(JSON.stringify(argv) + "\n"));
    socket.setTimeout(HANDOVER_LIMIT_MS, () => socket.destroy());
    socket.once("data", () => {
      resolve(true);
      socket.destroy();
    });
    socket.on("error", () => {});
    socket.once("close", () => resolve(false));
  });
}
