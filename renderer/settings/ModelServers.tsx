/*
 * Lists the model servers from the settings and lets the user add, edit, refresh and remove them.
 * Names, addresses and models are saved through `patch`, while keys go to the host in a call of
 * their own, and only the ids of the servers that have one come back. Saving therefore has an
 * order: first the settings, then the key, then the request for the models, which may need both.
 * One server at a time has a draft, which reaches the settings only when its form is submitted.
 */
import { useEffect, useState } from "react";
import type { ModelServer, ServerModel } from "../../shared/settings.ts";
import { rememberFocus } from "../lib/keep-focus.ts";
import { Button, CancelOrSubmit, CrossButton } from "../parts/Button.tsx";
import { Caret } from "../parts/Disclosure.tsx";
import { TextField, textsOf } from "../parts/Field.tsx";
import { routeDisplayLabels } from "./model-options.ts";
import { routeCount, type ModelTabProps } from "./ModelTab.tsx";
import type { FollowSettings } from "./use-settings.ts";
import {
  blankModel,
  catalogRoutes,
  draftOf,
  newServerId,
  withDraft,
  type ServerDraft,
} from "./server-draft.ts";

/**
 * This one object is used for each new form, so changes have to make a copy. Its type is also the
 * least that `AddressFields` needs.
 */
const NO_FORM = { name: "", url: "", key: "" };

export function ModelServers({ settings, patch, follow }: ModelTabProps) {
  const { servers, activeModel } = settings;
  // By server id, so several can be open at once. A missing entry means closed.
  const [expanded, setExpanded] = useState<Record<string, boolean>>({});
  const [refreshing, setRefreshing] = useState<Record<string, boolean>>({});
  // Editing another server replaces this draft.
  const [draft, setDraft] = useState<ServerDraft | null>(null);
  const [addForm, setAddForm] = useState<typeof NO_FORM | null>(null);
  const keys = useServerKeys(follow);

  const refresh = async (id: string) => {
    // The updates here start from the latest state and not from the one at the click, because
    // several servers can be refreshing at the same time.
    setRefreshing((known) => ({ ...known, [id]: true }));
    await follow(assistant.serverModelsRefresh(id));
    setRefreshing((known) => ({ ...known, [id]: false }));
    // Opens the server's details, which show its models or why they couldn't be loaded.
    setExpanded((known) => ({ ...known, [id]: true }));
  };
  /** Saves a key. If the host refuses it, the form appears again with what was typed. */
  const saveKey = async (server: ModelServer, key: string) => {
    const saved = await keys.set(server.id, key);
    // By now the form it was typed into is closed. For a server that was just added, this opens
    // the edit form in its new row.
    if (!saved) setDraft({ ...draftOf(server), key });
  };
  const saveEdit = () => {
    // Looks the server up again by its id. If it is no longer in the list, nothing is saved.
    const before = servers.find(({ id }) => id === draft?.id);
    if (!draft || !before) return;
    const edited = withDraft(before, draft);
    // The edited server keeps its place, as `remove` relies on the order of the list.
    patch({ servers: servers.map((server) => (server === before ? edited : server)) });
    setDraft(null);
    // The key isn't kept for a new address, which may belong to somebody else.
    const keyed = draft.key.trim() ? saveKey(edited, draft.key) : keys.read();
    // Waits for the key, so that the host can use it when it asks for the models. A new name alone
    // doesn't load them again.
    if (edited.url !== before.url || draft.key.trim()) void keyed.then(() => refresh(edited.id));
  };
  const remove = (id: string) => {
    const remaining = servers.filter((server) => server.id !== id);
    // The account server comes first, and it would read the chat.
    const next = remaining.at(-1);
    // The last server can't be removed, as there would be none left to switch to.
    if (!next) return;
    const wasActive = activeModel.serverId === id;
    // Both changes go into one patch, so the settings don't name an active server that is gone.
    // With servers A, B and C, removing the active B makes C active.
    patch({
      servers: remaining,
      ...(wasActive && { activeModel: { serverId: next.id, modelId: "" } }),
    });
    // Keys are stored apart from the settings, so this one has to be removed separately. “Remove
    // key” sends the same request.
    void keys.set(id, "");
    if (draft?.id === id) setDraft(null);
  };
  const add = () => {
    const url = addForm?.url.trim() ?? "";
    const name = addForm?.name.trim() ?? "";
    // An address or a name is enough, but a key alone isn't. With only an address, the server is
    // called "New server".
    if (!url && !name) return;
    // The id is made here, so that the key and the refresh can refer to the server right away.
    const server = { id: newServerId(), name: name || "New server", url, models: [] };
    patch({ servers: [...servers, server] });
    // Without a key there is nothing to wait for, but the refresh takes the same path.
    const keyed = addForm?.key.trim() ? saveKey(server, addForm.key) : Promise.resolve();
    void keyed.then(() => refresh(server.id));
    // The form closes without waiting for the key or the models. `saveKey` already has the typed
    // key and can show it again.
    setAddForm(null);
  };

  return (
    <div className="field">
      <h2 className="field-label">Model servers</h2>
      <div className="servers card">
        {servers.map((server) => {
          const { id } = server;
          const isEdited = draft?.id === id;
          return (
            <ServerRow
              key={id}
              server={server}
              isOpen={isEdited || expanded[id] === true}
              draft={isEdited ? draft : null}
              hasKey={keys.ids.includes(id)}
              isRefreshing={refreshing[id] === true}
              onToggle={() => {
                // While a server is edited, its row stays open, so that a click on its head can't
                // hide unsaved changes.
                if (!isEdited) setExpanded({ ...expanded, [id]: !expanded[id] });
              }}
              onRefresh={() => void refresh(id)}
              onEdit={() => {
                setDraft(draftOf(server));
                // Also marks the row as expanded, so it remains open when the draft is saved or
                // cancelled.
                setExpanded({ ...expanded, [id]: true });
              }}
              onRemove={servers.length > 1 ? () => remove(id) : undefined}
              onRemoveKey={() => void keys.set(id, "")}
              onDraft={setDraft}
              onSave={saveEdit}
            />
          );
        })}
      </div>
      {addForm ? (
        <form
          className="card stack loose server-form"
          onSubmit={(event) => {
            // Without this, the browser would submit the form itself and load the page again.
            event.preventDefault();
            add();
          }}
        >
          <AddressFields fields={addForm} onChange={setAddForm} />
          <div className="form-buttons">
            <CancelOrSubmit onCancel={() => setAddForm(null)}>Add</CancelOrSubmit>
          </div>
        </form>
      ) : (
        <Button onClick={() => setAddForm(NO_FORM)}>+ Add server</Button>
      )}
    </div>
  );
}

