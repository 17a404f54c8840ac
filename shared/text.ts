/**
 * A text shortened for a title or a summary: unchanged up to `max` characters, else its
 * first `keep` and an ellipsis. Never ends in half of an emoji.
 */
export function excerpt(text: string, max: number, keep = max, ellipsis = "…"): string {
  if (text.length <= max) return text;
  const last = text.charCodeAt(keep - 1);
  const endsInHalf = last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, endsInHalf ? keep - 1 : keep) + ellipsis;
}

/** For sorting, letter by letter. Times as ISO texts sort by time. */
export function compareTexts(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
