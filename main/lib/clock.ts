// The clock and timers for everything that waits. Tests pass a clock that they control.

/** Milliseconds since 1970. */
export type Clock = () => number;

/** Each call returns a function that cancels it. */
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

/** A time in the future isn't recent: the clock was ahead when it was noted. */
export function isRecent(thenMs: number, nowMs: number, limitMs: number): boolean {
  return thenMs <= nowMs && nowMs - thenMs < limitMs;
}

export interface SoonRun {
  ask(): void;
  cancel(): void;
}

/** Runs something once after a delay, however often it is asked for until then. */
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
 * Longer waits are made of several timers. Each stands still while the computer sleeps, and the
 * morning's alarm would otherwise ring at noon.
 */
export const MAX_TIMER_MS = 30_000;
