// Where the application keeps everything it writes.

import { homedir } from "node:os";
import { join, resolve } from "node:path";

export function profileFolder(packaged: boolean): string {
  const named = process.env.ASSISTANT_DATA_DIR;
  if (named) return resolve(named);
  return join(applicationData(), packaged ? "velmora" : "velmora-development");
}

function applicationData(): string {
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  if (process.platform === "win32") {
    return process.env.APPDATA ?? join(homedir(), "AppData", "Roaming");
  }
  return process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
}
