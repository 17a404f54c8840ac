/*
 * Finds a name to show for this computer: the one set in macOS, else the host name without its
 * ".local" ending, else "Desktop".
 */
import { execFile } from "node:child_process";
import { hostname } from "node:os";
import { promisify } from "node:util";

interface ComputerNameOptions {
  platform?: NodeJS.Platform;
  systemName?: () => Promise<string>;
  hostName?: () => string;
}

export async function computerName({
  platform = process.platform,
  systemName = macComputerName,
  hostName = hostname,
}: ComputerNameOptions = {}): Promise<string> {
  // A failed or timed-out scutil counts as no name. Trimming removes the line break of its output,
  // and turns a name of mere spaces into none, so the host name is used.
  const given = platform === "darwin" ? await systemName().catch(() => "") : "";
  return given.trim() || hostName().replace(/\.local$/i, "") || "Desktop";
}

async function macComputerName(): Promise<string> {
  const { stdout } = await promisify(execFile)("/usr/sbin/scutil", ["--get", "ComputerName"], {
    timeout: 2000,
  });
  return stdout;
}
