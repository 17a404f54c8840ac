// The browser's own folder inside the application's profile, and the flags that turn a
// browser into a plain window: no first-run pages, bubbles, sign-in or phoning home.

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
import { readIfThere, writeFileAtomic } from "../../lib/files.ts";
import { pollUntil } from "../../lib/poll-until.ts";
import type { ThemeSource } from "../types.ts";

/**
 * The page's address, which only we answer. One word, since the browser shows it as the sender
 * of notifications.
 */
export const PAGE_ORIGIN = "https://velmora";

/** Where the first window waits until we answer. Nobody has this address, so it shows no error. */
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
    // One byte, since none means the usual size. Our own files need no cache, and the pictures
    // of a workspace under a password must not stay behind.
    "--disk-cache-size=1",
    "--metrics-recording-only",
    "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,NetworkTimeServiceQuerying",
    // Timers ring while the window is covered.
    "--disable-background-timer-throttling",
    "--disable-backgrounding-occluded-windows",
    "--disable-renderer-backgrounding",
    "--autoplay-policy=no-user-gesture-required",
    "--class=velmora",
    // Some services ask whatever the flags say. The browser's maker is not told that somebody
    // opened Velmora. Rules for the resolver would do it too, under a warning in the window.
    `--component-updater=url-source=${NOBODY}/`,
    `--gaia-config-contents=${JSON.stringify({ urls: { gaia_url: { url: NOBODY } } })}`,
  ];
}

/** The browser refuses to run as root with its sandbox on. */
export function rootFlags(): string[] {
  return process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
}

const COLOR_SCHEMES: Record<ThemeSource, number> = { system: 0, light: 1, dark: 2 };

/**
 * Writes the browser's settings before it starts. It keeps them itself afterwards, except
 * for the colours: an empty window has them until the page is painted.
 */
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

/** Beside the folder, so that a deletion that is cut off is begun again. */
const forgottenMark = (userData: string) => `${userData}.forgotten`;

/** The browser keeps pictures, addresses and more of what it showed, and writes until it ends. */
export function forgetWhenClosed(userData: string): void {
  writeFileSync(forgottenMark(userData), "");
}

export function deleteIfForgotten(userData: string): void {
  if (isInUse(userData) || !existsSync(forgottenMark(userData))) return;
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
  rmSync(forgottenMark(userData));
}

/**
 * The browser of a host that was killed a moment ago ends by itself. Until then it keeps the
 * folder, and another one would end at once.
 */
export async function earlierBrowserEnded(userData: string): Promise<void> {
  const hasEnded = () => Promise.resolve(!isInUse(userData) || undefined);
  await pollUntil(hasEnded, { pollMs: 50, timeoutMs: 10_000 });
}

/**
 * The browser leaves a folder alone that another computer or process seems to use. After a
 * crash that can be this computer by its earlier name, and in a copied folder it is the
 * browser of the original: neither would ever give it free.
 */
function removeForeignLock(userData: string): void {
  if (isInUse(userData)) return;
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"]) {
    rmSync(join(userData, name), { force: true });
  }
}

function isInUse(userData: string): boolean {
  try {
    const holder = readlinkSync(join(userData, "SingletonLock"));
    const pid = holder.slice(holder.lastIndexOf("-") + 1);
    return commandLineOf(pid).includes(`--user-data-dir=${userData}`);
  } catch {
    return false;
  }
}

function commandLineOf(pid: string): string {
  if (process.platform !== "linux") {
    return spawnSync("ps", ["-o", "args=", "-p", pid], { encoding: "utf8" }).stdout ?? "";
  }
  try {
    return readFileSync(`/proc/${pid}/cmdline`, "utf8");
  } catch {
    return "";
  }
}

/**
 * To restore its windows one day, the browser writes down what stands in the page's fields:
 * also the words of a workspace that is under a password. No switch stops it, but without its
 * folders it cannot.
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
  const text = readIfThere(file)?.toString();
  try {
    return text ? (JSON.parse(text) as Preferences) : undefined;
  } catch {
    return undefined;
  }
}

/** On Linux an empty window has the colours of the desktop's theme before the browser's own. */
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
  // Makes a download ask for its place: that is our save dialog.
  download: { prompt_for_download: true },
  download_bubble: { partial_view_enabled: false },
  browser: {
    show_home_button: false,
    has_seen_welcome_page: true,
  },
  signin: { allowed: false },
  // Else it looks up our own origin, which only we answer.
  net: { network_prediction_options: 2 },
};
