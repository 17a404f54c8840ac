/*
 * Renders the form that creates a timer or an alarm, or edits an alarm. It holds no state of its
 * own: what it shows is derived from the composer it is given, and an edit goes out through
 * onChange as a whole new composer, which the parent has to pass back in. Simple fields are
 * patched directly, while the hour, the clock format, the presets and clearing go through the
 * helpers of composer.ts, which keep the hour in step with the mode and the clock. A change of
 * mode and the submit have callbacks of their own.
 */
import type { ReactNode } from "react";
import { Button } from "../../parts/Button.tsx";
import { CheckField } from "../../parts/Field.tsx";
import { Segments } from "../../parts/Segments.tsx";
import { ClockFormat } from "./ClockFormat.tsx";
import { EVERYDAY, formatAlarmTime, formatHMS, WEEKDAY_NUMBERS, WEEKEND } from "./clock-text.ts";
import {
  alarmTime,
  cleared,
  PRESETS,
  timerLengthMs,
  withClockFormat,
  withPreset,
  withTypedHour,
  type Composer,
  type Mode,
} from "./composer.ts";
import { DayPicker, RepeatSummary, WheelInput } from "./ringing-inputs.tsx";

const MODES = [
  { value: "timer", label: "Timer" },
  { value: "alarm", label: "Alarm" },
] as const;
const HALVES = [
  { value: "AM", label: "AM" },
  { value: "PM", label: "PM" },
] as const;
/**
 * An empty list of days means that the alarm doesn't repeat. These arrays are shared constants
 * that go into the composer uncopied, so whoever receives them must copy them before changing
 * them, as DayPicker does.
 */
const DAY_SETS = [
  { label: "Weekdays", days: WEEKDAY_NUMBERS },
  { label: "Weekend", days: WEEKEND },
  { label: "Every day", days: EVERYDAY },
  { label: "Once", days: [] },
];

interface RingComposerProps {
  composer: Composer;
  onChange: (composer: Composer) => void;
  /**
   * Passes just the new mode, so the caller has to build the composer that goes with it.
   */
  onMode: (mode: Mode) => void;
  onSubmit: () => void;
  /**
   * Placed in front of the Clear button as it is. The form knows nothing about its content.
   */
  sound: ReactNode;
}

/**
 * While an alarm is being edited, the check box for silent isn't rendered, so that value can't be
 * changed here.
 */
export function RingComposer({ composer, onChange, onMode, onSubmit, sound }: RingComposerProps) {
  const { mode, hour, minute, second, ampm, label, silent, days, use24h } = composer;
  const isAlarm = mode === "alarm";
  // The id counts only in alarm mode, so a timer is a new one whatever the id says.
  const isEditing = isAlarm && composer.editingAlarmId !== null;
  // The patch is laid over the composer of this render. Two calls in one handler would both start
  // from the same old values, so fields that belong together should go into one patch.
  const change = (patch: Partial<Composer>) => onChange({ ...composer, ...patch });

  // The 12-hour clock accepts up to 23 instead of 12, because withTypedHour turns a typed 18 into
  // 6 PM. With a maximum of 12, the field would cut the 18 down before it got there.
  const hours = !isAlarm ? [0, 99] : use24h ? [0, 23] : [1, 23];
  // The hour is in 24-hour form here, whatever the form shows: 6 with PM gives 18. Only the
  // alarm's hint uses it, as a timer shows its length.
  const time = alarmTime(composer);
  return (
    <form
      className="ring-composer"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load the page anew.
        event.preventDefault();
        onSubmit();
      }}
    >
      <div className="ring-mode">
        <Segments label="Kind" value={mode} options={MODES} onChange={onMode} />
      </div>
      <header className="hero-head">
        <h2>{!isAlarm ? "New timer" : isEditing ? "Edit alarm" : "New alarm"}</h2>
        {isAlarm && (
          <ClockFormat
            use24h={use24h}
            onChange={(format) => onChange(withClockFormat(composer, format))}
          />
        )}
      </header>
      <div className="wheels">
        <WheelInput
          label="Hour"
          autoFocus={isEditing}
          value={hour}
          min={hours[0]!}
          max={hours[1]!}
          onChange={(value) => onChange(withTypedHour(composer, value))}
        />
        <span>:</span>
        <WheelInput
          label="Min"
          value={minute}
          min={0}
          max={59}
          onChange={(value) => change({ minute: value })}
        />
        <span>:</span>
        <WheelInput
          label="Sec"
          value={second}
          min={0}
          max={59}
          onChange={(value) => change({ second: value })}
        />
        {isAlarm && !use24h && (
          <Segments
            label="AM or PM"
            value={ampm}
            options={HALVES}
            onChange={(half) => change({ ampm: half })}
          />
        )}
      </div>
      <p className="ring-hint">
        {isAlarm ? "Fires at " : "Duration "}
        <b>
          {isAlarm
            ? formatAlarmTime(time.hour, time.minute, time.second, use24h)
            : formatHMS(timerLengthMs(composer))}
        </b>
      </p>
      <input
        className="input"
        value={label}
        placeholder={isAlarm ? "Alarm name" : "Label (optional)"}
        aria-label={isAlarm ? "Alarm name" : "Label (optional)"}
        onChange={(event) => change({ label: event.target.value })}
      />
      {isAlarm && (
        <div className="stack">
          <DayPicker days={days} onChange={(next) => change({ days: next })} />
          <div className="buttons ring-presets">
            {DAY_SETS.map((set) => (
              <Button key={set.label} small look="quiet" onClick={() => change({ days: set.days })}>
                {set.label}
              </Button>
            ))}
          </div>
          <RepeatSummary days={days} />
        </div>
      )}
      {!isEditing && (
        <CheckField
          label={silent ? "Silent — a notification, no sound" : "Silent — off, it rings for you"}
          checked={silent}
          onChange={(event) => change({ silent: event.target.checked })}
        />
      )}
      <div className="buttons ring-submit">
        {sound}
        <Button look="quiet" onClick={() => onChange(cleared(composer))}>
          Clear
        </Button>
        <Button
          look="primary"
          type="submit"
          // A double click must create only one.
          onClick={(event) => event.detail > 1 && event.preventDefault()}
        >
          {!isAlarm ? "Start timer" : isEditing ? "Save alarm" : "Set alarm"}
        </Button>
      </div>
      <h3 className="group-title">{isAlarm ? "Time presets" : "Duration presets"}</h3>
      <div className="buttons ring-presets">
        {PRESETS[mode].map((preset) => (
          <Button key={preset.label} small onClick={() => onChange(withPreset(composer, preset))}>
            {use24h ? (preset.label24 ?? preset.label) : preset.label}
          </Button>
        ))}
      </div>
    </form>
  );
}
