// One retry policy for model and tool calls. An error that says it is permanent ends
// the attempts at once: a refusal or a wrong argument stays wrong.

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

export interface RetryNotice {
  /** 0 for the first retry. */
  attempt: number;
  delayMs: number;
  error: unknown;
}

export interface RetrySeams {
  timers?: Timers;
  random?: () => number;
}

/** Runs the operation until it succeeds, fails for good, or the retries are spent. */
export async function withRetry<T>(
  operation: () => Promise<T>,
  options: RetryOptions = {},
  onRetry?: (notice: RetryNotice) => void,
  { timers = systemTimers, random = Math.random }: RetrySeams = {},
): Promise<T> {
  const policy = overrideRetry(DEFAULT_RETRY, options);
  for (let attempt = 0; ; attempt++) {
    try {
      return await operation();
    } catch (error) {
      if (attempt >= policy.retries || isPermanent(error)) throw error;
      const growing = policy.baseDelayMs * policy.factor ** attempt;
      const delayMs = Math.min(growing, policy.maxDelayMs) + random() * policy.jitterMs;
      onRetry?.({ attempt, delayMs, error });
      await new Promise<void>((resolve) => void timers.after(delayMs, resolve));
    }
  }
}

/** The base options with every field that the overrides really set. */
export function overrideRetry<Base extends RetryOptions>(
  base: Base,
  overrides: RetryOptions = {},
): Base {
  const given = Object.entries(overrides).filter(([, value]) => value !== undefined);
  return { ...base, ...Object.fromEntries(given) };
}
