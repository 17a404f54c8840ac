// The application's first moments: claims the profile and sends the browser on its way. What
// else there is loads while it starts, so this file imports little.

import { accessSync, constants, readFileSync } from "node:fs";
import { join } from "node:path";
import { readAppearance } from "./host/appearance-file.ts";
import { developmentPage } from "./host/environment.ts";
import { explainStart, makePrivateFolder, profileFolder } from "./host/profile-folder.ts";
import { findBrowser, missingBrowserMessage } from "./shell/browser/find-browser.ts";
import { browserFolder, launchBrowser, type BrowserLaunch } from "./shell/browser/launch.ts";
import { earlierBrowserEnded, PAGE_ORIGIN } from "./shell/browser/profile.ts";
import { launch, notifyCommand } from "./shell/platform.ts";
import { claimInstance } from "./shell/single-instance.ts";

export interface Manifest {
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
  const { packaged = false } = manifest;
  const profile = profileFolder(packaged);
  const argv = process.argv.slice(2);
  try {
    // In a folder it cannot write to, the browser would end without a word.
    makePrivateFolder(profile);
    accessSync(profile, constants.W_OK);
    // One process for each profile: two would write over each other's files.
    const claim = await claimInstance(profile, argv);
    if (!claim) return;
    // How the tests look inside; a release takes no flags from outside.
    const flags = packaged ? [] : process.env.ASSISTANT_BROWSER_FLAGS?.split(" ").filter(Boolean);
    const launching: BrowserLaunch = { browser, profile, flags };
    const pageUrl = developmentPage({ packaged }) ?? `${PAGE_ORIGIN}/`;
    await earlierBrowserEnded(browserFolder(launching));
    const launched = launchBrowser(launching, readAppearance(profile), pageUrl);
    const { runDesktop } = await import("./desktop.ts");
    await runDesktop({ folder, manifest, argv, claim, launch: launching, launched });
  } catch (error) {
    fail(explainStart(error, profile));
  }
}

function fail(message: string): void {
  console.error(message);
  // Started from a menu or by a link, it has no terminal where anybody would read that.
  if (!process.stderr.isTTY) launch(notifyCommand("Velmora", message));
  process.exitCode = 1;
}
