import { useState, type ReactNode } from "react";
import { errorText } from "../lib/error-text.ts";
import { Button, IconButton } from "../parts/Button.tsx";
import { Sign } from "../parts/Glyph.tsx";
import { SidePanel } from "../parts/SidePanel.tsx";

interface FormPanelProps {
  heading: string;
  isNew: boolean;
  isReadOnly?: boolean | undefined;
  canSave: boolean;
  draft: {
    wasBegun: boolean;
    keep: () => void;
    forget: () => void;
    clear: () => void;
  };
  /** True closes the panel; a text says what has to be put right. */
  save: () => Promise<boolean | string>;
  onDelete?: { label: string; run: () => void } | undefined;
  onClose: () => void;
  onError: (failure: unknown) => void;
  children: ReactNode;
}

/** The frame of a form at the side. What was typed stays when it could not be saved. */
export function FormPanel(props: FormPanelProps) {
  const { heading, isNew, isReadOnly, canSave, draft, onDelete, onClose, onError, children } =
    props;
  const [problem, setProblem] = useState<string | null>(null);
  const [saving, setSaving] = useState(false);

  const save = async (close: () => void) => {
    if (!canSave || saving) return;
    setProblem(null);
    setSaving(true);
    // A window that closes now must not offer what is on its way to be stored.
    draft.forget();
    try {
      const outcome = await props.save();
      // It stays at saving: while it slides out, the keyboard is still in the form.
      if (outcome === true) return close();
      draft.keep();
      if (outcome) setProblem(outcome);
    } catch (failure) {
      draft.keep();
      // The panel may cover the line in which the screen says it.
      setProblem(errorText(failure));
      onError(failure);
    }
    setSaving(false);
  };

  return (
    // Whoever closes a form gives up what is in it; only a form that is taken away keeps it.
    <SidePanel label={heading} onClosing={draft.forget} onClose={onClose}>
      {(close) => (
        <form
          className="panel-form"
          noValidate
          onSubmit={(event) => {
            event.preventDefault();
            const unfinished = halfTyped(event.currentTarget);
            if (!unfinished) return void save(close);
            setProblem("A date, time or number is only half typed.");
            unfinished.focus();
          }}
        >
          <header>
            <h2>{heading}</h2>
            <IconButton label="Close" onClick={close}>
              <Sign text="✕" />
            </IconButton>
          </header>
          {draft.wasBegun && (
            <p className="field-hint form-begun">
              You began this earlier.
              <Button small onClick={() => draft.clear()}>
                Start over
              </Button>
            </p>
          )}
          {children}
          {problem && (
            <p className="field-error" role="alert">
              {problem}
            </p>
          )}
          <footer>
            {onDelete && (
              <Button
                look="danger"
                onClick={() => {
                  onDelete.run();
                  close();
                }}
              >
                {onDelete.label}
              </Button>
            )}
            <Button onClick={close}>{isReadOnly ? "Close" : "Cancel"}</Button>
            {!isReadOnly && (
              <Button look="primary" type="submit" disabled={!canSave || saving}>
                {isNew ? "Create" : "Save"}
              </Button>
            )}
          </footer>
        </form>
      )}
    </SidePanel>
  );
}

/** To the page "27" is the year 27, where nobody would find their event again. */
export function hasHalfYear(day: string): boolean {
  return day.startsWith("0");
}

/** To the page "5:30" without its half of the day is an empty field. */
function halfTyped(form: HTMLFormElement): HTMLInputElement | undefined {
  return [...form.querySelectorAll("input")].find(
    ({ validity, type, value }) => validity.badInput || (type === "date" && hasHalfYear(value)),
  );
}
