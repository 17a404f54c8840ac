// Tidies what was copied from web pages, mails and other programs, so that tables, tasks and
// formulas aren't lost.

import { inOneWord } from "../../lib/web-pictures.ts";
import { tidyCode } from "./foreign-code.ts";
import { BOX, tidyLists } from "./foreign-lists.ts";
import { OWN } from "./schema.ts";

/** Converts the HTML of a page to the forms that the note's schema understands. */
export function tidyPastedHtml(html: string): string {
  // Content from a note already has these forms. But the editor drops the last line break of a
  // paragraph, so that one is doubled.
  if (html.includes(OWN)) return html.replace(/<br>(?=<\/[ph])/g, "$&$&");
  const page = new DOMParser().parseFromString(html.replaceAll("data-pm-", "data-"), "text/html");
  tidyCode(page);
  tidyLists(page);
  page.querySelectorAll("table").forEach(unpackTable);
  page.querySelectorAll("table").forEach(tidyTable);
  page.querySelectorAll("li").forEach(tidyTask);
  page.querySelectorAll("math, .katex, mjx-container").forEach(tidyFormula);
  page
    .querySelectorAll<HTMLElement>("sup, sub, span[style*=vertical-align]")
    .forEach(tidySmallNumber);
  tidyLineEnds(page);
  for (const link of page.links) {
    link.setAttribute("href", inOneWord(link.getAttribute("href")!));
  }
  for (const picture of page.images) {
    picture.setAttribute("src", inOneWord(picture.getAttribute("src") ?? ""));
  }
  return page.body.innerHTML;
}

/**
 * Removes line breaks where a block ends the line anyway, and the blocks that mails use for empty
 * lines.
 */
function tidyLineEnds(page: Document): void {
  for (const end of [...page.querySelectorAll("br")].reverse()) {
    let place: Element = end;
    while (!nextOf(place) && !isBlock(place.parentElement!)) place = place.parentElement!;
    if (isBlock(nextOf(place) ?? place.parentElement!)) end.remove();
  }
  for (const line of page.querySelectorAll("p, div")) {
    if (!line.querySelector("*:not(span, o\\:p)") && line.textContent === "\u00a0") line.remove();
  }
}

function nextOf(element: Element): ChildNode | null {
  let next = element.nextSibling;
  while (next instanceof Comment || (next instanceof Text && !next.data.trim()))
    next = next.nextSibling;
  return next;
}

const isBlock = (node: ChildNode): boolean =>
  node instanceof Element && node.matches(`${BLOCKS}, ul, ol, table, td, th, body`);

/**
 * Replaces a table by its content if it is only layout, as in mails: with a single cell, or with
 * other tables inside.
 */
function unpackTable(table: HTMLTableElement): void {
  const cells = [...table.rows].flatMap((row) => [...row.cells]);
  if (cells.length !== 1 && !table.querySelector("table")) return;
  const parts = table.caption?.textContent.trim() ? [table.caption, ...cells] : cells;
  table.replaceWith(
    ...parts.flatMap((part) => {
      const block = table.ownerDocument.createElement(parts.length > 1 ? "div" : "span");
      block.append(...part.childNodes);
      return block;
    }),
  );
}

/** As in markdown: one line of text in each cell, rows of equal length, and a header. */
function tidyTable(table: HTMLTableElement): void {
  const grid: HTMLTableCellElement[][] = [...table.rows].map(() => []);
  for (const [rowIndex, row] of [...table.rows].entries()) {
    let column = 0;
    for (const cell of [...row.cells]) {
      while (grid[rowIndex]![column]) column++;
      // With more columns than this, a page isn't wide but broken.
      const width = Math.min(cell.colSpan, 100);
      const height = Math.min(cell.rowSpan || Infinity, grid.length - rowIndex);
      for (let below = 0; below < height; below++) {
        for (let right = 0; right < width; right++) {
          const tag = rowIndex + below === 0 ? "th" : "td";
          const place = table.ownerDocument.createElement(tag);
          place.style.textAlign = cell.style.textAlign || cell.align;
          if (!below && !right) place.append(...inOneLine(cell));
          grid[rowIndex + below]![column + right] = place;
        }
      }
      column += width;
    }
  }
  for (const [index, row] of [...table.rows].entries()) {
    const cells = Array.from(
      grid[index]!,
      (cell) => cell ?? table.ownerDocument.createElement("td"),
    );
    row.replaceChildren(...cells);
  }
}

