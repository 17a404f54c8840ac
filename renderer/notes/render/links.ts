const OPENABLE = /^(https?:\/\/|mailto:)/i;

/** Whether the address can be opened. In a note, only web and mail addresses can. */
export function isOpenable(address: string): boolean {
  return OPENABLE.test(address.trim());
}

export function openLink(address: string): void {
  if (isOpenable(address)) window.open(address.trim(), "_blank", "noopener");
}
