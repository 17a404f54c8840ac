// A drag on screen before it is stored: the arrangement under the hand is shown until the
// documents that are read again match it, so that nothing jumps back and forth.

import { useEffect, useRef, useState } from "react";

const SETTLE_MS = 800;

interface Drag<Layout> {
  layout: Layout;
  /** Empty once it was dropped. */
  id: string | null;
}

export function useDragDraft<Layout>(base: Layout, keyOf: (layout: Layout) => string) {
  const [drag, setDrag] = useState<Drag<Layout> | null>(null);
  const lastY = useRef<number | undefined>(undefined);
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

  return {
    layout: drag?.layout ?? base,
    draggedId: drag?.id ?? null,
    isShown: drag !== null,
    start(id: string) {
      lastY.current = undefined;
      setDrag({ layout: base, id });
    },
    preview(layout: Layout) {
      setDrag((known) => (known?.id && known.layout !== layout ? { ...known, layout } : known));
    },
    /** Whether the pointer goes towards the other place: rows of unequal height would else swap for ever. */
    goesTowards(isBelow: boolean, y: number): boolean {
      const before = lastY.current;
      lastY.current = y;
      return before === undefined || (isBelow ? y > before : y < before);
    },
    /** Keeps showing what was dropped until it is written and read again. */
    drop(written: Promise<void> = Promise.resolve()) {
      writing.current = written.catch(() => {});
      setDrag((known) => known && { ...known, id: null });
    },
    /** Also comes after a drop, and changes nothing then. */
    end: () => setDrag((known) => (known?.id ? null : known)),
  };
}
