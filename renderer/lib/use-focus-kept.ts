import { useLayoutEffect, useRef, type FocusEvent } from "react";

/**
 * When the row that has the focus goes, the one that takes its place gets it, on the same
 * control: somebody at the keyboard need not come back from the top of the page. Rows carry
 * `data-flip`; the handlers belong on an element around them.
 */
export function useFocusKept() {
  const left = useRef<{ room: Element; place: number; control: string } | null>(null);
  const rowsIn = (room: Element) => [...room.querySelectorAll("[data-flip]")];

  useLayoutEffect(() => {
    if (!left.current || document.activeElement !== document.body) return;
    const { room, place, control } = left.current;
    const rows = rowsIn(room);
    const next = rows[Math.min(place, rows.length - 1)];
    const same = next?.getElementsByClassName(control)[0] ?? next?.querySelector("button");
    if (same instanceof HTMLElement) same.focus();
  });

  return {
    onFocus({ currentTarget, target }: FocusEvent) {
      const row = target.closest("[data-flip]");
      left.current = row && {
        room: currentTarget,
        place: rowsIn(currentTarget).indexOf(row),
        control: target.classList.item(target.classList.length - 1) ?? "",
      };
    },
    // An element that is removed gives no sign of it: whoever blurs went by themselves.
    onBlur: () => void (left.current = null),
  };
}
