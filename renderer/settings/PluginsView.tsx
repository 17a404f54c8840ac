/*
 * Shows the installed plugins as cards and sends the user's changes to the host. The list is held
 * in one place, the host answer in `PluginsView`. Buttons and checkboxes that change a plugin go
 * through `run`, whose request returns the whole new list, and that list replaces the shown one.
 * Cards keep no copy, so a checkbox moves only when a new list arrives. The cards share one
 * action, so a request from one card locks the controls of the others too, and its error appears
 * at the top of the panel.
 */
import type { PluginRow } from "../../shared/grants.ts";
import { useBridgeEvent } from "../lib/bridge.ts";
import { momentLabel } from "../lib/time-labels.ts";
import { useAction } from "../lib/use-action.ts";
import { useHostAnswer } from "../lib/use-host-answer.ts";
import { Button } from "../parts/Button.tsx";
import { Disclosure } from "../parts/Disclosure.tsx";
import { Empty } from "../parts/Empty.tsx";
import { ScreenTitle } from "../parts/Glyph.tsx";
import { Loading } from "../parts/Loading.tsx";
import { ErrorBanner, Notice } from "../parts/Notice.tsx";
import "./plugins.css";

/**
 * A request must resolve to the complete list and not just to the changed plugin, because the
 * result replaces everything on the screen.
 */
type Run = (request: () => Promise<PluginRow[]>) => void;

export function PluginsView() {
  // No event is named here, because the refresh below depends on what an event carries and not
  // just on its type.
  const read = useHostAnswer(() => assistant.pluginsList(), []);
  // Without a list the panel shows the read error or the loading state. An empty list is a real
  // answer and gets its own text.
  const plugins = read.answer;
  const action = useAction();
  // A change of `["note"]` is skipped, while `["note", "plugin"]` or an event without `changed`
  // reads the list again.
  useBridgeEvent(["docs-changed"], ({ changed }) => {
    // When the user allows an extension, no document changes, so `changed` has no types.
    if (!changed?.types.length || changed.types.includes("plugin")) read.refresh();
  });
  // Each request returns the new list.
  const run: Run = (request) => void action.run(async () => read.show(await request()));
  return (
    <div className="panel">
      <header className="panel-head">
        <ScreenTitle id="plugins">Plugins</ScreenTitle>
      </header>
      {/* Outside the list, so that it is visible even if the button is far down. */}
      {action.error && (
        <ErrorBanner message={action.error} onDismiss={() => action.setError(null)} />
      )}
      <div className="panel-body">
        <p className="panel-lead">
          Capabilities the assistant has learned. Review what each plugin was inferred from, switch
          individual tools and background jobs off, or roll a plugin back to an earlier version.
        </p>
        {!plugins && (read.error ? <ErrorBanner message={read.error} /> : <Loading />)}
        {plugins?.length === 0 && <Empty glyph="plugins" text="No plugins installed yet." />}
        {plugins?.map((plugin) => (
          <PluginCard key={plugin.id} plugin={plugin} busy={action.busy} run={run} />
        ))}
      </div>
    </div>
  );
}

interface PluginCardProps {
  plugin: PluginRow;
  busy: boolean;
  run: Run;
}

/**
 * The version history appears from two versions on, since a single one leaves nothing to go back
 * to. `toReversed` copies the array, so the row in the list isn't reordered. With versions 1, 2, 3
 * and version 2 in use, the history reads v3, v2, v1, and only v3 and v1 get a button.
 */
