// Starts the browser's process. It takes longer than all else on the way to the first screen,
// so this file loads little.

import { join } from "node:path";
import type { ThemeSource } from "../types.ts";
import { DevTools } from "./devtools.ts";
import { browserFlags, prepareBrowserProfile, themeEnvironment, WAITING_PAGE } from "./profile.ts";

export interface BrowserLaunch {
  /** The browser's program. */
  browser: string;
  /** The application's profile folder; the browser gets a folder of its own in it. */
  profile: string;
  /** More flags for the browser. Tests open its debugging port with them. */
  flags?: string[] | undefined;
}

export interface LaunchedBrowser {
  devTools: DevTools;
  theme: ThemeSource;
  /**
   * What its first window waits for. A browser that starts with a window opens it sooner than
   * one that is asked for it afterwards, and the host can load meanwhile.
   */
  pageUrl?: string | undefined;
}

export function launchBrowser(
  launch: BrowserLaunch,
  theme: ThemeSource,
  pageUrl?: string,
): LaunchedBrowser {
  prepareBrowserProfile(browserFolder(launch), theme);
  const first = pageUrl ? `--app=${WAITING_PAGE}` : "--no-startup-window";
  const flags = [first, ...windowFlags(launch)];
  return {
    devTools: new DevTools(launch.browser, flags, themeEnvironment(theme)),
    theme,
    pageUrl,
  };
}

export function windowFlags(launch: BrowserLaunch): string[] {
  return [
    ...browserFlags(browserFolder(launch)),
    ...(launch.flags ?? []),
    "--window-size=1280,840",
  ];
}

export function browserFolder({ profile }: Pick<BrowserLaunch, "profile">): string {
  return join(profile, "browser");
}
