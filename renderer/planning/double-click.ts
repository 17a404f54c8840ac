// After the first click of a double click, the button has often disappeared. The second click would
// then hit what is now in its place, such as the next row's “Delete”, or “Pause” after “Restart”.

import type { MouseEvent } from "react";

let firstPressed: Element | null = null;

/**
 * Use this as `onClickCapture` of a screen. A button such as “+1 min” can still be clicked as fast
 * as one likes.
 */
export function keepToFirstButton(event: MouseEvent): void {
  const button = (event.target as Element).closest("button");
  if (event.detail < 2) firstPressed = button;
  if (!button || button === firstPressed) return;
  event.preventDefault();
  event.stopPropagation();
}

/** For buttons where a second click would undo the first. */
export function skipSecondPress(event: MouseEvent): void {
  if (event.detail < 2) return;
  event.preventDefault();
  event.stopPropagation();
}
