// The editor pads the cells of a table in markdown to one width, so that a word in one of them
// changes every row. Whoever merges two versions of a text looks at the rows without that.

const ROW = /^[ \t]*\|.*\|[ \t]*$/gm;

/**
 * Merges texts without their padding. Rows that come out as they were have it again, that of
 * the last text before others.
 */
export function withoutPadding<Texts extends string[]>(
  texts: Texts,
  merge: (...bare: Texts) => string,
): string {
  const padded = new Map<string, string>();
  const bare = texts.map((text) =>
    text.replace(ROW, (row) => {
      const short = row.replace(/ {2,}(?=\|)/g, " ").replace(/-{4,}/g, "---");
      padded.set(short, row);
      return short;
    }),
  );
  const merged = merge(...(bare as Texts));
  return padded.size ? merged.replace(ROW, (row) => padded.get(row) ?? row) : merged;
}
