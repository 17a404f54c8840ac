// A desktop shell without a desktop, for tests of the host. The test acts as the page, dialogs give
// the answers that the test has set, and everything else is recorded.

import { createBridgeApi, type AssistantBridge } from "../../bridge/api.ts";
import { decodeBridge, encodeBridge } from "../../bridge/codec.ts";
import { envelope, type IpcEnvelope } from "../../bridge/envelope.ts";
import type { BackendEvent } from "../../bridge/events.ts";
import { askInBox } from "../../main/host/backend-options.ts";
import { Emitter } from "../../main/shell/emitter.ts";
import { isExternalLink } from "../../main/shell/platform.ts";
import { createSecretBox } from "../../main/shell/secret-box.ts";
import type {
  AppInfo,
  ChannelHandler,
  DesktopShell,
  MenuItem,
  QuestionOptions,
  SaveDialogOptions,
  SecretBox,
  ShellEvents,
  ShellListener,
  ShellWindow,
  ThemeSource,
  UpdateEngine,
  UpdateEvents,
  WindowEvent,
  WindowOptions,
} from "../../main/shell/types.ts";

export class MemoryShell implements DesktopShell {
  app: AppInfo = {
    version: "1.0.0",
    packaged: false,
    folder: "/application",
    resources: "/application/resources",
  };
  readonly secrets: SecretBox;
  readonly updates = new MemoryUpdateEngine();
  readonly ended: Promise<void>;

  /** The answers that the user will give. The questions are also recorded. */
  readonly answers = { open: null as string | null, save: null as string | null, button: 0 };
  readonly questions: QuestionOptions[] = [];
  readonly saved: SaveDialogOptions[] = [];
  readonly notifications: { title: string; body: string }[] = [];
  readonly openedLinks: string[] = [];
  readonly schemes: string[] = [];
  beeps = 0;
  pagesForgotten = false;
  theme: ThemeSource = "system";
  menu: MenuItem[] = [];
  /** If false, this is a second launch, and its arguments are ignored. */

  readonly dialogs = {
    open: async () => this.answers.open,
    save: async (_window: ShellWindow, options: SaveDialogOptions) => {
      if (this.answers.save !== null) this.saved.push(options);
      return this.answers.save;
    },
    ask: async (question: QuestionOptions) => {
      this.questions.push(question);
      return this.answers.button;
    },
  };

  #windows: MemoryWindow[] = [];
  #handlers = new Map<string, ChannelHandler>();
  #events = new Emitter<ShellEvents>();
  #quitting: Promise<void> | undefined;
  #end: () => void = () => {};

