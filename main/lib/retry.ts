// How calls are repeated after a failure. An error that says that it is permanent ends the
// attempts. If the other side says when it can answer again, that time is waited for, as long as a
// user would wait.

import type { RetryOptions } from "../../shared/agent.ts";
import { systemTimers, type Timers } from "./clock.ts";
import { isPermanent } from "./errors.ts";

const DEFAULT_RETRY: Required<RetryOptions> = {
  retries: 3,
  baseDelayMs: 250,
  maxDelayMs: 10_000,
  factor: 2,
  jitterMs: 100,
};

/** If a longer pause is asked for, the call fails and the user is told when to try again. */
export const LONGEST_ASKED_PAUSE_MS = 60_000;

export interface RetryNotice {
  /** 0 for the first repetition. */
  attempt: number;
  delayMs: number;
  error: unknown;
}

export interface RetrySeams {
  timers?: Timers;
  random?: () => number;
  /** Ends a pause early. The operation itself then notices that it was stopped. */
  signal?: AbortSignal | undefined;
}

export async function withRetry<T>(
  operation: () => Promise<T>,
  options: RetryOptions = {},
  onRetry?: (notice: RetryNotice) => void,
  { timers = systemTimers, random = Math.random, signal }: RetrySeams = {},
): Promise<T> {
  const policy = { ...DEFAULT_RETRY, ...options };
  for (let attempt = 0; ; attempt++) {
    try {
      return await operation();
    } catch (error) {
      const { retryAfterMs: askedMs = 0 } = (error ?? {}) as { retryAfterMs?: number };
      if (attempt >= policy.retries || isPermanent(error)) throw error;
      if (askedMs > LONGEST_ASKED_PAUSE_MS) throw error;
      const growing = policy.baseDelayMs * policy.factor ** attempt;
      const pauseMs = Math.max(Math.min(growing, policy.maxDelayMs), askedMs);
      const delayMs = pauseMs + random() * policy.jitterMs;
      onRetry?.({ attempt, delayMs, error });
      await pause(delayMs, timers, signal);
    }
  }
}

function pause(delayMs: number, timers: Timers, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      cancel();
      signal?.removeEventListener("abort", end);
      resolve();
    };
    const cancel = timers.after(delayMs, end);
    signal?.addEventListener("abort", end);
    if (signal?.aborted) end();
  });
}
