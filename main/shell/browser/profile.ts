// The browser's own folder in the profile, and the flags that make it a plain window without hints,
// sign-in or requests to its maker.

import { spawnSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { parseJson } from "../../../shared/json.ts";
import { readIfThere, writeFileAtomic } from "../../lib/files.ts";
import { pollUntil } from "../../lib/poll-until.ts";
import type { ThemeSource } from "../types.ts";

/**
 * The page's address, which only this process answers. It is a single word, because the browser
 * shows it as the sender of notifications.
 */
export const PAGE_ORIGIN = "https://velmora";

/**
 * The first window opens this page until the host is connected. Nobody answers at this address, not
 * even with a refusal, so the browser goes on trying and shows no error.
 */
export const WAITING_PAGE = "https://192.0.2.1/";

const NOBODY = "http://127.0.0.1:9";

export function browserFlags(userData: string): string[] {
  return [
    ...rootFlags(),
    `--user-data-dir=${userData}`,
    "--no-first-run",
    "--no-default-browser-check",
    "--hide-crash-restore-bubble",
    "--disable-sync",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-default-apps",
    "--disable-domain-reliability",
    "--no-pings",
    // Pictures from a workspace with a password must not stay on the disk. This is one byte, because
    // 0 would mean the usual size.
    "--disk-cache-size=1",
    "--metrics-recording-only",
    "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,NetworkTimeServiceQuerying",
    // Timers have to ring even while the window is covered.
    "--disable-background-timer-throttling",
    "--disable-backgrounding-occluded-windows",
    "--disable-renderer-backgrounding",
    "--autoplay-policy=no-user-gesture-required",
    "--class=velmora",
    // Otherwise the browser starts a third process for pages while it draws the first screen, and
    // keeps it for another site, which nobody opens here.
    "--renderer-process-limit=2",
    // Some services of the browser send requests whatever the other flags say. Host rules would stop
    // them too, but cause a warning in the window.
    `--component-updater=url-source=${NOBODY}/`,
    `--gaia-config-contents=${JSON.stringify({ urls: { gaia_url: { url: NOBODY } } })}`,
  ];
}

/** The browser refuses to run as root while its sandbox is on. */
export function rootFlags(): string[] {
  return process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
}

const COLOR_SCHEMES: Record<ThemeSource, number> = { system: 0, light: 1, dark: 2 };

/** Call this before the browser starts. An empty window has these colours until the page is drawn. */
export function prepareBrowserProfile(userData: string, theme: ThemeSource): void {
  removeForeignLock(userData);
  deleteIfForgotten(userData);
  keepNoSessions(join(userData, "Default"));
  const file = join(userData, "Default", "Preferences");
  const scheme = COLOR_SCHEMES[theme];
  const stored = readPreferences(file);
  const known = { color_scheme: 0, color_scheme2: 0, ...stored?.browser?.theme };
  if (stored && known.color_scheme === scheme && known.color_scheme2 === scheme) return;
  const preferences = stored ?? FIRST_PREFERENCES;
  const browser = {
    ...preferences.browser,
    theme: { ...known, color_scheme: scheme, color_scheme2: scheme },
  };
  writeFileAtomic(file, JSON.stringify({ ...preferences, browser }), { mode: 0o600 });
}

/** This file is beside the folder, so it is still there if the deletion is interrupted. */
const forgottenMark = (userData: string) => `${userData}.forgotten`;

/**
 * The browser's folder contains pictures and other things that it has shown. It is deleted when the
 * browser no longer writes to it.
 */
export function forgetWhenClosed(userData: string): void {
  writeFileSync(forgottenMark(userData), "");
}

export function deleteIfForgotten(userData: string): void {
  if (isInUse(userData) || !existsSync(forgottenMark(userData))) return;
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
  rmSync(forgottenMark(userData));
}

/**
 * Only one host has the profile, so a browser that still uses it is left from a host that was
 * killed. It ends by itself, even on a busy computer within a second. If it hangs, it is ended here,
 * because a new one would hand its window over to it and quit.
 */
export async function endEarlierBrowser(userData: string): Promise<void> {
  const pid = holderOf(userData);
  if (!pid) return;
  // The browser still writes after it has removed its lock, so this waits for the process.
  const hasEnded = () => Promise.resolve(!isBrowserOf(userData, pid) || undefined);
  const limit = { pollMs: 50, timeoutMs: 3_000 };
  if (await pollUntil(hasEnded, limit)) return;
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // It has just ended, or belongs to another user.
  }
  await pollUntil(hasEnded, limit);
}

/**
 * The browser refuses a folder with the lock of another computer, and nobody else would remove it.
 * This may be the lock of a copied profile's original, or one from before the computer was renamed.
 */
function removeForeignLock(userData: string): void {
  if (isInUse(userData)) return;
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"]) {
    rmSync(join(userData, name), { force: true });
  }
}

function isInUse(userData: string): boolean {
  return holderOf(userData) !== undefined;
}

/** The browser's process, whose number is in its lock. */
function holderOf(userData: string): number | undefined {
  try {
    const holder = readlinkSync(join(userData, "SingletonLock"));
    const pid = Number(holder.slice(holder.lastIndexOf("-") + 1));
    return isBrowserOf(userData, pid) ? pid : undefined;
  } catch {
    return undefined;
  }
}

/** An old lock may have the number of another program by now. */
function isBrowserOf(userData: string, pid: number): boolean {
  const words = `${commandLineOf(pid).replaceAll("\0", " ")} `;
  return words.includes(` --user-data-dir=${userData} `);
}

function commandLineOf(pid: number): string {
  if (process.platform !== "linux") {
    return spawnSync("ps", ["-o", "args=", "-p", String(pid)], { encoding: "utf8" }).stdout ?? "";
  }
  try {
    return readFileSync(`/proc/${pid}/cmdline`, "utf8");
  } catch {
    return "";
  }
}

/**
 * To restore its windows, the browser would save everything in the page's fields, even from a
 * workspace with a password. There is no setting for this, but files in place of its folders stop it.
 */
function keepNoSessions(folder: string): void {
  mkdirSync(folder, { recursive: true });
  for (const name of ["Sessions", "Sessions_Encrypted"]) {
    const place = join(folder, name);
    if (statSync(place, { throwIfNoEntry: false })?.isFile()) continue;
    rmSync(place, { recursive: true, force: true });
    writeFileSync(place, "");
  }
}

interface Preferences {
  browser?: { theme?: { color_scheme?: number; color_scheme2?: number } };
}

function readPreferences(file: string): Preferences | undefined {
  return parseJson(readIfThere(file)?.toString() ?? "") as Preferences | undefined;
}

/** On Linux, an empty window first has the colours of the desktop's theme. */
export function themeEnvironment(theme: ThemeSource): Record<string, string> {
  if (process.platform !== "linux" || theme === "system" || process.env.GTK_THEME) return {};
  return { GTK_THEME: theme === "dark" ? "Adwaita:dark" : "Adwaita" };
}

const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  profile: {
    password_manager_enabled: false,
    default_content_setting_values: { notifications: 1 },
  },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  search: { suggest_enabled: false },
  download: { prompt_for_download: true },
  download_bubble: { partial_view_enabled: false },
  browser: {
    show_home_button: false,
    has_seen_welcome_page: true,
  },
  signin: { allowed: false },
  // Otherwise the browser looks up our own address, which only this process answers.
  net: { network_prediction_options: 2 },
};
