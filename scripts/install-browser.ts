// Installs a browser if there is none. Where only the user may do that, they are told the command.

import { spawnSync } from "node:child_process";
import { findBrowser } from "../main/shell/browser/find-browser.ts";
import { isInstalled } from "../main/shell/platform.ts";

/** Includes fonts, which a minimal machine doesn't have. */
const BROWSER_PACKAGES = [
  "chromium",
  "chromium-sandbox",
  "fonts-liberation",
  "fonts-noto-color-emoji",
];

/** With `display`, this also installs a virtual screen, which tests and benchmarks use. */
export function installBrowser({ display = false } = {}): void {
  const { platform, env } = process;
  const missing: string[] = [];
  if (!env.ASSISTANT_BROWSER && !findBrowser()) missing.push(...BROWSER_PACKAGES);
  if (display && platform === "linux" && !isInstalled("Xvfb")) missing.push("xvfb");
  if (!missing.length) return;

  const install = `apt-get install -y --no-install-recommends ${missing.join(" ")}`;
  if (platform === "linux" && isInstalled("apt-get") && process.getuid?.() === 0) {
    console.log(`Installing ${missing.join(", ")}…`);
    const command = `apt-get update -qq && DEBIAN_FRONTEND=noninteractive ${install} >/dev/null`;
    if (spawnSync("sh", ["-c", command], { stdio: "inherit" }).status === 0) return;
  }
  const advice: Partial<Record<NodeJS.Platform, string>> = {
    darwin: "brew install --cask chromium",
    win32: "winget install Google.Chrome",
  };
  console.error(
    `This needs ${missing.join(", ")}. Install it with:\n\n  ${advice[platform] ?? `sudo ${install}`}\n\n` +
      "An installed browser of the Chromium family elsewhere can be named in ASSISTANT_BROWSER.",
  );
  process.exit(1);
}
