// When connected calendars are read: every five minutes, and when somebody asks. One pass
// at a time; whoever asks during one shares the next.

import { isRecent, systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";

const CALENDAR_REFRESH_INTERVAL_MS = 5 * 60_000;
const CALENDAR_STALE_AFTER_MS = 60_000;

export interface CalendarRefresherOptions {
  /** One pass; true when it changed anything. */
  sync: () => Promise<boolean>;
  onChanged?: () => void;
  intervalMs?: number;
  now?: Clock;
  timers?: Timers;
}

/** No pass rejects: one that fails changed nothing, and the next one tries again. */
export class CalendarRefresher {
  readonly #options: CalendarRefresherOptions;
  readonly #now: Clock;
  #running: Promise<boolean> | undefined;
  #queued: Promise<boolean> | undefined;
  #stopTimer: (() => void) | undefined;
  #lastStartedAt = -Infinity;

  constructor(options: CalendarRefresherOptions) {
    this.#options = options;
    this.#now = options.now ?? systemClock;
  }

  start(): void {
    const { timers = systemTimers, intervalMs = CALENDAR_REFRESH_INTERVAL_MS } = this.#options;
    this.#stopTimer ??= timers.every(intervalMs, () => void this.refresh());
  }

  /** A pass under way ends by itself. */
  stop(): void {
    this.#stopTimer?.();
    this.#stopTimer = undefined;
  }

  /** A pass that begins now, or as soon as the one under way has ended. */
  refresh(): Promise<boolean> {
    if (this.#queued) return this.#queued;
    if (!this.#running) return this.#begin();
    this.#queued = this.#running.then(() => {
      this.#queued = undefined;
      return this.#begin();
    });
    return this.#queued;
  }

  /** For occasions that come often; false without a pass when one began a moment ago. */
  async refreshIfStale(staleAfterMs = CALENDAR_STALE_AFTER_MS): Promise<boolean> {
    if (this.#running) return this.#running;
    if (isRecent(this.#lastStartedAt, this.#now(), staleAfterMs)) return false;
    return this.refresh();
  }

  #begin(): Promise<boolean> {
    this.#lastStartedAt = this.#now();
    const pass = this.#pass().finally(() => {
      if (this.#running === pass) this.#running = undefined;
    });
    this.#running = pass;
    return pass;
  }

  async #pass(): Promise<boolean> {
    try {
      const hasChanged = await this.#options.sync();
      if (hasChanged) this.#options.onChanged?.();
      return hasChanged;
    } catch {
      return false;
    }
  }
}
