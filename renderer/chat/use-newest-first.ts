import { useDeferredValue } from "react";

const AT_ONCE = 40;

/**
 * The index of the first entry to draw in a long list. The end is drawn at once, because the reader
 * sees that, and the rest when the page has time.
 */
export function useNewestFirst(length: number): number {
  return useDeferredValue(0, Math.max(0, length - AT_ONCE));
}
