// Light, dark or the system's own: kept beside the profile's other files, since it
// holds before any workspace is open.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { IPC_CHANNELS } from "../../bridge/channels.ts";
import { envelope } from "../../bridge/envelope.ts";
import { isAppearance, type Appearance } from "../../shared/app.ts";
import { writeFileAtomic } from "../lib/files.ts";
import type { DesktopShell } from "../shell/types.ts";

export function readAppearance(profile: string): Appearance {
  try {
    const stored = JSON.parse(readFileSync(appearanceFile(profile), "utf8")) as {
      appearance?: unknown;
    } | null;
    return isAppearance(stored?.appearance) ? stored.appearance : "system";
  } catch {
    // Missing or damaged: it holds nothing that one click would not bring back.
    return "system";
  }
}

/** Gives the shell the stored appearance, before its first window takes its colours. */
export function initAppearance(shell: Pick<DesktopShell, "setTheme">, profile: string): void {
  shell.setTheme(readAppearance(profile));
}

export function registerAppearanceIpc(
  shell: Pick<DesktopShell, "handle" | "setTheme">,
  profile: string,
): void {
  shell.handle(IPC_CHANNELS.appearanceGet, () => envelope(() => readAppearance(profile)));
  shell.handle(IPC_CHANNELS.appearanceSet, ([appearance]) =>
    envelope(() => {
      if (!isAppearance(appearance)) throw new Error(`Unknown appearance: ${String(appearance)}`);
      // First, so that the choice holds for this run even where nothing can be written.
      shell.setTheme(appearance);
      writeFileAtomic(appearanceFile(profile), JSON.stringify({ appearance }));
    }),
  );
}

function appearanceFile(profile: string): string {
  return join(profile, "appearance.json");
}
