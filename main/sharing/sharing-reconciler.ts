// Asks the server about changes in sharing. The notices of them can be lost, so it also asks
// regularly: seldom while notices arrive, more often while they don't.

import { isRecent, systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";

const SHARING_IDLE_MS = 30 * 60_000;
const SHARING_POLL_MS = 2 * 60_000;
const SHARING_MAX_BACKOFF_MS = 10 * 60_000;
const SHARING_FRESH_MS = 30_000;

export interface SharingReconcilerOptions {
  /** Asks the server once. If this fails, it reports the failure itself and rejects. */
  round: () => Promise<void>;
  connected: () => boolean;
  pollMs?: number;
  now?: Clock;
  timers?: Timers;
}

export class SharingReconciler {
  readonly #options: Required<SharingReconcilerOptions>;
  #cancelTimer: (() => void) | undefined;
  #running = false;
  #again = false;
  #stopped = true;
  #failed = false;
  #backoffMs: number;
  #lastRoundAt = -Infinity;

  constructor(options: SharingReconcilerOptions) {
    this.#options = {
      pollMs: SHARING_POLL_MS,
      now: systemClock,
      timers: systemTimers,
      ...options,
    };
    this.#backoffMs = this.#options.pollMs;
  }

  start(): void {
    if (!this.#stopped) return;
    this.#stopped = false;
    this.#failed = false;
    this.#backoffMs = this.#options.pollMs;
    this.kick();
  }

  /** A request that has already begun ends by itself. */
  stop(): void {
    this.#stopped = true;
    this.#again = false;
    this.#cancelTimer?.();
  }

  /** Something has changed, so the server is asked again even if a request has just begun. */
  kick(): void {
    if (this.#stopped) return;
    if (this.#running) this.#again = true;
    else void this.#run();
  }

  /** Notices were lost. But a connection that is often lost must not cause a request each time. */
  catchUp(): void {
    const { now, timers } = this.#options;
    if (this.#stopped || !isRecent(this.#lastRoundAt, now(), SHARING_FRESH_MS)) return this.kick();
    if (this.#running) return void (this.#again = true);
    this.#cancelTimer?.();
    const pauseMs = this.#lastRoundAt + SHARING_FRESH_MS - now();
    this.#cancelTimer = timers.after(pauseMs, () => this.kick());
  }

  /** Call this when notices begin or stop to arrive. */
  reschedule(): void {
    if (!this.#stopped && !this.#running) this.#arm();
  }

  async #run(): Promise<void> {
    const { round, now, pollMs } = this.#options;
    this.#cancelTimer?.();
    this.#running = true;
    do {
      this.#again = false;
      this.#lastRoundAt = now();
      try {
        await round();
        this.#failed = false;
        this.#backoffMs = pollMs;
      } catch {
        this.#failed = true;
        this.#backoffMs = Math.min(SHARING_MAX_BACKOFF_MS, this.#backoffMs * 2);
      }
    } while (this.#again);
    this.#running = false;
    this.reschedule();
  }

  #arm(): void {
    const { connected, pollMs, timers } = this.#options;
    this.#cancelTimer?.();
    const floorMs = connected() ? SHARING_IDLE_MS : pollMs;
    this.#cancelTimer = timers.after(this.#failed ? this.#backoffMs : floorMs, () => this.kick());
  }
}
