import { useLayoutEffect, useRef, useState } from "react";

/**
 * Collects what the user types until the code of a screen with an empty form has loaded, and then
 * types it into the field that gets the focus there.
 */
export function TypeAhead() {
  const field = useRef<HTMLInputElement>(null);
  const [isOver, setOver] = useState(false);
  useLayoutEffect(() => {
    const ahead = field.current;
    const room = ahead?.parentElement;
    if (!ahead || !room) return;
    const handOver = ({ target }: FocusEvent) => {
      if (target === ahead || !(target as Element).matches("input, textarea")) return;
      room.removeEventListener("focusin", handOver);
      setOver(true);
      // This runs after the field has selected its old text, and before the next key.
      queueMicrotask(() => ahead.value && document.execCommand("insertText", false, ahead.value));
    };
    room.addEventListener("focusin", handOver);
    return () => room.removeEventListener("focusin", handOver);
  }, []);
  return !isOver && <input ref={field} className="sr-only" aria-label="First words" autoFocus />;
}
