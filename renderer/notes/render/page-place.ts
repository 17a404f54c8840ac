// Finds out where a place of a note's markdown is on the formatted page. It is known for the start
// of each paragraph, heading and item, and estimated in between.

import { keepInPlace, type Place } from "../place.ts";

/** For each block: the number of its piece, and where it begins in the text of that piece. */
export const blockStarts = new WeakMap<Element, readonly [piece: number, offset: number]>();

/** For a page: where the text of each piece begins in the note. */
export const pieceStarts = new WeakMap<Element, readonly number[]>();

function startOf(page: Element, block: Element): number | undefined {
  const [piece, offset] = blockStarts.get(block) ?? [];
  return piece === undefined ? undefined : pieceStarts.get(page)![piece]! + offset!;
}

const topOf = (element: Element): number => element.getBoundingClientRect().top;

/** The place at the top edge of a page that can be scrolled. */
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

/** Scrolls a page to a place. `length` is the length of the whole text. */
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
