/*
 * Shows a section that opens into a form for adding a server by hand. The page owns both the text
 * and whether the section is open; each edit goes up through `onForm` and comes back as `form`. On
 * submit, `buildConfig` turns the text into a connection, `run` sends it, and only a success
 * empties the form and reports the new id.
 */
import type { FormEvent } from "react";
import { Button } from "../../parts/Button.tsx";
import { Caret } from "../../parts/Disclosure.tsx";
import { SelectField, TextField, textsOf } from "../../parts/Field.tsx";
import { buildConfig, EMPTY_FORM, type ConnectionForm } from "./connection-form.ts";
import type { ConnectionsState } from "./use-connections.ts";

interface CustomServerProps {
  form: ConnectionForm;
  onForm: (form: ConnectionForm) => void;
  isOpen: boolean;
  onOpen: (open: boolean) => void;
  state: ConnectionsState;
  onAdded: (id: string) => void;
}

/** Scrolls to the form, since it opens at the bottom of a long page. */
function reveal(form: HTMLFormElement | null): void {
  // React calls this with the form when it appears and with null when it goes. It has to stay
  // outside the component: a function made anew on each render would be called again each time,
  // and typing would throw the focus back to the first field. `scrollIntoView` is called only
  // where the DOM has it.
  form?.scrollIntoView?.({ block: "nearest" });
  // Focusing would scroll by itself, so that is turned off to leave the position to the line
  // above.
  form?.querySelector("input")?.focus({ preventScroll: true });
}

export function CustomServer(props: CustomServerProps) {
  const { form, onForm, isOpen, onOpen } = props;
  const { isBusy, hasKeychain, run, showError } = props.state;
  // Merges into the form of this render. Fields that change together belong in one call, since a
  // second call before the next render would undo the first.
  const change = (fields: Partial<ConnectionForm>) => onForm({ ...form, ...fields });
  // The props that the text fields have in common. Ids, commands and URLs aren't prose, so
  // spelling and autofill are off.
  const text = (field: keyof ConnectionForm) => ({
    ...textsOf(form, change)(field),
    spellCheck: false,
    autoComplete: "off",
  });

  const submit = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const config = buildConfig(form);
    // Checks the trimmed id, so one made of spaces counts as missing. The message appears in the
    // same banner as a failed request, and nothing is sent.
    if (!config.id) return showError("An id is required.");
    // A key typed before switching to another kind of auth is still in the form. It is sent only
    // if "API key" is the current choice.
    const secret = form.authKind === "apiKey" && form.apiKey ? form.apiKey : undefined;
    // The key travels beside the configuration and not in it, and is left out altogether if there
    // is none.
    const isAdded = await run(() => assistant.mcpAdd({ config, ...(secret && { secret }) }));
    // After a failure, what was typed stays for another attempt.
    if (!isAdded) return;
    // This also removes the typed API key from the page's state.
    onForm(EMPTY_FORM);
    // Passes the trimmed id, since the page compares it with the ids of the saved rows.
    props.onAdded(config.id);
  };

  return (
    <section>
      <button
        type="button"
        className="disclosure-head"
        aria-expanded={isOpen}
        onClick={() => onOpen(!isOpen)}
      >
        <Caret open={isOpen} />
        Add a custom server (advanced)
      </button>
      {isOpen && (
        <form ref={reveal} className="card custom-form" onSubmit={(event) => void submit(event)}>
          <TextField label="Connection id" placeholder="e.g. my-calendar" {...text("id")} />
          <TextField label="Label" {...text("label")} />
          <SelectField
            label="Transport"
            value={form.transportType}
            onChange={({ target }) =>
              change({ transportType: target.value as ConnectionForm["transportType"] })
            }
          >
            <option value="stdio">Local command (stdio)</option>
            <option value="http">Remote (HTTP / SSE)</option>
          </SelectField>
          <SelectField
            label="Auth"
            value={form.authKind}
            onChange={({ target }) =>
              change({ authKind: target.value as ConnectionForm["authKind"] })
            }
          >
            <option value="none">None</option>
            <option value="apiKey">API key</option>
            <option value="oauth">OAuth</option>
          </SelectField>
          {form.transportType === "stdio" ? (
            <>
              <TextField label="Command" placeholder="npx" {...text("command")} />
              <TextField label="Arguments (space-separated)" {...text("args")} />
            </>
          ) : (
            <div className="wide">
              <TextField label="Server URL" placeholder="https://…/mcp" {...text("url")} />
            </div>
          )}
          {form.authKind === "apiKey" && (
            <div className="wide">
              <TextField type="password" label="API key" {...text("apiKey")} />
            </div>
          )}
          {form.authKind === "oauth" && (
            <p className="wide field-hint">
              OAuth connections open a browser sign-in on connect; tokens are stored in{" "}
              {hasKeychain ? "the keychain" : "a file that only you can read"}.
            </p>
          )}
          <div className="wide form-buttons">
            <Button type="submit" look="primary" disabled={isBusy}>
              {isBusy ? "Working…" : "Add & connect"}
            </Button>
          </div>
        </form>
      )}
    </section>
  );
}
