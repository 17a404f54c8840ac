// Watches over one attempt to get an answer: it ends when the user stops the run or the
// server stays silent too long. Only silence counts; an answer may take any time.

import { PermanentError } from "../lib/errors.ts";

/** The run was stopped. */
export class CancelledError extends PermanentError {
  constructor() {
    super("Run cancelled");
  }
}

/** One that has stopped talking may answer the next attempt; one that never began would begin anew. */
export class SilentServerError extends Error {
  readonly retryable: boolean;

  constructor(silentMs: number, retryable = true) {
    super(`model server sent nothing for ${Math.round(silentMs / 1000)}s`);
    this.retryable = retryable;
  }
}

export class AttemptGuard {
  readonly #request = new AbortController();
  readonly #idleTimeoutMs: number;
  readonly #stop: AbortSignal | undefined;
  readonly #interrupt: Promise<never>;
  #fail: (error: Error) => void = () => {};
  #idleTimer: NodeJS.Timeout | undefined;
  #settled = false;

  /** Before its first word a slow computer reads all that was said. */
  constructor(idleTimeoutMs: number, stop?: AbortSignal, firstTimeoutMs?: number) {
    this.#idleTimeoutMs = idleTimeoutMs;
    this.#stop = stop;
    this.#interrupt = new Promise((_resolve, reject) => (this.#fail = reject));
    // Nobody may be waiting when the guard stops.
    this.#interrupt.catch(() => {});
    stop?.addEventListener("abort", this.#onStop);
    this.#wait(firstTimeoutMs ?? idleTimeoutMs, firstTimeoutMs === undefined);
    if (stop?.aborted) this.#onStop();
  }

  /** For the request that the guard watches. */
  get signal(): AbortSignal {
    return this.#request.signal;
  }

  /** The server sent something: the wait begins anew. */
  heard(): void {
    this.#wait(this.#idleTimeoutMs);
  }

  #wait(mostMs: number, retryable = true): void {
    clearTimeout(this.#idleTimer);
    if (this.#settled) return;
    const end = () => this.#interruptWith(new SilentServerError(mostMs, retryable));
    this.#idleTimer = setTimeout(end, mostMs);
  }

  race<T>(work: Promise<T>): Promise<T> {
    return Promise.race([this.#interrupt, work]);
  }

  /** The attempt is over, however it ended. */
  standDown(): void {
    this.#settled = true;
    clearTimeout(this.#idleTimer);
    this.#stop?.removeEventListener("abort", this.#onStop);
  }

  readonly #onStop = () => this.#interruptWith(new CancelledError());

  #interruptWith(error: Error): void {
    if (this.#settled) return;
    this.standDown();
    // The reason first: aborting settles the request, and the race must not see that end.
    this.#fail(error);
    this.#request.abort();
  }
}
