import { useEffect, useEffectEvent, useState, type ReactNode } from "react";
import { errorText } from "../lib/error-text.ts";
import type { FormDraft } from "../lib/form-drafts.ts";
import { onLeaving } from "../lib/leaving.ts";
import { Button, IconButton } from "../parts/Button.tsx";
import { Sign } from "../parts/Glyph.tsx";
import { Failure } from "../parts/Notice.tsx";
import { SidePanel } from "../parts/SidePanel.tsx";

interface FormPanelProps<State extends object> {
  heading: string;
  isNew: boolean;
  isReadOnly?: boolean | undefined;
  canSave: boolean;
  draft: FormDraft<State>;
  times: readonly (keyof State)[];
  /** What the user has to correct before saving; empty if the screen already shows it. */
  problemOf: (state: State) => string | undefined;
  save: (state: State) => Promise<void>;
  onDelete?: { label: string; run: () => void } | undefined;
  onClose: () => void;
  onError: (failure: unknown) => void;
  children: ReactNode;
}

/** Closing it without its buttons saves changes, while something new stays as a draft. */
export function FormPanel<State extends object>(props: FormPanelProps<State>) {
  const { heading, isNew, isReadOnly, canSave, draft, times, problemOf } = props;
  const { onDelete, onClose, onError, children } = props;
  const [problem, setProblem] = useState<string | null>(null);
  const [saving, setSaving] = useState(false);

  const save = async (close: () => void) => {
    if (!canSave || saving) return;
    const missing = problemOf(draft.draft);
    setProblem(missing ?? null);
    if (missing !== undefined) return;
    setSaving(true);
    // Deleted before saving: if the window closed now, the saved draft would be offered again.
    draft.forget();
    try {
      await props.save(draft.draft);
      // The form is now saved and stays so. While the panel slides out it still has the focus.
      return close();
    } catch (failure) {
      draft.keep();
      // The panel may cover the line in which the screen shows the error.
      setProblem(errorText(failure));
      onError(failure);
    }
    setSaving(false);
  };

  const saveUnasked = useEffectEvent(() => {
    const typed = draft.typed();
    if (isNew || !typed || problemOf(typed) !== undefined) return;
    // If a part of a date or time is missing, the browser reports an empty field.
    const isHalf = (value: unknown) => value === "" || hasHalfYear(String(value));
    if (times.some((time) => typed[time] !== draft.initial[time] && isHalf(typed[time]))) return;
    draft.forget();
    props.save(typed).catch(draft.keep);
  });
  useEffect(() => {
    const stop = onLeaving(() => saveUnasked());
    return () => {
      stop();
      saveUnasked();
    };
  }, []);

  // While a year is typed, the date field reports years such as 20 and 202. Undo skips them.
  const isPassing = (state: State) => times.some((time) => hasHalfYear(String(state[time])));
  const undo = (): void => {
    if (emptyHalfTyped()) return;
    const before = draft.undo();
    if (before && isPassing(before)) undo();
  };

  return (
    <SidePanel label={heading} onUndo={undo} onClose={onClose}>
      {(close) => {
        const giveUp = () => {
          draft.forget();
          close();
        };
        return (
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
              <IconButton label="Close" onClick={giveUp}>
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
            <Failure text={problem} />
            <footer>
              {onDelete && (
                <Button
                  look="danger"
                  onClick={() => {
                    onDelete.run();
                    giveUp();
                  }}
                >
                  {onDelete.label}
                </Button>
              )}
              <Button onClick={giveUp}>{isReadOnly ? "Close" : "Cancel"}</Button>
              {!isReadOnly && (
                <Button look="primary" type="submit" disabled={!canSave || saving}>
                  {isNew ? "Create" : "Save"}
                </Button>
              )}
            </footer>
          </form>
        );
      }}
    </SidePanel>
  );
}

/** Empties the present field if its date is only half typed, since the draft doesn't contain that. */
function emptyHalfTyped(): boolean {
  const field = document.activeElement as HTMLInputElement;
  if (!field.validity?.badInput) return false;
  field.value = "";
  return true;
}

/** For the browser "27" is the year 27, and nobody would find the event there. */
function hasHalfYear(day: string): boolean {
  return /^0\d+-/.test(day);
}

/** An incomplete date or time. For the browser "5:30" without AM or PM is an empty field. */
function halfTyped(form: HTMLFormElement): HTMLInputElement | undefined {
  return [...form.querySelectorAll("input")].find(
    ({ validity, type, value }) => validity.badInput || (type === "date" && hasHalfYear(value)),
  );
}
