import {
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from "react";
import { wayBack } from "../lib/keep-focus.ts";
import { useUndoKey } from "../lib/undo.ts";

interface SidePanelProps {
  /** Its accessible name. */
  label: string;
  /** The panel has slid out and can be removed. */
  onClose: () => void;
  /** The undo key was pressed outside of its fields. */
  onUndo: () => void;
  /** What is inside closes the panel by the function it gets. */
  children: (close: () => void) => ReactNode;
}

/**
 * A form that slides in over the right edge of the nearest positioned element. A press beside
 * it or Escape closes it.
 */
export function SidePanel({ label, onClose, onUndo, children }: SidePanelProps) {
  const [closing, setClosing] = useState(false);
  // Read before what lies below is shut off.
  const [goBack] = useState(wayBack);
  const room = useRef<HTMLDivElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const onGone = useEffectEvent(onClose);
  const close = () => setClosing(true);
  useUndoKey(onUndo, !closing);

  // The scrim keeps the pointer from what lies below, and this the keyboard. As the panel goes,
  // it ends before the focus returns there.
  useEffect(() => {
    if (closing) return;
    const { current } = room;
    const below = [...(current?.parentElement?.children ?? [])].filter((one) => one !== current);
    for (const element of below) element.toggleAttribute("inert", true);
    return () => {
      for (const element of below) element.removeAttribute("inert");
    };
  }, [closing]);

  useEffect(() => {
    const element = panel.current;
    if (element && !element.contains(document.activeElement)) {
      (element.querySelector<HTMLElement>("input, textarea, select") ?? element).focus();
    }
    return goBack;
  }, [goBack]);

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
    // It keeps the keyboard while it slides out, and one more key would save what was given up.
    if (closing && event.key !== "Tab") event.preventDefault();
    if (event.key !== "Escape" || event.defaultPrevented) return;
    event.stopPropagation();
    close();
  };

  // The rest of the double-click that opened it would close it, or take the keyboard from its field.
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
