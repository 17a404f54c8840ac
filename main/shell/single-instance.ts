// Allows only one process for each profile. It locks a file there, and the system releases the lock
// when the process ends. Later launches pass their arguments to the running process and quit.

import { once } from "node:events";
import {
  mkdtempSync,
  readFileSync,
  rmdirSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as sleep } from "node:timers/promises";
import { parseJson } from "../../shared/json.ts";

const LOCK_FILE = "instance.lock";
/** Contains the address at which the running process listens. */
const ADDRESS_FILE = "instance";

const HANDOVER_LIMIT_MS = 3_000;
/** Longer than the application ever takes to quit. */
const CLAIM_LIMIT_MS = 15_000;
const RETRY_MS = 50;
const SQLITE_BUSY = 5;
const SQLITE_NOTADB = 26;

/** Returns undefined if another process has the profile. It has then received the arguments. */
export async function claimInstance(
  profile: string,
  argv: string[],
): Promise<InstanceClaim | undefined> {
  const lock = join(profile, LOCK_FILE);
  const addressFile = join(profile, ADDRESS_FILE);
  const deadline = performance.now() + CLAIM_LIMIT_MS;
  while (performance.now() < deadline) {
    const unlock = lockFile(lock);
    if (unlock) return holdProfile(addressFile, addressPrefix(lock), unlock);
    const address = readAddress(addressFile, addressPrefix(lock));
    if (address && (await handOver(address, argv))) return undefined;
    // The other process isn't listening yet, or is about to quit.
    await sleep(RETRY_MS);
  }
  throw new Error("Another copy of Velmora holds this profile and does not answer.");
}

/**
 * Returns a function that unlocks the file; undefined if another process has locked it. Node.js can't
 * lock files, but SQLite can. The SQLite of Node.js loads faster than the one for documents.
 */
function lockFile(path: string): (() => void) | undefined {
  const database = new DatabaseSync(path, { timeout: 0 });
  try {
    database.exec("BEGIN EXCLUSIVE");
  } catch (error) {
    database.close();
    const { errcode } = error as { errcode?: number };
    if (errcode === SQLITE_BUSY) return undefined;
    if (errcode !== SQLITE_NOTADB) throw error;
    // The file is damaged. The next attempt can use the empty one.
    truncateSync(path);
    return undefined;
  }
  return () => void database.close();
}

export type InstanceClaim = ReturnType<typeof holdProfile>;

function holdProfile(addressFile: string, prefix: string, unlock: () => void) {
  const early: string[][] = [];
  let listener: (argv: string[]) => void = (second) => early.push(second);
  const server = createServer((socket) => receive(socket, (argv) => listener(argv)));
  server.unref();
  let address = "";
  const listen = async () => {
    const earlier = readAddress(addressFile, prefix);
    if (earlier) removeAddress(earlier);
    address = newAddress(prefix);
    server.listen(address);
    await once(server, "listening");
    writeFileSync(addressFile, address, { mode: 0o600 });
  };
  // The browser has to start first.
  const beginning = setImmediate(() => {
    // Later launches will say that nobody answers, but this process works normally.
    listen().catch((error: unknown) =>
      console.error("[shell] later launches are not heard:", error),
    );
  });

  /** From now on, later launches wait until the profile is free. */
  const retire = () => {
    clearImmediate(beginning);
    if (!server.listening) return;
    server.close();
    removeAddress(address);
  };
  return {
    /** Calls the listener for each later launch, including those from before this call. */
    onLaunch(next: (argv: string[]) => void) {
      listener = next;
      for (const second of early.splice(0)) next(second);
    },
    retire,
    /** Releases the profile for the next launch. */
    release() {
      retire();
      unlock();
    },
  };
}

/**
 * A copied profile also contains the address file of its original. This prefix belongs to one folder
 * only, so the copy notices that the address isn't its own.
 */
function addressPrefix(lock: string): string {
  const { dev, ino } = statSync(lock, { bigint: true });
  return `velmora-${dev.toString(36)}-${ino.toString(36)}-`;
}

function readAddress(file: string, prefix: string): string | undefined {
  try {
    const address = readFileSync(file, "utf8");
    return address.includes(prefix) ? address : undefined;
  } catch {
    return undefined;
  }
}

/** Only this user can reach the address, as the arguments may contain a secret for a new device. */
function newAddress(prefix: string): string {
  if (process.platform === "win32") return `\\\\.\\pipe\\${prefix}${crypto.randomUUID()}`;
  // Not in the profile, because the path of a socket can only have about a hundred characters.
  const folder = mkdtempSync(join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), prefix));
  return join(folder, "socket");
}

function removeAddress(address: string): void {
  if (process.platform === "win32") return;
  try {
    rmSync(address, { force: true });
    rmdirSync(dirname(address));
  } catch {
    // It is already gone, or belongs to another user by now.
  }
}

function receive(socket: Socket, onLaunch: (argv: string[]) => void): void {
  let text = "";
  socket.setEncoding("utf8");
  socket.on("error", () => {});
  socket.on("data", (piece: string) => {
    text += piece;
    if (!text.endsWith("\n")) return;
    const argv = readArguments(text);
    socket.end("taken\n");
    if (argv) onLaunch(argv);
  });
}

function readArguments(text: string): string[] | undefined {
  const value = parseJson(text);
  return Array.isArray(value) ? value.map(String) : undefined;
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
