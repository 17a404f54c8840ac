import { systemTimers, type Clock, type Timers } from "../../main/lib/clock.ts";

/**
 * Pauses take a tenth of their time, so that tests don't wait while one computer asks for what
 * another one does. Longer waits are limits, and a busy machine needs those.
 */
export const shortPauses: Timers = {
  ...systemTimers,
  after: (delayMs, run) => systemTimers.after(delayMs > 5_000 ? delayMs : delayMs / 10, run),
};

/** A clock that only moves when the test says so. */
export interface ControlledClock {
  now: Clock;
  timers: Timers;
  /**
   * Runs everything that becomes due in this time, in order, and lets promises settle in between.
   */
  advance(ms: number): Promise<void>;
  /** Simulates a sleeping computer: the clock goes on, but all timers stand still. */
  sleep(ms: number): void;
  /** The number of timers that are set. */
  readonly armed: number;
}

export function controlledClock(start: string | number = "2024-01-01T12:00:00Z"): ControlledClock {
  let time = typeof start === "number" ? start : Date.parse(start);
  let order = 0;
  const waiting = new Set<{ at: number; order: number; run: () => void; everyMs?: number }>();

  const add = (delayMs: number, run: () => void, everyMs?: number) => {
    const entry = { at: time + Math.max(0, delayMs), order: order++, run, everyMs };
    waiting.add(entry);
    return () => void waiting.delete(entry);
  };
  const settle = () => new Promise((resolve) => setImmediate(resolve));

  return {
    now: () => time,
    timers: {
      after: (delayMs, run) => add(delayMs, run),
      every: (intervalMs, run) => add(intervalMs, run, Math.max(1, intervalMs)),
    },
    async advance(ms) {
      const end = time + ms;
      await settle();
      for (;;) {
        const next = [...waiting]
          .filter((entry) => entry.at <= end)
          .sort((a, b) => a.at - b.at || a.order - b.order)[0];
        if (!next) break;
        time = Math.max(time, next.at);
        if (next.everyMs === undefined) waiting.delete(next);
        else next.at += next.everyMs;
        next.run();
        await settle();
      }
      time = end;
    },
    sleep(ms) {
      time += ms;
      for (const entry of waiting) entry.at += ms;
    },
    get armed() {
      return waiting.size;
    },
  };
}
