// How long the browser takes to lay out a paragraph grows with the square of its length: ten pages
// of Hebrew, or signs that turn the direction of writing, held up the window for half a minute.
// So whatever shows a note lays out a longer text in portions, each a block of its own.

/** Few paragraphs are as long. */
export const PORTION_LENGTH = 8000;

/**
 * Where the portions of a text end, but for the last one: behind a line or at least a word, if
 * there is one. The first goes on with a portion that holds something already.
 */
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
      // Both halves of a sign stay together.
      const sign = /[\ud800-\udbff]/.test(text[most - 1] ?? "") ? most - 1 : most;
      start = word > half ? word : start < 0 ? 0 : sign;
    }
    ends.push(start);
  }
}

/** The portions themselves. */
export function inPortions(text: string, filled?: number): string[] {
  const ends = [...portionEnds(text, filled), text.length];
  return ends.map((end, index) => text.slice(ends[index - 1] ?? 0, end));
}
