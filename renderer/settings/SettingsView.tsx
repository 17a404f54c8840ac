/*
 * Shows the settings screen: a row of tabs, the open tab's controls and a Save button.
 * `useSettings` supplies one settings object and one `patch`, which are handed to the tabs that
 * edit settings, so a change in a control goes straight to the store. The model tab stays mounted
 * while hidden, and the others are mounted when opened. Save writes the settings and then submits
 * the forms found under `body`, so a form must stay inside that element to be included.
 */
import { Activity, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { legalUrl } from "../../shared/product.ts";
import type { Settings } from "../../shared/settings.ts";
import { openTour } from "../lib/tour.ts";
import { useHostAnswer } from "../lib/use-host-answer.ts";
import { Button } from "../parts/Button.tsx";
import { CheckField, Options, SelectField, TextField } from "../parts/Field.tsx";
import { Glyph, ScreenTitle } from "../parts/Glyph.tsx";
import { LegalLink } from "../parts/LegalLink.tsx";
import { Loading } from "../parts/Loading.tsx";
import { ErrorBanner } from "../parts/Notice.tsx";
import { parseTargetKey, targetKey } from "../planning/calendar/calendars.ts";
import { AppearancePanel } from "./AppearancePanel.tsx";
import { ModelTab } from "./ModelTab.tsx";
import { UpdatePanel } from "./UpdatePanel.tsx";
import { useSettings, type PatchSettings } from "./use-settings.ts";
import "./settings.css";

/**
 * `as const` turns the ids into the type of the `tab` state. A new entry also needs its own branch
 * in the body below, or the tab opens empty.
 */
const TABS = [
  { id: "model", label: "Model", glyph: "memory" },
  { id: "appearance", label: "Appearance", glyph: "palette" },
  { id: "harness", label: "Harness", glyph: "compass" },
  { id: "calendar", label: "Calendar", glyph: "events" },
  { id: "about", label: "About", glyph: "info" },
] as const;

/** Every control saves at once. The Save button saves everything again. */
export function SettingsView() {
  const store = useSettings();
  const { settings, patch, error } = store;
  const [tab, setTab] = useState<(typeof TABS)[number]["id"]>("model");
  const body = useRef<HTMLDivElement>(null);
  // This return must stay below the hooks, because React needs the same hooks in each render.
  // Without settings an error takes up the whole screen, and later errors appear in a banner above
  // the tabs.
  if (!settings) return error ? <ErrorBanner message={error} /> : <Loading />;

  // The settings save is started first and not awaited, so the forms are submitted while it may
  // still be running. `querySelectorAll` gives a fixed list, so a form that disappears after its
  // submit doesn't disturb the loop. Forms in the hidden model tab are found as well, since
  // `Activity` keeps their elements in the page, and Save therefore works on them from the other
  // tabs.
  const save = () => {
    void store.save();
    // Also saves a server that is still being typed. Each form continues from the last one's
    // result.
    for (const form of body.current?.querySelectorAll("form") ?? []) {
      // `flushSync` makes React render the updates from this submit before the loop goes on.
      // Otherwise the next form's handler could still hold the older server list and write over
      // what was just saved. `requestSubmit` runs the form's validation and its submit handler,
      // which `submit` would skip.
      flushSync(() => form.requestSubmit());
    }
  };
  return (
    <div className="panel">
      <header className="panel-head">
        <ScreenTitle id="settings">Settings</ScreenTitle>
      </header>
      {error && <ErrorBanner message={error} onDismiss={store.dismissError} />}
      <div ref={body} className="settings-body">
        <nav className="settings-tabs" aria-label="Settings">
          {TABS.map(({ id, label, glyph }) => (
            <button
              key={id}
              type="button"
              className="row dim"
              aria-current={id === tab ? "page" : undefined}
              onClick={() => setTab(id)}
            >
              <Glyph name={glyph} />
              {label}
            </button>
          ))}
        </nav>
        {/* Hidden and not removed while another tab is open, so that a half-typed server isn't
            lost. */}
        <Activity mode={tab === "model" ? "visible" : "hidden"}>
          <div className="settings-fields">
            <ModelTab settings={settings} patch={patch} follow={store.follow} />
          </div>
        </Activity>
        {tab !== "model" && (
          <div key={tab} className="settings-fields">
            {tab === "appearance" && <AppearancePanel />}
            {tab === "harness" && <HarnessTab settings={settings} patch={patch} />}
            {tab === "calendar" && <CalendarTab settings={settings} patch={patch} />}
            {tab === "about" && <AboutTab />}
          </div>
        )}
      </div>
      <footer className="settings-foot">
        {store.isSaved && <span role="status">Saved.</span>}
        <Button look="primary" onClick={save}>
          Save
        </Button>
      </footer>
    </div>
  );
}

interface TabProps {
  settings: Settings;
  patch: PatchSettings;
}

function HarnessTab({ settings, patch }: TabProps) {
  // Holds the raw text while the user types, and null when the stored number should be shown.
  // Without it, a field that is emptied to type a new number would jump back to the stored one at
  // once.
  const [steps, setSteps] = useState<string | null>(null);
  // The casts in the two selects switch off the compiler's check, so the `value` of each option
  // must be kept equal to a member of the setting's type by hand.
  return (
    <>
      <p className="panel-lead">
        How the agent loop runs a chat turn — independent of which model answers it.
      </p>
      <TextField
        type="number"
        min={1}
        label="Max steps per chat turn (runaway guard)"
        hint="Hard stop if the model keeps calling tools without producing a final answer."
        value={steps ?? settings.maxSteps}
        onChange={(event) => {
          setSteps(event.target.value);
          const maxSteps = Number(event.target.value);
          // Saves each usable number as it is typed: "12" saves 1 and then 12. An emptied field
          // converts to 0 and is not saved, so with 50 stored, leaving the empty field brings 50
          // back.
          if (Number.isFinite(maxSteps) && maxSteps > 0) patch({ maxSteps });
        }}
        // If the text isn't a number, the stored value is shown again.
        onBlur={() => setSteps(null)}
      />
      <SelectField
        label="Context management"
        value={settings.contextMode}
        onChange={(event) => patch({ contextMode: event.target.value as Settings["contextMode"] })}
      >
        <option value="prioritize-cache">
          Prioritize cache (verbatim until ~90%, then compact deep)
        </option>
        <option value="aggressive-squash">
          Aggressive squash (elide tool output early, small tail)
        </option>
        <option value="off">Off (send whole transcript verbatim)</option>
      </SelectField>
      <div className="field">
        <CheckField
          label="Look up your own data for each message"
          checked={settings.autoContext}
          onChange={(event) => patch({ autoContext: event.target.checked })}
        />
        <p className="field-hint">
          Matches what you type against your saved memories, notes, to-dos, events and lists, and
          attaches anything clearly relevant. The bar is deliberately high, so most messages match
          nothing and are sent exactly as written. Anything attached is shown in the conversation.
        </p>
      </div>
      <SelectField
        label="Web search"
        hint={
          <>
            Powers <code>websearch</code> and <code>webfetch</code>. Pick DuckDuckGo to search and
            read the web with an on-device model or no server configured.
          </>
        }
        value={settings.webSearch.provider}
        onChange={(event) =>
          patch({
            webSearch: { provider: event.target.value as Settings["webSearch"]["provider"] },
          })
        }
      >
        <option value="server">Model server (keys stay server-side)</option>
        <option value="duckduckgo">DuckDuckGo — keyless, no server needed</option>
      </SelectField>
    </>
  );
}

/**
 * A select can hold only strings, so `targetKey` turns a calendar's place into an option id, and
 * `parseTargetKey` turns the picked id back into the stored form. Both must agree on the format,
 * and on "local" for the fixed first option.
 */
function CalendarTab({ settings, patch }: TabProps) {
  // The targets are tied to `mcp-changed`, since the calendars come from those connections. Until
  // the first answer `targets` is empty, and only the fixed option and the saved calendar are
  // listed.
  const { answer: targets } = useHostAnswer(() => assistant.calendarTargets(), ["mcp-changed"]);
  const home = settings.defaultCalendarHome;
  // Flattens the servers into one list of calendars. The primary calendar "Team" of server "work"
  // reads "Team (primary) — work", so equal names on two servers can be told apart.
  const options = (targets ?? []).flatMap(({ serverId, calendars }) =>
    calendars.map(({ id, name, primary }) => ({
      id: targetKey({ kind: "mcp", serverId, calendarId: id }),
      label: `${name}${primary ? " (primary)" : ""} — ${serverId}`,
    })),
  );
  // The calendar's connection may not work at the moment. It stays selected, with a note.
  if (home.kind === "mcp" && !options.some(({ id }) => id === targetKey(home))) {
    // This also happens before the targets have arrived, so the saved choice is visible from the
    // start. The calendar's name isn't known in this case, and its id is shown instead.
    options.push({ id: targetKey(home), label: `${home.calendarId} — ${home.serverId}` });
  }
  return (
    <>
      <p className="panel-lead">
        Where the assistant and calendar UI create new events by default.
      </p>
      <SelectField
        label="Default calendar for new events"
        hint="Creates go here. List/edit/delete still see every connected calendar."
        value={targetKey(home)}
        onChange={(event) => patch({ defaultCalendarHome: parseTargetKey(event.target.value) })}
      >
        <option value="local">Personal (local only)</option>
        <Options of={options} />
      </SelectField>
    </>
  );
}

/**
 * The help section is left out if there is no support address, so that no empty heading remains.
 */
function AboutTab() {
  return (
    <>
      <section className="field">
        <h2 className="field-label">Tips</h2>
        <p className="field-hint">Short clips that show how Velmora works.</p>
        <Button onClick={openTour}>Show tips</Button>
      </section>
      <UpdatePanel />
      {legalUrl("support") && (
        <section className="field">
          <h2 className="field-label">Help</h2>
          <LegalLink page="support">Velmora Support</LegalLink>
        </section>
      )}
    </>
  );
}
