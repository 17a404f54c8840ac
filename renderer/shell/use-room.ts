import { useCallback, useRef, useState, useSyncExternalStore, type RefCallback } from "react";
import { useStoredFlag } from "../lib/stored.ts";
import { zoom } from "../lib/zoom.ts";

const NARROW_ROOM = 640;
const TIGHT_ROOM = 440;

/**
 * Sets `data-room` to "wide", "narrow" or "tight". The window's width isn't enough, because the
 * navigation and the assistant take a part of it.
 */
export function useRoomRef(): RefCallback<HTMLElement> {
  // The next screen has the same place. Measuring it at once would cost another layout.
  const lastRoom = useRef("wide");
  return useCallback((element: HTMLElement | null) => {
    if (!element) return;
    element.dataset.room = lastRoom.current;
    const observer = new ResizeObserver(([entry]) => {
      const { width } = entry!.contentRect;
      lastRoom.current = width < TIGHT_ROOM ? "tight" : width < NARROW_ROOM ? "narrow" : "wide";
      element.dataset.room = lastRoom.current;
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
}

/**
 * The user's choice is stored on this device. In a window narrower than `roomPx`, the part is
 * closed at first, so that the screen itself is visible.
 */
export function useFramePart(key: string, roomPx: number) {
  const kept = useStoredFlag(key, true);
  const squeezed = useState(false);
  const [open, setOpen] = useIsNarrower(roomPx) ? squeezed : kept;
  return { open, setOpen };
}

export function useIsNarrower(roomPx: number): boolean {
  return useSyncExternalStore(onResize, () => windowWidth() < roomPx);
}

let knownWidth: number | undefined;

/** In pixels of the chosen text size. It is kept, because reading it causes a layout. */
function windowWidth(): number {
  return (knownWidth ??= window.innerWidth / zoom());
}

function onResize(listener: () => void): () => void {
  const events = ["resize", "textsizechange"];
  for (const event of events) window.addEventListener(event, listener);
  return () => {
    for (const event of events) window.removeEventListener(event, listener);
  };
}

// Registered before all other listeners, so that they get the new width.
onResize(() => (knownWidth = undefined));
