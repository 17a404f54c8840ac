import { useDeferredValue } from "react";

const AT_ONCE = 40;

/**
 * The index of the first entry to draw in a long list. The last entries are drawn at once, because
 * the reader sees those, and the others when the page has time.
 */
export function useNewestFirst(length: number): number {
  return useDeferredValue(0, Math.max(0, length - AT_ONCE));
}
