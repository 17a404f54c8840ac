// The browser processes every place in a table's grid, even without a cell there, and a few hundred
// joined cells can block the window for minutes. So the grid must be in proportion to the cells.

import type { Element, Root } from "hast";

const MAX_PLACES_PER_CELL = 200;
/** The browser doesn't draw wider cells. */
const WIDEST_CELL = 1000;

const GROUPS = ["thead", "tbody", "tfoot"];
const CELLS = ["td", "th"];

/** Shows tables that are out of proportion as plain blocks with all their text. */
export function limitTables(parent: Root | Element, isBetweenCells = false): void {
  for (const child of parent.children) {
    if (child.type !== "element") continue;
    // The browser would create a table for a part of one in the wrong place.
    const isDrawn =
      child.tagName === "table" ? !isBetweenCells && fitGrid(child) : isInPlace(child, parent);
    if (!isDrawn) child.tagName = "div";
    const isCell = CELLS.includes(child.tagName);
    limitTables(child, child.tagName === "table" || (isBetweenCells && !isCell));
  }
}

function isInPlace({ tagName }: Element, parent: Root | Element): boolean {
  const around = parent.type === "element" ? parent.tagName : "";
  if (CELLS.includes(tagName)) return around === "tr";
  if (tagName === "tr") return GROUPS.includes(around);
  return !GROUPS.includes(tagName) || around === "table";
}

/** Makes cells narrower if necessary. Returns whether the grid is then in proportion. */
function fitGrid(table: Element): boolean {
  const groups = partsOf(table, GROUPS).map((group) =>
    partsOf(group, ["tr"]).map((row) => partsOf(row, CELLS)),
  );
  const rows = groups.flat();
  const cells = rows.flat();
  const fits = () =>
    groups.every((group) => columnsOf(group) * rows.length <= cells.length * MAX_PLACES_PER_CELL);
  if (fits()) return true;

  // People write colspan="999" for a cell that is as wide as the whole table.
  const longestRow = rows.reduce((most, row) => Math.max(most, row.length), 0);
  for (const cell of cells) cell.properties.colSpan = Math.min(widthOf(cell), longestRow);
  return fits();
}

/** The columns that the rows need. A cell also needs its own in the rows below that it covers. */
function columnsOf(rows: Element[][]): number {
  const freedAt = rows.map(() => 0);
  let taken = 0;
  let most = 0;
  for (const [index, row] of rows.entries()) {
    taken -= freedAt[index]!;
    for (const cell of row) {
      const end = index + heightOf(cell);
      taken += widthOf(cell);
      if (end < rows.length) freedAt[end]! += widthOf(cell);
    }
    most = Math.max(most, taken);
  }
  return most;
}

function widthOf(cell: Element): number {
  const width = parseInt(String(cell.properties.colSpan), 10);
  return width > 0 ? Math.min(width, WIDEST_CELL) : 1;
}

/** The number of rows that a cell covers. 0 means all remaining ones. */
function heightOf(cell: Element): number {
  const height = parseInt(String(cell.properties.rowSpan), 10);
  return height >= 0 ? height || Infinity : 1;
}

function partsOf(parent: Element, tags: string[]): Element[] {
  return parent.children.filter(
    (child): child is Element => child.type === "element" && tags.includes(child.tagName),
  );
}
