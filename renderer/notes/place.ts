// Where one is in a note. Each editor shows the text in its own way, so they hand the place on
// as one of the markdown: to the next editor, and to the one that opens the note again.

import { mergeText } from "../../shared/text-merge.ts";

export interface Place {
  /** The caret in the note's markdown, or what stands at the upper edge when that is out of sight. */
  at: number;
  /** How far below the upper edge of the editor it stands, in pixels. */
  below: number;
}

/** The same place of the markdown after it has changed. */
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
 * Scrolls by what `offBy` tells, and again whenever the page grows, until somebody does something:
 * how high a long page is shows only while it is being drawn.
 */
export function keepInPlace(page: Element, offBy: () => number): () => void {
  const scroller = page.parentElement!;
  const scroll = () => void (scroller.scrollTop += offBy());
  scroll();
  const observer = new ResizeObserver(scroll);
  observer.observe(page);
  const listening = new AbortController();
  const stop = () => {
    observer.disconnect();
    listening.abort();
  };
  for (const deed of ["wheel", "pointerdown", "keydown"]) {
    document.addEventListener(deed, stop, { capture: true, signal: listening.signal });
  }
  return stop;
}

/** Places count a line ending as one letter, however the text is stored. */
export function plainBreaks(text: string): string {
  return text.replace(/\r\n?/g, "\n");
}
