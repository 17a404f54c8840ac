// Where the places of a note's markdown are on the page drawn from it: known for the beginning of
// each paragraph, heading and item, and reckoned in between.

import type { Place } from "../place.ts";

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

/**
 * Keeps a place where it should stand until somebody scrolls: how high a long page is shows only
 * while it is being drawn.
 */
export function holdPlace(scroller: Element, { at, below }: Place, length: number): () => void {
  const page = scroller.firstElementChild!;
  const goThere = () => {
    const blocks = Array.from(page.querySelectorAll("*")).filter((block) => blockStarts.has(block));
    const next = blocks.findIndex((block) => startOf(page, block)! > at);
    const block = blocks.at(next < 0 ? -1 : Math.max(0, next - 1));
    if (!block) return;
    const start = startOf(page, block)!;
    const [end, bottom] = blocks[next]
      ? [startOf(page, blocks[next])!, topOf(blocks[next])]
      : [length, page.getBoundingClientRect().bottom];
    const share = Math.max(0, at - start) / Math.max(1, end - start);
    const top = topOf(block) + share * (bottom - topOf(block));
    scroller.scrollTop += top - topOf(scroller) - below;
  };
  const observer = new ResizeObserver(goThere);
  observer.observe(page);
  const stop = () => observer.disconnect();
  for (const type of ["wheel", "pointerdown", "keydown"]) {
    scroller.addEventListener(type, stop, { once: true, passive: true });
  }
  return stop;
}
