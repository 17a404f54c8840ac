import {
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from "react";
import { createPortal } from "react-dom";
import { rememberFocus } from "../lib/keep-focus.ts";
import { createStore, useStore } from "../lib/store.ts";
import { useUndoKey } from "../lib/undo.ts";

interface DialogProps {
  title: ReactNode;
  children: ReactNode;
  /** The buttons, with the primary one last. */
  foot?: ReactNode;
  /** Called for Escape and a click outside. When absent, only the buttons close the dialog. */
  onClose?: () => void;
  /** It can't be closed while its action runs, because it couldn't report a failure then. */
  busy?: boolean;
  /** Too much would be lost by a click outside, so only Escape and the buttons close it. */
  staysOnPress?: boolean;
  wide?: boolean;
  /** Hides everything else, where somebody could have written another code than the right one. */
  alone?: boolean;
  /** Called for Enter in a field, or a button of type "submit". */
  onSubmit?: () => void;
}

const openAlone = createStore(0);
/** Whether a dialog is open beside which nothing else may be shown. */
export const useIsOneAlone = () => useStore(openAlone) > 0;

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [tabindex]:not([tabindex="-1"])';

/** A dialog that has to be answered first. It keeps the focus, and gives it back at the end. */
export function Dialog({
  title,
  children,
  foot,
  onClose,
  busy,
  staysOnPress,
  wide,
  alone,
  onSubmit,
}: DialogProps) {
  const titleId = useId();
  const close = busy ? undefined : onClose;
  const box = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    if (!alone) return;
    openAlone.set((count) => count + 1);
    return () => openAlone.set((count) => count - 1);
  }, [alone]);

  // A field that appears behind the dialog can't take the focus, and the password that the user is
  // typing with it. But what rings can be silenced.
  useLayoutEffect(() => {
    const takeBack = ({ target, relatedTarget }: FocusEvent) => {
      const element = box.current;
      const isOnTop = [...document.querySelectorAll(".dialog")].at(-1) === element;
      if (!isOnTop || (target as Element).closest(".dialog-scrim, .ringing")) return;
      const last = element?.contains(relatedTarget as Node) ? relatedTarget : element;
      (last as HTMLElement | null)?.focus();
    };
    document.addEventListener("focusin", takeBack);
    return () => document.removeEventListener("focusin", takeBack);
  }, []);

  // Read before one of the dialog's controls takes the focus.
  const [restoreFocus] = useState(rememberFocus);

  // While the dialog is open, the undo key must not change anything behind it.
  useUndoKey(() => {});

  // Done together with the change of the page, so that one dialog can follow another.
  useLayoutEffect(() => {
    const element = box.current;
    if (element && !element.contains(document.activeElement)) {
      const first = element.querySelector<HTMLElement>("[autofocus], input, select, textarea");
      (first ?? element).focus();
    }
    return restoreFocus;
  }, [restoreFocus]);

  // If the focused control disappears, the dialog gets the focus, so that keys still work.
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
      className={alone ? "dialog-scrim alone" : "dialog-scrim"}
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
            // React would also pass the event on to a dialog that has opened this one.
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

/** Keeps the Tab key inside the box: after the last control comes the first. */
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
