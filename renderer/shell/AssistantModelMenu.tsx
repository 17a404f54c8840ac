import { useEffect, useRef, useState } from "react";
import type { LocalModelRow, Settings } from "../../shared/settings.ts";
import { resolveActiveServer } from "../../shared/settings-rules.ts";
import { useLatestOnly } from "../lib/latest-only.ts";
import { Button, IconButton } from "../parts/Button.tsx";
import { CheckField, SelectField } from "../parts/Field.tsx";
import { Sign } from "../parts/Glyph.tsx";
import { Notice } from "../parts/Notice.tsx";
import { Segments } from "../parts/Segments.tsx";
import { useDismiss } from "../parts/use-dismiss.ts";
import { fmtSize, modelOptions, selectedModelId } from "../settings/model-options.ts";
import "./model-menu.css";

const LABEL = "Assistant model settings";

const PROVIDERS = [
  { value: "local", label: "On device" },
  { value: "server", label: "Server" },
] as const;

interface AssistantModelMenuProps {
  onOpenFullSettings: () => void;
}

type Update = (patch: Partial<Settings>) => void;

/** Which model answers, changed without leaving the screen. */
export function AssistantModelMenu({ onOpenFullSettings }: AssistantModelMenuProps) {
  const [open, setOpen] = useState(false);
  const [settings, setSettings] = useState<Settings | null>(null);
  const [localModels, setLocalModels] = useState<LocalModelRow[]>([]);
  const guard = useLatestOnly();
  const anchor = useRef<HTMLDivElement>(null);
  useDismiss(open, anchor, () => setOpen(false));

  useEffect(() => {
    if (!open) return;
    const isLatest = guard.begin();
    // Without settings there is nothing to show; the button can be pressed again.
    assistant.settingsGet().then(
      (read) => {
        if (isLatest()) setSettings(read);
      },
      () => {},
    );
    assistant.localModelsList().then(setLocalModels, () => {});
  }, [open, guard]);

  const server = settings?.modelProvider === "server" ? resolveActiveServer(settings) : undefined;
  const unknownServerId = server?.models.length === 0 ? server.id : undefined;
  useEffect(() => {
    if (!open || unknownServerId === undefined) return;
    const isLatest = guard.begin();
    // A server that cannot be reached says so in its settings.
    assistant.serverModelsRefresh(unknownServerId).then(
      (read) => {
        if (isLatest()) setSettings(read);
      },
      () => {},
    );
  }, [open, unknownServerId, guard]);

  const update: Update = (patch) => {
    // The control moves at once; the host's answer then settles what is stored.
    setSettings((known) => known && { ...known, ...patch });
    const isLatest = guard.begin();
    assistant.settingsUpdate(patch).then(
      (stored) => {
        if (isLatest()) setSettings(stored);
      },
      () => {},
    );
  };

  return (
    <div ref={anchor} className="menu-anchor">
      <IconButton small label={LABEL} aria-expanded={open} onClick={() => setOpen(!open)}>
        <Sign text="⚙" />
      </IconButton>
      {open && settings && (
        <div className="popover end model-menu" role="dialog" aria-label={LABEL}>
          <h3>Assistant model</h3>
          <Segments
            label="Where the model runs"
            value={settings.modelProvider}
            options={PROVIDERS}
            onChange={(modelProvider) => update({ modelProvider })}
          />
          {settings.modelProvider === "local" ? (
            <OnDevice settings={settings} models={localModels} update={update} />
          ) : (
            <OnServer settings={settings} update={update} />
          )}
          <Button
            small
            look="quiet"
            onClick={() => {
              setOpen(false);
              onOpenFullSettings();
            }}
          >
            Open full settings →
          </Button>
        </div>
      )}
    </div>
  );
}

interface OnDeviceProps {
  settings: Settings;
  models: LocalModelRow[];
  update: Update;
}

function OnDevice({ settings, models, update }: OnDeviceProps) {
  const chosen = models.find((model) => model.id === settings.localModel);
  return (
    <>
      <SelectField
        label="Local model"
        value={settings.localModel}
        onChange={(event) => update({ localModel: event.target.value })}
      >
        {models.map((model) => (
          <option key={model.id} value={model.id}>
            {model.label} · {fmtSize(model.sizeBytes)}
            {!model.ready && " · not downloaded"}
          </option>
        ))}
      </SelectField>
      {chosen && !chosen.ready && (
        <Notice
          tone="warn"
          text={
            <>
              This model isn’t on your computer yet. Put its file <code>{chosen.file}</code> into{" "}
              <code>{chosen.folder}</code>.
            </>
          }
        />
      )}
      <CheckField
        label={
          <>
            Thinking <span className="field-hint">(recommended for small models)</span>
          </>
        }
        checked={settings.localThinking}
        onChange={(event) => update({ localThinking: event.target.checked })}
      />
      <p className="field-hint">
        Runs in-process on your machine — no server or API key. Switching models keeps the previous
        one in memory until you restart the app.
      </p>
    </>
  );
}

interface OnServerProps {
  settings: Settings;
  update: Update;
}

function OnServer({ settings, update }: OnServerProps) {
  const { servers, activeModel } = settings;
  const server = resolveActiveServer(settings);
  return (
    <>
      <SelectField
        label="Server"
        value={server?.id ?? ""}
        onChange={(event) => update({ activeModel: { serverId: event.target.value, modelId: "" } })}
      >
        {servers.map((known) => (
          <option key={known.id} value={known.id}>
            {known.name}
            {known.lastError && " · error"}
          </option>
        ))}
      </SelectField>
      <SelectField
        label="Route"
        value={selectedModelId(activeModel.modelId)}
        disabled={Boolean(server?.lastError)}
        onChange={(event) =>
          update({ activeModel: { ...activeModel, modelId: event.target.value } })
        }
      >
        {modelOptions(server, activeModel.modelId, "").map((option) => (
          <option key={option.id} value={option.id}>
            {option.label}
          </option>
        ))}
      </SelectField>
      {server?.lastError && (
        <Notice
          tone="warn"
          text={
            <>
              Couldn’t reach <code>{server.url}</code>: {server.lastError}. Fix it in full settings.
            </>
          }
        />
      )}
    </>
  );
}
