// The main window, its links and the menu.

import type { BackendEvent } from "../../bridge/events.ts";
import { systemClock, type Clock } from "../lib/clock.ts";
import { isExternalLink } from "../shell/platform.ts";
import type { DesktopShell, MenuItem, ShellWindow, WindowOptions } from "../shell/types.ts";
import { DISPLAY_NAME, legalUrl } from "../../shared/product.ts";

export interface RefreshedBackend {
  sweepExpiredCards(): void;
  refreshCalendars(): Promise<unknown>;
}

export interface WindowContext {
  shell: Pick<DesktopShell, "openWindow" | "openExternal">;
  backend: () => RefreshedBackend | undefined;
  pendingPairLink: () => string | undefined;
  forwardEvent: (event: BackendEvent) => void;
  backgroundReset: BackgroundResetPolicy;
  /** The page of a development server, used instead of the built one. */
  pageUrl?: string;
}

export async function createWindow(context: WindowContext): Promise<ShellWindow> {
  const { shell, pageUrl, pendingPairLink, backgroundReset, forwardEvent } = context;
  const window = await shell.openWindow({
    width: 1280,
    height: 840,
    backgroundColor: "#16181d",
    onNavigate: linkRules(shell, pageUrl),
    ...(pageUrl && { pageUrl }),
  });

  // The link stays pending until the page asks for it, as the page may load again before that.
  window.on("load", () => {
    const url = pendingPairLink();
    if (url) window.send({ type: "pair-link", url });
  });
  window.on("blur", () => backgroundReset.enterBackground());
  window.on("focus", () => {
    refreshBackend(context.backend());
    if (backgroundReset.enterForeground()) forwardEvent({ type: "new-chat-suggested" });
  });
  return window;
}

/** Call this when the window gets the focus or the computer wakes up. */
export function refreshBackend(backend: RefreshedBackend | undefined): void {
  backend?.sweepExpiredCards();
  backend?.refreshCalendars().catch((error: unknown) => {
    console.error("[calendar] refreshing failed:", error);
  });
}

/**
 * Web and mail links open in the user's browser. Nothing may replace the application's page, because
 * another one could then talk to the host.
 */
export function linkRules(
  shell: Pick<DesktopShell, "openExternal">,
  pageUrl?: string,
): WindowOptions["onNavigate"] {
  const developmentOrigin = pageUrl && new URL(pageUrl).origin;
  return (url, newWindow) => {
    if (!newWindow && developmentOrigin && URL.parse(url)?.origin === developmentOrigin) {
      return "allow";
    }
    if (isExternalLink(url)) shell.openExternal(url);
    return "refuse";
  };
}

/** Decides whether to suggest a new chat when the user comes back. */
export class BackgroundResetPolicy {
  #thresholdMs: number;
  #now: Clock;
  #backgroundedAt: number | undefined;

  constructor(options: { thresholdMs?: number; now?: Clock } = {}) {
    this.#thresholdMs = options.thresholdMs ?? 300_000;
    this.#now = options.now ?? systemClock;
  }

  enterBackground(): void {
    this.#backgroundedAt ??= this.#now();
  }

  enterForeground(): boolean {
    const since = this.#backgroundedAt;
    this.#backgroundedAt = undefined;
    return since !== undefined && this.#now() - since >= this.#thresholdMs;
  }
}

export function installAppMenu(
  shell: Pick<DesktopShell, "installMenu" | "windows" | "openExternal">,
  platform: NodeJS.Platform = process.platform,
): void {
  // Elsewhere the menu is empty. The standard one would zoom without changing the stored text size.
  if (platform !== "darwin") return shell.installMenu([]);

  const support = legalUrl("support");
  const separator: MenuItem = { type: "separator" };
  const textSize = (label: string, accelerator: string, delta: 1 | -1 | 0): MenuItem => ({
    label,
    accelerator,
    click() {
      const windows = shell.windows();
      const window = windows.find((open) => open.focused) ?? windows[0];
      window?.send({ type: "text-size-step", delta });
    },
  });
  shell.installMenu([
    {
      label: DISPLAY_NAME,
      submenu: [
        { label: `About ${DISPLAY_NAME}`, role: "about" },
        separator,
        { role: "services" },
        separator,
        { label: `Hide ${DISPLAY_NAME}`, role: "hide" },
        { role: "hideOthers" },
        { role: "unhide" },
        separator,
        { label: `Quit ${DISPLAY_NAME}`, role: "quit" },
      ],
    },
    { role: "fileMenu" },
    { role: "editMenu" },
    {
      label: "View",
      submenu: [
        { role: "reload" },
        { role: "forceReload" },
        { role: "toggleDevTools" },
        separator,
        textSize("Actual Size", "CmdOrCtrl+0", 0),
        textSize("Bigger Text", "CmdOrCtrl+Plus", 1),
        { ...textSize("Bigger Text", "CmdOrCtrl+=", 1), visible: false },
        textSize("Smaller Text", "CmdOrCtrl+-", -1),
        separator,
        { role: "togglefullscreen" },
      ],
    },
    { role: "windowMenu" },
    ...(support
      ? [
          {
            role: "help" as const,
            submenu: [
              { label: `${DISPLAY_NAME} Support`, click: () => shell.openExternal(support) },
            ],
          },
        ]
      : []),
  ]);
}
