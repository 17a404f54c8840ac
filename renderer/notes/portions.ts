// The browser's time for a paragraph grows with the square of its length: ten pages of Hebrew have
// blocked the window for half a minute. So longer texts are split into portions.

/** Hardly any paragraph is longer than this. */
export const PORTION_LENGTH = 8000;

/** Splits after a line or a word if possible. The first portion already has `filled` letters. */
export function portionEnds(text: string, filled = 0): number[] {
  const ends: number[] = [];
  let start = -filled;
  for (;;) {
    const half = Math.max(start + PORTION_LENGTH / 2, 0);
    const most = start + PORTION_LENGTH;
    const line = text.slice(half, Math.max(most, 0)).indexOf("\n");
    if (line >= 0) start = half + line + 1;
    else if (text.length <= most) return ends;
    else {
      const word = text.lastIndexOf(" ", Math.max(most, 1) - 1) + 1;
      // A character that consists of two code units isn't split.
      const sign = /[\ud800-\udbff]/.test(text[most - 1] ?? "") ? most - 1 : most;
      start = word > half ? word : start < 0 ? 0 : sign;
    }
    ends.push(start);
  }
}

export function inPortions(text: string, filled?: number): string[] {
  const ends = [...portionEnds(text, filled), text.length];
  return ends.map((end, index) => text.slice(ends[index - 1] ?? 0, end));
}
