// One window of the browser, and the connection between its page and the host. Frames and pages of
// another origin are ignored.

import { decodeBridge, encodeBridge } from "../../../bridge/codec.ts";
import { envelope } from "../../../bridge/envelope.ts";
import type { BackendEvent } from "../../../bridge/events.ts";
import { LongData, partOf } from "../../../bridge/long-data.ts";
import { addLetters, joinParts } from "../../../shared/long-addresses.ts";
import { debug } from "../../lib/debug.ts";
import { errorText } from "../../lib/errors.ts";
import { Emitter } from "../emitter.ts";
import type { HostMessage, PageMessage } from "../page/config.ts";
import type { ChannelHandler, ShellWindow, WindowEvent, WindowOptions } from "../types.ts";
import type { DevTools, Params } from "./devtools.ts";
import { PAGE_ORIGIN, WAITING_PAGE } from "./profile.ts";

/** Receiving longer replies would block the page for a moment, so it fetches them like a file. */
const LONG_REPLY = 200_000;
/** As a file a text becomes a third larger, and might be too long for the pipe. */
const TOO_LONG_FOR_A_FILE = 25_000_000;

type AboutData = Extract<PageMessage, { name: string } | { wants: string } | { forget: string }>;

interface BrowserWindowOptions {
  devTools: DevTools;
  sessionId: string;
  targetId: string;
  isQuestionBox: boolean;
  window: WindowOptions;
  /** The origin of the page that may talk to the host. */
  origin: string;
  key: string;
  handlerFor: (channel: string) => ChannelHandler | undefined;
  /** Returns an address at which the page can read the text once. */
  serveOnce: (text: string) => string;
  onAccelerator: (accelerator: string) => void;
}

export class BrowserWindow implements ShellWindow {
  readonly targetId: string;
  readonly sessionId: string;
  readonly isQuestionBox: boolean;
  readonly options: WindowOptions;
  readonly origin: string;
  /** Resolves when the page may load. */
  ready: Promise<unknown> = Promise.resolve();
  #devTools: DevTools;
  #key: string;
  #handlerFor: BrowserWindowOptions["handlerFor"];
  #serveOnce: BrowserWindowOptions["serveOnce"];
  #onAccelerator: BrowserWindowOptions["onAccelerator"];
  #events = new Emitter<Record<WindowEvent, undefined>>();
  #context: number | undefined;
  #longData = new LongData("host");
  /** Parts of a picture's letters that have arrived so far. */
  #arriving: string[] = [];
  #focused = false;
  #closed = false;

  constructor(options: BrowserWindowOptions) {
    this.targetId = options.targetId;
    this.sessionId = options.sessionId;
    this.isQuestionBox = options.isQuestionBox;
    this.options = options.window;
    this.#devTools = options.devTools;
    this.origin = options.origin;
    this.#key = options.key;
    this.#handlerFor = options.handlerFor;
    this.#serveOnce = options.serveOnce;
    this.#onAccelerator = options.onAccelerator;
  }

  get focused(): boolean {
    return this.#focused;
  }

  get alive(): boolean {
    return !this.#closed && this.#context !== undefined;
  }

  on(event: WindowEvent, listener: () => void): () => void {
    return this.#events.on(event, listener);
  }

  send(event: BackendEvent): void {
    if (this.#context === undefined) return;
    this.#deliver(this.#context, { event }).catch((error: unknown) =>
      debug("shell", () => `"${event.type}" did not arrive: ${errorText(error)}`),
    );
  }

