// Answers the page's requests for light and dark colours.

import { IPC_CHANNELS } from "../../bridge/channels.ts";
import { isAppearance } from "../../shared/app.ts";
import { writeFileAtomic } from "../lib/files.ts";
import type { DesktopShell } from "../shell/types.ts";
import { appearanceFile, readAppearance } from "./appearance-file.ts";

export function registerAppearanceIpc(
  shell: Pick<DesktopShell, "handle" | "setTheme">,
  profile: string,
): void {
  shell.handle(IPC_CHANNELS.appearanceGet, () => readAppearance(profile));
  shell.handle(IPC_CHANNELS.appearanceSet, ([, appearance]) => {
    if (!isAppearance(appearance)) throw new Error(`Unknown appearance: ${String(appearance)}`);
    // First, so that the choice counts for this run even if the file can't be written.
    shell.setTheme(appearance);
    writeFileAtomic(appearanceFile(profile), JSON.stringify({ appearance }));
  });
}
