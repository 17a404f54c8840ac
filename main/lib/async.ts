// Order and sharing for asynchronous work on one event loop.

/** Runs operations one at a time, in the order asked; a failed one does not hold up the next. */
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

  /** Resolves when everything asked for so far has ended. */
  async idle(): Promise<void> {
    await this.#tail;
  }
}

/** Callers that come while an attempt is running share it. */
export function singleFlight<T>(operation: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | undefined;
  return () => {
    running ??= operation().finally(() => (running = undefined));
    return running;
  };
}

/** Like singleFlight, but a call during an attempt makes it run once more afterwards. */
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

/**
 * Callers that come while an attempt is running share the next one, which begins after they
 * asked: it has seen everything that they did before.
 */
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

/** Waits for the work, but not longer than the limit; true when it ended in time. */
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

/** Lets everybody else have the event loop; long work asks for it between its slices. */
export function nextTurn(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}
