// The browser works on every place of a table's grid, whether a cell of its own stands there or
// not. A few hundred joined cells can make a grid of many million places, and the window would
// stand still for minutes. So a grid has to be in proportion to the cells that were written.

import type { Element, Root } from "hast";

const MOST_PLACES_PER_CELL = 200;
/** The browser draws none wider. */
const WIDEST_CELL = 1000;

const GROUPS = ["thead", "tbody", "tfoot"];
const CELLS = ["td", "th"];

/** Draws tables that are out of proportion as plain blocks, with all their words. */
export function boundTables(parent: Root | Element, isBetweenCells = false): void {
  for (const child of parent.children) {
    if (child.type !== "element") continue;
    // A part out of its place is not counted, but the browser would find a table for it.
    const isDrawn =
      child.tagName === "table" ? !isBetweenCells && fitGrid(child) : isInPlace(child, parent);
    if (!isDrawn) child.tagName = "div";
    const isCell = CELLS.includes(child.tagName);
    boundTables(child, child.tagName === "table" || (isBetweenCells && !isCell));
  }
}

function isInPlace({ tagName }: Element, parent: Root | Element): boolean {
  const around = parent.type === "element" ? parent.tagName : "";
  if (CELLS.includes(tagName)) return around === "tr";
  if (tagName === "tr") return GROUPS.includes(around);
  return !GROUPS.includes(tagName) || around === "table";
}

/** Whether the grid is in proportion, if need be with narrower cells. */
function fitGrid(table: Element): boolean {
  const groups = partsOf(table, GROUPS).map((group) =>
    partsOf(group, ["tr"]).map((row) => partsOf(row, CELLS)),
  );
  const rows = groups.flat();
  const cells = rows.flat();
  const fits = () =>
    groups.every((group) => columnsOf(group) * rows.length <= cells.length * MOST_PLACES_PER_CELL);
  if (fits()) return true;

  // People write colspan="999" for a cell across the whole table.
  const longestRow = rows.reduce((most, row) => Math.max(most, row.length), 0);
  for (const cell of cells) cell.properties.colSpan = Math.min(widthOf(cell), longestRow);
  return fits();
}

/** No fewer than the rows take. A cell also takes its columns in the rows that it reaches into. */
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

/** A height of 0 reaches to the end. */
function heightOf(cell: Element): number {
  const height = parseInt(String(cell.properties.rowSpan), 10);
  return height >= 0 ? height || Infinity : 1;
}

function partsOf(parent: Element, tags: string[]): Element[] {
  return parent.children.filter(
    (child): child is Element => child.type === "element" && tags.includes(child.tagName),
  );
}
