/*
 * Measures elements after layout and again whenever they change size, so that cards can adapt
 * their content to the room they have.
 */
import { useLayoutEffect, useState, type RefObject } from "react";

/** If the card's height is fixed, as many rows as fit whole; otherwise the usual number. */
export function useRowsThatFit(
  body: RefObject<HTMLElement | null>,
  total: number,
  usual: number,
): number {
  const [fit, setFit] = useState(usual);

  useLayoutEffect(() => {
    const element = body.current;
    if (!element) return;
    const measure = () => {
      const row = element.querySelector<HTMLElement>("[data-row]");
      // Without a row there is nothing to measure; total is a dependency of the effect so that
      // rows arriving later are.
      if (!row) return setFit(usual);
      const style = getComputedStyle(element);
      // A body that does not clip or scroll is taken to grow with its rows.
      if (style.overflowY === "visible") return setFit(usual);

      const rowStyle = getComputedStyle(row);
      const rowHeight = row.offsetHeight + px(rowStyle.marginTop) + px(rowStyle.marginBottom);
      const room = element.clientHeight - px(style.paddingTop) - px(style.paddingBottom);
      // 200 px of room and rows of 48 px give 4; less than one row still gives 1.
      setFit(rowHeight > 0 ? Math.max(1, Math.floor(room / rowHeight)) : usual);
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [body, usual, total]);

  return Math.min(fit, total);
}

/** The element's width; 0 before the first layout. */
export function useWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    if (!element.current) return;
    const observer = new ResizeObserver(([entry]) => setWidth(entry?.contentRect.width ?? 0));
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return width;
}

/**
 * Lengths without a number, such as "auto", count as 0.
 */
function px(length: string): number {
  return Number.parseFloat(length) || 0;
}
