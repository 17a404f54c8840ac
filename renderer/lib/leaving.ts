// The window is closing or loads anew: there is time to send what was written, none to wait
// for answers. What is sent at "pagehide" gets lost when the page loads anew, and
// "beforeunload" doesn't come when the application ends, so both count.

let leaving = false;
const senders: (() => void)[] = [];

export const isLeaving = (): boolean => leaving;

/** `send` may run several times, also for a page that stays after all. */
export function onLeaving(send: () => void): void {
  senders.push(send);
}

function leave(): void {
  leaving = true;
  // A field keeps its text to itself until it loses the focus.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  for (const send of senders) send();
  setTimeout(() => (leaving = false));
}

for (const event of ["beforeunload", "pagehide"]) globalThis.addEventListener?.(event, leave);
