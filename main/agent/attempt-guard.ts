// Watches over one attempt to get an answer. It ends the attempt when the user stops the run or the
// server is silent for too long. Only silence counts; the answer itself may take any time.

import { PermanentError } from "../lib/errors.ts";

export class CancelledError extends PermanentError {
  constructor() {
    super("Run cancelled");
  }
}

/** Worth another attempt only if the answer had begun. Else the server reads everything again. */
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
  #hasEnded = false;

  /** `firstTimeoutMs` is for the first word: a slow computer reads the whole conversation first. */
  constructor(idleTimeoutMs: number, stop?: AbortSignal, firstTimeoutMs?: number) {
    this.#idleTimeoutMs = idleTimeoutMs;
    this.#stop = stop;
    this.#interrupt = new Promise((_resolve, reject) => (this.#fail = reject));
    // If nobody is waiting, this must not count as an unhandled error.
    this.#interrupt.catch(() => {});
    stop?.addEventListener("abort", this.#onStop);
    this.#wait(firstTimeoutMs ?? idleTimeoutMs, firstTimeoutMs === undefined);
    if (stop?.aborted) this.#onStop();
  }

  get signal(): AbortSignal {
    return this.#request.signal;
  }

  heard(): void {
    this.#wait(this.#idleTimeoutMs);
  }

  #wait(mostMs: number, retryable = true): void {
    clearTimeout(this.#idleTimer);
    if (this.#hasEnded) return;
    const end = () => this.#interruptWith(new SilentServerError(mostMs, retryable));
    this.#idleTimer = setTimeout(end, mostMs);
  }

  race<T>(work: Promise<T>): Promise<T> {
    return Promise.race([this.#interrupt, work]);
  }

  /** Call this when the attempt is over, however it ended. */
  end(): void {
    this.#hasEnded = true;
    clearTimeout(this.#idleTimer);
    this.#stop?.removeEventListener("abort", this.#onStop);
  }

  readonly #onStop = () => this.#interruptWith(new CancelledError());

  #interruptWith(error: Error): void {
    if (this.#hasEnded) return;
    this.end();
    // The reason comes first: aborting makes the request fail too, and that error would hide it.
    this.#fail(error);
    this.#request.abort();
  }
}
