// Finds an installed browser that is based on Chromium.

import { accessSync, constants, statSync } from "node:fs";
import { delimiter, join } from "node:path";

type Environment = Record<string, string | undefined>;

/** ASSISTANT_BROWSER can name a browser that isn't found here. */
export function findBrowser(
  environment: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  const named = environment.ASSISTANT_BROWSER?.trim();
  if (named) return isProgram(named) ? named : undefined;
  return candidates(environment, platform).find(isProgram);
}

export function missingBrowserMessage(environment: Environment = process.env): string {
  const named = environment.ASSISTANT_BROWSER?.trim();
  return named
    ? `ASSISTANT_BROWSER names "${named}", and no program is there.`
    : "Velmora draws its window with an installed browser of the Chromium family, and found none. " +
        "Install Chromium, Chrome, Edge or Brave, or name its program in ASSISTANT_BROWSER.";
}

function candidates(environment: Environment, platform: NodeJS.Platform): string[] {
  if (platform === "darwin") {
    const applications = ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"];
    return ["/Applications", join(environment.HOME ?? "", "Applications")].flatMap((folder) =>
      applications.map((name) => join(folder, `${name}.app/Contents/MacOS/${name}`)),
    );
  }
  if (platform === "win32") {
    const programs = [
      "Google/Chrome/Application/chrome.exe",
      "Microsoft/Edge/Application/msedge.exe",
      "Chromium/Application/chrome.exe",
      "BraveSoftware/Brave-Browser/Application/brave.exe",
    ];
    const folders = ["PROGRAMFILES", "PROGRAMFILES(X86)", "LOCALAPPDATA"].flatMap(
      (name) => environment[name] ?? [],
    );
    return folders.flatMap((folder) => programs.map((program) => join(folder, program)));
  }
  const names = [
    "chromium",
    "chromium-browser",
    "google-chrome-stable",
    "google-chrome",
    "microsoft-edge-stable",
    "microsoft-edge",
    "brave-browser",
  ];
  const folders = (environment.PATH ?? "").split(delimiter).filter(Boolean);
  return names.flatMap((name) => folders.map((folder) => join(folder, name)));
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
