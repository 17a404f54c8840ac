// The editor pads the cells of a table in markdown to one width, so that a word in one of them
// changes every row. Whoever merges two versions of a text looks at the rows without that.

const ROW = /^[ \t]*\|.*\|[ \t]*$/gm;

/**
 * The names of the columns and the line below. Where both sides have added a column, or taken
 * one away, that line looks alike in both: with another count than the names it makes no table.
 */
const HEAD = /^([ \t]*\|.*\|[ \t]*)\n([ \t]*\|(?:[ \t]*:?-+:?[ \t]*\|)+[ \t]*)$/gm;

const cellsIn = (row: string): number => row.match(/(?<!\\)\|/g)!.length - 1;

/**
 * Merges texts without their padding. Rows that come out as they were have it again, that of
 * the last text before others.
 */
export function mergeUnpadded<Texts extends string[]>(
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
  const merged = merge(...(bare as Texts)).replace(
    HEAD,
    (head: string, names: string, line: string) => {
      const count = cellsIn(names);
      if (cellsIn(line) === count || bare.some((text) => text.includes(head))) return head;
      const marks = line.match(/:?-+:?/g)!;
      const cells = Array.from({ length: count }, (_, at) => marks[at] ?? "---");
      return `${names}\n| ${cells.join(" | ")} |`;
    },
  );
  return padded.size ? merged.replace(ROW, (row) => padded.get(row) ?? row) : merged;
}