/** Which servers have a key. The page never gets the keys themselves. */
function useServerKeys(follow: FollowSettings) {
  const [ids, setIds] = useState<readonly string[]>([]);
  const read = () =>
    assistant.serverKeysList().then(setIds, () => {
      // If no workspace is open, there are no keys.
    });
  // `void` drops the promise, as React expects an effect to return nothing or a cleanup function.
  useEffect(() => void read(), []);
  return {
    ids,
    read,
    // Stores or removes a key and tells whether that worked. Callers wait for it before they
    // refresh the models.
    async set(serverId: string, key: string) {
      const request = assistant.serverKeySet({ serverId, key });
      // If the host refuses the key, the settings aren't fetched, and `follow` gets that failure.
      // Otherwise it gets the settings as they are after the change.
      const isSet = await follow(request.then(() => assistant.settingsGet()));
      // Reads the list after a refusal too, so the marks show what the host has now.
      await read();
      return isSet;
    },
  };
}

/**
 * Generic, so that the same three inputs serve the small form for a new server and the larger
 * draft of an existing one.
 */
interface AddressFieldsProps<Fields> {
  fields: Fields;
  onChange: (fields: Fields) => void;
  /** Set if there is already a key. */
  onRemoveKey?: (() => void) | undefined;
}

function AddressFields<Fields extends typeof NO_FORM>(props: AddressFieldsProps<Fields>) {
  const { fields, onChange, onRemoveKey } = props;
  // Copies all the fields before applying a change. For a draft, this keeps the parts that have no
  // input here, such as its manual models.
  const text = textsOf(fields, (changes) => onChange({ ...fields, ...changes }));
  return (
    <>
      <TextField autoFocus label="Name" placeholder="e.g. Home GPU rig" {...text("name")} />
      <TextField label="Base URL" placeholder="http://localhost:8420" {...text("url")} />
      <TextField
        type="password"
        // With another value, the browser would offer to save the key.
        autoComplete="new-password"
        label="Key"
        placeholder={onRemoveKey ? "••••••••" : ""}
        hint={
          onRemoveKey ? (
            <>
              A key is saved for this address and is never shown. Type a new one to replace it.{" "}
              <Button small look="quiet" onClick={onRemoveKey}>
                Remove key
              </Button>
            </>
          ) : (
            "Only if the server asks for one."
          )
        }
        {...text("key")}
      />
    </>
  );
}