  constructor(options: { keychain?: boolean } = {}) {
    let secret: string | null = null;
    this.secrets = createSecretBox({
      read: () => secret,
      write(text) {
        if (options.keychain === false) throw new Error("There is no keychain.");
        secret = text;
      },
    });
    this.ended = new Promise((resolve) => (this.#end = resolve));
  }

  windows(): MemoryWindow[] {
    return [...this.#windows];
  }

  async openWindow(options: WindowOptions): Promise<MemoryWindow> {
    const window = new MemoryWindow(options, {
      handlerFor: (channel) => this.#handlers.get(channel),
      onClosed: () => {
        this.#windows = this.#windows.filter((open) => open !== window);
        if (!this.#windows.length && !this.#quitting) this.emit("all-closed", undefined);
      },
    });
    this.#windows.push(window);
    // Questions in the page get the same answer as those in a dialog box.
    window.assistant.onEvent((event) => {
      if (event.type !== "grant-request") return;
      void askInBox(this, event.request).then((approved) =>
        window.assistant.grantRespond(event.id, approved),
      );
    });
    // As in a browser, the page loads after the caller has received its window.
    setImmediate(() => window.reload());
    return window;
  }

  handle(channel: string, handler: ChannelHandler): void {
    if (this.#handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
    this.#handlers.set(channel, handler);
  }

  notificationsSupported(): boolean {
    return true;
  }

  notify(title: string, body: string): void {
    this.notifications.push({ title, body });
  }

  withdrawNotification(): void {}

  beep(): void {
    this.beeps++;
  }

  openExternal(url: string): void {
    if (isExternalLink(url)) this.openedLinks.push(url);
  }

  async registerSchemes(schemes: string[]): Promise<void> {
    this.schemes.push(...schemes);
  }

  setTheme(source: ThemeSource): void {
    this.theme = source;
  }

  installMenu(items: MenuItem[]): void {
    this.menu = items;
  }

  on<K extends keyof ShellEvents>(event: K, listener: ShellListener<K>): () => void {
    return this.#events.on(event, listener);
  }

  /** Simulates an event of the platform: another launch, a link, or waking up. */
  emit<K extends keyof ShellEvents>(event: K, payload: ShellEvents[K]): void {
    void this.#events.emit(event, payload);
  }

  forgetPages(): void {
    this.pagesForgotten = true;
  }

  quit(): Promise<void> {
    this.#quitting ??= (async () => {
      await this.#events.emit("before-quit", undefined);
      for (const window of this.windows()) window.close();
      this.#end();
    })();
    return this.#quitting;
  }
}

interface Surroundings {
  handlerFor: (channel: string) => ChannelHandler | undefined;
  onClosed: () => void;
}

export class MemoryWindow implements ShellWindow {
  readonly options: WindowOptions;
  /** The page's own object. Tests call the host through it like the interface. */
  readonly assistant: AssistantBridge;
  /** All events that the page has received. */
  readonly received: BackendEvent[] = [];
  readonly scripts: string[] = [];
  /** The result of a script in the page. */
  onRun: (script: string) => unknown = () => undefined;
  focused = false;
  alive = true;
  #events = new Emitter<Record<WindowEvent, undefined>>();
  #deliver: (event: BackendEvent) => void = () => {};
  #onClosed: () => void;

  constructor(options: WindowOptions, { handlerFor, onClosed }: Surroundings) {
    this.options = options;
    this.#onClosed = onClosed;
    this.assistant = createBridgeApi({
      // Converted to text and back as in a real window, so that a test notices what would be lost.
      request: async (channel, args) => {
        const sent = decodeBridge(encodeBridge(args)) as unknown[];
        const reply = await envelope(() => {
          const handler = handlerFor(channel);
          if (!handler) throw new Error(`Nothing serves "${channel}".`);
          return handler(sent);
        });
        return decodeBridge(encodeBridge(reply)) as IpcEnvelope;
      },
      onEvent: (deliver) => (this.#deliver = deliver),
      setZoomFactor: () => {},
    });
  }

  send(event: BackendEvent): void {
    if (!this.alive) return;
    const arrived = decodeBridge(encodeBridge(event)) as BackendEvent;
    this.received.push(arrived);
    this.#deliver(arrived);
  }

  async run<T>(script: string): Promise<T> {
    if (!this.alive) throw new Error("The window is closed.");
    this.scripts.push(script);
    return this.onRun(script) as T;
  }

  focus(): void {
    if (!this.alive || this.focused) return;
    this.focused = true;
    void this.#events.emit("focus", undefined);
  }

  blur(): void {
    if (!this.focused) return;
    this.focused = false;
    void this.#events.emit("blur", undefined);
  }

  reload(): void {
    if (this.alive) void this.#events.emit("load", undefined);
  }

  /** The page wants to go to or open an address. Returns whether it may. */
  navigate(url: string, newWindow = false): boolean {
    return this.options.onNavigate(url, newWindow) === "allow";
  }

  close(): void {
    if (!this.alive) return;
    this.blur();
    this.alive = false;
    void this.#events.emit("closed", undefined);
    this.#onClosed();
  }

  on(event: WindowEvent, listener: () => void): () => void {
    return this.#events.on(event, listener);
  }
}

/** An update engine that reports whatever the test wants. */
export class MemoryUpdateEngine implements UpdateEngine {
  autoDownload = false;
  autoInstallOnAppQuit = false;
  feed = "";
  readonly calls: string[] = [];
  onCheck: () => void | Promise<void> = () => {};
  onDownload: () => void | Promise<void> = () => {};
  #events = new Emitter<UpdateEvents>();

  useDevelopmentConfig(path: string): void {
    this.calls.push(`config ${path}`);
  }

  setFeed(url: string): void {
    this.feed = url;
  }

  async checkForUpdates(): Promise<void> {
    this.calls.push("check");
    await this.onCheck();
  }

  async downloadUpdate(): Promise<void> {
    this.calls.push("download");
    await this.onDownload();
  }

  quitAndInstall(options: { relaunch: boolean }): void {
    this.calls.push(`install ${options.relaunch ? "and relaunch" : ""}`.trim());
  }

  on<K extends keyof UpdateEvents>(event: K, listener: (payload: UpdateEvents[K]) => void): void {
    this.#events.on(event, listener);
  }

  emit<K extends keyof UpdateEvents>(event: K, payload: UpdateEvents[K]): void {
    void this.#events.emit(event, payload);
  }
}
