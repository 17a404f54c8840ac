// Keys as this computer's keyboard names them.

export const IS_MAC = /mac/i.test(navigator.platform);

/** "Ctrl+B", on a Mac "⌘B". */
export function shortcut(key: string, { shift = false } = {}): string {
  return IS_MAC ? `⌘${shift ? "⇧" : ""}${key}` : `Ctrl+${shift ? "Shift+" : ""}${key}`;
}
