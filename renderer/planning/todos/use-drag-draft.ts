// Shows the new order until it is stored, so that nothing jumps back. A row is dropped on the area
// around the rows, as the browser loses track when a row moves away under the pointer.

import { useEffect, useRef, useState, type DragEvent } from "react";

const AFTER_DROP_MS = 800;

interface Drag<Layout> {
  layout: Layout;
  /** Empty after the drop. */
  id: string | null;
}

interface DropPlace<Layout> {
  /** The order if the row were dropped on `row`. If that is undefined, the area has no rows. */
  layoutAt: (row: PointedRow | undefined, draggedId: string) => Layout;
  /** Stores the new order. Returns undefined if nothing has changed. */
  store: (layout: Layout, draggedId: string) => Promise<void> | undefined;
}

export function useDragDraft<Layout>(base: Layout, keyOf: (layout: Layout) => string) {
  const [drag, setDrag] = useState<Drag<Layout> | null>(null);
  const layout = drag?.layout ?? base;
  const writing = useRef<Promise<unknown>>(Promise.resolve());
  const isDropped = drag !== null && drag.id === null;
  if (isDropped && keyOf(drag.layout) === keyOf(base)) setDrag(null);

  useEffect(() => {
    if (!isDropped) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    void writing.current.then(() => {
      if (!isOver) timer = setTimeout(() => setDrag(null), AFTER_DROP_MS);
    });
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [isDropped]);

  // If the dragged row disappears from the page, the browser doesn't report the end of the drag.
  // But it only reports pointer movements when nothing is being dragged.
  const isDragged = drag !== null && drag.id !== null;
  useEffect(() => {
    if (!isDragged) return;
    const end = () => setDrag(null);
    window.addEventListener("mousemove", end, { once: true });
    return () => window.removeEventListener("mousemove", end);
  }, [isDragged]);

  const preview = (layout: Layout) =>
    setDrag((known) => (known?.id && known.layout !== layout ? { ...known, layout } : known));
  const drop = (layout: Layout, written: Promise<void> = Promise.resolve()) => {
    writing.current = written.catch(() => {});
    setDrag((known) => known && { layout, id: null });
  };

  return {
    layout,
    draggedId: drag?.id ?? null,
    isShown: drag !== null,
    /** Starts from the order on the screen, because the last drop may not be stored yet. */
    start: (id: string) => setDrag({ layout, id }),
    /** This is also called after a drop and then does nothing. */
    end: () => setDrag((known) => (known?.id ? null : known)),
    area({ layoutAt, store }: DropPlace<Layout>) {
      const id = drag?.id;
      return dropArea(id, (row, isDropped) => {
        if (!id) return;
        const layout = layoutAt(row, id);
        if (isDropped) drop(layout, store(layout, id));
        else preview(layout);
      });
    },
  };
}

/** Each row needs `data-flip` and a parent that isn't animated. */
export function dropArea(
  draggedId: string | null | undefined,
  onRow: (row: PointedRow | undefined, isDropped: boolean) => void,
) {
  const take = (event: DragEvent<HTMLElement>, isDropped: boolean) => {
    if (!draggedId) return;
    event.preventDefault();
    onRow(pointedRow(event.currentTarget, event.clientY, draggedId), isDropped);
  };
  return {
    "data-drop-area": draggedId ? true : undefined,
    // For a moment, the browser only reports that the pointer has entered, and a fast hand lets go.
    onDragEnter: (event: DragEvent<HTMLElement>) => take(event, false),
    onDragOver: (event: DragEvent<HTMLElement>) => take(event, false),
    onDrop: (event: DragEvent<HTMLElement>) => take(event, true),
  };
}

export interface PointedRow {
  id: string;
  /** Whether the dragged row has been moved far enough to take this row's place. */
  givesWay: (isFromAbove: boolean) => boolean;
}

/** The row at this height, or the nearest one. */
function pointedRow(area: HTMLElement, y: number, draggedId: string): PointedRow | undefined {
  const rows = [...area.querySelectorAll<HTMLElement>("[data-flip]")].map((row) => ({
    id: row.dataset.flip ?? "",
    box: (row.parentElement ?? row).getBoundingClientRect(),
  }));
  const distance = ({ box }: (typeof rows)[number]) => Math.max(box.top - y, y - box.bottom, 0);
  const row = rows.toSorted((a, b) => distance(a) - distance(b))[0];
  if (!row) return undefined;
  const { top, bottom, height } = row.box;
  const dragged = rows.find(({ id }) => id === draggedId)?.box.height ?? height;
  // After the swap, the pointer must not be over this row, or the two would keep changing places.
  const middle = (top + bottom) / 2;
  return {
    id: row.id,
    givesWay: (isFromAbove) =>
      isFromAbove ? y >= Math.min(bottom - dragged, middle) : y <= Math.max(top + dragged, middle),
  };
}

/** The list with one row moved towards another, as far as it is allowed to go. */
export function movedTowards<Row>(
  rows: readonly Row[],
  from: number,
  to: number,
  givesWay: PointedRow["givesWay"] = () => true,
  mayPass: (row: Row) => boolean = () => true,
): readonly Row[] {
  if (from < 0 || to < 0 || from === to) return rows;
  const by = to > from ? 1 : -1;
  const last = givesWay(by > 0) ? to : to - by;
  let at = from;
  while (at !== last && mayPass(rows[at + by]!)) at += by;
  return at === from ? rows : rows.toSpliced(from, 1).toSpliced(at, 0, rows[from]!);
}
