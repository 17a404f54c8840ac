// A screen for real windows on a machine that has none.

import { spawn } from "node:child_process";

export interface Display {
  name: string;
  stop(): void;
}

/** The screen there is, or a virtual one. */
export async function openDisplay(): Promise<Display> {
  if (process.env.DISPLAY || process.platform !== "linux") {
    return { name: process.env.DISPLAY ?? "", stop: () => {} };
  }
  return openVirtualDisplay();
}

/** One of its own, also where there is a screen: somebody may be working there. */
export async function openVirtualDisplay(): Promise<Display> {
  // It picks a free number itself and tells it on this pipe once it listens.
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1400x900x24"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  // Also when a failure ends the process before anybody stops it.
  process.once("exit", () => server.kill());
  const number = await new Promise<string>((resolve, reject) => {
    server.once("error", reject);
    server.once("exit", () => reject(new Error("Xvfb ended at once.")));
    server.stdio[3]?.once("data", (text: Buffer) => resolve(text.toString().trim()));
  });
  return { name: `:${number}`, stop: () => void server.kill() };
}
