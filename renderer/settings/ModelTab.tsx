/*
 * Lets the user choose between a model that runs in the app and remote servers, and shows the
 * controls for that choice. Both halves read the same settings object and write through `patch`,
 * so a control shows its new value once the settings passed in have changed. The on-device half
 * also asks the host which local models exist. The server half stores a server and a route
 * together as one pair in `activeModel`.
 */
import type { ModelServer, Settings } from "../../shared/settings.ts";
import { resolveActiveServer } from "../../shared/settings-rules.ts";
import { useHostAnswer } from "../lib/use-host-answer.ts";
import { CheckField, Field, Options, SelectField } from "../parts/Field.tsx";
import { localModelOption, modelOptions, selectedModelId } from "./model-options.ts";
import { ModelServers } from "./ModelServers.tsx";
import { catalogRoutes } from "./server-draft.ts";
import type { FollowSettings, PatchSettings } from "./use-settings.ts";

export interface ModelTabProps {
  settings: Settings;
  patch: PatchSettings;
  follow: FollowSettings;
}

/**
 * The ids are stored as `modelProvider` and compared with it to mark the pressed button, so they
 * must stay equal to the values that setting accepts.
 */
const BACKENDS = [
  { id: "local", label: "On device", line: "runs a local model in-process — no server" },
  { id: "server", label: "Model servers", line: "one or more remote, OpenAI-compatible" },
] as const;

/**
 * Any provider other than `local` shows the server half. `follow` is not used here but travels
 * with the other props down to `ModelServers`.
 */
export function ModelTab(props: ModelTabProps) {
  const { settings, patch } = props;
  return (
    <>
      <div className="field">
        <h2 className="field-label">Model backend</h2>
        <div className="backends">
          {BACKENDS.map(({ id, label, line }) => (
            <button
              key={id}
              type="button"
              aria-pressed={settings.modelProvider === id}
              onClick={() => patch({ modelProvider: id })}
            >
              <b>{label}</b>
              <small>{line}</small>
            </button>
          ))}
        </div>
      </div>
      {settings.modelProvider === "local" ? <OnDevice {...props} /> : <OnServers {...props} />}
    </>
  );
}

function OnDevice({ settings, patch }: ModelTabProps) {
  // The list is empty until the host answers. `chosen` is then undefined, so the stored id is
  // shown as an option of its own and the select still has an entry that matches its value.
  const models = useHostAnswer(() => assistant.localModelsList(), []).answer ?? [];
  const chosen = models.find(({ id }) => id === settings.localModel);
  return (
    <>
      <SelectField
        label="Local model"
        hint={
          chosen &&
          !chosen.ready && (
            <>
              Not downloaded — put its file <code>{chosen.file}</code> into{" "}
              <code>{chosen.folder}</code>.
            </>
          )
        }
        value={settings.localModel}
        onChange={(event) => patch({ localModel: event.target.value })}
      >
        {!chosen && <option value={settings.localModel}>{settings.localModel}</option>}
        <Options of={models.map(localModelOption)} />
      </SelectField>
      <CheckField
        label="Allow thinking (recommended — small models are far more reliable with it on)"
        checked={settings.localThinking}
        onChange={(event) => patch({ localThinking: event.target.checked })}
      />
    </>
  );
}

function OnServers(props: ModelTabProps) {
  const { settings, patch } = props;
  const { servers, activeModel } = settings;
  // The server shown is the resolved one, which may be absent, and not simply the stored
  // `serverId`. Picking another server replaces the whole pair, so that the former server's route
  // isn't carried over. Picking a route keeps the rest of the pair. The route select is locked
  // while the active server has a `lastError`.
  const active = resolveActiveServer(settings);
  return (
    <>
      <ModelServers {...props} />
      <Field
        label="Active server & route"
        hint={
          <>
            Chat uses whichever server + route is picked here. A route is the server's own alias
            (like <code>auto</code>) — it decides which model answers. Each server's routes are
            listed above.
          </>
        }
      >
        {(control) => (
          <div className="active-model">
            <select
              className="input"
              {...control}
              value={active?.id ?? ""}
              onChange={(event) =>
                patch({ activeModel: { serverId: event.target.value, modelId: "" } })
              }
            >
              <Options of={servers.map(serverOption)} />
            </select>
            <select
              className="input"
              aria-label="Route"
              value={selectedModelId(activeModel.modelId)}
              disabled={Boolean(active?.lastError)}
              onChange={(event) =>
                patch({ activeModel: { ...activeModel, modelId: event.target.value } })
              }
            >
              <Options of={modelOptions(active, activeModel.modelId)} />
            </select>
          </div>
        )}
      </Field>
    </>
  );
}

/**
 * A server named Home with three routes reads "Home · 3 routes". After an error it reads "Home ·
 * error", because the count is left out.
 */
function serverOption(server: ModelServer) {
  const { id, name, lastError } = server;
  return { id, label: `${name} · ${lastError ? "error" : routeCount(server)}` };
}

/**
 * Counts routes first and falls back to models only if there are no routes. Two routes and five
 * models give "2 routes", no routes and one model give "1 model", and neither gives "0 routes".
 */
export function routeCount(server: ModelServer): string {
  const routes = catalogRoutes(server).length;
  const models = server.models.length;
  if (!routes && models) return `${models} ${models === 1 ? "model" : "models"}`;
  return `${routes} ${routes === 1 ? "route" : "routes"}`;
}
