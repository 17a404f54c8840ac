import { useDeferredValue } from "react";

const AT_ONCE = 40;

/**
 * The index of the first entry to draw in a long list. At first only the end is drawn, which is
 * what the reader sees, and the rest follows when the page has time.
 */
export function useNewestFirst(length: number): number {
  return useDeferredValue(0, Math.max(0, length - AT_ONCE));
}
