// One process for each profile. Who holds it is decided by a lock on a file in the profile
// itself: the system gives it to one process only, whatever path led there, and takes it
// back when that process dies. The holder listens for later launches, which hand over their
// arguments and end.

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

export interface InstanceClaim {
  /** Gives the arguments of later launches, also of those that came before somebody listened. */
  hear(listener: (argv: string[]) => void): void;
  /** From now on later launches wait for the profile instead of handing over their arguments. */
  retire(): void;
  /** Frees the profile for the next launch. */
  release(): void;
}

const LOCK_FILE = "instance.lock";
/** Says where the holder listens. */
const ADDRESS_FILE = "instance";

const HANDOVER_LIMIT_MS = 3_000;
/** Longer than an application takes to quit. */
const PATIENCE_MS = 15_000;
const RETRY_MS = 50;
const SQLITE_BUSY = 5;
const SQLITE_NOTADB = 26;

/** Undefined when another process holds the profile; it has the arguments then. */
export async function claimInstance(
  profile: string,
  argv: string[],
): Promise<InstanceClaim | undefined> {
  const lock = join(profile, LOCK_FILE);
  const addressFile = join(profile, ADDRESS_FILE);
  const deadline = performance.now() + PATIENCE_MS;
  while (performance.now() < deadline) {
    const unlock = lockFile(lock);
    if (unlock) return holdProfile(addressFile, addressPrefix(lock), unlock);
    const address = readAddress(addressFile, addressPrefix(lock));
    if (address && (await handOver(address, argv))) return undefined;
    // The holder is not listening yet, or is on its way out.
    await sleep(RETRY_MS);
  }
  throw new Error("Another copy of Velmora holds this profile and does not answer.");
}

/**
 * Gives the way to unlock it, or nothing when another process has it. SQLite asks the
 * system for the lock, which Node itself cannot do; nothing is ever written into the file.
 * Node's own SQLite is there at once. The one that holds the documents takes its time to load,
 * and the browser can be on its way meanwhile.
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
    // Something else has written into it. Emptied it serves again; the next try takes it.
    truncateSync(path);
    return undefined;
  }
  return () => void database.close();
}

/** Listens a turn later: whoever holds the profile has more urgent things to begin with. */
function holdProfile(addressFile: string, prefix: string, unlock: () => void): InstanceClaim {
  const early: string[][] = [];
  let listener: (argv: string[]) => void = (second) => early.push(second);
  const server = createServer((socket) => receive(socket, (argv) => listener(argv)));
  server.unref();
  let address = "";
  const listen = async () => {
    const left = readAddress(addressFile, prefix);
    if (left) removeAddress(left);
    address = newAddress(prefix);
    server.listen(address);
    await once(server, "listening");
    writeFileSync(addressFile, address, { mode: 0o600 });
  };
  const beginning = setImmediate(() => {
    // Later launches then say that nobody answers; this one works all the same.
    listen().catch((error: unknown) =>
      console.error("[shell] later launches are not heard:", error),
    );
  });

  const retire = () => {
    clearImmediate(beginning);
    if (!server.listening) return;
    server.close();
    removeAddress(address);
  };
  return {
    hear(next) {
      listener = next;
      for (const second of early.splice(0)) next(second);
    },
    retire,
    release() {
      retire();
      unlock();
    },
  };
}

/**
 * Names this very folder. A copy of it brings the address file along: without this, the copy
 * would hand its launches to the original, or cut the original off from its own.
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

/** Where nobody else can listen or knock: the arguments may hold a pairing secret. */
function newAddress(prefix: string): string {
  if (process.platform === "win32") return `\\\\.\\pipe\\${prefix}${crypto.randomUUID()}`;
  // Not in the profile: socket paths may hold only about a hundred characters.
  const folder = mkdtempSync(join(process.env.XDG_RUNTIME_DIR ?? tmpdir(), prefix));
  return join(folder, "socket");
}

function removeAddress(address: string): void {
  if (process.platform === "win32") return;
  try {
    rmSync(address, { force: true });
    rmdirSync(dirname(address));
  } catch {
    // Gone already, or another user's by now.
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
