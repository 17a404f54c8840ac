/** Runs operations one after another. If one fails, the next still runs. */
export class SerialQueue {
  #tail: Promise<unknown> = Promise.resolve();
  #waiting = 0;

  run<T>(operation: () => Promise<T> | T): Promise<T> {
    this.#waiting++;
    const result = this.#tail.then(operation).finally(() => this.#waiting--);
    this.#tail = result.catch(() => {});
    return result;
  }

  get busy(): boolean {
    return this.#waiting > 0;
  }

  /** Resolves when everything that was added so far has ended. */
  async idle(): Promise<void> {
    await this.#tail;
  }
}

/** Calls during a run share its result. */
export function singleFlight<T>(operation: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | undefined;
  return () => {
    running ??= operation().finally(() => (running = undefined));
    return running;
  };
}

/** Like singleFlight, but a call during a run makes the operation run once more afterwards. */
export function runAgainIfAsked(operation: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | undefined;
  let again = false;
  return () => {
    if (running) {
      again = true;
      return running;
    }
    running = (async () => {
      do {
        again = false;
        await operation();
      } while (again);
    })().finally(() => (running = undefined));
    return running;
  };
}

/** Calls during a run share the next one, which knows of everything that was done before. */
export function shareNextRun<T>(operation: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | undefined;
  let next: Promise<T> | undefined;
  const run = () => {
    next = undefined;
    const attempt = operation().finally(() => {
      if (running === attempt) running = undefined;
    });
    return (running = attempt);
  };
  return () => {
    if (!running) return run();
    next ??= running.then(run, run);
    return next;
  };
}

/** The outcome of the work, or that of `instead` if the signal comes first. */
export function unlessAborted<T>(
  work: Promise<T>,
  signal: AbortSignal,
  instead: () => T | Promise<T>,
): Promise<T> {
  return new Promise((resolve, reject) => {
    const end = () => resolve(Promise.resolve().then(instead));
    signal.addEventListener("abort", end, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", end));
  });
}

export async function settledWithin(work: Promise<unknown>, limitMs: number): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<false>((resolve) => {
    timer = setTimeout(() => resolve(false), limitMs);
  });
  const ended = work.then(
    () => true as const,
    () => true as const,
  );
  return Promise.race([ended, limit]).finally(() => clearTimeout(timer));
}

/** Long work calls this between its steps, so that others get a turn on the event loop. */
export function nextTurn(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}

/**
 * Returns a function for work of many short steps. Called after each, it gives others a turn when
 * that is due.
 */
export function turnsEvery(sliceMs: number): () => Promise<void> {
  let until = performance.now() + sliceMs;
  return async () => {
    if (performance.now() < until) return;
    await nextTurn();
    until = performance.now() + sliceMs;
  };
}
