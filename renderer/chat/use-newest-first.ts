import { useDeferredValue } from "react";

const AT_ONCE = 40;

/**
 * From which entry on a long list is drawn: first only its end, which is what the reader
 * sees, and the rest when the page has time.
 */
export function useNewestFirst(length: number): number {
  return useDeferredValue(0, Math.max(0, length - AT_ONCE));
}
