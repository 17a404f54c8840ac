// Checks scripts one after another on a thread that ends when there is nothing more to
// check. Types can be written so that checking them never ends; then the thread does.

import { once } from "node:events";
import { extname } from "node:path";
import { Worker } from "node:worker_threads";
import { SerialQueue } from "../lib/async.ts";
import type { CheckedScript } from "./type-check.ts";

const IDLE_MS = 60_000;
const LIMIT_MS = 30_000;

const THREAD_FILE = new URL(`./type-check-thread${extname(import.meta.url)}`, import.meta.url);

export type CheckScript = (source: string, globalsDts: string) => Promise<CheckedScript>;

export class ScriptChecker {
  readonly #queue = new SerialQueue();
  readonly #limitMs: number;
  readonly #closing = new AbortController();
  #thread: Worker | undefined;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor({ limitMs = LIMIT_MS }: { limitMs?: number } = {}) {
    this.#limitMs = limitMs;
  }

  readonly check: CheckScript = (source, globalsDts) =>
    this.#queue.run(() => this.#check(source, globalsDts));

  async close(): Promise<void> {
    this.#closing.abort(new Error("the workspace has been closed"));
    await this.#end();
  }

  async #check(source: string, globalsDts: string): Promise<CheckedScript> {
    const { signal: closing } = this.#closing;
    closing.throwIfAborted();
    clearTimeout(this.#idleTimer);
    // Whoever waits for the thread hears of its failure; without any listener it would end the process.
    this.#thread ??= new Worker(THREAD_FILE).on("error", () => {});
    const thread = this.#thread;
    const late = AbortSignal.timeout(this.#limitMs);
    try {
      thread.ref();
      thread.postMessage({ source, globalsDts });
      const answer = await once(thread, "message", { signal: AbortSignal.any([late, closing]) });
      thread.unref();
      this.#idleTimer = setTimeout(() => void this.#end(), IDLE_MS).unref();
      return answer[0] as CheckedScript;
    } catch (error) {
      await this.#end();
      closing.throwIfAborted();
      if (!late.aborted) throw error;
      return { problems: ["the type check did not end — write simpler types"] };
    }
  }

  async #end(): Promise<void> {
    clearTimeout(this.#idleTimer);
    const thread = this.#thread;
    this.#thread = undefined;
    await thread?.terminate();
  }
}
