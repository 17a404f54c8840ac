// The first press of a double-click often takes its button away, and the second would meet
// whatever has come into that place: the next row's “Delete”, or “Pause” after “Restart”.

import type { MouseEvent } from "react";

let firstPressed: Element | null = null;

/** For a screen's `onClickCapture`. One button, as “+1 min”, can be pressed as fast as one likes. */
export function keepToFirstButton(event: MouseEvent): void {
  const button = (event.target as Element).closest("button");
  if (event.detail < 2) firstPressed = button;
  if (!button || button === firstPressed) return;
  event.preventDefault();
  event.stopPropagation();
}

/** For what a second press would take back. */
export function skipSecondPress(event: MouseEvent): void {
  if (event.detail < 2) return;
  event.preventDefault();
  event.stopPropagation();
}
