import { useEffect, useRef, useState, type FormEvent } from "react";
import type { Document } from "../../shared/documents.ts";
import type { UiForm, UiFormField } from "../../shared/ui-views.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { changeDocument } from "../lib/document-changes.ts";
import { useAction } from "../lib/use-action.ts";
import { useFormDraft } from "../lib/form-drafts.ts";
import { rememberFocus } from "../lib/keep-focus.ts";
import { Button } from "../parts/Button.tsx";
import { Field, Options, SelectField, TextField } from "../parts/Field.tsx";
import { Markdown } from "../parts/Markdown.tsx";
import { EMPTY_DRAFT, formToInput, formToPatch, formValue, missingRequired } from "./view-edits.ts";

const INPUT_TYPES = {
  text: "text",
  number: "number",
  date: "date",
  datetime: "datetime-local",
} as const;

export interface SchemaFormProps {
  form: UiForm;
  viewId: string;
  docType: string;
  noun: string;
  /** In a small window, the form is only shown while this is true. */
  open: boolean;
  /** When undefined, the form creates a new document. Each document needs a form of its own. */
  editing: Document | undefined;
  onDone: () => void;
  onError: (message: string | null) => void;
}

/**
 * A form that a plugin has described. Its draft contains only the fields that the user has changed;
 * the others show the document as it is now.
 */
export function SchemaForm(props: SchemaFormProps) {
  const { form, viewId, docType, noun, open, editing, onDone, onError } = props;
  const doc = useCurrent(editing);
  const { draft, change, clear } = useFormDraft(`${viewId} ${editing?.id ?? ""}`, EMPTY_DRAFT);
  const [preview, setPreview] = useState(false);
  const { busy, run } = useAction(onError);
  const heading = useRef<HTMLHeadingElement>(null);
  const [restoreFocus] = useState(rememberFocus);
  useEffect(() => {
    if (!editing) return;
    focusFirstField(heading.current);
    return restoreFocus;
  }, [editing, restoreFocus]);
  // In a small window, the form opens above the list, which may have been scrolled far down.
  useEffect(() => {
    if (open) heading.current?.scrollIntoView({ block: "nearest", behavior: "smooth" });
  }, [open, editing]);

  const valueOf = (field: UiFormField) => draft.values[field.key] ?? formValue(doc, field);
  const body = draft.body ?? doc?.body ?? "";
  const missing = missingRequired(form, valueOf);

  const save = (event: FormEvent) => {
    event.preventDefault();
    if (missing.length > 0) return;
    void run(async () => {
      if (editing) await changeDocument(editing.id, (now) => formToPatch(form, now, draft));
      else await assistant.docsCreate(formToInput(form, docType, draft));
      clear(draft);
      setPreview(false);
      onDone();
      // The empty form disables its Create button, which then loses the focus.
      if (!editing) focusFirstField(heading.current);
    });
  };
  const cancel = () => {
    clear(draft);
    onDone();
  };

  return (
    <form className="schema-form card" data-open={open || undefined} onSubmit={save}>
      <h2 ref={heading}>{`${editing ? "Edit" : "New"} ${noun}`}</h2>
      {form.fields.map((field) => (
        <FormInput
          key={field.key}
          field={field}
          value={valueOf(field)}
          onChange={(value) =>
            change({ ...draft, values: { ...draft.values, [field.key]: value } })
          }
        />
      ))}
      {form.body && (
        <div className="schema-body">
          <Button small look="quiet" onClick={() => setPreview(!preview)}>
            {preview ? "Edit" : "Preview"}
          </Button>
          <Field label="Body (Markdown)">
            {(control) =>
              preview ? (
                <div id={control.id}>
                  <Markdown text={body || "*nothing to preview*"} />
                </div>
              ) : (
                <textarea
                  className="input"
                  rows={10}
                  value={body}
                  onChange={(event) =>
                    change({
                      ...draft,
                      body: event.target.value,
                      baseBody: draft.baseBody ?? doc?.body ?? "",
                    })
                  }
                  {...control}
                />
              )
            }
          </Field>
        </div>
      )}
      <div className="form-buttons">
        {editing && <Button onClick={cancel}>Cancel</Button>}
        <Button type="submit" look="primary" disabled={busy || missing.length > 0}>
          {editing ? "Save" : "Create"}
        </Button>
      </div>
    </form>
  );
}

function focusFirstField(heading: HTMLElement | null): void {
  heading?.parentElement?.querySelector<HTMLElement>("input, select, textarea")?.focus();
}

interface FormInputProps {
  field: UiFormField;
  value: string;
  onChange: (value: string) => void;
}

function FormInput({ field, value, onChange }: FormInputProps) {
  const { input, options = [], required } = field;
  const label = required ? `${field.label} *` : field.label;
  const shared = {
    label,
    value,
    onChange: (event: { target: { value: string } }) => onChange(event.target.value),
  };
  if (input !== "select")
    return (
      <TextField
        {...shared}
        type={INPUT_TYPES[input]}
        {...(input === "number" && { step: "any" })}
      />
    );
  // If the present value is no longer offered, it stays until the user chooses another one.
  const offered = [...new Set(["", ...options, value])];
  return (
    <SelectField {...shared}>
      <Options of={offered.map((id) => ({ id, label: id || "(none)" }))} />
    </SelectField>
  );
}

/** If the document has been deleted, its last version stays, and saving shows the error. */
function useCurrent(opened: Document | undefined): Document | undefined {
  const [current, setCurrent] = useState(opened);
  useBridgeEvent(["docs-changed"], ({ changed }) => {
    if (!opened || (changed?.ids && !changed.ids.includes(opened.id))) return;
    assistant.docsList({ ids: [opened.id] }).then(
      ([doc]) => doc && setCurrent(doc),
      () => {
        // The last version stays.
      },
    );
  });
  return current;
}
