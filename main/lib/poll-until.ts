import { systemClock, systemTimers, type Clock, type Timers } from "./clock.ts";

export interface PollOptions {
  pollMs: number;
  timeoutMs: number;
  /** Whether nobody is waiting for the answer any more. */
  isStopped?: () => boolean;
  now?: Clock;
  timers?: Timers;
}

/**
 * Asks again and again until there is an answer. Undefined if the time is over or nobody waits any
 * more.
 */
export async function pollUntil<T>(
  ask: () => Promise<T | undefined>,
  options: PollOptions,
): Promise<T | undefined> {
  const { pollMs, timeoutMs, isStopped, now = systemClock, timers = systemTimers } = options;
  const deadlineMs = now() + timeoutMs;
  while (!isStopped?.()) {
    const answer = await ask();
    if (answer !== undefined) return answer;
    if (now() > deadlineMs) return undefined;
    await new Promise<void>((resolve) => void timers.after(pollMs, resolve));
  }
  return undefined;
}
