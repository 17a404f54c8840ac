// The desktop shell made of an installed browser: its windows in app mode, driven over
// the DevTools pipe. The page lives on a private secure origin that only we answer.

import { spawn } from "node:child_process";
import { randomBytes, randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { settledWithin, SerialQueue } from "../../lib/async.ts";
import { debug } from "../../lib/debug.ts";
import { errorText } from "../../lib/errors.ts";
import { Emitter } from "../emitter.ts";
import type { PageConfig } from "../page/config.ts";
import {
  beepCommand,
  isExternalLink,
  isInstalled,
  launch,
  notifyCommand,
  openCommand,
  registerSchemes,
  systemIsDark,
  type Command,
} from "../platform.ts";
import type { InstanceClaim } from "../single-instance.ts";
import type {
  AppInfo,
  ChannelHandler,
  DesktopShell,
  Dialogs,
  MenuItem,
  QuestionOptions,
  SecretBox,
  ShellEvents,
  ShellListener,
  ShellWindow,
  ThemeSource,
  WindowOptions,
} from "../types.ts";
import type { InstallingUpdateEngine } from "../update-engine.ts";
import { BrowserWindow } from "./browser-window.ts";
import {
  openFileDialog,
  questionPage,
  QUESTION_SCRIPT,
  saveFileDialog,
  type MadeFiles,
} from "./dialogs.ts";
import type { DevTools, Params } from "./devtools.ts";
import {
  browserFolder,
  launchBrowser,
  windowFlags,
  type BrowserLaunch,
  type LaunchedBrowser,
} from "./launch.ts";
import { readPageFile, type PageFile } from "./page-files.ts";
import { deleteIfForgotten, forgetWhenClosed, PAGE_ORIGIN, rootFlags } from "./profile.ts";

export interface BrowserShellOptions extends BrowserLaunch {
  app: AppInfo;
  /** A browser that was launched before this shell was made. */
  launched?: LaunchedBrowser;
  /** Later launches come from here, and it is freed in the end. */
  claim?: InstanceClaim;
  /** The interface's built files. */
  pageFolder: string;
  /** The built script that runs ahead of the page (main/shell/page). */
  pageScript: string;
  secrets: SecretBox;
  updates: InstallingUpdateEngine;
  /** How the system starts this application, for the links of its schemes. */
  launchCommand: Command;
  /** Opens outside links; the system's own opener unless a test watches. */
  openLink?: (url: string) => void;
}

interface Target {
  sessionId: string;
  targetId: string;
}

interface Opening {
  window: WindowOptions;
  /** Question boxes have no road to the host. */
  bridged: boolean;
  resolve: (window: BrowserWindow) => void;
}

// A computer that is busy, as right after it was switched on, takes its time.
const ANSWER_LIMIT_MS = 30_000;
const QUIT_LIMIT_MS = 5_000;
const WAKE_LOOK_MS = 10_000;
const WAKE_JUMP_MS = 30_000;
/** Where long replies lie until the page has read them. */
const ONCE = "/.once/";
const UNREAD_LIMIT_MS = 60_000;

export class BrowserShell implements DesktopShell {
  readonly app: AppInfo;
  readonly secrets: SecretBox;
  readonly updates: InstallingUpdateEngine;
  readonly ended: Promise<void>;
  readonly dialogs: Dialogs;

  #options: BrowserShellOptions;
  #devTools: DevTools | undefined;
  #started: Promise<DevTools> | undefined;
  #events = new Emitter<ShellEvents>();
  #handlers = new Map<string, ChannelHandler>();
  #windows = new Map<string, BrowserWindow>();
  #boxes = new Map<string, BrowserWindow>();
  #ready = new Map<string, Promise<unknown>>();
  // One opening at a time, so that a window nobody asked for is never taken for it.
  #openings = new SerialQueue();
  #opening: Opening | undefined;
  /** The first window, opened while the host still loads; its page waits. */
  #ahead: { url: string; target?: Target } | undefined;
  #files: MadeFiles = new Map();
  #key = `_${randomBytes(8).toString("hex")}`;
  #theme: ThemeSource = "system";
  /** The colours the browser itself was started with. */
  #browserTheme: ThemeSource = "system";
  #accelerators = new Map<string, () => void>();
  #wakeTimer: NodeJS.Timeout | undefined;
  #quitting: Promise<void> | undefined;
  #end: () => void = () => {};

  constructor(options: BrowserShellOptions) {
    this.#options = options;
    this.app = options.app;
    this.secrets = options.secrets;
    this.updates = options.updates;
    if (options.launched) {
      const { theme, pageUrl } = options.launched;
      this.#theme = theme;
      if (pageUrl) this.#ahead = { url: pageUrl };
    }
    this.ended = new Promise((resolve) => (this.#end = resolve));
    this.dialogs = {
      open: async (window, question) =>
        openFileDialog(await this.start(), window as BrowserWindow, question),
      save: async (window, question) =>
        saveFileDialog(await this.start(), window as BrowserWindow, this.#files, question),
      ask: (question) => this.#ask(question),
    };
    this.updates.onQuitRequest(() => void this.quit());
  }

  /** Starts the browser without a window, unless it runs. */
  start(): Promise<DevTools> {
    this.#started ??= this.#start();
    return this.#started;
  }

  windows(): ShellWindow[] {
    return [...this.#windows.values()];
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    const window = await this.#open(options.pageUrl ?? `${PAGE_ORIGIN}/`, options, true);
    this.#windows.set(window.sessionId, window);
    return window;
  }

  handle(channel: string, handler: ChannelHandler): void {
    if (this.#handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
    this.#handlers.set(channel, handler);
  }

  notificationsSupported(): boolean {
    return this.#windows.size > 0 || process.platform !== "linux" || isInstalled("notify-send");
  }

  notify(title: string, body: string, id = ""): void {
    const [window] = this.windows();
    if (!window) return launch(notifyCommand(title, body));
    const script = `{
      const shown = new Notification(${JSON.stringify(title)}, { body: ${JSON.stringify(body)} });
      shown.onclick = () => window.focus();
      addEventListener(${JSON.stringify(`notice-over:${id}`)}, () => shown.close(), { once: true });
    }`;
    window.run(script).catch(() => launch(notifyCommand(title, body)));
  }

  withdrawNotice(id: string): void {
    const script = `dispatchEvent(new Event(${JSON.stringify(`notice-over:${id}`)}))`;
    // A window that is gone has taken its notices along.
    for (const window of this.windows()) window.run(script).catch(() => {});
  }

  beep(): void {
    launch(beepCommand(), () => process.stderr.write("\x07"));
  }

  openExternal(url: string): void {
    if (!isExternalLink(url)) return;
    if (this.#options.openLink) return this.#options.openLink(url);
    // A plain desktop may have no opener, but it does have this browser.
    launch(openCommand(url), () =>
      launch({ program: this.#options.browser, args: [...rootFlags(), url] }),
    );
  }

  async registerSchemes(schemes: string[]): Promise<void> {
    registerSchemes(schemes, this.#options.launchCommand);
  }

  setTheme(source: ThemeSource): void {
    this.#theme = source;
    for (const window of [...this.#windows.values(), ...this.#boxes.values()]) {
      this.#devTools?.tell("Emulation.setEmulatedMedia", this.#emulatedMedia(), window.sessionId);
    }
  }

  /** A window in app mode has no menu of its own: only the accelerators work. */
  installMenu(items: MenuItem[]): void {
    for (const { accelerator, click, submenu } of items) {
      if (accelerator && click) this.#accelerators.set(accelerator, click);
      if (submenu) this.installMenu(submenu);
    }
  }

  on<K extends keyof ShellEvents>(event: K, listener: ShellListener<K>): () => void {
    const stop = this.#events.on(event, listener);
    // The profile is claimed before the host listens; whoever came meanwhile is not lost.
    if (event === "second-launch") {
      this.#options.claim?.hear((argv) => this.#secondLaunch(argv));
    }
    return stop;
  }

  forgetPages(): void {
    forgetWhenClosed(browserFolder(this.#options));
  }

  quit(): Promise<void> {
    this.#quitting ??= this.#quit();
    return this.#quitting;
  }

  async #start(): Promise<DevTools> {
    const { browser, profile } = this.#options;
    const { devTools, theme } = this.#options.launched ?? launchBrowser(this.#options, this.#theme);
    this.#browserTheme = theme;
    this.#devTools = devTools;
    devTools.listen((method, params, sessionId) => this.#hear(method, params, sessionId));

    const answered = Promise.all([
      devTools.send("Fetch.enable", {
        patterns: [
          { urlPattern: `${PAGE_ORIGIN}/*` },
          { urlPattern: "*", resourceType: "Document" },
        ],
      }),
      devTools.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
      }),
      devTools.send("Browser.setDownloadBehavior", { behavior: "default", eventsEnabled: true }),
    ]);
    // For pasting a large picture without the window standing still.
    devTools.tell("Browser.setPermission", {
      origin: PAGE_ORIGIN,
      permission: { name: "clipboard-read" },
      setting: "granted",
    });
    let failure: unknown;
    answered.catch((error: unknown) => (failure = error));
    const inTime = await settledWithin(answered, ANSWER_LIMIT_MS);
    if (!inTime || failure) {
      devTools.kill();
      throw new Error(
        inTime
          ? `The browser ${browser} ended as soon as it was started. Is there a display, and is no other copy of Velmora using ${profile}?`
          : `The browser ${browser} does not answer. Some installations forbid other programs to drive the browser; name another one in ASSISTANT_BROWSER.`,
      );
    }
    debug("shell", () => "the browser answers");
    void devTools.ended.then((code) => this.#browserEnded(code));
    this.#watchForWaking();
    return devTools;
  }

  #browserEnded(code: number | null): void {
    if (!this.#quitting) {
      console.error(`[shell] the browser has ended (${code ?? "killed"}); Velmora closes too`);
    }
    for (const sessionId of [...this.#windows.keys(), ...this.#boxes.keys()]) {
      this.#forget(sessionId);
    }
    void this.quit();
  }

  async #quit(): Promise<void> {
    // A launch that comes now would hand its arguments to nobody.
    this.#options.claim?.retire();
    clearInterval(this.#wakeTimer);
    if (!(await settledWithin(this.#events.emit("before-quit", undefined), QUIT_LIMIT_MS))) {
      console.error("[shell] something was still at work when Velmora had to close");
    }
    if (this.#devTools) {
      this.#devTools.tell("Browser.close");
      if (!(await settledWithin(this.#devTools.ended, QUIT_LIMIT_MS))) this.#devTools.kill();
    }
    try {
      deleteIfForgotten(browserFolder(this.#options));
    } catch (error) {
      console.error(`[shell] the browser's folder goes at the next start: ${errorText(error)}`);
    }
    this.#options.claim?.release();
    await this.updates.installWaiting();
    this.#end();
  }

  #secondLaunch(argv: string[]): void {
    if (process.platform !== "darwin") return void this.#events.emit("second-launch", argv);
    const links = argv.filter((argument) => /^[a-z][\w+.-]*:\/\//i.test(argument.trim()));
    for (const link of links) void this.#events.emit("open-url", link.trim());
    if (!links.length) void this.#events.emit("activate", undefined);
  }

  /** A sleeping machine stops timers but not the clock. A false alarm only refreshes. */
  #watchForWaking(): void {
    let last = Date.now();
    this.#wakeTimer = setInterval(() => {
      const now = Date.now();
      if (now - last > WAKE_LOOK_MS + WAKE_JUMP_MS) void this.#events.emit("resume", undefined);
      last = now;
    }, WAKE_LOOK_MS);
    this.#wakeTimer.unref();
  }

  #open(url: string, options: WindowOptions, bridged: boolean): Promise<BrowserWindow> {
    return this.#openings.run(async () => {
      const devTools = await this.start();
      const opened = new Promise<BrowserWindow>((resolve) => {
        this.#opening = { window: options, bridged, resolve };
      });
      const ahead = this.#ahead;
      this.#ahead = undefined;
      if (ahead?.url !== url) await this.#requestWindow(url);
      if (ahead?.url === url && ahead.target) this.#adopt(ahead.target, url);
      else if (ahead?.target) devTools.tell("Target.closeTarget", { ...ahead.target });
      const limit = Promise.race([opened, devTools.ended]);
      const inTime = await settledWithin(limit, ANSWER_LIMIT_MS);
      this.#opening = undefined;
      if (!inTime) throw new Error("The browser opened no window.");
      const window = await limit;
      if (!(window instanceof BrowserWindow)) throw new Error("The browser has ended.");
      await this.#ready.get(window.targetId);
      debug("shell", () => `a window is open for ${url}`);
      return window;
    });
  }

  async #requestWindow(url: string): Promise<void> {
    if (this.#isHeadless()) {
      // Answered only when the page runs, which waits for us.
      this.#devTools?.tell("Target.createTarget", { url });
      return;
    }
    // The second launch hands itself to the running browser, which opens a window
    // without tabs or address bar; the protocol alone cannot ask for one.
    const flags = [...windowFlags(this.#options), `--app=${url}`];
    spawn(this.#options.browser, flags, { stdio: "ignore" }).unref();
  }

  #isHeadless(): boolean {
    return windowFlags(this.#options).some((flag) => flag.startsWith("--headless"));
  }

  #hear(method: string, params: Params, sessionId?: string): void {
    if (method === "Target.attachedToTarget") {
      const { type, targetId } = params.targetInfo as { type: string; targetId: string };
      this.#attached(type, { sessionId: params.sessionId as string, targetId });
    } else if (method === "Target.detachedFromTarget") {
      this.#forget(params.sessionId as string);
    } else if (method === "Fetch.requestPaused") {
      void this.#answerRequest(params as unknown as PausedRequest);
    } else if (sessionId) {
      (this.#windows.get(sessionId) ?? this.#boxes.get(sessionId))?.hear(method, params);
    }
  }

  #attached(type: string, target: Target): void {
    if (type === "page" && this.#opening) return this.#adopt(target);
    if (type === "page" && this.#ahead && !this.#ahead.target) {
      this.#ahead.target = target;
      debug("shell", () => "the first window waits for the host");
      return;
    }
    const { sessionId, targetId } = target;
    this.#devTools?.tell("Runtime.runIfWaitingForDebugger", {}, sessionId);
    // A page may bring workers and frames, never another window.
    if (type === "page") this.#devTools?.tell("Target.closeTarget", { targetId });
  }

  /** Makes the browser's new window the one that was asked for. */
  #adopt({ sessionId, targetId }: Target, url?: string): void {
    const devTools = this.#devTools as DevTools;
    const opening = this.#opening as Opening;
    this.#opening = undefined;
    const { pageUrl, backgroundColor } = opening.window;
    const origin = pageUrl ? new URL(pageUrl).origin : PAGE_ORIGIN;
    const window = new BrowserWindow({
      devTools,
      sessionId,
      targetId,
      window: opening.window,
      origin,
      key: this.#key,
      handlerFor: (channel) => this.#handlers.get(channel),
      serveOnce: (text) => this.#serveOnce(text),
      onAccelerator: (accelerator) => this.#accelerators.get(accelerator)?.(),
    });
    (opening.bridged ? this.#windows : this.#boxes).set(sessionId, window);

    const send = (method: string, params?: Params) => devTools.send(method, params, sessionId);
    const ready = Promise.all([
      send("Page.enable"),
      send("Runtime.enable"),
      opening.bridged && send("Runtime.addBinding", { name: this.#key }),
      opening.bridged &&
        send("Page.addScriptToEvaluateOnNewDocument", {
          source: this.#pageScript(origin),
          runImmediately: true,
        }),
      send("Emulation.setDefaultBackgroundColorOverride", { color: colorOf(backgroundColor) }),
      send("Emulation.setEmulatedMedia", this.#emulatedMedia()),
      send("Runtime.runIfWaitingForDebugger"),
    ]);
    this.#resize(window).catch(() => {});
    // Else each error that the page makes costs another reading of its whole script, for the
    // line numbers; the first one is made while the interface loads.
    devTools.tell("Runtime.setMaxCallStackSizeToCapture", { size: 0 }, sessionId);
    // A window closed at once is no failure.
    this.#ready.set(
      targetId,
      ready.catch((error: unknown) => debug("shell", () => `window: ${String(error)}`)),
    );
    // The window that was there first has been waiting for an address that never answers.
    if (url) devTools.tell("Page.navigate", { url }, sessionId);
    opening.resolve(window);
  }

  /** The browser remembers the size of an earlier window; ours is the one asked for. */
  async #resize({ targetId, options }: BrowserWindow): Promise<void> {
    const devTools = this.#devTools as DevTools;
    const { windowId, bounds } = (await devTools.send("Browser.getWindowForTarget", {
      targetId,
    })) as { windowId: number; bounds: { width: number; height: number } };
    const { width, height } = options;
    if (bounds.width === width && bounds.height === height) return;
    await devTools.send("Browser.setWindowBounds", { windowId, bounds: { width, height } });
  }

  #forget(sessionId: string): void {
    if (this.#ahead?.target?.sessionId === sessionId) this.#ahead = undefined;
    const box = this.#boxes.get(sessionId);
    this.#boxes.delete(sessionId);
    box?.markClosed();
    const window = this.#windows.get(sessionId);
    if (!window) return;
    this.#windows.delete(sessionId);
    this.#ready.delete(window.targetId);
    window.markClosed();
    if (!this.#windows.size && !this.#quitting) void this.#events.emit("all-closed", undefined);
  }

  #serveOnce(text: string): string {
    const path = `${ONCE}${randomUUID()}`;
    const headers = { "content-type": "application/json", "access-control-allow-origin": "*" };
    this.#files.set(path, { status: 200, headers, body: Buffer.from(text) });
    // A page that has gone never asks for it.
    setTimeout(() => this.#files.delete(path), UNREAD_LIMIT_MS).unref();
    return PAGE_ORIGIN + path;
  }

  async #answerRequest({ requestId, request, resourceType, frameId }: PausedRequest) {
    const devTools = this.#devTools as DevTools;
    const refuse = () => devTools.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    const url = new URL(request.url);
    // The first window asks too early; once it is ready it is sent there again.
    if (this.#ahead?.target?.targetId === frameId) return;

    // Never a document without its bridge.
    if (resourceType === "Document") await Promise.all(this.#ready.values());
    const window = [...this.#windows.values()].find((open) => open.targetId === frameId);
    if (window && resourceType === "Document" && !this.#files.has(url.pathname)) {
      const page = new URL(window.options.pageUrl ?? `${PAGE_ORIGIN}/`);
      const isPage = url.origin === page.origin && url.pathname === page.pathname;
      if (!isPage && !window.mayNavigate(url.href, false)) return refuse();
    }
    if (url.origin !== PAGE_ORIGIN) {
      // In development the page and its frames come from a server; no other frame may.
      const isOurs = [...this.#windows.values()].some((open) => open.origin === url.origin);
      if (resourceType === "Document" && !window && !isOurs) return refuse();
      return devTools.tell("Fetch.continueRequest", { requestId });
    }
    const file: PageFile =
      this.#files.get(url.pathname) ?? readPageFile(this.#options.pageFolder, url);
    if (url.pathname.startsWith(ONCE)) this.#files.delete(url.pathname);
    devTools.tell("Fetch.fulfillRequest", {
      requestId,
      responseCode: file.status,
      responseHeaders: Object.entries(file.headers).map(([name, value]) => ({ name, value })),
      body: file.body.toString("base64"),
    });
  }

  async #ask(question: QuestionOptions): Promise<number> {
    const last = question.buttons.length - 1;
    const path = `/.question/${randomUUID()}`;
    this.#files.set(path, questionPage(question));
    try {
      const options: WindowOptions = {
        width: 520,
        height: 320,
        backgroundColor: "#16181d",
        onNavigate: () => "refuse",
      };
      const box = await this.#open(PAGE_ORIGIN + path, options, false);
      const loaded = new Promise<void>((resolve) => {
        box.on("load", resolve);
        box.on("closed", resolve);
      });
      await loaded;
      // The script ends with the window when the user closes it.
      const pressed = await box.run<number>(QUESTION_SCRIPT).catch(() => -1);
      box.close();
      return pressed < 0 ? last : pressed;
    } finally {
      this.#files.delete(path);
    }
  }

  #emulatedMedia(): Params {
    let value: string = this.#theme;
    if (value === "system") {
      // A browser with colours of its own does not tell the system's until its next start.
      value = this.#browserTheme === "system" ? "" : systemIsDark() ? "dark" : "light";
    }
    return { features: [{ name: "prefers-color-scheme", value }] };
  }

  #pageScript(origin: string): string {
    const config: PageConfig = {
      key: this.#key,
      origin,
      accelerators: [...this.#accelerators.keys()],
    };
    const script = readFileSync(this.#options.pageScript, "utf8");
    return `((pageConfig) => {${script}\n})(${JSON.stringify(config)})`;
  }
}

interface PausedRequest {
  requestId: string;
  request: { url: string };
  resourceType: string;
  frameId: string;
}

/** "#16181d" as the protocol wants it. */
function colorOf(hex: string): Params {
  const value = parseInt(hex.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255, a: 1 };
}
