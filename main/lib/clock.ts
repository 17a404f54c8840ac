// The seams of everything that waits: production code takes these defaults, tests
// pass a clock they move by hand (tests/stand-ins/clock.ts).

/** Milliseconds since 1970. */
export type Clock = () => number;

/** Runs something later; each call returns the way to cancel it. */
export interface Timers {
  after(delayMs: number, run: () => void): () => void;
  every(intervalMs: number, run: () => void): () => void;
}

export const systemClock: Clock = () => Date.now();

export const systemTimers: Timers = {
  after(delayMs, run) {
    const timer = setTimeout(run, delayMs);
    return () => clearTimeout(timer);
  },
  every(intervalMs, run) {
    const timer = setInterval(run, intervalMs);
    return () => clearInterval(timer);
  },
};

/** Less than the limit ago. What lies in the future is not: the clock was ahead then. */
export function isRecent(thenMs: number, nowMs: number, limitMs: number): boolean {
  return thenMs <= nowMs && nowMs - thenMs < limitMs;
}

export interface SoonRun {
  ask(): void;
  cancel(): void;
}

/** However often it is asked for within the delay, it runs once; the first call sets when. */
export function runSoon(delayMs: number, run: () => void, timers = systemTimers): SoonRun {
  let cancel: (() => void) | undefined;
  return {
    ask() {
      cancel ??= timers.after(delayMs, () => {
        cancel = undefined;
        run();
      });
    },
    cancel() {
      cancel?.();
      cancel = undefined;
    },
  };
}

/**
 * The longest that one timer waits before it looks at the clock again. Timers stand still
 * while the computer sleeps: a single long one would ring the morning's alarm at noon.
 */
export const MAX_TIMER_MS = 30_000;
