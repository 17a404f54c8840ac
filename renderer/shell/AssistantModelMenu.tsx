/*
 * Puts a gear button on the page whose popover sets where the assistant's model runs and which one
 * it is. `ModelPopover` holds the settings and hands them, with `patch`, to the part for the
 * device or for the server; these parts keep no choice of their own. A choice goes through
 * `patch`, which shows it at once, sends the changed fields to the host and then shows the host's
 * answer.
 */
import { useEffect, useRef, useState } from "react";
import type { Settings } from "../../shared/settings.ts";
import { resolveActiveServer } from "../../shared/settings-rules.ts";
import { useHostAnswer } from "../lib/use-host-answer.ts";
import { Button, IconButton } from "../parts/Button.tsx";
import { CheckField, Options, SelectField } from "../parts/Field.tsx";
import { Sign } from "../parts/Glyph.tsx";
import { Notice } from "../parts/Notice.tsx";
import { Segments } from "../parts/Segments.tsx";
import { useDismiss } from "../parts/use-dismiss.ts";
import { localModelOption, modelOptions, selectedModelId } from "../settings/model-options.ts";
import { useSettings, type PatchSettings } from "../settings/use-settings.ts";
import "./model-menu.css";

/**
 * Names both the button and the dialog for screen readers.
 */
const LABEL = "Assistant model settings";

const PROVIDERS = [
  { value: "local", label: "On device" },
  { value: "server", label: "Server" },
] as const;

interface AssistantModelMenuProps {
  onOpenFullSettings: () => void;
}

export function AssistantModelMenu({ onOpenFullSettings }: AssistantModelMenuProps) {
  const [open, setOpen] = useState(false);
  const anchor = useRef<HTMLDivElement>(null);
  useDismiss(open, anchor, () => setOpen(false));

  return (
    <div ref={anchor} className="menu-anchor">
      <IconButton small label={LABEL} aria-expanded={open} onClick={() => setOpen(!open)}>
        <Sign text="⚙" />
      </IconButton>
      {open && (
        <ModelPopover
          onOpenFullSettings={() => {
            // Closes first, so that the popover doesn't stay open over the settings.
            setOpen(false);
            onOpenFullSettings();
          }}
        />
      )}
    </div>
  );
}

/** Mounted when the menu opens, so everything is read again. */
function ModelPopover({ onOpenFullSettings }: AssistantModelMenuProps) {
  // `follow` is for requests other than a patch that also return settings, here the refresh of a
  // server's models.
  const { settings, patch, follow } = useSettings();
  // Undefined while the model runs on the device, so opening the menu then asks no server for its
  // models.
  const server = settings?.modelProvider === "server" ? resolveActiveServer(settings) : undefined;
  // Holds an id only if the server's list is empty. For server "a" without models it is "a", and
  // the effect asks once. If three models come back it turns undefined, and the effect runs again
  // without asking. If the list is still empty, the id stays "a" and nothing is repeated.
  const unknownServerId = server?.models.length === 0 ? server.id : undefined;
  useEffect(() => {
    // If a server can't be reached, its settings say so.
    if (unknownServerId !== undefined) void follow(assistant.serverModelsRefresh(unknownServerId));
    // Once for each server: its answer may hold no models either.
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [unknownServerId]);

  if (!settings) return null;
  return (
    <div className="popover end model-menu" role="dialog" aria-label={LABEL}>
      <h3>Assistant model</h3>
      <Segments
        label="Where the model runs"
        value={settings.modelProvider}
        options={PROVIDERS}
        onChange={(modelProvider) => patch({ modelProvider })}
      />
      {settings.modelProvider === "local" ? (
        <OnDevice settings={settings} patch={patch} />
      ) : (
        <OnServer settings={settings} patch={patch} />
      )}
      <Button small look="quiet" onClick={onOpenFullSettings}>
        Open full settings →
      </Button>
    </div>
  );
}

interface ProviderProps {
  settings: Settings;
  /**
   * Takes only the fields that change. They are merged at the top level, so a nested value such as
   * `activeModel` must be given whole.
   */
  patch: PatchSettings;
}

function OnDevice({ settings, patch }: ProviderProps) {
  // Empty until the host answers. No event is named, so the list isn't read again while this part
  // is shown; a model file added meanwhile is noticed when it is mounted anew.
  const models = useHostAnswer(() => assistant.localModelsList(), []).answer ?? [];
  // Undefined while the list is loading or if the saved model isn't in it. The notice about a
  // missing file needs a known model, so it doesn't flash up during loading.
  const chosen = models.find((model) => model.id === settings.localModel);
  return (
    <>
      <SelectField
        label="Local model"
        value={settings.localModel}
        onChange={(event) => patch({ localModel: event.target.value })}
      >
        <Options of={models.map(localModelOption)} />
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
        onChange={(event) => patch({ localThinking: event.target.checked })}
      />
      <p className="field-hint">
        Runs in-process on your machine — no server or API key. Switching models keeps the previous
        one in memory until you restart the app.
      </p>
    </>
  );
}

/**
 * Choosing a server replaces `activeModel` completely and clears the model, because a model of the
 * old server may not exist on the new one. Choosing a route copies `activeModel` first, so the
 * server id is kept. After an error the route is locked, but the server can still be changed.
 */
function OnServer({ settings, patch }: ProviderProps) {
  const { servers, activeModel } = settings;
  const server = resolveActiveServer(settings);
  return (
    <>
      <SelectField
        label="Server"
        value={server?.id ?? ""}
        onChange={(event) => patch({ activeModel: { serverId: event.target.value, modelId: "" } })}
      >
        <Options
          of={servers.map(({ id, name, lastError }) => ({
            id,
            label: lastError ? `${name} · error` : name,
          }))}
        />
      </SelectField>
      <SelectField
        label="Route"
        value={selectedModelId(activeModel.modelId)}
        disabled={Boolean(server?.lastError)}
        onChange={(event) =>
          patch({ activeModel: { ...activeModel, modelId: event.target.value } })
        }
      >
        <Options of={modelOptions(server, activeModel.modelId, "")} />
      </SelectField>
      {server?.lastError && <Notice tone="warn" text={server.lastError} />}
    </>
  );
}
