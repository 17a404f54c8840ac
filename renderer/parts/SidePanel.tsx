import {
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from "react";
import { rememberFocus } from "../lib/keep-focus.ts";
import { useUndoKey } from "../lib/undo.ts";

interface SidePanelProps {
  /** The panel's accessible name. */
  label: string;
  /** Called when the panel has slid out and can be removed. */
  onClose: () => void;
  /** Called for the undo key, also while the user is typing in a field. */
  onUndo: () => void;
  /** The content. The function that it gets closes the panel. */
  children: (close: () => void) => ReactNode;
}

/** A form that slides in at the right edge. A click outside or Escape closes it. */
export function SidePanel({ label, onClose, onUndo, children }: SidePanelProps) {
  const [closing, setClosing] = useState(false);
  // Read before everything below is disabled.
  const [restoreFocus] = useState(rememberFocus);
  const room = useRef<HTMLDivElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const onGone = useEffectEvent(onClose);
  const close = () => setClosing(true);
  useUndoKey(onUndo, !closing);

  // The dark layer only keeps the pointer away from what is below, and not the keyboard.
  useLayoutEffect(() => {
    if (closing) return;
    const { current } = room;
    const below = [...(current?.parentElement?.children ?? [])].filter((one) => one !== current);
    for (const element of below) element.toggleAttribute("inert", true);
    return () => {
      for (const element of below) element.removeAttribute("inert");
    };
  }, [closing]);

  // Done together with the change of the page: a quick Enter after the form must not press a button
  // that has the focus only for a moment.
  useLayoutEffect(() => {
    const element = panel.current;
    if (element && !element.contains(document.activeElement)) {
      (element.querySelector<HTMLElement>("input, textarea, select") ?? element).focus();
    }
    return restoreFocus;
  }, [restoreFocus]);

  useEffect(() => {
    if (!closing) return;
    let removed = false;
    const sliding = panel.current?.getAnimations?.() ?? [];
    void Promise.allSettled(sliding.map(({ finished }) => finished)).then(() => {
      if (!removed) onGone();
    });
    return () => void (removed = true);
  }, [closing]);

  const onKeyDown = (event: KeyboardEvent) => {
    // The panel still has the focus while it slides out, and Enter must not save it any more.
    if (closing && event.key !== "Tab") event.preventDefault();
    if (event.key !== "Escape" || event.defaultPrevented) return;
    event.stopPropagation();
    close();
  };

  // A double click opened the panel. Its second click must neither close it nor take its focus.
  const wasPressed = useRef(false);
  const skipSecondPress = (event: MouseEvent) => {
    if (event.detail < 2) wasPressed.current = true;
    if (wasPressed.current) return;
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div
      ref={room}
      className="side-panel-room"
      data-closing={closing || undefined}
      onKeyDown={onKeyDown}
      onMouseDownCapture={skipSecondPress}
      onClickCapture={skipSecondPress}
    >
      <div className="side-panel-scrim" onClick={close} />
      <div ref={panel} className="side-panel" role="dialog" aria-label={label} tabIndex={-1}>
        {children(close)}
      </div>
    </div>
  );
}
