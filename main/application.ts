// The application's process: makes the desktop shell, gives it to the host and waits for
// the end.

import { accessSync, constants, readFileSync } from "node:fs";
import { join } from "node:path";
import { initAppearance } from "./host/appearance.ts";
import { developmentPage } from "./host/environment.ts";
import { makePrivateFolder, profileFolder } from "./host/profile-folder.ts";
import { debug } from "./lib/debug.ts";
import { errorText } from "./lib/errors.ts";
import { BrowserShell } from "./shell/browser/browser-shell.ts";
import { findBrowser, missingBrowserMessage } from "./shell/browser/find-browser.ts";
import { launch, type Command } from "./shell/platform.ts";
import { systemSecretBox } from "./shell/secret-box.ts";
import { FeedUpdateEngine } from "./shell/update-engine.ts";

interface Manifest {
  version: string;
  /** A release says so in its manifest. */
  packaged?: boolean;
  /** PEM of the key that signs its updates. */
  updateKey?: string;
}

/** @param folder holds the application's code, its built interface and its resources */
export async function runApplication(folder: string): Promise<void> {
  const browser = findBrowser();
  if (!browser) return fail(missingBrowserMessage());

  const manifest = JSON.parse(readFileSync(join(folder, "package.json"), "utf8")) as Manifest;
  const profile = profileFolder(manifest.packaged === true);
  const shell = createShell(browser, folder, profile, manifest);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => void shell.quit());
  }
  // A failure that nobody waited for is worth a line, not the user's open work.
  process.on("unhandledRejection", (error) => console.error("[main] unheard failure:", error));
  const argv = process.argv.slice(2);
  try {
    // In a folder it cannot write to, the browser would end without a word.
    makePrivateFolder(profile);
    accessSync(profile, constants.W_OK);
    // One process for each profile: two would write over each other's files.
    if (await shell.claimSingleInstance(argv)) {
      initAppearance(shell, profile);
      // Before the host's code is loaded, so that the browser starts meanwhile. The first
      // window reports what goes wrong here.
      shell.startAhead(developmentPage(shell.app)).catch(() => {});
      const { startHost } = await import("./host/start.ts");
      debug("shell", () => "the host is loaded");
      await startHost({ shell, profile, argv });
    } else {
      await shell.quit();
    }
  } catch (error) {
    await shell.quit();
    return fail(explain(error, profile));
  }
  await shell.ended;
}

function createShell(
  browser: string,
  folder: string,
  profile: string,
  { version, packaged = false, updateKey }: Manifest,
): BrowserShell {
  const launchCommand: Command = {
    program: process.execPath,
    args: [join(folder, "main/run.js")],
  };
  return new BrowserShell({
    app: { name: "Velmora", version, packaged, folder, resources: join(folder, "resources") },
    browser,
    profile,
    pageFolder: join(folder, "build/renderer"),
    pageScript: join(folder, "build/page-script.js"),
    secrets: systemSecretBox(profile),
    updates: new FeedUpdateEngine({
      currentVersion: version,
      publicKey: updateKey,
      cacheFolder: join(profile, "updates"),
      installFolder: packaged ? folder : undefined,
      relaunch: () => launch(launchCommand),
    }),
    launchCommand,
    // How the tests look inside; a release takes no flags from outside.
    flags: packaged ? [] : process.env.ASSISTANT_BROWSER_FLAGS?.split(" ").filter(Boolean),
  });
}

function explain(error: unknown, profile: string): string {
  const code = (error as NodeJS.ErrnoException | null)?.code ?? "";
  const isDisk = ["ENOSPC", "EDQUOT", "EROFS", "EACCES", "EPERM", "ENOENT"].includes(code);
  if (!isDisk) return errorText(error);
  return `Velmora cannot write to its folder ${profile}. Make room there, or name another folder in ASSISTANT_DATA_DIR. (${errorText(error)})`;
}

function fail(message: string): void {
  console.error(message);
  process.exitCode = 1;
}
