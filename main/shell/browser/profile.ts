// The browser's own folder inside the application's profile, and the flags that turn a
// browser into a plain window: no first-run pages, bubbles, sign-in or phoning home.

import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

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
    "--metrics-recording-only",
    "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication",
    // Timers ring while the window is covered.
    "--disable-background-timer-throttling",
    "--disable-backgrounding-occluded-windows",
    "--disable-renderer-backgrounding",
    "--autoplay-policy=no-user-gesture-required",
    "--class=velmora",
    // Our own origin is never looked up. Nobody answers at this address, so a page that
    // asks before we listen waits instead of showing an error.
    "--host-resolver-rules=MAP velmora 192.0.2.1",
  ];
}

/** The browser refuses to run as root with its sandbox on. */
export function rootFlags(): string[] {
  return process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
}

/** Writes the browser's settings before its first start; later it keeps them itself. */
export function seedBrowserProfile(userData: string): void {
  const preferences = join(userData, "Default", "Preferences");
  if (existsSync(preferences)) return;
  mkdirSync(dirname(preferences), { recursive: true, mode: 0o700 });
  writeFileSync(
    preferences,
    JSON.stringify({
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
        theme: { color_scheme: 2, color_scheme2: 2 },
        show_home_button: false,
        has_seen_welcome_page: true,
      },
      signin: { allowed: false },
    }),
  );
}
