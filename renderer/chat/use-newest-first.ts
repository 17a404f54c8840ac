import { useDeferredValue, useLayoutEffect } from "react";

const AT_ONCE = 40;

/**
 * From which entry on a long list is drawn: first only its end, which is what the reader
 * sees, and the rest when the page has time. `onDrawn` runs after each of the two.
 */
export function useNewestFirst(length: number, onDrawn: () => void): number {
  const from = useDeferredValue(0, Math.max(0, length - AT_ONCE));
  useLayoutEffect(onDrawn, [from, onDrawn]);
  return from;
}
