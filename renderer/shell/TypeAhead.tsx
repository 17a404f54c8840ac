import { useLayoutEffect, useRef, useState } from "react";

/**
 * Stands before a screen that opens with something new. Until the code of that screen has come,
 * it takes the keys; then it types them into the field that gets the focus there.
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
      // Once the field has selected what they replace, and before the next key.
      queueMicrotask(() => ahead.value && document.execCommand("insertText", false, ahead.value));
    };
    room.addEventListener("focusin", handOver);
    return () => room.removeEventListener("focusin", handOver);
  }, []);
  return !isOver && <input ref={field} className="sr-only" aria-label="First words" autoFocus />;
}