const BLOCKS = "p, div, li, h1, h2, h3, h4, h5, h6, pre, blockquote";

function inOneLine(cell: HTMLTableCellElement): ChildNode[] {
  for (const block of cell.querySelectorAll(`${BLOCKS}, ul, ol`)) {
    const next = nextOf(block);
    if (followsWords(block)) block.before(cell.ownerDocument.createElement("br"));
    if (next && next.nodeName !== "BR") block.after(cell.ownerDocument.createElement("br"));
    block.replaceWith(...block.childNodes);
  }
  return [...cell.childNodes];
}

function followsWords({ previousSibling: before }: ChildNode): boolean {
  if (!before || before.nodeName === "BR") return false;
  return (!(before instanceof Comment) && !!before.textContent!.trim()) || followsWords(before);
}

function tidyTask(item: HTMLLIElement): void {
  const box = item.querySelector("input[type=checkbox], [role=checkbox], [aria-roledescription]");
  const isOwn = box?.closest("li") === item;
  const checked =
    item.getAttribute("aria-checked") ?? (isOwn ? box.getAttribute("aria-checked") : null);
  if (checked !== null) item.dataset["checked"] = String(checked === "true");
  else if (isOwn && box.matches("input")) {
    item.dataset["checked"] = String(box.hasAttribute("checked"));
  }
  if (item.dataset["checked"] === "true") {
    // The line through a completed task would stay when the task is reopened.
    for (const part of [item, ...item.querySelectorAll<HTMLElement>("[style*='line-through']")]) {
      part.style.textDecoration = "none";
    }
  }
  // The note draws its own checkbox. Some pages put the task's text into theirs, which then stays.
  if (isOwn && !box.textContent) box.remove();

  const letters = item.ownerDocument.createTreeWalker(item, NodeFilter.SHOW_TEXT);
  let first = letters.nextNode() as Text | null;
  while (first && !first.data.trim()) first = letters.nextNode() as Text | null;
  const sign = first?.parentElement!.closest("li") === item && BOX.exec(first.data);
  if (!sign) return;
  item.dataset["checked"] = String(!!(sign[1] ?? sign[2]));
  first!.data = first!.data.slice(sign[0].length);
}

/** Web pages contain each formula several times. Only its source text is kept. */
function tidyFormula(formula: Element): void {
  const source =
    formula.querySelector('annotation[encoding="application/x-tex"]')?.textContent ??
    formula.getAttribute("alttext");
  if (!source || !formula.isConnected) return;
  const display = formula.closest(".katex-display");
  const place = formula.ownerDocument.createElement(display ? "div" : "span");
  place.setAttribute(display ? "data-math-block" : "data-math-inline", source.trim());
  place.setAttribute(OWN, "");
  (display ?? formula).replaceWith(place);
}

const ON_THE_LINE = "0123456789+-−n";
const RAISED = "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻ⁿ";
const LOWERED = "₀₁₂₃₄₅₆₇₈₉₊₋₋ₙ";

/** In a plain line of text, 10³ would become 103. */
function tidySmallNumber(place: HTMLElement): void {
  const height = place.localName === "span" ? place.style.verticalAlign : place.localName;
  if (!/^su[pb]/.test(height) || !/^[\d\s.,/+\-−n]+$/.test(place.textContent)) return;
  const signs = height === "sub" ? LOWERED : RAISED;
  const letters = place.ownerDocument.createTreeWalker(place, NodeFilter.SHOW_TEXT);
  while (letters.nextNode()) {
    const text = letters.currentNode as Text;
    text.data = text.data.replace(/\S/g, (sign) => signs[ON_THE_LINE.indexOf(sign)] ?? sign);
  }
}
