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
  const settling = drag !== null && drag.id === null;
  if (settling && keyOf(drag.layout) === keyOf(base)) setDrag(null);

  useEffect(() => {
    if (!settling) return;
    const timer = setTimeout(() => setDrag(null), SETTLE_MS);
    return () => clearTimeout(timer);
  }, [settling]);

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
    /** Keeps showing what was dropped while it is written. */
    drop() {
      setDrag((known) => known && { ...known, id: null });
    },
    /** Also comes after a drop, and changes nothing then. */
    end: () => setDrag((known) => (known?.id ? null : known)),
  };
}
