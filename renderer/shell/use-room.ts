import { useCallback, type RefCallback } from "react";

const NARROW_ROOM = 640;
const TIGHT_ROOM = 440;

/**
 * Marks an element with the room it has, as `data-room`: "wide", "narrow" or "tight". The
 * window's width says little, since the sidebar and the assistant take their share of it.
 */
export function useRoomRef(): RefCallback<HTMLElement> {
  return useCallback((element: HTMLElement | null) => {
    if (!element) return;
    const measure = (width: number) => {
      element.dataset.room = width < TIGHT_ROOM ? "tight" : width < NARROW_ROOM ? "narrow" : "wide";
    };
    measure(element.clientWidth);
    const observer = new ResizeObserver(([entry]) => {
      if (entry) measure(entry.contentRect.width);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
}
