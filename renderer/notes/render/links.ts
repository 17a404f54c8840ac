const OPENABLE = /^(https?:\/\/|mailto:)/i;

/** Web and mail addresses; nothing else in a note leads anywhere. */
export function isOpenable(address: string): boolean {
  return OPENABLE.test(address.trim());
}

/** In the user's own browser or mail program. */
export function openLink(address: string): void {
  if (isOpenable(address)) window.open(address.trim(), "_blank", "noopener");
}
