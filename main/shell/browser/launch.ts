// Starts the browser. Nothing else at the start takes as long, so this file imports very little.

import { join } from "node:path";
import type { ThemeSource } from "../types.ts";
import { DevTools } from "./devtools.ts";
import {
  browserFlags,
  endEarlierBrowser,
  prepareBrowserProfile,
  themeEnvironment,
  WAITING_PAGE,
} from "./profile.ts";

export interface BrowserLaunch {
  browser: string;
  /** The application's profile folder. The browser's own folder is inside. */
  profile: string;
  /** More flags for the browser. Tests use them to open its debugging port. */
  flags?: string[] | undefined;
}

export type LaunchedBrowser = Awaited<ReturnType<typeof launchBrowser>>;

/**
 * `pageUrl` is the address for the first window. The browser opens this window as it starts, because
 * that is quicker than asking for one later. It waits there until the host is ready.
 */
export async function launchBrowser(launch: BrowserLaunch, theme: ThemeSource, pageUrl?: string) {
  await endEarlierBrowser(browserFolder(launch));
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
