import { useLayoutEffect, useRef, type RefObject } from "react";
import { zoom } from "./zoom.ts";

const SLIDE = "transform 180ms ease";

/**
 * Animates rows that move. `token` changes with their order, and `skipId` is the dragged row. Set the
 * result as the ref of the element around the rows. Each row needs its id in `data-flip`.
 */
export function useFlip(token: string, skipId?: string | null): RefObject<HTMLDivElement | null> {
  const container = useRef<HTMLDivElement>(null);
  /** The positions relative to the container, so that scrolling doesn't matter. */
  const boxes = useRef(new Map<string, { x: number; y: number }>());

  useLayoutEffect(() => {
    const rows = [...(container.current?.querySelectorAll<HTMLElement>("[data-flip]") ?? [])];
    const before = boxes.current;
    const origin = container.current?.getBoundingClientRect();
    const placeOf = (row: HTMLElement) => {
      const { x, y } = row.getBoundingClientRect();
      return { x: (x - (origin?.x ?? 0)) / zoom(), y: (y - (origin?.y ?? 0)) / zoom() };
    };
    // All rows are measured before the first one moves, or the page would be laid out for each.
    const measured = rows.map((row) => ({
      row,
      id: row.dataset.flip ?? "",
      box: placeOf(row),
    }));
    boxes.current = new Map(measured.map(({ id, box }) => [id, box]));

    const moved = measured.flatMap(({ row, id, box }) => {
      const old = id === skipId ? undefined : before.get(id);
      if (!old || (old.x === box.x && old.y === box.y)) return [];
      row.style.transition = "none";
      row.style.transform = `translate(${old.x - box.x}px, ${old.y - box.y}px)`;
      return [row];
    });
    if (moved.length === 0) return;

    container.current?.getBoundingClientRect();
    for (const row of moved) {
      row.style.transition = SLIDE;
      row.style.transform = "";
      const end = (event: Event) => {
        // Transitions of elements inside the row also cause this event.
        if (event.target !== row) return;
        row.removeEventListener("transitionend", end);
        row.style.transition = "";
      };
      row.addEventListener("transitionend", end);
    }
  }, [token, skipId]);

  return container;
}
