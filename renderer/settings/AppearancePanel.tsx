/*
 * Shows the settings for the look of the app and applies each choice as soon as it is made. Skin,
 * card opacity and text size are read and applied directly in the page, while the choice of light
 * or dark is fetched from the host and sent to it, so it is unknown at first and can fail. The
 * state here holds copies that make the controls redraw. The text size is also followed through a
 * window event, as it can change outside this panel.
 */
import { useEffect, useState } from "react";
import { APPEARANCES, type Appearance } from "../../shared/app.ts";
import {
  applyCardOpacity,
  applyTextSize,
  applyTheme,
  CARD_OPACITY_STEP,
  getCardOpacity,
  getTextSize,
  getTheme,
  TEXT_SIZES,
  THEMES,
  type Theme,
} from "../lib/appearance.ts";
import { errorText } from "../lib/error-text.ts";
import { IS_MAC } from "../lib/shortcuts.ts";
import { Field } from "../parts/Field.tsx";
import { ErrorBanner } from "../parts/Notice.tsx";
import { Segments } from "../parts/Segments.tsx";

/**
 * The type requires a label for each appearance, so adding one without a label doesn't compile.
 */
const APPEARANCE_LABEL: Record<Appearance, string> = {
  system: "System",
  light: "Light",
  dark: "Dark",
};

/** These settings belong to this device and not to the workspace. */
export function AppearancePanel() {
  // The getters are passed without calling them, so React reads each value once, when the panel
  // appears.
  const [theme, setTheme] = useState(getTheme);
  // From 0 to 1 and shown in percent: 0.85 reads 85%. The state takes what `applyCardOpacity`
  // returns and not the raw position of the slider.
  const [opacity, setOpacity] = useState(getCardOpacity);
  const [textSize, setTextSize] = useState(getTextSize);
  // Null until the host has answered.
  const [appearance, setAppearance] = useState<Appearance | null>(null);
  const [error, setError] = useState<string | null>(null);

  useEffect(() => {
    assistant.appearanceGet().then(setAppearance, (failure) => setError(errorText(failure)));
  }, []);
  // Reads the size again on each event, so the selected segment also follows a change made from
  // the menu.
  useEffect(() => {
    const follow = () => setTextSize(getTextSize());
    window.addEventListener("textsizechange", follow);
    return () => window.removeEventListener("textsizechange", follow);
  }, []);

  // Selects the choice without waiting for the host and clears an older error. A failure comes
  // later and appears below the control.
  const pickAppearance = (next: Appearance) => {
    setAppearance(next);
    setError(null);
    assistant.appearanceSet(next).catch((failure) => setError(errorText(failure)));
  };
  return (
    <>
      <p className="panel-lead">
        How the app looks on this device. Changes apply instantly and are remembered here.
      </p>
      <div className="field">
        <h2 className="field-label">Skin</h2>
        <div className="skins">
          {THEMES.map((skin) => (
            <ThemeCard
              key={skin.id}
              theme={skin}
              selected={skin.id === theme}
              onPick={() => {
                // The first call changes the page, the second only this panel: it moves the check
                // mark and shows the opacity slider, which exists just for the "paper" skin.
                applyTheme(skin.id);
                setTheme(skin.id);
              }}
            />
          ))}
        </div>
      </div>
      <div className="field">
        <h2 className="field-label">Appearance</h2>
        <Segments
          label="Appearance"
          value={appearance}
          options={APPEARANCES.map((value) => ({ value, label: APPEARANCE_LABEL[value] }))}
          onChange={pickAppearance}
        />
        <p className="field-hint">
          Velmora has a light side and a dark side; System follows this computer. Lumeria and
          Nocturne are dark either way.
        </p>
        {error && <ErrorBanner message={error} />}
      </div>
      {theme === "paper" && (
        <Field
          label="Card opacity"
          hint="How much of the page shows through cards, panels, the assistant's replies and the Home cards."
        >
          {(control) => (
            <div className="slider">
              <input
                {...control}
                type="range"
                min={0}
                max={1}
                step={CARD_OPACITY_STEP}
                value={opacity}
                onChange={(event) => setOpacity(applyCardOpacity(event.target.valueAsNumber))}
              />
              <output>{Math.round(opacity * 100)}%</output>
            </div>
          )}
        </Field>
      )}
      <div className="field">
        <h2 className="field-label">Text size</h2>
        <Segments
          label="Text size"
          value={textSize}
          options={TEXT_SIZES.map(({ id, label }) => ({ value: id, label }))}
          onChange={(id) => setTextSize(applyTextSize(id))}
        />
        <p className="field-hint">
          The whole window, on this device.
          {IS_MAC && " View → Bigger Text (⌘+) and Smaller Text (⌘−) step through the same sizes."}
        </p>
      </div>
    </>
  );
}

interface ThemeCardProps {
  theme: Theme;
  selected: boolean;
  onPick: () => void;
}

/**
 * Draws a small picture of a skin from its own colours. They are set inline, so each card shows
 * its skin while another one is active. The picture is hidden from screen readers, which get the
 * label, the tagline and the pressed state.
 */
function ThemeCard({ theme, selected, onPick }: ThemeCardProps) {
  const { bg, panel, accent, text } = theme.preview;
  return (
    <button type="button" className="skin" aria-pressed={selected} onClick={onPick}>
      <span className="skin-preview" style={{ background: bg }} aria-hidden="true">
        <i className="skin-bar" style={{ background: panel }}>
          <i style={{ background: accent }} />
        </i>
        <i style={{ background: text }} />
        <i style={{ background: text, width: "55%" }} />
        <i style={{ background: panel, width: "75%" }} />
      </span>
      <b>
        {theme.label}
        {selected && " ✓"}
      </b>
      <small>{theme.tagline}</small>
    </button>
  );
}
