// Starts the browser. Until the first screen is there, nothing else takes as long, so this file
// imports very little.

import { join } from "node:path";
import type { ThemeSource } from "../types.ts";
import { DevTools } from "./devtools.ts";
import { browserFlags, prepareBrowserProfile, themeEnvironment, WAITING_PAGE } from "./profile.ts";

export interface BrowserLaunch {
  /** The browser's program. */
  browser: string;
  /** The application's profile folder. The browser's own folder is inside. */
  profile: string;
  /** More flags for the browser. Tests use them to open its debugging port. */
  flags?: string[] | undefined;
}

export interface LaunchedBrowser {
  devTools: DevTools;
  theme: ThemeSource;
  /**
   * The address of the first window, which waits until the host is ready. A browser that starts
   * with a window shows it sooner than one that is asked for it later, and the host can load in the
   * meantime.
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
