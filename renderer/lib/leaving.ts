// When the window closes, there is time to send unsaved text but not to wait for answers. What is
// sent at "pagehide" is lost when the page reloads, and "beforeunload" doesn't come when the
// application quits, so both are used.

let leaving = false;
const senders = new Set<() => void>();

export const isLeaving = (): boolean => leaving;

/** `send` may be called several times, even if the page stays open after all. */
export function onLeaving(send: () => void): () => void {
  senders.add(send);
  return () => void senders.delete(send);
}

/** Sends everything unsaved. It is also called before a workspace closes. */
export function sendUnsaved(): void {
  leaving = true;
  // Some fields only pass on their text when they lose the focus.
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement) activeElement.blur();
  // The last forms come first, because they may change what earlier ones send.
  for (const send of [...senders].reverse()) send();
  // If the window stays open, the user can go on typing.
  if (activeElement instanceof HTMLElement) activeElement.focus({ preventScroll: true });
  setTimeout(() => (leaving = false));
}

for (const event of ["beforeunload", "pagehide"]) globalThis.addEventListener?.(event, sendUnsaved);

let isGone = false;

/** If a field disappears with its workspace, its text must not be saved in the next one. */
export const isWorkspaceGone = (): boolean => isGone;

/** Call this when a workspace appears. The returned function says that it has gone. */
export function showWorkspace(): () => void {
  isGone = false;
  return () => void (isGone = true);
}
