/*
 * Draws one declared screen: a block for each component and, if the view declares a form, that
 * form. The state here ties the two together. A component passes a document to `onEdit`, which
 * makes it `editing`; that opens the form for it and marks its row through `editingId`, until the
 * form's `onDone` resets everything. Components and form report failures through `setError` into
 * one banner.
 */
import { useState, type CSSProperties } from "react";
import type { Document } from "../../shared/documents.ts";
import type { HostedUiView } from "../../shared/ui-views.ts";
import { Button } from "../parts/Button.tsx";
import { PanelIcon, ScreenTitle } from "../parts/Glyph.tsx";
import { ErrorBanner } from "../parts/Notice.tsx";
import { SchemaForm } from "./SchemaForm.tsx";
import { UiComponentView } from "./UiComponentView.tsx";
import type { UiViewContext } from "./view-parts.tsx";
import "./views.css";

/** A screen that a plugin has described as data. */
export function SchemaView({ view }: { view: HostedUiView }) {
  const { id, label, icon, accent, docType, form, refreshOn } = view;
  const [editing, setEditing] = useState<Document>();
  const [formOpen, setFormOpen] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const hue = accent && ({ "--hue": `var(--tok-${accent})` } as CSSProperties);
  // "Tasks" becomes "task", so the button reads "New task"; a label without a final "s" is only
  // lowercased.
  const noun = label.replace(/s$/, "").toLowerCase();
  const context: UiViewContext = {
    icon: <PanelIcon id={id} emoji={icon} />,
    docType,
    editingId: editing?.id,
    onError: setError,
    ...(form && { onEdit: setEditing, formDocType: docType }),
    ...(refreshOn && { refreshOn }),
  };
  // The form's key is the id of the edited document, so switching to another document mounts the
  // form anew instead of carrying its state over.
  return (
    <div className="panel schema-view" style={hue}>
      <header className="panel-head">
        <ScreenTitle id={id} emoji={icon}>
          {label}
        </ScreenTitle>
        {form && !editing && (
          <Button
            small
            className="schema-new"
            aria-expanded={formOpen}
            onClick={() => setFormOpen(!formOpen)}
          >
            {formOpen ? "Close" : `New ${noun}`}
          </Button>
        )}
      </header>
      {error && <ErrorBanner message={error} onDismiss={() => setError(null)} />}
      <div className="schema-room">
        <div className="schema-blocks">
          {view.view.components.map((component, index) => (
            <UiComponentView key={index} component={component} context={context} />
          ))}
        </div>
        {form && (
          <SchemaForm
            key={editing?.id ?? ""}
            form={form}
            docType={docType}
            noun={noun}
            editing={editing}
            open={formOpen || editing !== undefined}
            viewId={id}
            onDone={() => {
              // The form is open while either `formOpen` or `editing` is set, so both must be
              // reset to close it.
              setError(null);
              setEditing(undefined);
              setFormOpen(false);
            }}
            onError={setError}
          />
        )}
      </div>
    </div>
  );
}
