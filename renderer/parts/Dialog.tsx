import {
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from "react";
import { createPortal } from "react-dom";
import { wayBack } from "../lib/keep-focus.ts";
import { useUndoKey } from "../lib/undo.ts";

interface DialogProps {
  title: ReactNode;
  children: ReactNode;
  /** Buttons, the primary one last. */
  foot?: ReactNode;
  /** Escape and a press outside; without it only the buttons close the dialog. */
  onClose?: () => void;
  /** It works on something, and stays meanwhile: closed, it could not tell that this failed. */
  busy?: boolean;
  /** Only Escape closes it: a press beside the dialog would undo too much. */
  staysOnPress?: boolean;
  wide?: boolean;
  /** Enter in a field, or a button of type "submit". */
  onSubmit?: () => void;
}

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [tabindex]:not([tabindex="-1"])';

/** A question that has to be dealt with first. The focus stays inside and then returns. */
export function Dialog({
  title,
  children,
  foot,
  onClose,
  busy,
  staysOnPress,
  wide,
  onSubmit,
}: DialogProps) {
  const titleId = useId();
  const close = busy ? undefined : onClose;
  const box = useRef<HTMLDivElement>(null);

  // Read before a control of the dialog takes the focus by itself.
  const [goBack] = useState(wayBack);

  // Nothing behind it is taken back unseen.
  useUndoKey(() => {});

  // With the change of the page, so that one dialog can follow another.
  useLayoutEffect(() => {
    const element = box.current;
    if (element && !element.contains(document.activeElement)) {
      const first = element.querySelector<HTMLElement>("[autofocus], input, select, textarea");
      (first ?? element).focus();
    }
    return goBack;
  }, [goBack]);

  // The control that had it may be gone: the next key must still find the dialog.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) box.current?.focus();
  });

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.key === "Escape" && close) {
      event.preventDefault();
      close();
    }
    if (event.key === "Tab") keepFocusInside(event, box.current);
  };

  return createPortal(
    <div
      className="dialog-scrim"
      onKeyDown={onKeyDown}
      onMouseDown={(event) => {
        if (event.target === event.currentTarget && !staysOnPress) close?.();
      }}
    >
      <div
        ref={box}
        className={wide ? "dialog wide" : "dialog"}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
      >
        <form
          noValidate
          onSubmit={(event) => {
            event.preventDefault();
            // A dialog that asked this one also hears it, through the component tree.
            event.stopPropagation();
            onSubmit?.();
          }}
        >
          <h2 id={titleId} className="dialog-title">
            {title}
          </h2>
          <div className="dialog-body">{children}</div>
          {foot && <div className="dialog-foot">{foot}</div>}
        </form>
      </div>
    </div>,
    document.body,
  );
}

/** For Tab: from the last control to the first, and back. */
export function keepFocusInside(event: KeyboardEvent, box: HTMLElement | null): void {
  const stops = [...(box?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])];
  const first = stops[0];
  const last = stops.at(-1);
  if (!first || !last) return event.preventDefault();

  const at = document.activeElement;
  if (event.shiftKey && (at === first || at === box)) {
    event.preventDefault();
    last.focus();
  } else if (!event.shiftKey && at === last) {
    event.preventDefault();
    first.focus();
  }
}
