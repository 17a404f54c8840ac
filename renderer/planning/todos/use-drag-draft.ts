// A drag on screen before it is stored: the arrangement under the hand is shown until the
// documents that are read again match it, so that nothing jumps back and forth.
//
// What is dragged is dropped on the area around the rows, never on a row: those change places
// under the hand, and the browser has nowhere to drop on when the page takes the row under the
// pointer out and puts it back.

import { useEffect, useRef, useState, type DragEvent } from "react";

const SETTLE_MS = 800;

interface Drag<Layout> {
  layout: Layout;
  /** Empty once it was dropped. */
  id: string | null;
}

interface DropPlace<Layout> {
  /** The arrangement when it is dropped on that row; without one the area is empty. */
  layoutAt: (row: PointedRow | undefined, draggedId: string) => Layout;
  /** Nothing when the arrangement is as it was. */
  store: (layout: Layout, draggedId: string) => Promise<void> | undefined;
}

export function useDragDraft<Layout>(base: Layout, keyOf: (layout: Layout) => string) {
  const [drag, setDrag] = useState<Drag<Layout> | null>(null);
  const writing = useRef<Promise<unknown>>(Promise.resolve());
  const settling = drag !== null && drag.id === null;
  if (settling && keyOf(drag.layout) === keyOf(base)) setDrag(null);

  useEffect(() => {
    if (!settling) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    void writing.current.then(() => {
      if (!isOver) timer = setTimeout(() => setDrag(null), SETTLE_MS);
    });
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [settling]);

  // The browser tells a row that left the page nothing of the end of its drag. But it
  // reports the pointer only while nothing is dragged.
  const isDragged = drag !== null && drag.id !== null;
  useEffect(() => {
    if (!isDragged) return;
    const end = () => setDrag(null);
    window.addEventListener("mousemove", end, { once: true });
    return () => window.removeEventListener("mousemove", end);
  }, [isDragged]);

  const preview = (layout: Layout) =>
    setDrag((known) => (known?.id && known.layout !== layout ? { ...known, layout } : known));
  /** Keeps showing what was dropped until it is written and read again. */
  const drop = (layout: Layout, written: Promise<void> = Promise.resolve()) => {
    writing.current = written.catch(() => {});
    setDrag((known) => known && { layout, id: null });
  };

  return {
    layout: drag?.layout ?? base,
    draggedId: drag?.id ?? null,
    isShown: drag !== null,
    start: (id: string) => setDrag({ layout: base, id }),
    /** Also comes after a drop, and changes nothing then. */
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

/** For the element around rows that carry `data-flip`, each in a box that does not slide. */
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
    onDragOver: (event: DragEvent<HTMLElement>) => take(event, false),
    onDrop: (event: DragEvent<HTMLElement>) => take(event, true),
  };
}

export interface PointedRow {
  id: string;
  /** Whether the dragged row, coming from above or below, already takes its place. */
  givesWay: (isFromAbove: boolean) => boolean;
}

/** The row at this height, or the nearest. */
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
  // Once they have changed places the pointer must not lie over this row again, or rows of
  // unequal height would swap for ever.
  const middle = (top + bottom) / 2;
  return {
    id: row.id,
    givesWay: (isFromAbove) =>
      isFromAbove ? y >= Math.min(bottom - dragged, middle) : y <= Math.max(top + dragged, middle),
  };
}

/** The list with one of its rows moved towards another, as far as it may go. */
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
