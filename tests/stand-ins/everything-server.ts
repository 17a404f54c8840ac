// A tool server written by others, over HTTP on a free port.

import { spawn } from "node:child_process";
import { createServer } from "node:net";
import type { AddressInfo } from "node:net";
import { join } from "node:path";

const SERVER = join(
  import.meta.dirname,
  "../../node_modules/@modelcontextprotocol/server-everything/dist/index.js",
);

/**
 * Resolves once the server accepts requests. Pass `onPort` to start one again at an address that a
 * client already knows.
 */
export async function startEverythingServer(transport: "streamableHttp" | "sse", onPort?: number) {
  const port = onPort ?? (await freePort());
  const child = spawn(process.execPath, [SERVER, transport], {
    env: { ...process.env, PORT: String(port) },
    stdio: ["ignore", "pipe", "pipe"],
  });
  // Used twice: an early end makes the start fail, and disposal waits for it.
  const ended = new Promise<void>((resolve) => child.on("close", () => resolve()));
  await new Promise<void>((resolve, reject) => {
    // The output is the only sign of readiness, and it may come on either stream. The listeners
    // stay afterwards, which keeps the pipes from filling up and blocking the child.
    const hear = (text: Buffer) => {
      if (/listening|running/i.test(text.toString())) resolve();
    };
    child.stdout.on("data", hear);
    child.stderr.on("data", hear);
    // After a successful start this has no effect, because the promise is already settled.
    void ended.then(() => reject(new Error("The server ended.")));
  });
  return {
    port,
    url: `http://127.0.0.1:${port}/${transport === "sse" ? "sse" : "mcp"}`,
    async [Symbol.asyncDispose]() {
      child.kill("SIGKILL");
      await ended;
    },
  };
}

/**
 * Port 0 makes the system choose. The port is returned only after this server has closed, or the
 * child couldn't listen on it.
 */
function freePort(): Promise<number> {
  return new Promise((resolve) => {
    const server = createServer().listen(0, "127.0.0.1", () => {
      const { port } = server.address() as AddressInfo;
      server.close(() => resolve(port));
    });
  });
}