interface ServerRowProps {
  server: ModelServer;
  hasKey: boolean;
  isOpen: boolean;
  /** The user's changes while this server is being edited; otherwise null. */
  draft: ServerDraft | null;
  isRefreshing: boolean;
  onToggle: () => void;
  onRefresh: () => void;
  onEdit: () => void;
  /** Absent if this is the only server. */
  onRemove: (() => void) | undefined;
  onRemoveKey: () => void;
  onDraft: (draft: ServerDraft | null) => void;
  onSave: () => void;
}

/**
 * The head shows only that there is an error; its text is in the body. If models are known from
 * before, they are still listed below the error, but the hint that nothing is loaded is left out.
 * The buttons stand next to the toggle and not inside it, as HTML doesn't allow a button within a
 * button.
 */
function ServerRow(props: ServerRowProps) {
  const { server, isOpen, draft, isRefreshing, onRemove } = props;
  const { name, url, lastError } = server;
  return (
    <section className="server">
      <div className="server-head">
        <button
          type="button"
          className="row-open server-toggle"
          aria-expanded={isOpen}
          onClick={props.onToggle}
        >
          <Caret open={isOpen} />
          <i className={lastError ? "status-dot bad" : "status-dot ok"} />
          <span className="row-text server-name">
            <b>{name}</b>
            <small className="ellipsis">{url || "no URL"}</small>
          </span>
          <span className={lastError ? "field-error" : "field-hint"}>
            {lastError ? "Error" : routeCount(server)}
          </span>
        </button>
        <div className="buttons">
          <Button small disabled={isRefreshing} onClick={props.onRefresh}>
            {isRefreshing ? "Refreshing…" : "Refresh models"}
          </Button>
          {!draft && (
            <Button small onClick={props.onEdit}>
              Edit
            </Button>
          )}
          {onRemove && (
            <Button small look="danger" onClick={onRemove}>
              Remove
            </Button>
          )}
        </div>
      </div>
      {isOpen && (
        <div className="server-body">
          {lastError && <p className="field-error">{lastError}</p>}
          {draft ? (
            <EditForm {...props} draft={draft} />
          ) : (
            (!lastError || server.models.length > 0) && <Routes server={server} />
          )}
        </div>
      )}
    </section>
  );
}

/** The models to list. A server without routes is asked for its models by name. */
function listedModels(server: ModelServer): ServerModel[] {
  const routes = catalogRoutes(server);
  return routes.length ? routes : server.models;
}

/**
 * The heading has to fit what `listedModels` returns. With no routes but three models it is
 * "Model"; with routes, or with nothing loaded yet, it is "Route". The edit form adds an "s" for
 * its title.
 */
function modelTitle(server: ModelServer): string {
  return catalogRoutes(server).length || !server.models.length ? "Route" : "Model";
}

