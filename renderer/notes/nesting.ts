// Whoever reads, writes or draws a page goes down into it level by level, and a note of some
// thousand levels, which no one has written by hand, would be too much. Counting them is cheap.

const MOST_LEVELS = 100;
const BLOCK_MARKER = /[ \t]*(?:>|[-+*](?=\s|$)|\d{1,9}[.)](?=\s|$))/y;

export function isTooDeep(markdown: string): boolean {
  return hasDeepBlocks(markdown) || hasDeepLinks(markdown);
}

/** A quote or an item lies within the ones above it that begin further left. */
function hasDeepBlocks(markdown: string): boolean {
  const columns: number[] = [];
  for (const line of markdown.split(/[\r\n]+/)) {
    BLOCK_MARKER.lastIndex = 0;
    while (BLOCK_MARKER.test(line)) {
      const column = BLOCK_MARKER.lastIndex;
      while (columns.length && columns.at(-1)! >= column) columns.pop();
      if (columns.push(column) > MOST_LEVELS) return true;
    }
  }
  return false;
}

/** Links and pictures in the words of others. */
function hasDeepLinks(markdown: string): boolean {
  let open = 0;
  for (const [sign] of markdown.matchAll(/\[|\]\(?|\n[ \t]*\n/g)) {
    if (sign === "[") open++;
    else if (sign.startsWith("\n")) open = 0;
    else if (sign === "](" && open > MOST_LEVELS) return true;
    else if (open) open--;
  }
  return false;
}
