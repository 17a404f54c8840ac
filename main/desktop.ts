// Creates the desktop shell for the browser that is starting, and runs the host in it.

import { realpathSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Manifest } from "./application.ts";
import { debug } from "./lib/debug.ts";
import { BrowserShell } from "./shell/browser/browser-shell.ts";
import type { BrowserLaunch, LaunchedBrowser } from "./shell/browser/launch.ts";
import { launch as launchProgram, type Command } from "./shell/platform.ts";
import { systemSecretBox } from "./shell/secret-box.ts";
import type { InstanceClaim } from "./shell/single-instance.ts";
import { FeedUpdateEngine } from "./shell/update-engine.ts";

interface Desktop {
  folder: string;
  manifest: Manifest;
  argv: string[];
  claim: InstanceClaim;
  launch: BrowserLaunch;
  launched: LaunchedBrowser;
}

export async function runDesktop(desktop: Desktop): Promise<void> {
  const shell = createShell(desktop);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => void shell.quit());
  }
  // A failure in the background must not end the application.
  process.on("unhandledRejection", (error) => console.error("[main] unheard failure:", error));
  // If this fails, opening the first window fails too and reports it.
  shell.start().catch(() => {});
  try {
    const { startHost } = await import("./host/start.ts");
    debug("shell", () => "the host is loaded");
    await startHost({ shell, profile: desktop.launch.profile, argv: desktop.argv });
  } catch (error) {
    await shell.quit();
    throw error;
  }
  await shell.ended;
}

function createShell({ folder, manifest, claim, launch, launched }: Desktop): BrowserShell {
  const { version, packaged = false, updateKey } = manifest;
  const { profile } = launch;
  const place = installedAt(folder);
  const launchCommand = startCommand(folder, place, packaged);
  return new BrowserShell({
    ...launch,
    launched,
    claim,
    app: { version, packaged, folder, resources: join(folder, "resources") },
    pageFolder: join(folder, "build/renderer"),
    pageScript: join(folder, "build/page-script.js"),
    secrets: systemSecretBox(profile),
    updates: new FeedUpdateEngine({
      currentVersion: version,
      publicKey: updateKey,
      cacheFolder: join(profile, "updates"),
      installFolder: packaged ? place : undefined,
      relaunch: () => launchProgram(launchCommand),
    }),
    launchCommand,
  });
}

/** The link or folder from which the application was started. Updates replace it. */
function installedAt(folder: string): string {
  const started = dirname(dirname(process.argv[1] ?? ""));
  try {
    return realpathSync(started) === realpathSync(folder) ? started : folder;
  } catch {
    return folder;
  }
}

function startCommand(folder: string, place: string, packaged: boolean): Command {
  // When running from the sources, an account server may have to start first (scripts/launch.ts).
  const { ASSISTANT_START: start } = process.env;
  if (!packaged && start) {
    const [program = "", ...args] = JSON.parse(start) as string[];
    return { program, args };
  }
  const program = process.execPath.startsWith(folder)
    ? join(place, process.execPath.slice(folder.length))
    : process.execPath;
  return { program, args: [join(place, "main/run.js")] };
}
