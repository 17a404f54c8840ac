/*
 * Provides the number field, the weekday buttons and the repeat text that the form and the large
 * views are built from. The values come in as props and nothing is stored here, so a change shows
 * only after the parent has passed the new value back.
 */
import { useId, type MouseEvent } from "react";
import { clamp, DAY_LABELS, DAY_TITLES, formatAlarmDays } from "./clock-text.ts";

interface WheelInputProps {
  label: string;
  autoFocus?: boolean;
  value: number;
  min: number;
  max: number;
  onChange: (value: number) => void;
}

export function WheelInput({ label, autoFocus, value, min, max, onChange }: WheelInputProps) {
  const id = useId();
  // Selects the number, so that typing replaces it. Otherwise a 6 typed after the 7 would make 76.
  // The browser would only place the cursor, and somebody may type before that could be corrected.
  const press = (event: MouseEvent<HTMLInputElement>) => {
    const { currentTarget: field } = event;
    // In a focused field, a click places the cursor as usual, so that single digits can be
    // corrected. A 0 is selected again at each click, as there is nothing in it to correct.
    if (document.activeElement === field && value !== 0) return;
    // This also keeps the browser from focusing the field, so the next line has to do it.
    event.preventDefault();
    field.focus();
    field.select();
  };
  const edit = (text: string) => {
    // Letters, signs and spaces are dropped. An emptied field counts as 0, and 75 in a field that
    // ends at 59 becomes 59.
    const digits = text.replace(/\D/g, "");
    const typed = value === 0 && digits.length > 1 ? digits.replace(/^0/, "") : digits;
    // A 0 is allowed while typing. Otherwise the 0 of "05" could become 1 before the 5 is typed.
    onChange(Number(typed) === 0 ? 0 : clamp(Number(typed), min, max));
  };
  return (
    <div className="wheel">
      <label htmlFor={id}>{label}</label>
      <input
        id={id}
        autoFocus={autoFocus}
        type="text"
        inputMode="numeric"
        pattern="[0-9]*"
        autoComplete="off"
        value={String(value)}
        onFocus={({ currentTarget }) => currentTarget.select()}
        onMouseDown={press}
        onChange={(event) => edit(event.target.value)}
      />
    </div>
  );
}

interface DayPickerProps {
  days: readonly number[];
  onChange: (days: number[]) => void;
}

export function DayPicker({ days, onChange }: DayPickerProps) {
  const toggle = (day: number) => {
    // Works on a copy, because the list may be a shared constant.
    const next = new Set(days);
    // Deleting returns false if the day wasn't in the set, and then it is added. A set keeps the
    // order of insertion, hence the sorting: a click on 3 turns 1 and 5 into 1, 3, 5.
    if (!next.delete(day)) next.add(day);
    onChange([...next].sort((a, b) => a - b));
  };
  return (
    <div className="day-picker" role="group" aria-label="Repeat on days">
      {DAY_LABELS.map((label, day) => (
        <button
          key={label}
          type="button"
          title={DAY_TITLES[day]}
          aria-pressed={days.includes(day)}
          onClick={() => toggle(day)}
        >
          {label}
        </button>
      ))}
    </div>
  );
}

/**
 * An empty list means a single alarm. Otherwise the text is put in lower case to fit the sentence,
 * as in "Repeats weekdays" or "Repeats mo we".
 */
export function RepeatSummary({ days }: { days: readonly number[] }) {
  return (
    <p className="ring-hint">
      {days.length === 0 ? (
        <>
          Fires <b>once</b> (next occurrence)
        </>
      ) : (
        <>
          Repeats <b>{formatAlarmDays(days).toLowerCase()}</b>
        </>
      )}
    </p>
  );
}
