// The desktop shell that uses an installed browser (docs/window.md). Its windows are controlled over
// the DevTools pipe. The page has a private secure origin that only this process answers.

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

interface BrowserShellOptions extends BrowserLaunch {
  app: AppInfo;
  /** A browser that was started before this object was created. */
  launched?: LaunchedBrowser;
  /** Reports later launches of the application. */
  claim?: InstanceClaim;
  /** The folder with the built files of the interface. */
  pageFolder: string;
  /** The built script that runs before the page's own (main/shell/page). */
  pageScript: string;
  secrets: SecretBox;
  updates: InstallingUpdateEngine;
  /** The command that starts this application. The system uses it to open links. */
  launchCommand: Command;
  /** Opens outside links. By default the system does this; tests can watch here. */
  openLink?: (url: string) => void;
}

interface Target {
  sessionId: string;
  targetId: string;
}

interface Opening {
  window: WindowOptions;
  /** Then it can't reach the host. */
  isQuestionBox: boolean;
  resolve: (window: BrowserWindow) => void;
}

/** A busy computer, for example right after it was switched on, may need this long. */
const ANSWER_LIMIT_MS = 30_000;
/** A sign-out needs up to twenty seconds. */
const LAST_WORK_LIMIT_MS = 30_000;
const BROWSER_END_LIMIT_MS = 5_000;
const WAKE_LOOK_MS = 10_000;
const WAKE_JUMP_MS = 30_000;
/** Long replies are served under this path until the page has read them. */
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
  /** All windows and question boxes, by their session. */
  #open = new Map<string, BrowserWindow>();
  /** Only one window opens at a time, so that it isn't confused with one that nobody asked for. */
  #openings = new SerialQueue();
  #opening: Opening | undefined;
  /** The first window, which was opened while the host was still loading. Its page waits. */
  #ahead: { url: string; target?: Target } | undefined;
  #files: MadeFiles = new Map();
  #key = `_${randomBytes(8).toString("hex")}`;
  #theme: ThemeSource;
  /** The colours with which the browser was started. */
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
    this.#theme = options.launched?.theme ?? "system";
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

  /** Starts the browser without a window, if it isn't running yet. */
  start(): Promise<DevTools> {
    this.#started ??= this.#start();
    return this.#started;
  }

  windows(): ShellWindow[] {
    return [...this.#open.values()].filter(({ isQuestionBox }) => !isQuestionBox);
  }

  openWindow(options: WindowOptions): Promise<ShellWindow> {
    return this.#openPage(options.pageUrl ?? `${PAGE_ORIGIN}/`, options);
  }

  handle(channel: string, handler: ChannelHandler): void {
    if (this.#handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
    this.#handlers.set(channel, handler);
  }

  notificationsSupported(): boolean {
    return this.windows().length > 0 || process.platform !== "linux" || isInstalled("notify-send");
  }

  notify(title: string, body: string, id = ""): void {
    const [window] = this.windows();
    if (!window) return launch(notifyCommand(title, body));
    const script = `{
      const shown = new Notification(${JSON.stringify(title)}, { body: ${JSON.stringify(body)} });
      shown.onclick = () => window.focus();
      for (const over of ["", ${JSON.stringify(id)}]) {
        addEventListener("notification-over:" + over, () => shown.close(), { once: true });
      }
    }`;
    window.run(script).catch(() => launch(notifyCommand(title, body)));
  }

  withdrawNotification(id = ""): void {
    const script = `dispatchEvent(new Event(${JSON.stringify(`notification-over:${id}`)}))`;
    // A window that was closed in the meantime has removed its own notifications.
    for (const window of this.windows()) window.run(script).catch(() => {});
  }

  beep(): void {
    launch(beepCommand(), () => process.stderr.write("\x07"));
  }

  openExternal(url: string): void {
    if (!isExternalLink(url)) return;
    if (this.#options.openLink) return this.#options.openLink(url);
    // A minimal desktop may have no program for links, but it has this browser.
    launch(openCommand(url), () =>
      launch({ program: this.#options.browser, args: [...rootFlags(), url] }),
    );
  }

  async registerSchemes(schemes: string[]): Promise<void> {
    registerSchemes(schemes, this.#options.launchCommand);
  }

  setTheme(source: ThemeSource): void {
    this.#theme = source;
    for (const sessionId of this.#open.keys()) {
      this.#devTools?.trySend("Emulation.setEmulatedMedia", this.#emulatedMedia(), sessionId);
    }
  }

  /** Windows in app mode have no menu, so only the keyboard shortcuts work. */
  installMenu(items: MenuItem[]): void {
    for (const { accelerator, click, submenu } of items) {
      if (accelerator && click) this.#accelerators.set(accelerator, click);
      if (submenu) this.installMenu(submenu);
    }
  }

  on<K extends keyof ShellEvents>(event: K, listener: ShellListener<K>): () => void {
    const stop = this.#events.on(event, listener);
    // Launches from before the host was ready are delivered now.
    if (event === "second-launch") {
      this.#options.claim?.onLaunch((argv) => this.#secondLaunch(argv));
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
    const { browser, profile, launched } = this.#options;
    const first = launched ?? (await launchBrowser(this.#options, this.#theme));
    this.#browserTheme = first.theme;
    let devTools = await this.#connect(first);
    if (!devTools && !this.#quitting) {
      // On a busy computer, a browser sometimes fails as it starts, and the next one works.
      const second = await launchBrowser(this.#options, first.theme, first.pageUrl);
      devTools = await this.#connect(second);
    }
    if (!devTools) {
      const code = await this.#devTools?.ended;
      throw new Error(
        `The browser ${browser} ended as soon as it was started (${code ?? "killed"}). Is there a display, and is no other copy of Velmora using ${profile}?`,
      );
    }
    debug("shell", () => "the browser answers");
    void devTools.ended.then((code) => this.#browserEnded(code));
    this.#watchForWaking();
    return devTools;
  }

  /** Returns undefined if the browser has ended. */
  async #connect({ devTools, pageUrl }: LaunchedBrowser): Promise<DevTools | undefined> {
    this.#devTools = devTools;
    this.#ahead = pageUrl ? { url: pageUrl } : undefined;
    devTools.listen((method, params, sessionId) => this.#handleEvent(method, params, sessionId));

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
    // The page reads the clipboard itself, because pasting a large picture would freeze the window.
    devTools.trySend("Browser.setPermission", {
      origin: PAGE_ORIGIN,
      permission: { name: "clipboard-read" },
      setting: "granted",
    });
    let failure: unknown;
    answered.catch((error: unknown) => (failure = error));
    const inTime = await settledWithin(answered, ANSWER_LIMIT_MS);
    if (inTime && !failure) return devTools;
    devTools.kill();
    await devTools.ended;
    if (!inTime) {
      throw new Error(
        `The browser ${this.#options.browser} does not answer. Some installations forbid other programs to drive the browser; name another one in ASSISTANT_BROWSER.`,
      );
    }
    debug("shell", () => `the browser failed as it started: ${errorText(failure)}`);
    return undefined;
  }

  #browserEnded(code: number | null): void {
    if (!this.#quitting) {
      console.error(`[shell] the browser has ended (${code ?? "killed"}); Velmora closes too`);
    }
    for (const sessionId of this.#open.keys()) this.#forget(sessionId);
    void this.quit();
  }

  async #quit(): Promise<void> {
    // From now on nobody receives the arguments of later launches, so they have to wait.
    this.#options.claim?.retire();
    clearInterval(this.#wakeTimer);
    if (!(await settledWithin(this.#events.emit("before-quit", undefined), LAST_WORK_LIMIT_MS))) {
      console.error("[shell] something was still at work when Velmora had to close");
    }
    if (this.#devTools) {
      this.#devTools.trySend("Browser.close");
      if (!(await settledWithin(this.#devTools.ended, BROWSER_END_LIMIT_MS))) this.#devTools.kill();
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

  /** During sleep, timers stop but the clock goes on. So a jump means that the computer has woken. */
  #watchForWaking(): void {
    let last = Date.now();
    this.#wakeTimer = setInterval(() => {
      const now = Date.now();
      if (now - last > WAKE_LOOK_MS + WAKE_JUMP_MS) void this.#events.emit("resume", undefined);
      last = now;
    }, WAKE_LOOK_MS);
    this.#wakeTimer.unref();
  }

  #openPage(url: string, window: WindowOptions, isQuestionBox = false): Promise<BrowserWindow> {
    return this.#openings.run(async () => {
      const devTools = await this.start();
      const opened = new Promise<BrowserWindow>((resolve) => {
        this.#opening = { window, isQuestionBox, resolve };
      });
      const ahead = this.#ahead;
      this.#ahead = undefined;
      if (ahead?.url !== url) this.#requestWindow(url);
      if (ahead?.url === url && ahead.target) this.#adopt(ahead.target, url);
      else if (ahead?.target) devTools.trySend("Target.closeTarget", { ...ahead.target });
      const limit = Promise.race([opened, devTools.ended]);
      const inTime = await settledWithin(limit, ANSWER_LIMIT_MS);
      this.#opening = undefined;
      if (!inTime) throw new Error("The browser opened no window.");
      const page = await limit;
      if (!(page instanceof BrowserWindow)) throw new Error("The browser has ended.");
      await page.ready;
      debug("shell", () => `a window is open for ${url}`);
      return page;
    });
  }

  #requestWindow(url: string): void {
    const flags = windowFlags(this.#options);
    if (flags.some((flag) => flag.startsWith("--headless"))) {
      return this.#devTools?.trySend("Target.createTarget", { url });
    }
    // A second launch of the browser passes its arguments to the running one, which opens a window
    // without tabs or address bar. The DevTools protocol can't do that.
    spawn(this.#options.browser, [...flags, `--app=${url}`], { stdio: "ignore" }).unref();
  }

  #handleEvent(method: string, params: Params, sessionId?: string): void {
    if (method === "Target.attachedToTarget") {
      const { type, targetId } = params.targetInfo as { type: string; targetId: string };
      this.#attached(type, { sessionId: params.sessionId as string, targetId });
    } else if (method === "Target.detachedFromTarget") {
      this.#forget(params.sessionId as string);
    } else if (method === "Fetch.requestPaused") {
      void this.#answerRequest(params as unknown as PausedRequest);
    } else if (sessionId) {
      this.#open.get(sessionId)?.handleEvent(method, params);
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
    this.#devTools?.trySend("Runtime.runIfWaitingForDebugger", {}, sessionId);
    // A page may open workers and frames, but never another window.
    if (type === "page") this.#devTools?.trySend("Target.closeTarget", { targetId });
  }

  /** Uses this new window of the browser as the one that was asked for. */
  #adopt({ sessionId, targetId }: Target, url?: string): void {
    const devTools = this.#devTools as DevTools;
    const { isQuestionBox, window: options, resolve } = this.#opening as Opening;
    this.#opening = undefined;
    const { pageUrl, backgroundColor } = options;
    const origin = pageUrl ? new URL(pageUrl).origin : PAGE_ORIGIN;
    const window = new BrowserWindow({
      devTools,
      sessionId,
      targetId,
      isQuestionBox,
      window: options,
      origin,
      key: this.#key,
      handlerFor: (channel) => this.#handlers.get(channel),
      serveOnce: (text) => this.#serveOnce(text),
      onAccelerator: (accelerator) => this.#accelerators.get(accelerator)?.(),
    });
    this.#open.set(sessionId, window);

    const send = (method: string, params?: Params) => devTools.send(method, params, sessionId);
    const ready = Promise.all([
      send("Page.enable"),
      send("Runtime.enable"),
      !isQuestionBox && send("Runtime.addBinding", { name: this.#key }),
      !isQuestionBox &&
        send("Page.addScriptToEvaluateOnNewDocument", {
          source: this.#pageScript(origin),
          runImmediately: true,
        }),
      send("Emulation.setDefaultBackgroundColorOverride", { color: colorOf(backgroundColor) }),
      send("Emulation.setEmulatedMedia", this.#emulatedMedia()),
      send("Runtime.runIfWaitingForDebugger"),
    ]);
    this.#resize(window).catch(() => {});
    // Otherwise each error in the page would make the browser read the whole script again, for the
    // line numbers.
    devTools.trySend("Runtime.setMaxCallStackSizeToCapture", { size: 0 }, sessionId);
    // If the window was closed at once, that is no failure.
    window.ready = ready.catch((error: unknown) =>
      debug("shell", () => `window: ${String(error)}`),
    );
    // The first window has been waiting at an address that never answers.
    if (url) devTools.trySend("Page.navigate", { url }, sessionId);
    resolve(window);
  }

  /** The browser gives a new window the size of an earlier one. */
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
    const window = this.#open.get(sessionId);
    if (!window) return;
    this.#open.delete(sessionId);
    window.markClosed();
    if (window.isQuestionBox || this.#quitting || this.windows().length) return;
    void this.#events.emit("all-closed", undefined);
  }

  #serveOnce(text: string): string {
    const path = `${ONCE}${randomUUID()}`;
    const headers = { "content-type": "application/json", "access-control-allow-origin": "*" };
    this.#files.set(path, { status: 200, headers, body: Buffer.from(text) });
    // If the page has gone, nobody reads the text.
    setTimeout(() => this.#files.delete(path), UNREAD_LIMIT_MS).unref();
    return PAGE_ORIGIN + path;
  }

  async #answerRequest({ requestId, request, resourceType, frameId }: PausedRequest) {
    const devTools = this.#devTools as DevTools;
    const refuse = () =>
      devTools.trySend("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    const url = new URL(request.url);
    // The first window asked before the host was ready, and will be told to ask again.
    if (this.#ahead?.target?.targetId === frameId) return;

    // The page must not load before its connection to the host is ready.
    if (resourceType === "Document") {
      await Promise.all([...this.#open.values()].map(({ ready }) => ready));
    }
    const window = [...this.#open.values()].find((open) => open.targetId === frameId);
    if (window && resourceType === "Document" && !this.#files.has(url.pathname)) {
      const page = new URL(window.options.pageUrl ?? `${PAGE_ORIGIN}/`);
      const isPage = url.origin === page.origin && url.pathname === page.pathname;
      if (!isPage && !window.mayNavigate(url.href, false)) return refuse();
    }
    if (url.origin !== PAGE_ORIGIN) {
      // In development, the page and its frames come from a server. Other frames may load nothing.
      const isOurs = [...this.#open.values()].some((open) => open.origin === url.origin);
      if (resourceType === "Document" && !window && !isOurs) return refuse();
      return devTools.trySend("Fetch.continueRequest", { requestId });
    }
    const file: PageFile =
      this.#files.get(url.pathname) ?? readPageFile(this.#options.pageFolder, url);
    if (url.pathname.startsWith(ONCE)) this.#files.delete(url.pathname);
    devTools.trySend("Fetch.fulfillRequest", {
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
      const box = await this.#openPage(PAGE_ORIGIN + path, options, true);
      const loaded = new Promise<void>((resolve) => {
        box.on("load", resolve);
        box.on("closed", resolve);
      });
      await loaded;
      // If the user closes the box, the script ends with it.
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
      // A browser that was started with other colours doesn't know the system's.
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

/** `hex` is a colour such as "#16181d". */
function colorOf(hex: string): Params {
  const value = parseInt(hex.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255, a: 1 };
}
