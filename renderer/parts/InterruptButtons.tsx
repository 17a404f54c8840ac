/*
 * Provides the two ends of hiding a notice: a cross that hides one, and a button that brings the
 * hidden ones back. The second reads the list of hidden entries from a hook and disappears when it
 * is empty.
 */
import { restoreInterrupts, useHiddenInterrupts } from "../lib/interrupts.ts";
import { Button, CrossButton } from "./Button.tsx";
import { WarningTriangle } from "./Glyph.tsx";

interface BannerDismissProps {
  onDismiss: () => void;
  label?: string;
}

/** The button that hides a message without answering it. */
export function BannerDismiss({ onDismiss, label = "Hide this" }: BannerDismissProps) {
  const title = `${label} — it comes back from the ⚠ on Home`;
  return <CrossButton label={label} title={title} onClick={onDismiss} />;
}

/** The button that shows all hidden messages again. */
export function InterruptRecall() {
  const hidden = useHiddenInterrupts();
  if (!hidden.length) return null;

  const labels = hidden.map((entry) => entry.label).join(" · ");
  // One entry gives "1 hidden notice", three give "3 hidden notices". The visible number appears
  // only from two on, so the label carries the count for a single one.
  const count = `${hidden.length} hidden notice${hidden.length === 1 ? "" : "s"}`;
  return (
    <Button
      small
      look="quiet"
      title={`${labels} — click to show again`}
      aria-label={`${count}. Show again.`}
      onClick={restoreInterrupts}
    >
      <WarningTriangle />
      {hidden.length > 1 && hidden.length}
    </Button>
  );
}
