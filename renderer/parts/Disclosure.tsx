/*
 * Draws a section whose header button shows or hides its content, with a caret that points the
 * way.
 */
import { useId, useState, type ReactNode } from "react";
import { Sign } from "./Glyph.tsx";

interface DisclosureProps {
  label: ReactNode;
  /** Opens or closes the section when it changes. In between, the user decides. */
  defaultOpen?: boolean;
  className?: string;
  children: ReactNode;
}

export function Disclosure({ label, defaultOpen = false, className, children }: DisclosureProps) {
  const [open, setOpen] = useState(defaultOpen);
  const [followed, setFollowed] = useState(defaultOpen);
  const bodyId = useId();

  // Setting state while rendering makes React render again before the page changes. Because the
  // comparison is with the default last followed, a click by the user survives ordinary renders:
  // opened by hand while defaultOpen stays false, the section remains open.
  if (followed !== defaultOpen) {
    setFollowed(defaultOpen);
    setOpen(defaultOpen);
  }

  // The outer body element stays while closed, so that aria-controls has a target, but the
  // children are unmounted and lose their own state.
  return (
    <div className={className}>
      <button
        type="button"
        className="disclosure-head"
        aria-expanded={open}
        aria-controls={bodyId}
        onClick={() => setOpen(!open)}
      >
        <Caret open={open} />
        {label}
      </button>
      <div id={bodyId} hidden={!open}>
        {open && children}
      </div>
    </div>
  );
}

export function Caret({ open }: { open: boolean }) {
  return (
    <span className="caret" aria-hidden="true">
      <Sign text={open ? "▾" : "▸"} size={14} />
    </span>
  );
}
