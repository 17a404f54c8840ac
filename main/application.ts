// Locks the profile and starts the browser. Everything else loads in the meantime, so this file
// imports little.

import { accessSync, constants, readFileSync } from "node:fs";
import { join } from "node:path";
import { readAppearance } from "./host/appearance-file.ts";
import { developmentPage } from "./host/environment.ts";
import { explainStart, makePrivateFolder, profileFolder } from "./host/profile-folder.ts";
import { findBrowser, missingBrowserMessage } from "./shell/browser/find-browser.ts";
import { launchBrowser, type BrowserLaunch } from "./shell/browser/launch.ts";
import { PAGE_ORIGIN } from "./shell/browser/profile.ts";
import { launch, notifyCommand } from "./shell/platform.ts";
import { claimInstance } from "./shell/single-instance.ts";

export interface Manifest {
  version: string;
  /** True in a release. */
  packaged?: boolean;
  /** The public key for the signature of updates, as PEM. */
  updateKey?: string;
}

/** `folder` contains the application's code, its built interface and its resources. */
export async function runApplication(folder: string): Promise<void> {
  const browser = findBrowser();
  if (!browser) return fail(missingBrowserMessage());

  const manifest = JSON.parse(readFileSync(join(folder, "package.json"), "utf8")) as Manifest;
  const { packaged = false } = manifest;
  const profile = profileFolder(packaged);
  const argv = process.argv.slice(2);
  try {
    // If the browser can't write there, it ends without a message.
    makePrivateFolder(profile);
    accessSync(profile, constants.W_OK);
    // Two processes would overwrite each other's files.
    const claim = await claimInstance(profile, argv);
    if (!claim) return;
    // Tests use these flags to look inside. A release accepts none.
    const flags = packaged ? [] : process.env.ASSISTANT_BROWSER_FLAGS?.split(" ").filter(Boolean);
    const launching: BrowserLaunch = { browser, profile, flags };
    const pageUrl = developmentPage({ packaged }) ?? `${PAGE_ORIGIN}/`;
    const launched = await launchBrowser(launching, readAppearance(profile), pageUrl);
    const { runDesktop } = await import("./desktop.ts");
    await runDesktop({ folder, manifest, argv, claim, launch: launching, launched });
  } catch (error) {
    fail(explainStart(error, profile));
  }
}

function fail(message: string): void {
  console.error(message);
  // When it was started from a menu or by a link, there is no terminal.
  if (!process.stderr.isTTY) launch(notifyCommand("Velmora", message));
  process.exitCode = 1;
}
