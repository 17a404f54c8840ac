/** Up to `max` characters unchanged, else the first `keep` and an ellipsis. Never half an emoji. */
export function excerpt(text: string, max: number, keep = max, ellipsis = "…"): string {
  if (text.length <= max) return text;
  const last = text.charCodeAt(keep - 1);
  const endsInHalf = last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, endsInHalf ? keep - 1 : keep) + ellipsis;
}

/** Sorts by character codes, so ISO times are sorted by time. */
export function compareTexts(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
