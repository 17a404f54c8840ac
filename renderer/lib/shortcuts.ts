export const IS_MAC = /mac/i.test(navigator.platform);

/** A shortcut such as "Ctrl+B", or "⌘B" on a Mac. */
export function shortcut(key: string, { shift = false } = {}): string {
  return IS_MAC ? `⌘${shift ? "⇧" : ""}${key}` : `Ctrl+${shift ? "Shift+" : ""}${key}`;
}
