// Runs heavy work in a thread, one task after another. The thread ends when there has been none for
// a while.

import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { SerialQueue } from "./async.ts";

export interface IdleThreadOptions {
  /** The thread's code. It answers each message with one message. */
  file: URL;
  idleMs: number;
  /** The message of the error for tasks after the end. */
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

  /** Undefined if the task took longer than the limit. Its thread is then ended. */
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
    // Whoever waits for the task is told of the failure. Without a listener, it would end the
    // process.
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

/** Long byte arrays in an answer go into shared memory, so that they aren't copied. */
export function withBytesShared<Value>(value: Value): Value {
  if (value instanceof Uint8Array) {
    if (value.length < LONG_BYTES || value.buffer instanceof SharedArrayBuffer) return value;
    const shared = new Uint8Array(new SharedArrayBuffer(value.length));
    shared.set(value);
    return shared as Value & Uint8Array;
  }
  if (Array.isArray(value)) return (value as unknown[]).map(withBytesShared) as Value;
  // Errors and similar objects stay as they are.
  if (Object.getPrototypeOf(value ?? 0) !== Object.prototype) return value;
  const members = Object.entries(value as Record<string, unknown>).map(([key, member]) => [
    key,
    withBytesShared(member),
  ]);
  return Object.fromEntries(members) as Value;
}
