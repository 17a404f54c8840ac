// The application's process: makes the desktop shell and gives it to the host.

import { readFileSync } from "node:fs";
import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { profileFolder } from "./host/profile-folder.ts";
import { debug } from "./lib/debug.ts";
import { errorText } from "./lib/errors.ts";
import { BrowserShell } from "./shell/browser/browser-shell.ts";
import { findBrowser, missingBrowserMessage } from "./shell/browser/find-browser.ts";
import { launch, type Command } from "./shell/platform.ts";
import { systemSecretBox } from "./shell/secret-box.ts";
import { FeedUpdateEngine } from "./shell/update-engine.ts";

const folder = join(import.meta.dirname, "..");
const manifest = JSON.parse(readFileSync(join(folder, "package.json"), "utf8")) as {
  version: string;
  packaged?: boolean;
  updateKey?: string;
};
const packaged = manifest.packaged === true;
const profile = profileFolder(packaged);
const launchCommand: Command = {
  program: process.execPath,
  args: [join(import.meta.dirname, "run.ts")],
};

// Loading the host takes a third of the time when its code was compiled before.
enableCompileCache(join(profile, "compiled"));

const browser = findBrowser();
if (!browser) fail(missingBrowserMessage());

const shell = new BrowserShell({
  app: {
    name: "Velmora",
    version: manifest.version,
    packaged,
    folder,
    resources: join(folder, "resources"),
  },
  browser,
  profile,
  pageFolder: join(folder, "build/renderer"),
  pageScript: join(folder, "build/page-script.js"),
  secrets: systemSecretBox(profile),
  updates: new FeedUpdateEngine({
    currentVersion: manifest.version,
    publicKey: manifest.updateKey,
    cacheFolder: join(profile, "updates"),
    installFolder: packaged ? folder : undefined,
    relaunch: () => launch(launchCommand),
  }),
  launchCommand,
  // How the tests look inside; a release takes no flags from outside.
  flags: packaged ? [] : process.env.ASSISTANT_BROWSER_FLAGS?.split(" ").filter(Boolean),
});
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => void shell.quit());
}

try {
  const argv = process.argv.slice(2);
  // Before the host's code is loaded, so that the browser starts meanwhile. A profile
  // named on purpose may have several instances beside it.
  if (process.env.ASSISTANT_DATA_DIR || (await shell.claimSingleInstance(argv))) {
    // The first window reports what goes wrong here.
    shell.startAhead(process.env.ASSISTANT_PAGE_URL).catch(() => {});
    const { startHost } = await import("./host/start.ts");
    debug("shell", () => "the host is loaded");
    await startHost({ shell, profile, argv });
  } else {
    await shell.quit();
  }
} catch (error) {
  await shell.quit();
  fail(errorText(error));
}
await shell.ended;
process.exit();

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}
