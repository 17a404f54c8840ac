// A screen for real windows, on a machine that has none.

import { spawn } from "node:child_process";

export interface Display {
  name: string;
  stop(): void;
}

/** The existing screen, or a virtual one. */
export async function openDisplay(): Promise<Display> {
  if (process.env.DISPLAY || process.platform !== "linux") {
    return { name: process.env.DISPLAY ?? "", stop: () => {} };
  }
  return openVirtualDisplay();
}

/** Always a virtual screen, because somebody may be using the real one. */
export async function openVirtualDisplay(): Promise<Display> {
  // It chooses a free number by itself and writes it to this pipe when it is ready.
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1400x900x24"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  // This also works if a failure ends the process early.
  process.once("exit", () => server.kill());
  const number = await new Promise<string>((resolve, reject) => {
    server.once("error", reject);
    server.once("exit", () => reject(new Error("Xvfb ended at once.")));
    server.stdio[3]?.once("data", (text: Buffer) => resolve(text.toString().trim()));
  });
  return { name: `:${number}`, stop: () => void server.kill() };
}
