// The window is closing or loads anew: there is time to send what was written, none to wait
// for answers. What is sent at "pagehide" gets lost when the page loads anew, and
// "beforeunload" doesn't come when the application ends, so both count.

let leaving = false;
const senders = new Set<() => void>();

export const isLeaving = (): boolean => leaving;

/** `send` may run several times, also for a page that stays after all. */
export function onLeaving(send: () => void): () => void {
  senders.add(send);
  return () => void senders.delete(send);
}

/** Also for a workspace that is about to close: the host gets all this first. */
export function sendUnsaved(): void {
  leaving = true;
  // A field keeps its text to itself until it loses the focus.
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement) activeElement.blur();
  // The forms on screen came last, and may settle what an earlier one sends.
  for (const send of [...senders].reverse()) send();
  // In a window that stays the keyboard goes on from there.
  if (activeElement instanceof HTMLElement) activeElement.focus({ preventScroll: true });
  setTimeout(() => (leaving = false));
}

for (const event of ["beforeunload", "pagehide"]) globalThis.addEventListener?.(event, sendUnsaved);
