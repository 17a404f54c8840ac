// Reads the connected calendars every few minutes and when asked. Only one reading runs at a time.
// Whoever asks during it gets the result of the next one.

import { shareNextRun } from "../lib/async.ts";
import { isRecent, systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";

const REFRESH_INTERVAL_MS = 5 * 60_000;
const STALE_AFTER_MS = 60_000;

export interface CalendarRefresherOptions {
  /** Reads all calendars once. Returns whether anything was changed. */
  sync: () => Promise<boolean>;
  onChanged?: () => void;
  now?: Clock;
  timers?: Timers;
}

/** Its readings never reject. If one fails, nothing has changed, and the next one tries again. */
export class CalendarRefresher {
  readonly #options: CalendarRefresherOptions;
  readonly #now: Clock;
  #running: Promise<boolean> | undefined;
  #stopTimer: (() => void) | undefined;
  #lastStartedAt = -Infinity;

  readonly refresh = shareNextRun(() => {
    this.#lastStartedAt = this.#now();
    this.#running = this.#read().finally(() => (this.#running = undefined));
    return this.#running;
  });

  constructor(options: CalendarRefresherOptions) {
    this.#options = options;
    this.#now = options.now ?? systemClock;
  }

  start(): void {
    const { timers = systemTimers } = this.#options;
    this.#stopTimer ??= timers.every(REFRESH_INTERVAL_MS, () => void this.refresh());
  }

  /** Stops the regular readings. One that is under way still ends by itself. */
  stop(): void {
    this.#stopTimer?.();
    this.#stopTimer = undefined;
  }

  /** Does nothing if the last reading began only a moment ago. */
  async refreshIfStale(): Promise<boolean> {
    if (this.#running) return this.#running;
    if (isRecent(this.#lastStartedAt, this.#now(), STALE_AFTER_MS)) return false;
    return this.refresh();
  }

  async #read(): Promise<boolean> {
    try {
      const hasChanged = await this.#options.sync();
      if (hasChanged) this.#options.onChanged?.();
      return hasChanged;
    } catch {
      return false;
    }
  }
}
