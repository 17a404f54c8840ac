// Watches over one attempt to get an answer: it ends when the user stops the run or the
// server stays silent too long. Only silence counts; an answer may take any time.

import { PermanentError } from "../lib/errors.ts";

/** The run was stopped. */
export class CancelledError extends PermanentError {
  constructor() {
    super("Run cancelled");
  }
}

/** The server has stopped talking; it may answer the next attempt. */
export class SilentServerError extends Error {
  constructor(idleTimeoutMs: number) {
    super(`model server sent nothing for ${Math.round(idleTimeoutMs / 1000)}s`);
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

  constructor(idleTimeoutMs: number, stop?: AbortSignal) {
    this.#idleTimeoutMs = idleTimeoutMs;
    this.#stop = stop;
    this.#interrupt = new Promise((_resolve, reject) => (this.#fail = reject));
    // Nobody may be waiting when the guard stops.
    this.#interrupt.catch(() => {});
    stop?.addEventListener("abort", this.#onStop);
    this.heard();
    if (stop?.aborted) this.#onStop();
  }

  /** For the request that the guard watches. */
  get signal(): AbortSignal {
    return this.#request.signal;
  }

  /** The server sent something: the wait begins anew. */
  heard(): void {
    clearTimeout(this.#idleTimer);
    if (this.#settled) return;
    this.#idleTimer = setTimeout(
      () => this.#interruptWith(new SilentServerError(this.#idleTimeoutMs)),
      this.#idleTimeoutMs,
    );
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
