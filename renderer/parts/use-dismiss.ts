import { useEffect, useEffectEvent, type RefObject } from "react";
import { useUndoKey } from "../lib/undo.ts";

/** A click outside the element or Escape closes it. After Escape, the focus goes back. */
export function useDismiss(
  open: boolean,
  element: RefObject<HTMLElement | null>,
  close: () => void,
): void {
  const onClose = useEffectEvent(close);
  // While it is open, the undo key must not change anything behind it.
  useUndoKey(() => {}, open);
  useEffect(() => {
    if (!open) return;
    const onMouseDown = (event: MouseEvent) => {
      if (!element.current?.contains(event.target as Node)) onClose();
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.stopPropagation();
      onClose();
      element.current?.querySelector<HTMLElement>("[aria-expanded]")?.focus();
    };
    document.addEventListener("mousedown", onMouseDown);
    document.addEventListener("keydown", onKeyDown, true);
    return () => {
      document.removeEventListener("mousedown", onMouseDown);
      document.removeEventListener("keydown", onKeyDown, true);
    };
  }, [open, element]);
}
