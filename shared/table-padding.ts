// The editor pads the cells of a table in markdown to one width, so that a word in one of them
// changes every row. Whoever merges two versions of a text looks at the rows without that, and
// with the same columns.

import { alignItems } from "./text-diff.ts";

const ROW = /^[ \t]*\|.*\|[ \t]*$/gm;

/**
 * The names of the columns and the line below. Where both sides have added a column, or taken
 * one away, that line looks alike in both: with another count than the names it makes no table.
 */
const HEAD = /^([ \t]*\|.*\|[ \t]*)\n([ \t]*\|(?:[ \t]*:?-+:?[ \t]*\|)+[ \t]*)$/gm;

const TABLE = new RegExp(`${HEAD.source.slice(0, -1)}(?:\\n[ \\t]*\\|.*\\|[ \\t]*)*$`, "gm");

const cellsOf = (row: string): string[] => row.split(/(?<!\\)\|/).slice(1, -1);
const widthOf = (table: string): number => cellsOf(table.split("\n", 1)[0]!).length;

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
  const merged = merge(...(withNewColumns(bare) as Texts)).replace(
    HEAD,
    (head: string, names: string, line: string) => {
      const count = widthOf(names);
      if (widthOf(line) === count || bare.some((text) => text.includes(head))) return head;
      const marks = line.match(/:?-+:?/g)!;
      const cells = Array.from({ length: count }, (_, at) => marks[at] ?? "---");
      return `${names}\n| ${cells.join(" | ")} |`;
    },
  );
  return padded.size ? merged.replace(ROW, (row) => padded.get(row) ?? row) : merged;
}

/** Each table gets the columns that one side has put in: a row without them would be shifted. */
function withNewColumns(texts: string[]): string[] {
  const tables = texts.map((text) => text.match(TABLE) ?? []);
  if (tables.some(({ length }) => length !== tables[0]!.length)) return texts;
  return texts.map((text, at) => {
    let next = 0;
    return text.replace(TABLE, () => {
      const versions = tables.map((all) => all[next]!);
      next++;
      return widened(versions, at);
    });
  });
}

/** The version at `own`, with a blank column wherever only another one has put one in. */
function widened(versions: string[], own: number): string {
  const columns = versions.map(columnsOf);
  const width = columns[0]!.length;
  const places = columns.map((version) => alignItems(columns[0]!, version));
  if (places.some(({ size }) => size < width)) return versions[own]!;
  /** Where each column stands in the versions that have it. */
  const all: number[][] = [];
  for (let at = 0; at <= width; at++) {
    const added: { name: string; places: number[] }[] = [];
    for (const [version, place] of places.entries()) {
      const end = place.get(at) ?? columns[version]!.length;
      for (let column = (place.get(at - 1) ?? -1) + 1; column < end; column++) {
        const name = columns[version]![column]!.split("\n", 1)[0]!;
        // Both sides can have it by now, and only the base lacks it.
        let known = added.find((one) => one.name === name && one.places[version] === undefined);
        if (!known) added.push((known = { name, places: [] }));
        known.places[version] = column;
      }
    }
    all.push(...added.map(({ places }) => places));
    if (at < width) all.push(places.map((place) => place.get(at)!));
  }
  if (all.length === width) return versions[own]!;
  return versions[own]!.split("\n")
    .map((row, at) => {
      const cells = cellsOf(row);
      const blank = at === 1 ? " --- " : " ";
      const wide = all.map((places) => cells[places[own] ?? -1] ?? blank);
      return `|${[...wide, ...cells.slice(columns[own]!.length)].join("|")}|`;
    })
    .join("\n");
}

function columnsOf(table: string): string[] {
  const rows = table.split("\n").map(cellsOf);
  return rows[0]!.map((_, column) => rows.map((cells) => cells[column] ?? "").join("\n"));
}
