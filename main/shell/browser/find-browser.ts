// Finds an installed browser that is based on Chromium.

import { delimiter, join } from "node:path";
import { isProgram } from "../platform.ts";

/** ASSISTANT_BROWSER can name a browser that isn't found here. */
export function findBrowser(): string | undefined {
  // A value of nothing but spaces becomes empty here and counts as unset.
  const named = process.env.ASSISTANT_BROWSER?.trim();
  // A named browser replaces the search. If no program is there, the result is undefined, even
  // when another browser is installed.
  return (named ? [named] : candidates()).find(isProgram);
}

/**
 * Checks no paths itself, so it only makes sense after `findBrowser` has returned undefined. It
 * reads the variable in the same way, to tell a wrong name from a search without a result.
 */
export function missingBrowserMessage(): string {
  const named = process.env.ASSISTANT_BROWSER?.trim();
  return named
    ? `ASSISTANT_BROWSER names "${named}", and no program is there.`
    : "Velmora draws its window with an installed browser of the Chromium family, and found none. " +
        "Install Chromium, Chrome, Edge or Brave, or name its program in ASSISTANT_BROWSER.";
}

/**
 * Paths where a browser might be, whether or not they exist. The order matters, because
 * `findBrowser` takes the first that is a program.
 */
function candidates(): string[] {
  const { env, platform } = process;
  if (platform === "darwin") {
    const applications = ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"];
    return ["/Applications", join(env.HOME ?? "", "Applications")].flatMap((folder) =>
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
    // A variable that isn't set adds an empty list, which `flatMap` drops.
    const folders = ["PROGRAMFILES", "PROGRAMFILES(X86)", "LOCALAPPDATA"].flatMap(
      (name) => env[name] ?? [],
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
  // An empty entry in PATH would turn into a bare name like "chromium", which means the current
  // directory.
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  // The name counts before the folder: "chromium" in the last folder of PATH wins over
  // "google-chrome" in the first.
  return names.flatMap((name) => folders.map((folder) => join(folder, name)));
}
