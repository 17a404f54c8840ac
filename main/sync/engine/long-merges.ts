// Taking one letter into a text as long as a book costs the CRDT library a good part of a
// second, and nobody could use the application meanwhile. Such merges run on a thread, which
// ends when there are no more.

import { once } from "node:events";
import { extname } from "node:path";
import { Worker } from "node:worker_threads";
import { SerialQueue } from "../../lib/async.ts";
import type { Merge, MergedDocument } from "./crdt-document.ts";

const IDLE_MS = 30_000;
const LONG_TEXT = 100_000;
/** Changes travel compressed. */
const LONG_CHANGES_BYTES = 30_000;

const THREAD_FILE = new URL(`./merge-thread${extname(import.meta.url)}`, import.meta.url);

export interface LongMerged {
  merged: MergedDocument | undefined;
  refused: unknown[];
}

export function isLongMerge(text: string | undefined, changes: Uint8Array[]): boolean {
  if (text !== undefined && text.length > LONG_TEXT) return true;
  let bytes = 0;
  for (const change of changes) bytes += change.length;
  return bytes > LONG_CHANGES_BYTES;
}

export class LongMerges {
  readonly #queue = new SerialQueue();
  readonly #closing = new AbortController();
  #thread: Worker | undefined;
  #idleTimer: NodeJS.Timeout | undefined;

  merge(work: Merge): Promise<LongMerged> {
    return this.#queue.run(async () => {
      const { signal } = this.#closing;
      signal.throwIfAborted();
      clearTimeout(this.#idleTimer);
      // Whoever waits for the thread hears of its failure; unheard, it would end the process.
      this.#thread ??= new Worker(THREAD_FILE).on("error", () => {});
      const thread = this.#thread;
      try {
        thread.ref();
        thread.postMessage(work);
        const [answer] = (await once(thread, "message", { signal })) as [LongMerged];
        thread.unref();
        this.#idleTimer = setTimeout(() => this.#end(), IDLE_MS).unref();
        return answer;
      } catch (error) {
        this.#end();
        throw error;
      }
    });
  }

  close(): void {
    this.#closing.abort(new Error("the sync engine was closed"));
    this.#end();
  }

  #end(): void {
    clearTimeout(this.#idleTimer);
    void this.#thread?.terminate();
    this.#thread = undefined;
  }
}
