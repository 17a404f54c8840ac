// Heavy work on a thread of its own, one task after another. The thread starts with the
// first task and ends when there have been none for a while.

import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { SerialQueue } from "./async.ts";

export interface IdleThreadOptions {
  /** Answers each message with one of its own. */
  file: URL;
  idleMs: number;
  /** Why tasks fail once it is closed. */
  closed: string;
}

export class IdleThread<Task, Answer> {
  readonly #options: IdleThreadOptions;
  readonly #queue = new SerialQueue();
  readonly #closing = new AbortController();
  #thread: Worker | undefined;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(options: IdleThreadOptions) {
    this.#options = options;
  }

  /** Undefined when the task took longer than the limit; its thread has then ended. */
  run(task: Task): Promise<Answer>;
  run(task: Task, limitMs: number): Promise<Answer | undefined>;
  run(task: Task, limitMs?: number): Promise<Answer | undefined> {
    return this.#queue.run(() => this.#run(task, limitMs));
  }

  async close(): Promise<void> {
    this.#closing.abort(new Error(this.#options.closed));
    await this.#end();
  }

  async #run(task: Task, limitMs: number | undefined): Promise<Answer | undefined> {
    const { signal: closing } = this.#closing;
    closing.throwIfAborted();
    clearTimeout(this.#idleTimer);
    // Whoever waits for the thread hears of its failure; unheard, it would end the process.
    this.#thread ??= new Worker(this.#options.file).on("error", () => {});
    const thread = this.#thread;
    const late = limitMs === undefined ? undefined : AbortSignal.timeout(limitMs);
    const signal = late ? AbortSignal.any([late, closing]) : closing;
    try {
      thread.ref();
      thread.postMessage(task);
      const [answer] = (await once(thread, "message", { signal })) as [Answer];
      thread.unref();
      this.#idleTimer = setTimeout(() => void this.#end(), this.#options.idleMs).unref();
      return answer;
    } catch (error) {
      void this.#end();
      closing.throwIfAborted();
      if (late?.aborted) return undefined;
      throw error;
    }
  }

  async #end(): Promise<void> {
    clearTimeout(this.#idleTimer);
    const thread = this.#thread;
    this.#thread = undefined;
    await thread?.terminate();
  }
}

const LONG_BYTES = 500_000;

/** To be handed over with an answer and not copied, when the thread has no more use for them. */
export function longBytesIn(value: unknown): ArrayBuffer[] {
  if (value instanceof Uint8Array) {
    const { buffer, length } = value;
    return buffer instanceof ArrayBuffer && length > LONG_BYTES ? [buffer] : [];
  }
  return value && typeof value === "object" ? Object.values(value).flatMap(longBytesIn) : [];
}
