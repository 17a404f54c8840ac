import { useCallback, useRef, useState, useSyncExternalStore, type RefCallback } from "react";
import { useStoredFlag } from "../lib/stored.ts";

const NARROW_ROOM = 640;
const TIGHT_ROOM = 440;

/**
 * Marks an element with the room it has, as `data-room`: "wide", "narrow" or "tight". The
 * window's width says little, since the sidebar and the assistant take their share of it.
 */
export function useRoomRef(): RefCallback<HTMLElement> {
  // The next screen stands where the last one stood. Measuring it at once would lay it out
  // one more time; the observer comes before it is painted in any case.
  const lastRoom = useRef("wide");
  return useCallback((element: HTMLElement | null) => {
    if (!element) return;
    const measure = (width: number) => {
      lastRoom.current = width < TIGHT_ROOM ? "tight" : width < NARROW_ROOM ? "narrow" : "wide";
      element.dataset.room = lastRoom.current;
    };
    element.dataset.room = lastRoom.current;
    const observer = new ResizeObserver(([entry]) => {
      if (entry) measure(entry.contentRect.width);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
}

/**
 * Whether a part of the frame is open. The choice is kept on this device, but a window narrower
 * than `roomPx` begins with the part closed, so that the screen itself is seen.
 */
export function useFramePart(key: string, roomPx: number) {
  const kept = useStoredFlag(key, true);
  const squeezed = useState(false);
  const [open, setOpen] = useIsNarrower(roomPx) ? squeezed : kept;
  return { open, setOpen };
}

/** Whether the window is narrower than this. */
export function useIsNarrower(roomPx: number): boolean {
  return useSyncExternalStore(onResize, () => windowWidth() < roomPx);
}

let knownWidth: number | undefined;

/**
 * In pixels of the chosen text size. Asking makes the browser lay out the page at once, and React
 * asks each time the frame is drawn.
 */
function windowWidth(): number {
  return (knownWidth ??= window.innerWidth / (document.body.currentCSSZoom || 1));
}

function onResize(listener: () => void): () => void {
  const events = ["resize", "textsizechange"];
  for (const event of events) window.addEventListener(event, listener);
  return () => {
    for (const event of events) window.removeEventListener(event, listener);
  };
}

// Before all others that listen, so that they get the new width.
onResize(() => (knownWidth = undefined));