function Routes({ server }: { server: ModelServer }) {
  const listed = listedModels(server);
  // Also reached when a refresh succeeded but brought no models.
  if (!listed.length) return <p className="field-hint">No routes loaded. Use “Refresh models”.</p>;
  return (
    <table className="routes">
      <thead>
        <tr>
          <th>{modelTitle(server)}</th>
          <th>Context</th>
        </tr>
      </thead>
      <tbody>
        {listed.map((route) => (
          <tr key={route.id}>
            <td>{route.id}</td>
            <td>
              {routeDisplayLabels(route)[0] ?? (route.contextWindow?.toLocaleString() || "—")}
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/**
 * Edits a draft that the parent holds, so each keystroke goes up through `onDraft` and comes back
 * as a prop. A context typed for a listed model is kept in `windows` under the model's id; models
 * added by hand are in `manual`, with their own context. Cancelling sets the draft to null, which
 * closes the form.
 */
function EditForm(props: ServerRowProps & { draft: ServerDraft }) {
  const { server, draft, hasKey, onDraft, onSave, onRemoveKey } = props;
  // Models added by hand have editable rows of their own from the draft, so they would appear
  // twice without this filter.
  const routes = listedModels(server).filter((route) => !route.manual);
  const title = modelTitle(server);
  // React calls `rememberFocus` during the first render, before the name field takes the focus.
  // The function it returns is kept as the state.
  const [restoreFocus] = useState(rememberFocus);
  // The effect does nothing but return that function as its cleanup, so the focus goes back when
  // the form closes.
  useEffect(() => restoreFocus, [restoreFocus]);
  // Finds the model by its position, since its id is what is being typed and can be empty or occur
  // twice. The rows use the position as their key for the same reason: with the id, each letter
  // would make a new input and lose the focus.
  const setManual = (at: number, changes: Partial<ServerModel>) =>
    onDraft({
      ...draft,
      manual: draft.manual.map((model, i) => (i === at ? { ...model, ...changes } : model)),
    });
  return (
    <form
      className="stack loose server-edit"
      onSubmit={(event) => {
        event.preventDefault();
        onSave();
      }}
    >
      <AddressFields
        fields={draft}
        onChange={onDraft}
        onRemoveKey={hasKey ? onRemoveKey : undefined}
      />
      <h3 className="field-label">{title}s</h3>
      <p className="field-hint">
        🔒 context reported by the server can’t be edited — it refreshes with “Refresh models”.
        Fields the server doesn’t report are yours to fill in.
      </p>
      {routes.length + draft.manual.length > 0 && (
        <table className="routes">
          <thead>
            <tr>
              <th>{title}</th>
              <th>Context</th>
              <th aria-label="Remove" />
            </tr>
          </thead>
          <tbody>
            {routes.map((route) => (
              <tr key={route.id}>
                <td>{route.id}</td>
                <td>
                  {route.contextWindow ? (
                    <>🔒 {route.contextWindow.toLocaleString()}</>
                  ) : (
                    <ContextField
                      value={draft.windows[route.id] ?? null}
                      onChange={(tokens) =>
                        onDraft({ ...draft, windows: { ...draft.windows, [route.id]: tokens } })
                      }
                    />
                  )}
                </td>
                <td />
              </tr>
            ))}
            {draft.manual.map((model, at) => (
              <tr key={at}>
                <td>
                  <input
                    className="input"
                    aria-label={title}
                    placeholder="model-id"
                    value={model.id}
                    onChange={(event) => setManual(at, { id: event.target.value })}
                  />
                </td>
                <td>
                  <ContextField
                    value={model.contextWindow}
                    onChange={(contextWindow) => setManual(at, { contextWindow })}
                  />
                </td>
                <td>
                  <CrossButton
                    label="Remove"
                    onClick={() =>
                      onDraft({ ...draft, manual: draft.manual.filter((_, i) => i !== at) })
                    }
                  />
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
      <div className="form-buttons">
        <Button onClick={() => onDraft({ ...draft, manual: [...draft.manual, blankModel()] })}>
          + Add model
        </Button>
        <span className="grow" />
        <CancelOrSubmit onCancel={() => onDraft(null)}>Save</CancelOrSubmit>
      </div>
    </form>
  );
}

interface ContextFieldProps {
  /**
   * Null means that no context is given, and the field is then empty.
   */
  value: number | null;
  onChange: (tokens: number | null) => void;
}

function ContextField({ value, onChange }: ContextFieldProps) {
  return (
    <input
      className="input"
      type="number"
      min={1}
      aria-label="Context"
      placeholder="e.g. 128000"
      value={value ?? ""}
      onChange={(event) => {
        // "128000" gives 128000, and an emptied field gives NaN, which is passed on as null.
        // Decimals are cut off.
        const tokens = Number.parseInt(event.target.value, 10);
        onChange(Number.isNaN(tokens) ? null : tokens);
      }}
    />
  );
}
