/*
 * Shows one spotlight card, either as a panel with its text and buttons or as a compact row, and
 * carries out what it proposes. Both forms share `act` and `dismiss`, which go through `run` so
 * that failures reach `onError`.
 */
import type { Document } from "../../shared/documents.ts";
import type { SpotlightData } from "../../shared/spotlight.ts";
import { startTimer } from "../../shared/timers.ts";
import { useAction } from "../lib/use-action.ts";
import { Button, CrossButton } from "../parts/Button.tsx";
import { Markdown } from "../parts/Markdown.tsx";
import { createRing } from "../planning/ring-changes.ts";
import { actionLabel, firstLine } from "./spotlight-choice.ts";

interface SuggestionProps {
  doc: Document<SpotlightData>;
  /** Shown as a panel of its own; otherwise as a row. */
  single: boolean;
  openView: (panelId: string) => void;
  hasView: (panelId: string) => boolean;
  onDismiss: () => Promise<void>;
  onError: (text: string | null) => void;
}

export function Suggestion(props: SuggestionProps) {
  const { doc, single, openView, hasView, onDismiss, onError } = props;
  const { busy, run } = useAction(onError);
  const { action: proposed } = doc.data;
  // A card may name a panel that isn't there. It then gets no label, which removes the panel's
  // main button, and its row can't be clicked.
  const leadsNowhere = proposed?.type === "open-view" && !hasView(proposed.viewId);
  const label = leadsNowhere ? undefined : actionLabel(doc.data);

  const act = () =>
    run(async () => {
      const { action } = doc.data;
      // Opening a view leaves the card in place.
      if (action?.type === "open-view") return openView(action.viewId);
      // A card that proposes nothing is simply dismissed, which also ends the ring it reports on.
      if (action?.type !== "start-timer") return onDismiss();
      // Minutes become milliseconds: 5 gives 300,000.
      const data = startTimer(action.minutes * 60_000, Date.now());
      // Created before the card is deleted, so a failure here leaves the card to try again. An
      // empty label falls back to the card's title.
      await createRing("timer", action.label || doc.title, data);
      await assistant.docsDelete(doc.id);
    });
  const dismiss = () => run(onDismiss);

  if (single) {
    return (
      <div className="suggestion" data-accent={doc.data.accent}>
        <h2 className="dim">{doc.title}</h2>
        {doc.body && <Markdown text={doc.body} />}
        <div className="form-buttons suggestion-actions">
          <Button look="quiet" disabled={busy} onClick={() => void dismiss()}>
            Dismiss
          </Button>
          {label && (
            <Button look="primary" disabled={busy} onClick={() => void act()}>
              {label}
            </Button>
          )}
        </div>
      </div>
    );
  }

  // A row has space for one line only, so the full text appears just in the panel form.
  const detail = firstLine(doc.body);
  return (
    <div className="row suggestion-row" data-accent={doc.data.accent}>
      <span aria-hidden="true">✦</span>
      <button
        type="button"
        className="suggestion-open"
        title={label}
        disabled={leadsNowhere}
        onClick={() => void act()}
      >
        <strong className="ellipsis">{doc.title}</strong>
        {detail && <span className="ellipsis">{detail}</span>}
      </button>
      <CrossButton label="Dismiss" onClick={() => void dismiss()} />
    </div>
  );
}
