// Speaks the browser's DevTools protocol over two pipes, which no other program can use. Messages are
// JSON texts that end with a zero byte. When the pipes close, the browser ends, even if this process
// was killed.

import { spawn, type ChildProcess } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { Listeners } from "../../../shared/listeners.ts";

export type Params = Record<string, unknown>;

interface Waiting {
  method: string;
  resolve: (result: Params) => void;
  reject: (error: Error) => void;
}

interface Message {
  id?: number;
  method?: string;
  params?: Params;
  sessionId?: string;
  result?: Params;
  error?: { message: string };
}

/** If a message is longer than this, the browser stops listening for good. */
const MESSAGE_LIMIT_BYTES = 100 * 1024 * 1024;

export class DevTools {
  /** Resolves when the browser has ended, with its exit code if there is one. */
  readonly ended: Promise<number | null>;
  #process: ChildProcess;
  #toBrowser: Writable;
  #lastId = 0;
  #waiting = new Map<number, Waiting>();
  readonly #listeners = new Listeners<[method: string, params: Params, sessionId?: string]>();
  readonly listen = this.#listeners.add;
  #parts: Buffer[] = [];
  #gone = false;

  constructor(browser: string, flags: string[], environment: Record<string, string> = {}) {
    this.#process = spawn(browser, ["--remote-debugging-pipe", ...flags], {
      env: { ...process.env, ...environment },
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      // Otherwise Ctrl+C would end the browser too, and the host still needs the page to finish.
      detached: process.platform !== "win32",
    });
    this.#toBrowser = this.#process.stdio[3] as Writable;
    const fromBrowser = this.#process.stdio[4] as Readable;
    // The pipes break when the browser ends, which the exit event handles.
    this.#toBrowser.on("error", () => {});
    fromBrowser.on("error", () => {});
    fromBrowser.on("data", (bytes: Buffer) => this.#receive(bytes));
    this.ended = new Promise((resolve) => {
      const end = (code: number | null) => {
        this.#gone = true;
        for (const call of this.#waiting.values()) call.reject(new Error("The browser has ended."));
        this.#waiting.clear();
        resolve(code);
      };
      this.#process.once("exit", end);
      this.#process.once("error", () => end(null));
    });
  }

  send(method: string, params: Params = {}, sessionId?: string): Promise<Params> {
    if (this.#gone) return Promise.reject(new Error("The browser has ended."));
    const id = ++this.#lastId;
    const text = JSON.stringify({ id, method, params, sessionId }) + "\0";
    if (text.length * 3 > MESSAGE_LIMIT_BYTES && Buffer.byteLength(text) > MESSAGE_LIMIT_BYTES) {
      return Promise.reject(new Error("This is too much to show at once."));
    }
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { method, resolve, reject });
      this.#toBrowser.write(text);
    });
  }

  /** Sends a command that may fail because the page or browser has just been closed. */
  trySend(method: string, params: Params = {}, sessionId?: string): void {
    this.send(method, params, sessionId).catch(() => {});
  }

  kill(): void {
    this.#process.kill("SIGKILL");
  }

  #receive(bytes: Buffer): void {
    for (let end; (end = bytes.indexOf(0)) >= 0; bytes = bytes.subarray(end + 1)) {
      this.#parts.push(bytes.subarray(0, end));
      const text = Buffer.concat(this.#parts).toString();
      this.#parts = [];
      this.#dispatch(JSON.parse(text) as Message);
    }
    if (bytes.length) this.#parts.push(bytes);
  }

  #dispatch(message: Message): void {
    if (message.id === undefined) {
      this.#listeners.call(message.method ?? "", message.params ?? {}, message.sessionId);
      return;
    }
    const call = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
    else call?.resolve(message.result ?? {});
  }
}
