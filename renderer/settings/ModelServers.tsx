import { useState } from "react";
import type { ModelServer, ServerModel } from "../../shared/settings.ts";
import { Button, IconButton } from "../parts/Button.tsx";
import { Caret } from "../parts/Disclosure.tsx";
import { TextField } from "../parts/Field.tsx";
import { Sign } from "../parts/Glyph.tsx";
import { routeDisplayLabels } from "./model-options.ts";
import { routeCount, type ModelTabProps } from "./ModelTab.tsx";
import {
  blankModel,
  catalogRoutes,
  draftOf,
  newServerId,
  withDraft,
  type ServerDraft,
} from "./server-draft.ts";

const NO_FORM = { name: "", url: "" };

/** The configured servers, each with the routes it offers. */
export function ModelServers({ settings, patch, follow }: ModelTabProps) {
  const { servers, activeModel } = settings;
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const [refreshing, setRefreshing] = useState<ReadonlySet<string>>(new Set());
  const [draft, setDraft] = useState<ServerDraft | null>(null);
  const [addForm, setAddForm] = useState<typeof NO_FORM | null>(null);

  const refresh = async (id: string) => {
    setRefreshing((known) => new Set([...known, id]));
    await follow(assistant.serverModelsRefresh(id));
    setRefreshing((known) => without(known, id));
  };
  const saveEdit = () => {
    if (!draft) return;
    patch({
      servers: servers.map((server) =>
        server.id === draft.id ? withDraft(server, draft) : server,
      ),
    });
    setDraft(null);
  };
  const remove = (id: string) => {
    const left = servers.filter((server) => server.id !== id);
    const first = left[0];
    if (!first) return;
    const wasActive = activeModel.serverId === id;
    patch({
      servers: left,
      ...(wasActive && { activeModel: { serverId: first.id, modelId: "" } }),
    });
    if (draft?.id === id) setDraft(null);
  };
  const add = () => {
    const url = addForm?.url.trim() ?? "";
    const name = addForm?.name.trim() ?? "";
    if (!url && !name) return;
    const server = { id: newServerId(), name: name || "New server", url, models: [] };
    patch({ servers: [...servers, server] });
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
              isOpen={isEdited || expanded.has(id)}
              draft={isEdited ? draft : null}
              isRefreshing={refreshing.has(id)}
              onToggle={() => {
                if (isEdited) return;
                setExpanded(expanded.has(id) ? without(expanded, id) : new Set([...expanded, id]));
              }}
              onRefresh={() => void refresh(id)}
              onEdit={() => {
                setDraft(draftOf(server));
                setExpanded(new Set([...expanded, id]));
              }}
              onRemove={servers.length > 1 ? () => remove(id) : undefined}
              onDraft={setDraft}
              onSave={saveEdit}
            />
          );
        })}
      </div>
      {addForm ? (
        <form
          className="server-form card"
          onSubmit={(event) => {
            event.preventDefault();
            add();
          }}
        >
          <TextField
            autoFocus
            label="Name"
            placeholder="e.g. Home GPU rig"
            value={addForm.name}
            onChange={(event) => setAddForm({ ...addForm, name: event.target.value })}
          />
          <TextField
            label="Base URL"
            placeholder="http://localhost:8420"
            value={addForm.url}
            onChange={(event) => setAddForm({ ...addForm, url: event.target.value })}
          />
          <div className="form-buttons">
            <Button look="primary" type="submit">
              Add
            </Button>
            <Button onClick={() => setAddForm(null)}>Cancel</Button>
          </div>
        </form>
      ) : (
        <Button onClick={() => setAddForm(NO_FORM)}>+ Add server</Button>
      )}
    </div>
  );
}

interface ServerRowProps {
  server: ModelServer;
  isOpen: boolean;
  /** While this server is being edited. */
  draft: ServerDraft | null;
  isRefreshing: boolean;
  onToggle: () => void;
  onRefresh: () => void;
  onEdit: () => void;
  /** Absent for the only server. */
  onRemove: (() => void) | undefined;
  onDraft: (draft: ServerDraft | null) => void;
  onSave: () => void;
}

function ServerRow(props: ServerRowProps) {
  const { server, isOpen, draft, isRefreshing, onRemove } = props;
  const { name, url, lastError } = server;
  return (
    <section className="server">
      <div className="server-head">
        <button
          type="button"
          className="server-toggle"
          aria-expanded={isOpen}
          onClick={props.onToggle}
        >
          <Caret open={isOpen} />
          <i className={lastError ? "status-dot bad" : "status-dot ok"} />
          <span className="server-name">
            <b>{name}</b>
            <span className="ellipsis">{url || "no URL"}</span>
          </span>
          <span className={lastError ? "server-state bad" : "server-state"}>
            {lastError ? "Error" : routeCount(server)}
          </span>
        </button>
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
      {isOpen && (
        <div className="server-body">
          {lastError && <p className="field-error">{lastError}</p>}
          {draft ? <EditForm {...props} draft={draft} /> : <Routes server={server} />}
        </div>
      )}
    </section>
  );
}

function Routes({ server }: { server: ModelServer }) {
  const routes = catalogRoutes(server);
  if (routes.length === 0) {
    return (
      <p className="field-hint">
        {server.models.length
          ? "This server advertises no routes."
          : "No routes loaded. Use “Refresh models”."}
      </p>
    );
  }
  return (
    <table className="routes">
      <thead>
        <tr>
          <th>Route</th>
          <th>Context</th>
        </tr>
      </thead>
      <tbody>
        {routes.map((route) => (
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

function EditForm({ server, draft, onDraft, onSave }: ServerRowProps & { draft: ServerDraft }) {
  const routes = catalogRoutes(server).filter((route) => !route.manual);
  const setManual = (at: number, changes: Partial<ServerModel>) =>
    onDraft({
      ...draft,
      manual: draft.manual.map((model, i) => (i === at ? { ...model, ...changes } : model)),
    });
  return (
    <form
      className="server-edit"
      onSubmit={(event) => {
        event.preventDefault();
        onSave();
      }}
    >
      <TextField
        label="Name"
        value={draft.name}
        onChange={(event) => onDraft({ ...draft, name: event.target.value })}
      />
      <TextField
        label="Base URL"
        value={draft.url}
        onChange={(event) => onDraft({ ...draft, url: event.target.value })}
      />
      <h3 className="field-label">Routes</h3>
      <p className="field-hint">
        🔒 context reported by the server can’t be edited — it refreshes with “Refresh models”.
        Fields the server doesn’t report are yours to fill in.
      </p>
      <table className="routes">
        <thead>
          <tr>
            <th>Route</th>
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
                  aria-label="Route"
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
                <IconButton
                  small
                  label="Remove"
                  onClick={() =>
                    onDraft({ ...draft, manual: draft.manual.filter((_, i) => i !== at) })
                  }
                >
                  <Sign text="✕" />
                </IconButton>
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      <div className="form-buttons">
        <Button onClick={() => onDraft({ ...draft, manual: [...draft.manual, blankModel()] })}>
          + Add model
        </Button>
        <span className="grow" />
        <Button onClick={() => onDraft(null)}>Cancel</Button>
        <Button look="primary" type="submit">
          Save
        </Button>
      </div>
    </form>
  );
}

interface ContextFieldProps {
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
        const tokens = Number.parseInt(event.target.value, 10);
        onChange(Number.isNaN(tokens) ? null : tokens);
      }}
    />
  );
}

function without(known: ReadonlySet<string>, id: string): ReadonlySet<string> {
  return new Set([...known].filter((other) => other !== id));
}
