// Where the places of a note's markdown are on the page drawn from it: known for the beginning of
// each paragraph, heading and item, and reckoned in between.

import { keepInPlace, type Place } from "../place.ts";

/** Where a block begins: in which piece of the page, and how far into the text of that. */
export const blockStarts = new WeakMap<Element, readonly [piece: number, offset: number]>();

/** Where the text of each piece of a page begins in the note. */
export const pieceStarts = new WeakMap<Element, readonly number[]>();

function startOf(page: Element, block: Element): number | undefined {
  const [piece, offset] = blockStarts.get(block) ?? [];
  return piece === undefined ? undefined : pieceStarts.get(page)![piece]! + offset!;
}

const topOf = (element: Element): number => element.getBoundingClientRect().top;

/** The place at the upper edge of the element that scrolls a page. */
export function placeAtEdge(scroller: Element): Place | undefined {
  const { left, top, width, height } = scroller.getBoundingClientRect();
  const page = scroller.firstElementChild!;
  for (let below = 1; below < height; below += 8) {
    let block = document.elementFromPoint(left + width / 2, top + below);
    for (; block && block !== page; block = block.parentElement) {
      const at = startOf(page, block);
      if (at !== undefined) return { at, below: topOf(block) - top };
    }
  }
  return undefined;
}

/** Brings a place of a text as long as that to where it should stand. */
export function goToPlace(page: Element, { at, below }: Place, length: number): () => void {
  return keepInPlace(page, () => {
    const blocks = Array.from(page.querySelectorAll("*")).filter((block) => blockStarts.has(block));
    const next = blocks.findIndex((block) => startOf(page, block)! > at);
    const block = blocks.at(next < 0 ? -1 : Math.max(0, next - 1));
    if (!block) return 0;
    const start = startOf(page, block)!;
    const [end, bottom] = blocks[next]
      ? [startOf(page, blocks[next])!, topOf(blocks[next])]
      : [length, page.getBoundingClientRect().bottom];
    const share = Math.max(0, at - start) / Math.max(1, end - start);
    const top = topOf(block) + share * (bottom - topOf(block));
    return top - topOf(page.parentElement!) - below;
  });
}
