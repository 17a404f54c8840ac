import { useEffect, useEffectEvent, useLayoutEffect, useRef, type ReactNode } from "react";
import { isWorkspaceGone } from "../../lib/leaving.ts";
import { itemLines } from "./lists.ts";

/** A text of several lines. The first line stands out. */
export function Lines({ text, mark }: { text: string; mark?: ReactNode }) {
  const { head, rest } = itemLines(text);
  return (
    <span className="lines">
      <span className="lines-head">{head}</span>
      {mark}
      {rest && <span className="lines-rest">{`\n${rest}`}</span>}
    </span>
  );
}

interface LinesFieldProps {
  label: string;
  value: string;
  onChange: (text: string) => void;
  /** Called for Enter. Shift and Enter begin a new line. */
  onCommit: () => void;
  onCancel: () => void;
  /** Called when the field loses the focus in any other way. */
  onLeave?: () => void;
  placeholder?: string;
  autoFocus?: boolean;
  selectAll?: boolean;
}

/** A field that grows with its text. The text is drawn behind it, the way it will look later. */
export function LinesField(props: LinesFieldProps) {
  const { label, value, onChange, onCommit, onCancel, onLeave, placeholder } = props;
  const { autoFocus, selectAll } = props;
  const field = useRef<HTMLTextAreaElement>(null);
  /** Set after Enter and Escape. They remove the field, which makes it lose the focus. */
  const isDone = useRef(false);
  const isTyped = useRef(false);
  const leave = useEffectEvent(() => onLeave?.());
  // If a shortcut opens another screen, the field disappears without losing the focus first.
  useEffect(
    () => () => {
      if (isTyped.current && !isWorkspaceGone()) leave();
    },
    [],
  );

  useLayoutEffect(() => {
    if (!autoFocus) return;
    field.current?.focus();
    const end = field.current?.value.length ?? 0;
    field.current?.setSelectionRange(selectAll ? 0 : end, end);
  }, [autoFocus, selectAll]);

  return (
    <span className="lines-field">
      <span aria-hidden="true">
        <Lines text={value} />
        {"\u200b"}
      </span>
      <textarea
        ref={field}
        rows={1}
        aria-label={label}
        placeholder={placeholder}
        value={value}
        onChange={(event) => {
          isDone.current = false;
          isTyped.current = true;
          onChange(event.target.value);
        }}
        onKeyDown={(event) => {
          const isCommit =
            event.key === "Enter" && !event.shiftKey && !event.nativeEvent.isComposing;
          if (!isCommit && event.key !== "Escape") return;
          event.preventDefault();
          event.stopPropagation();
          isDone.current = true;
          isTyped.current = false;
          if (isCommit) onCommit();
          else onCancel();
        }}
        onBlur={() => {
          isTyped.current = false;
          if (!isDone.current) onLeave?.();
        }}
      />
    </span>
  );
}
