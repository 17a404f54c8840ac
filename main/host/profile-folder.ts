// The folder with everything that the application stores.

import { chmodSync, mkdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { errorText } from "../lib/errors.ts";

export function profileFolder(packaged: boolean): string {
  const named = process.env.ASSISTANT_DATA_DIR;
  if (named) return resolve(named);
  return join(applicationData(), packaged ? "velmora" : "velmora-development");
}

/** Makes the folder private even if it exists already and others can open it. */
export function makePrivateFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
  if (process.platform === "win32" || !(statSync(path).mode & 0o077)) return;
  try {
    chmodSync(path, 0o700);
  } catch {
    // Some drives have no access rights, and the user has chosen one.
  }
}

/** The message for a failed start, which no window can show. */
export function explainStart(error: unknown, profile: string): string {
  const code = (error as NodeJS.ErrnoException | null)?.code ?? "";
  const isDisk = ["ENOSPC", "EDQUOT", "EROFS", "EACCES", "EPERM", "ENOENT"].includes(code);
  if (!isDisk) return errorText(error);
  return `Velmora cannot write to its folder ${profile}. Make room there, or name another folder in ASSISTANT_DATA_DIR. (${errorText(error)})`;
}

function applicationData(): string {
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  if (process.platform === "win32") {
    return process.env.APPDATA ?? join(homedir(), "AppData", "Roaming");
  }
  return process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
}
