import { restoreInterrupts, useHiddenInterrupts } from "../lib/interrupts.ts";
import { IconButton } from "./Button.tsx";
import { Sign, WarningTriangle } from "./Glyph.tsx";

interface BannerDismissProps {
  onDismiss: () => void;
  label?: string;
}

/** The button that hides a message without answering it. */
export function BannerDismiss({ onDismiss, label = "Hide this" }: BannerDismissProps) {
  const title = `${label} — it comes back from the ⚠ on Home`;
  return (
    <IconButton small label={label} title={title} onClick={onDismiss}>
      <Sign text="✕" size={14} />
    </IconButton>
  );
}

/** The button that shows all hidden messages again. */
export function InterruptRecall() {
  const hidden = useHiddenInterrupts();
  if (!hidden.length) return null;

  const labels = hidden.map((entry) => entry.label).join(" · ");
  const count = `${hidden.length} hidden notice${hidden.length === 1 ? "" : "s"}`;
  return (
    <button
      type="button"
      className="btn quiet small"
      title={`${labels} — click to show again`}
      aria-label={`${count}. Show again.`}
      onClick={restoreInterrupts}
    >
      <WarningTriangle />
      {hidden.length > 1 && hidden.length}
    </button>
  );
}
