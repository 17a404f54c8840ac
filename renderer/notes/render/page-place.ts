// Finds out where a place of a note's markdown is on the formatted page. It is known for the start
// of each paragraph, heading and item, and estimated in between.

import { keepInPlace, type Place } from "../place.ts";

/** Where each block on a page begins in the note's markdown. */
export const blockStarts = new WeakMap<Element, number>();

const topOf = (element: Element): number => element.getBoundingClientRect().top;

/** The place at the top edge of a page that can be scrolled. */
export function placeAtEdge(scroller: Element): Place | undefined {
  const { left, top, width, height } = scroller.getBoundingClientRect();
  const page = scroller.firstElementChild!;
  for (let below = 1; below < height; below += 8) {
    let block = document.elementFromPoint(left + width / 2, top + below);
    for (; block && block !== page; block = block.parentElement) {
      const at = blockStarts.get(block);
      if (at !== undefined) return { at, below: topOf(block) - top };
    }
  }
  return undefined;
}

/** Scrolls a page to a place. `length` is the length of the whole text. */
export function goToPlace(page: Element, { at, below }: Place, length: number): () => void {
  return keepInPlace(page, () => {
    const blocks = Array.from(page.querySelectorAll("*")).filter((block) => blockStarts.has(block));
    const next = blocks.findIndex((block) => blockStarts.get(block)! > at);
    const block = blocks.at(next < 0 ? -1 : Math.max(0, next - 1));
    if (!block) return 0;
    const start = blockStarts.get(block)!;
    const [end, bottom] = blocks[next]
      ? [blockStarts.get(blocks[next])!, topOf(blocks[next])]
      : [length, page.getBoundingClientRect().bottom];
    const share = Math.max(0, at - start) / Math.max(1, end - start);
    const top = topOf(block) + share * (bottom - topOf(block));
    return top - topOf(page.parentElement!) - below;
  });
}
