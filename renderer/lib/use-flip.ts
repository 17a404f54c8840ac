import { useLayoutEffect, useRef, type RefObject } from "react";

const SLIDE = "transform 180ms ease";

export interface Flip<Container extends HTMLElement> {
  /** For the element around the rows, each of which carries `data-flip` with its own id. */
  container: RefObject<Container | null>;
  /** The rows jump the next time: the hand has already put them where they belong. */
  skipNextFlip: () => void;
}

/**
 * Lets rows slide to their new places. `token` changes whenever their order does; the row
 * with the id `skipId` is being dragged and stays out of it.
 */
export function useFlip<Container extends HTMLElement = HTMLDivElement>(
  token: string,
  skipId?: string | null,
): Flip<Container> {
  const container = useRef<Container>(null);
  /** Places within the container, which scrolling does not change. */
  const boxes = useRef(new Map<string, { x: number; y: number }>());
  const silent = useRef(false);

  useLayoutEffect(() => {
    const rows = [...(container.current?.querySelectorAll<HTMLElement>("[data-flip]") ?? [])];
    const before = boxes.current;
    const origin = container.current?.getBoundingClientRect();
    const placeOf = (row: HTMLElement) => {
      const { x, y } = row.getBoundingClientRect();
      return { x: x - (origin?.x ?? 0), y: y - (origin?.y ?? 0) };
    };
    // All are measured before one is moved, so that the page is laid out once.
    const measured = rows.map((row) => ({
      row,
      id: row.dataset.flip ?? "",
      box: placeOf(row),
    }));
    boxes.current = new Map(measured.map(({ id, box }) => [id, box]));
    if (silent.current) {
      silent.current = false;
      return;
    }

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
      const settle = (event: Event) => {
        // The transitions of what the row holds pass here too.
        if (event.target !== row) return;
        row.removeEventListener("transitionend", settle);
        row.style.transition = "";
      };
      row.addEventListener("transitionend", settle);
    }
  }, [token, skipId]);

  return { container, skipNextFlip: () => void (silent.current = true) };
}
