// The user's place in a note, stored as a position in the markdown, because each editor shows the
// text differently.

import { mergeText } from "../../shared/text-merge.ts";
import { zoom } from "../lib/zoom.ts";

export interface Place {
  /** The cursor's place in the markdown, or that of the top edge if the cursor isn't visible. */
  at: number;
  /** Its distance from the top edge of the editor in pixels. */
  below: number;
}

export function placeAfter(at: number, before: string, now: string): number {
  const changes = mergeText(undefined, plainBreaks(before), plainBreaks(now))?.changes ?? [];
  let shift = 0;
  for (const { from, to, insert } of changes) {
    if (from >= at) break;
    shift += insert.length - (Math.min(to, at) - from);
  }
  return at + shift;
}

/**
 * Scrolls by what `offBy` returns, and again whenever the page grows, as its height isn't known
 * until it has been drawn. Ends as soon as the user does something.
 */
export function keepInPlace(page: Element, offBy: () => number): () => void {
  const scroller = page.parentElement!;
  const scroll = () => void (scroller.scrollTop += offBy() / zoom());
  scroll();
  const observer = new ResizeObserver(scroll);
  observer.observe(page);
  const listening = new AbortController();
  const stop = () => {
    observer.disconnect();
    listening.abort();
  };
  for (const type of ["wheel", "pointerdown", "keydown"]) {
    document.addEventListener(type, stop, { capture: true, signal: listening.signal });
  }
  return stop;
}

/** Positions count a line break as one letter, whichever kind the text contains. */
export function plainBreaks(text: string): string {
  return text.replace(/\r\n?/g, "\n");
}