function PluginCard({ plugin, busy, run }: PluginCardProps) {
  const { id, name, version, enabled, description, learned, grant, versions } = plugin;
  // The chip's text is also its React key. The symbol in front keeps a tool and a view of the same
  // name apart. `effects` may be missing from a grant, so it alone needs the empty fallback.
  const chips = [
    ...plugin.docTypes.map((type) => `📄 ${type}`),
    ...grant.network.map((host) => `🌐 ${host}`),
    ...(grant.effects ?? []).map((effect) => `🔔 ${effect}`),
    ...grant.tools.map((tool) => `🔧 ${tool}`),
    ...plugin.views.map((view) => `🗂 ${view}`),
  ];
  // The footer passes the opposite of `enabled`. The notice for a plugin from elsewhere passes
  // `true` instead, because such a row can already say enabled, and a toggle would then turn the
  // plugin off.
  const setEnabled = (on: boolean) => run(() => assistant.pluginSetEnabled(id, on));
  // `data-on` is undefined and not false when the plugin is off, because React leaves out an
  // undefined data attribute but writes false as the text "false", which a selector on the
  // attribute's presence would match.
  return (
    <article className="plugin card" aria-label={name}>
      <header>
        <h2>
          {name} <span>v{version}</span>
        </h2>
        <span className="chip" data-on={enabled || undefined}>
          {enabled ? "enabled" : "disabled"}
        </span>
      </header>
      {description && <p>{description}</p>}
      {plugin.unapproved && (
        <Notice
          tone="bad"
          text="This plugin requests capabilities beyond what you approved — it stays inert until the agent re-installs it and you approve."
        />
      )}
      {plugin.fromOthers && (
        <Notice
          tone="warn"
          text="This plugin came from another device or a backup. It does nothing here until you allow it."
          actions={
            <Button small disabled={busy} onClick={() => setEnabled(true)}>
              Review
            </Button>
          }
        />
      )}
      {learned && (
        <div className="learned">
          <b>Learned from {learned.from}</b>
          <p className="dim">{learned.summary}</p>
        </div>
      )}
      {chips.length > 0 && (
        <div className="chips">
          {chips.map((chip) => (
            <span key={chip} className="chip">
              {chip}
            </span>
          ))}
        </div>
      )}
      <CapabilityList plugin={plugin} kind="tool" busy={busy} run={run} />
      <CapabilityList plugin={plugin} kind="hook" busy={busy} run={run} />
      {versions.length > 1 && (
        <Disclosure label={`Version history (${versions.length})`}>
          <ul className="plugin-versions">
            {versions.toReversed().map((kept) => (
              <li key={kept.version}>
                <span>
                  {`v${kept.version} · ${momentLabel(kept.savedAt)}`}
                  {kept.note && ` — ${kept.note}`}
                </span>
                {kept.version !== version && (
                  <Button
                    small
                    disabled={busy}
                    onClick={() => run(() => assistant.pluginRollback(id, kept.version))}
                  >
                    Roll back
                  </Button>
                )}
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
      <footer className="buttons">
        <Button disabled={busy} onClick={() => setEnabled(!enabled)}>
          {enabled ? "Disable" : "Enable"}
        </Button>
        <Button
          look="danger"
          disabled={busy}
          onClick={() => run(() => assistant.pluginUninstall(id))}
        >
          Uninstall
        </Button>
      </footer>
    </article>
  );
}

/**
 * Serves tools and background hooks alike: `kind` picks the list and is sent along with the name,
 * so that the host knows which of the two is meant.
 */
function CapabilityList({ plugin, kind, busy, run }: PluginCardProps & { kind: "tool" | "hook" }) {
  const items = kind === "tool" ? plugin.tools : plugin.hooks;
  if (items.length === 0) return null;
  // The fieldset's `disabled` locks all checkboxes inside it, both during a request and while the
  // plugin itself is off. The stored flag is the reverse of the checkbox: unticking a tool whose
  // `disabled` is false sends `disabled: true`. The note about timers belongs to hooks only, and
  // needs an enabled plugin and a value in `timersOn`.
  return (
    <fieldset className="plugin-switches" disabled={busy || !plugin.enabled}>
      <legend>{kind === "tool" ? "Tools" : "Background"}</legend>
      {items.map(({ name, detail, disabled }) => (
        <label key={name} className="check">
          <input
            type="checkbox"
            checked={!disabled}
            onChange={() =>
              run(() =>
                assistant.pluginSetCapability({ id: plugin.id, kind, name, disabled: !disabled }),
              )
            }
          />
          <span>
            <code>{name}</code> <span>{detail}</span>
          </span>
        </label>
      ))}
      {kind === "hook" && plugin.enabled && plugin.timersOn && (
        <p>
          Timers run on {plugin.timersOn}, while this workspace is open there. To run them here,
          disable the plugin and enable it again.
        </p>
      )}
    </fieldset>
  );
}
