// Merges markdown tables. The editor pads the cells of a column to the same width, so one changed
// word changes every row. Before two versions are compared, that padding is removed.

import { alignItems } from "./text-diff.ts";

const ROW = /^[ \t]*\|.*\|[ \t]*$/gm;

/**
 * The header row and the line below it. When both sides have added or removed a column, that line
 * is the same on both; if it then doesn't match the header, the text is no longer a table.
 */
const HEAD = /^([ \t]*\|.*\|[ \t]*)\n([ \t]*\|(?:[ \t]*:?-+:?[ \t]*\|)+[ \t]*)$/gm;

const TABLE = new RegExp(`${HEAD.source.slice(0, -1)}(?:\\n[ \\t]*\\|.*\\|[ \\t]*)*$`, "gm");

const cellsOf = (row: string): string[] => row.split(/(?<!\\)\|/).slice(1, -1);
const widthOf = (table: string): number => cellsOf(table.split("\n", 1)[0]!).length;

/** Merges texts without their padding, which unchanged rows get back. */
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

/** Gives each table the columns that others have added, so that no cell moves to another column. */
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

/** The version at `own`, with a blank column wherever only another version has added one. */
function widened(versions: string[], own: number): string {
  const table = versions[own]!;
  const [base, ...sides] = versions.map(columnsOf) as [string[], ...string[][]];
  const keysOfAll = [base, ...sides].map((columns) => keysOf(base, columns));
  const [was, one, other] = keysOfAll as [string[], string[], string[]];
  if (was.some((key) => one.includes(key) !== other.includes(key))) return table;
  const all = [...new Set([...one, ...other])].sort((a, b) => parseInt(a) - parseInt(b));
  if (all.length === was.length) return table;
  const keys = keysOfAll[own]!;
  return table
    .split("\n")
    .map((row, at) => {
      const cells = cellsOf(row);
      const blank = at === 1 ? " --- " : " ";
      const wide = all.map((key) => cells[keys.indexOf(key)] ?? blank);
      return `|${[...wide, ...cells.slice(keys.length)].join("|")}|`;
    })
    .join("\n");
}

/**
 * Gives each column a name: its place in the base or, if it is new, its heading and the column
 * before it. When two people fill the same blank column, it counts as two.
 */
function keysOf(base: string[], columns: string[]): string[] {
  const known = new Map([...alignItems(base, columns)].map(([at, column]) => [column, at]));
  const keys: string[] = [];
  let behind = -1;
  for (const [at, column] of columns.entries()) {
    const was = known.get(at);
    behind = was ?? behind;
    const isSame = was !== undefined && (base[was] === column || /[^\s-]/.test(base[was]!));
    let key = isSame ? `${behind}` : `${behind} ${column.split("\n", 1)[0]!}`;
    while (keys.includes(key)) key += "+";
    keys.push(key);
  }
  return keys;
}

function columnsOf(table: string): string[] {
  const rows = table.split("\n").map(cellsOf);
  return rows[0]!.map((_, column) => rows.map((cells) => cells[column] ?? "").join("\n"));
}
