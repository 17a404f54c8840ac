/*
 * Builds labelled form controls on one shared frame. The frame creates an id, hands it to a render
 * function together with the ARIA attributes, and shows one note below the control. Text, select
 * and repeat fields go through it, while password and check fields name their input themselves. A
 * separate helper turns a form object into the value and change handler of a text field.
 */
import { useId, type ComponentProps, type ReactNode } from "react";

interface FieldProps {
  label: ReactNode;
  hint?: ReactNode;
  error?: string | null;
}

interface ControlProps {
  id: string;
  "aria-describedby"?: string;
  "aria-invalid"?: true;
}

/** A form field. `children` draws the control and passes these attributes to it. */
export function Field({
  label,
  hint,
  error,
  children,
}: FieldProps & { children: (control: ControlProps) => ReactNode }) {
  const id = useId();
  // An error takes the place of the hint. With null or an empty error the hint is shown, and
  // without either there is no note and no aria-describedby that would point nowhere.
  const note = error || hint;
  return (
    <div className="field">
      <label className="field-label" htmlFor={id}>
        {label}
      </label>
      {children({
        id,
        ...(note ? { "aria-describedby": `${id}-note` } : {}),
        ...(error ? { "aria-invalid": true as const } : {}),
      })}
      {note && (
        <div id={`${id}-note`} className={error ? "field-error" : "field-hint"}>
          {note}
        </div>
      )}
    </div>
  );
}

/** Without this limit, browsers accept years of six digits, such as 20261. */
export const LAST_DATE = "9999-12-31";

/**
 * The order of the spreads matters. The caller's attributes come after the defaults, so its own
 * max replaces LAST_DATE. The frame's come last, because the label finds the input by that id, and
 * an id from the caller would break the link.
 */
export function TextField({ label, hint, error, ...input }: FieldProps & ComponentProps<"input">) {
  return (
    <Field label={label} hint={hint} error={error}>
      {(control) => (
        <input
          className="input"
          max={input.type === "date" ? LAST_DATE : undefined}
          {...input}
          {...control}
        />
      )}
    </Field>
  );
}

/** A field for a password, without a visible label. */
export function PasswordInput({ label, ...input }: { label: string } & ComponentProps<"input">) {
  return (
    <input
      className="input"
      type="password"
      autoComplete="off"
      placeholder={label}
      aria-label={label}
      {...input}
    />
  );
}

/** Connects a form's texts with their fields: `<TextField label="Title" {...text("title")} />`. */
export function textsOf<Form extends object>(form: Form, set: (changes: Partial<Form>) => void) {
  // The setter gets just the one changed key, such as { title: "New" }, so it has to merge that
  // into the form instead of replacing it.
  return <Name extends keyof Form>(name: Name) => ({
    value: form[name],
    onChange: ({ target }: { target: { value: string } }) =>
      set({ [name]: target.value } as Partial<Form>),
  });
}

export function SelectField({
  label,
  hint,
  error,
  ...select
}: FieldProps & ComponentProps<"select">) {
  return (
    <Field label={label} hint={hint} error={error}>
      {(control) => <select className="input" {...select} {...control} />}
    </Field>
  );
}

/** How often something repeats, with the unit, such as "2 weeks". */
export function EveryField({ unit, ...input }: { unit: string } & ComponentProps<"input">) {
  // The number and its unit share a row inside the frame, but only the input takes the id, so the
  // label belongs to the number.
  return (
    <Field label="Every">
      {(control) => (
        <div className="form-amount">
          <input className="input" type="number" min={1} {...input} {...control} />
          {unit}
        </div>
      )}
    </Field>
  );
}

export function Options({ of }: { of: readonly { id: string; label: string }[] }) {
  return of.map(({ id, label }) => (
    <option key={id} value={id}>
      {label}
    </option>
  ));
}

export function CheckField({ label, ...input }: { label: ReactNode } & ComponentProps<"input">) {
  // The label wraps the input, so no id is needed. The type stands after the spread, so a caller
  // can't turn the checkbox into something else.
  return (
    <label className="check">
      <input {...input} type="checkbox" />
      <span>{label}</span>
    </label>
  );
}
