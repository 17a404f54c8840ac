import { useEffect, useEffectEvent, useState, type ReactNode } from "react";
import { errorText } from "../lib/error-text.ts";
import type { FormDraft } from "../lib/form-drafts.ts";
import { onLeaving } from "../lib/leaving.ts";
import { Button, IconButton } from "../parts/Button.tsx";
import { Sign } from "../parts/Glyph.tsx";
import { SidePanel } from "../parts/SidePanel.tsx";

interface FormPanelProps<State extends object> {
  heading: string;
  isNew: boolean;
  isReadOnly?: boolean | undefined;
  canSave: boolean;
  draft: FormDraft<State>;
  /** The fields of a day or a time. */
  times: readonly (keyof State)[];
  /** What has to be put right before it can be saved; an empty text where one sees it. */
  problemOf: (state: State) => string | undefined;
  save: (state: State) => Promise<void>;
  onDelete?: { label: string; run: () => void } | undefined;
  onClose: () => void;
  onError: (failure: unknown) => void;
  children: ReactNode;
}

/**
 * The frame of a form at the side. Only its buttons decide: a form that is left in another way
 * saves an edit, and offers again what was to become something new.
 */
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
    // A window that closes now must not offer what is on its way to be stored.
    draft.forget();
    try {
      await props.save(draft.draft);
      // It stays at saving: while it slides out, the keyboard is still in the form.
      return close();
    } catch (failure) {
      draft.keep();
      // The panel may cover the line in which the screen says it.
      setProblem(errorText(failure));
      onError(failure);
    }
    setSaving(false);
  };

  const saveUnasked = useEffectEvent(() => {
    const typed = draft.typed();
    if (isNew || !typed || problemOf(typed) !== undefined) return;
    // A day or time of which one part has been taken out reads as empty.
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

  return (
    <SidePanel label={heading} onUndo={draft.undo} onClose={onClose}>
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

/** To the page "27" is the year 27, where nobody would find their event again. */
function hasHalfYear(day: string): boolean {
  return /^0\d+-/.test(day);
}

/** To the page "5:30" without its half of the day is an empty field. */
function halfTyped(form: HTMLFormElement): HTMLInputElement | undefined {
  return [...form.querySelectorAll("input")].find(
    ({ validity, type, value }) => validity.badInput || (type === "date" && hasHalfYear(value)),
  );
}
