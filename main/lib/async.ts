// Helpers that run asynchronous work in order, or let several callers share it.

/**
 * Runs operations one after another, in the order in which they were added. If one fails, the next
 * still runs.
 */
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

/** Returns a function that starts the operation, or shares the one that is already running. */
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
 * Callers that come during a run share the next one. That begins after they asked, so it knows of
 * everything they did before.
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

/** Waits for the work, but no longer than the limit. Returns whether it ended in time. */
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

/** Gives other work a turn on the event loop. Long work calls this between its steps. */
export function nextTurn(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}

/** Returns a function for work of many short steps: after each step, it gives others their turn. */
export function turnsEvery(sliceMs: number): () => Promise<void> {
  let until = performance.now() + sliceMs;
  return async () => {
    if (performance.now() < until) return;
    await nextTurn();
    until = performance.now() + sliceMs;
  };
}