  async run<T>(script: string): Promise<T> {
    const reply = await this.#devTools.send(
      "Runtime.evaluate",
      { expression: script, userGesture: true, awaitPromise: true, returnByValue: true },
      this.sessionId,
    );
    const failure = reply.exceptionDetails as
      { text: string; exception?: { description?: string } } | undefined;
    if (failure) throw new Error(failure.exception?.description ?? failure.text);
    return (reply.result as { value: T }).value;
  }

  focus(): void {
    void (async () => {
      const { windowId, bounds } = (await this.#devTools.send("Browser.getWindowForTarget", {
        targetId: this.targetId,
      })) as { windowId: number; bounds: { windowState?: string } };
      if (bounds.windowState === "minimized") {
        await this.#devTools.send("Browser.setWindowBounds", {
          windowId,
          bounds: { windowState: "normal" },
        });
      }
      await this.#devTools.send("Page.bringToFront", {}, this.sessionId);
      // If the window has just been closed, it needs no focus.
    })().catch(() => {});
  }

  close(): void {
    this.#devTools.trySend("Target.closeTarget", { targetId: this.targetId });
  }

  /**
   * Addresses on our own origin, such as a relative link in a note, don't exist. During a slow start,
   * the browser may still ask for the page with which the first window has opened.
   */
  mayNavigate(url: string, newWindow: boolean): boolean {
    if (URL.parse(url)?.origin === PAGE_ORIGIN || url === WAITING_PAGE) return false;
    return this.options.onNavigate(url, newWindow) === "allow";
  }

  /** Called when the browser has closed the window. */
  markClosed(): void {
    this.#closed = true;
    this.#context = undefined;
    this.#setFocus(false);
    void this.#events.emit("closed", undefined);
  }

  /** Handles an event of the protocol. */
  handleEvent(method: string, params: Params): void {
    switch (method) {
      case "Runtime.executionContextCreated": {
        const context = params.context as {
          id: number;
          origin: string;
          auxData: { isDefault: boolean; frameId: string };
        };
        const { isDefault, frameId } = context.auxData;
        if (isDefault && frameId === this.targetId && context.origin === this.origin) {
          this.#context = context.id;
          // The page was reloaded and has no pictures yet.
          this.#longData = new LongData("host");
          this.#arriving = [];
        }
        return;
      }
      case "Runtime.executionContextDestroyed":
        if (params.executionContextId === this.#context) this.#context = undefined;
        return;
      case "Runtime.executionContextsCleared":
        this.#context = undefined;
        return;
      case "Page.loadEventFired":
        void this.#events.emit("load", undefined);
        return;
      case "Inspector.targetCrashed":
        this.#context = undefined;
        console.error("[shell] the page crashed and is loaded again");
        this.#devTools.trySend("Page.reload", {}, this.sessionId);
        return;
      case "Runtime.bindingCalled":
        if (params.name !== this.#key || params.executionContextId !== this.#context) return;
        void this.#answer(params.executionContextId as number, params.payload as string);
    }
  }

  async #answer(context: number, payload: string): Promise<void> {
    const message = decodeBridge(payload, (name) => this.#dataOf(name)) as PageMessage;
    if ("tell" in message) return this.#told(message);
    if (!("channel" in message)) return this.#exchange(context, message);

    const { id, channel, args } = message;
    const reply = await envelope(() => {
      const handler = this.#handlerFor(channel);
      if (!handler) throw new Error(`Nothing serves "${channel}".`);
      return handler(args);
    });
    this.#deliver(context, { id, reply })
      // Without an answer the page would wait for ever.
      .catch((error: unknown) =>
        this.#deliver(context, { id, reply: { ok: false, error: errorText(error) } }),
      )
      // The page has gone, so nobody is waiting.
      .catch(() => {});
  }

  #exchange(context: number, message: AboutData): void {
    if ("name" in message) {
      addLetters(this.#arriving, message.letters);
      if (!message.isLast) return;
      this.#longData.keep(message.name, joinParts(this.#arriving));
      this.#arriving = [];
      return;
    }
    if ("forget" in message) this.#longData.forget(message.forget);
    const answer =
      "wants" in message
        ? partOf(message.wants, this.#dataOf(message.wants), message.from)
        : message;
    // The page has gone, so nobody is waiting.
    this.#deliver(context, answer).catch(() => {});
  }

  #dataOf(name: string): string {
    const data = this.#longData.dataOf(name);
    if (data === undefined) throw new Error(`The page named "${name}", which nobody has.`);
    return data;
  }

  #told(message: Extract<PageMessage, { tell: string }>): void {
    switch (message.tell) {
      case "focus":
      case "blur":
        return this.#setFocus(message.tell === "focus");
      case "accelerator":
        return this.#onAccelerator(message.accelerator);
      case "navigate":
        // The page stays where it is. This only opens the link elsewhere, if the rules say so.
        this.mayNavigate(message.url, message.newWindow);
    }
  }

  #setFocus(focused: boolean): void {
    if (focused === this.#focused) return;
    this.#focused = focused;
    void this.#events.emit(focused ? "focus" : "blur", undefined);
  }

  async #deliver(context: number, message: HostMessage): Promise<void> {
    let text = encodeBridge(message, (data) => this.#longData.nameOf(data).name);
    const isLong = text.length > LONG_REPLY && text.length < TOO_LONG_FOR_A_FILE;
    if ("reply" in message && isLong) {
      text = encodeBridge({ id: message.id, address: this.#serveOnce(text) });
    }
    await this.#devTools.send(
      "Runtime.callFunctionOn",
      {
        functionDeclaration: `function(text){globalThis.${this.#key}r(text)}`,
        executionContextId: context,
        arguments: [{ value: text }],
        silent: true,
        returnByValue: true,
      },
      this.sessionId,
    );
  }
}
