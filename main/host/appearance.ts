// The page's questions about light and dark.

import { IPC_CHANNELS } from "../../bridge/channels.ts";
import { envelope } from "../../bridge/envelope.ts";
import { isAppearance } from "../../shared/app.ts";
import { writeFileAtomic } from "../lib/files.ts";
import type { DesktopShell } from "../shell/types.ts";
import { appearanceFile, readAppearance } from "./appearance-file.ts";

export function registerAppearanceIpc(
  shell: Pick<DesktopShell, "handle" | "setTheme">,
  profile: string,
): void {
  shell.handle(IPC_CHANNELS.appearanceGet, () => envelope(() => readAppearance(profile)));
  shell.handle(IPC_CHANNELS.appearanceSet, ([appearance]) =>
    envelope(() => {
      if (!isAppearance(appearance)) throw new Error(`Unknown appearance: ${String(appearance)}`);
      // This comes first, so that the choice holds for this run even where nothing can be written.
      shell.setTheme(appearance);
      writeFileAtomic(appearanceFile(profile), JSON.stringify({ appearance }));
    }),
  );
}
