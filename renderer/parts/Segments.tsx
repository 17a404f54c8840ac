/*
 * Draws buttons as one radio group whose choice belongs to the parent. Clicks and arrow keys
 * report a value through `onChange`, and it looks chosen once the parent passes it back as
 * `value`.
 */
import { useRef, type KeyboardEvent } from "react";

interface SegmentsProps<Value extends string> {
  /** What is being chosen, for screen readers. */
  label: string;
  /** Null while the value isn't known yet. */
  value: Value | null;
  options: readonly { value: Value; label: string }[];
  onChange: (value: Value) => void;
}

/** A few choices side by side. The arrow keys change the choice. */
export function Segments<Value extends string>(props: SegmentsProps<Value>) {
  const { label, value, options, onChange } = props;
  const group = useRef<HTMLDivElement>(null);

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const index = options.findIndex((option) => option.value === value);
    // Wraps around at both ends: with three options, ArrowLeft on the first gives (0 - 1 + 3) % 3
    // = 2. Without options the result is NaN, and the check below stops there.
    const next = (index + step + options.length) % options.length;
    const option = options[next];
    if (!option) return;
    onChange(option.value);
    // The buttons stand in the order of `options`, so the same index finds the right one.
    group.current?.querySelectorAll("button")[next]?.focus();
  };

  return (
    <div
      ref={group}
      className="segments"
      role="radiogroup"
      aria-label={label}
      onKeyDown={onKeyDown}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          tabIndex={option.value === (value ?? options[0]?.value) ? 0 : -1}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
