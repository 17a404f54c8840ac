// After a first click the button has often gone, and a second click would hit what is now in its
// place, such as the next row's “Delete”.

import type { MouseEvent } from "react";

let firstPressed: Element | null = null;

/** For a screen's `onClickCapture`. One button, such as “+1 min”, can still be clicked quickly. */
export function keepToFirstButton(event: MouseEvent): void {
  const button = (event.target as Element).closest("button");
  if (isFirstPress(event)) firstPressed = button;
  if (!button || button === firstPressed) return;
  event.preventDefault();
  event.stopPropagation();
}

/** For buttons where the second click of a double click would undo the first or do more. */
export const isFirstPress = ({ detail }: MouseEvent) => detail < 2;

/** The same for a label with a tick box. */
export function skipSecondPress(event: MouseEvent): void {
  if (isFirstPress(event)) return;
  event.preventDefault();
  event.stopPropagation();
}
