/*
 * Shows the form for a new event or for changing one, and turns what is typed into a payload for
 * `onSubmit`. The first render fixes the starting values, and a draft holds the state typed over
 * them. Checking and saving both go through `payloadOf`, which merges the notes and hands the
 * state to `eventPayload`. `CalendarChoice` and `RepeatFields` hold no state of their own and
 * report changes upwards.
 */
import { useRef, useState } from "react";
import { FormPanel } from "../FormPanel.tsx";
import { addDaysKey } from "../../../shared/day-keys.ts";
import type { Document } from "../../../shared/documents.ts";
import { eventRuleOf, MAX_EVENT_INTERVAL } from "../../../shared/event-rules.ts";
import { EVENT_ENTRIES, EVENT_TYPE, type EventRecur } from "../../../shared/events.ts";
import { mergeKeepingAll } from "../../../shared/text-merge.ts";
import type { DayKey } from "../../../shared/time.ts";
import { useFormDraft } from "../../lib/form-drafts.ts";
import {
  CheckField,
  EveryField,
  SelectField,
  TextField,
  Field,
  textsOf,
} from "../../parts/Field.tsx";
import { parseTargetKey, type CreateTarget, type SidebarCalendar } from "./calendars.ts";
import type { EventSubmit } from "./event-changes.ts";
import {
  eventFormInit,
  eventPayload,
  withAllDay,
  withEndTime,
  withFirstDay,
  withStartTime,
  withTimesOf,
  type EditScope,
  type EventFormState,
  type EventPayload,
} from "./event-form.ts";

const RECUR_OPTIONS: [EventRecur | "", string][] = [
  ["", "Does not repeat"],
  ["daily", "Daily"],
  ["weekly", "Weekly"],
  ["monthly", "Monthly"],
  ["yearly", "Yearly"],
];

export const RECUR_UNIT: Record<EventRecur, string> = {
  daily: "day",
  weekly: "week",
  monthly: "month",
  yearly: "year",
};

/**
 * Only adds an "s", which fits the units above but not irregular words: 1 gives "week", 0 and 2
 * give "weeks".
 */
export function plural(unit: string, count: number): string {
  return count === 1 ? unit : `${unit}s`;
}

/**
 * The draft key that all new events share. Keys of edited events go on with a scope and an id, so
 * they can't equal it.
 */
export const NEW_EVENT = "event";

interface EventFormPanelProps {
  editing: Document | null;
  scope: EditScope;
  createTargets: readonly CreateTarget[];
  readOnlyCalendars: readonly SidebarCalendar[];
  defaultTarget: string;
  defaultDay: DayKey;
  /** The calendar of the event that is edited. */
  calendar: SidebarCalendar | null | undefined;
  onClose: () => void;
  onDelete: () => void;
  /** Rejects if saving fails. */
  onSubmit: (submit: EventSubmit) => Promise<void>;
  onError: (failure: unknown) => void;
}

export function EventFormPanel(props: EventFormPanelProps) {
  const { editing, scope, onClose, onDelete, onSubmit, onError } = props;
  // Worked out once per mount, so these stay the values the form was opened with. A changed
  // `editing` or default reaches them only when the caller mounts the panel anew, for example with
  // another `key`.
  const [opened] = useState(() => eventFormInit(editing, props.defaultTarget, props.defaultDay));
  // The scope is part of the key, so that changes typed for one occurrence don't turn up in the
  // form for the whole series.
  const draft = useFormDraft<EventFormState>(
    editing ? `event ${scope} ${editing.id}` : NEW_EVENT,
    opened,
    editing ? [] : ["startDay", "endDay"],
  );
  const { draft: state, change: setState } = draft;
  // The values before typing: the event's length is known even while the start is empty.
  const entered = useRef(state);
  // Runs when a start field or the end time gets the focus. The updater is used to read the newest
  // state and returns it unchanged. An empty start doesn't replace the remembered one: if
  // "2026-03-02" is remembered and the field has been cleared, focusing it again keeps that day.
  const enter = () =>
    setState((known) => {
      entered.current = {
        ...known,
        startDay: known.startDay || entered.current.startDay,
        startTime: known.startTime || entered.current.startTime,
      };
      return known;
    });
  // One id for as long as the panel is mounted, so that saving again after a failure sends the
  // same id.
  const [newId] = useState(() => crypto.randomUUID());
  const set = (changes: Partial<EventFormState>) => setState((known) => ({ ...known, ...changes }));
  const text = textsOf(state, set);
  /** For a time whose change moves the others along. */
  const setTime = (withTime: typeof withFirstDay, typed: string) =>
    setState((known) => withTime(withTimesOf(known, entered.current), typed));

  // Every type other than `EVENT_TYPE` counts as connected. Its notes are read-only and it gets no
  // repeat fields.
  const isConnected = editing !== null && editing.type !== EVENT_TYPE;
  const canRepeat = !isConnected && !(editing && scope === "occurrence");
  // Stays true while a single occurrence is edited, so the delete label has to ask `isOne` first.
  const isSeries = editing !== null && !isConnected && eventRuleOf(editing.data) !== undefined;
  const isOne = editing !== null && scope === "occurrence";

  const payloadOf = (state: EventFormState) => {
    // Merges the text that typing started from, the typed one and the one the form was opened
    // with. From "Room 4", with "Bring cake" typed below it and "Ann comes later" added above it
    // by others, all three lines come out. Without `baseNotes` the first and last text are the
    // same, so others have added nothing.
    const notes = mergeKeepingAll(state.baseNotes ?? opened.notes, state.notes, opened.notes);
    return eventPayload({ ...state, notes }, editing ? scope : "series");
  };

  const heading = isOne ? "Edit this event" : editing ? "Edit event" : "New event";
  const deleteLabel = isOne ? "Delete this event" : isSeries ? "Delete all events" : "Delete";
  return (
    <FormPanel
      heading={heading}
      isNew={!editing}
      canSave={state.title.trim() !== ""}
      draft={draft}
      times={["startDay", "startTime", "endDay", "endTime", "until"]}
      problemOf={(state) => {
        // An object means that the state can be saved. Anything else is the problem, and a missing
        // message becomes an empty text, which still differs from the `undefined` for no problem.
        const payload = payloadOf(state);
        return typeof payload === "object" ? undefined : (payload ?? "");
      }}
      save={(state) => {
        // The cast relies on `problemOf` having found no problem in this state.
        const payload = payloadOf(state) as EventPayload;
        return onSubmit({ target: state.target, payload, editing, scope, newId });
      }}
      onDelete={editing ? { label: deleteLabel, run: onDelete } : undefined}
      onClose={onClose}
      onError={onError}
    >
      <TextField label="Title" placeholder="e.g. Team sync" {...text("title")} />
      <CalendarChoice
        {...props}
        target={state.target}
        onTarget={(target) => {
          set({ target });
          // Each pick sets the default at once, whether or not the event is saved later. The
          // setting holds the parsed home: "s1::c2" becomes server "s1" and calendar "c2".
          const defaultCalendarHome = parseTargetKey(target);
          // The event is saved, and its calendar is only suggested for the next one.
          assistant.settingsUpdate({ defaultCalendarHome }).catch(() => {});
        }}
      />
      <CheckField
        label="All day"
        role="switch"
        checked={state.allDay}
        onChange={(event) => setState((known) => withAllDay(known, event.target.checked))}
      />
      <div className="form-pair">
        <TextField
          type="date"
          label="Start date"
          value={state.startDay}
          onFocus={enter}
          onChange={(event) => setTime(withFirstDay, event.target.value)}
        />
        <TextField
          type="date"
          label="End date"
          value={state.endDay}
          onChange={(event) => set({ endDay: event.target.value, isEndDayTyped: true })}
        />
        {!state.allDay && (
          <div className="field form-times">
            <span className="field-label">Time</span>
            <input
              className="input"
              type="time"
              aria-label="Start time"
              value={state.startTime}
              onFocus={enter}
              onChange={(event) => setTime(withStartTime, event.target.value)}
            />
            <input
              className="input"
              type="time"
              aria-label="End time"
              value={state.endTime}
              onFocus={enter}
              onChange={(event) => setTime(withEndTime, event.target.value)}
            />
          </div>
        )}
      </div>
      {isSeries && !isOne && (
        <p className="field-hint">
          These are the times of the first event. With a later date the series changes from there
          on, and the events before it stay.
        </p>
      )}
      {canRepeat && <RepeatFields state={state} set={set} />}
      {EVENT_ENTRIES.map(({ field, label }) => (
        <TextField
          key={field}
          label={label}
          placeholder={`Add ${label.toLowerCase()}`}
          {...text(field)}
        />
      ))}
      <Field label="Notes" hint={isConnected && "Notes can't be changed on this calendar."}>
        {(control) => (
          <textarea
            className="input"
            rows={4}
            {...control}
            placeholder="Add notes"
            readOnly={isConnected}
            value={state.notes}
            onChange={({ target: { value: notes } }) => {
              // The base is set at the first change and then kept, even when the draft comes back
              // over newer notes. With the newer notes as base, a line added by others would look
              // like one the user has deleted. Typing back to the opened text drops the base, as
              // nothing is left to merge.
              const baseNotes = state.baseNotes ?? opened.notes;
              set({ notes, baseNotes: notes === opened.notes ? undefined : baseNotes });
            }}
          />
        )}
      </Field>
    </FormPanel>
  );
}

/**
 * An existing event shows its calendar as fixed text, with a general name and the accent colour if
 * `calendar` is missing. A new one gets a button per target, and a `target` that matches no key
 * leaves them all unchosen. Read-only calendars are spans, so they can't be picked.
 */
function CalendarChoice({
  editing,
  calendar,
  createTargets,
  readOnlyCalendars,
  target,
  onTarget,
}: EventFormPanelProps & { target: string; onTarget: (key: string) => void }) {
  return (
    <div className="field" role="radiogroup" aria-label="Calendar">
      <span className="field-label">Calendar</span>
      <div className="calendar-choices">
        {editing ? (
          <span className="row calendar-choice chosen">
            <i style={{ background: calendar?.color ?? "var(--accent)" }} />
            {calendar?.name ?? "Calendar"}
          </span>
        ) : (
          <>
            {createTargets.map(({ key, name, color }) => (
              <button
                key={key}
                type="button"
                role="radio"
                aria-checked={key === target}
                className={key === target ? "row calendar-choice chosen" : "row calendar-choice"}
                onClick={() => onTarget(key)}
              >
                <i style={{ background: color }} />
                {name}
              </button>
            ))}
            {readOnlyCalendars.map(({ key, name, color, isElsewhere }) => (
              <span key={key} className="row calendar-choice read-only">
                <i style={{ background: color }} />
                {name}
                <small>{isElsewhere ? "connect it here first" : "read-only"}</small>
              </span>
            ))}
          </>
        )}
      </div>
    </div>
  );
}

interface RepeatFieldsProps {
  state: EventFormState;
  set: (changes: Partial<EventFormState>) => void;
}

function RepeatFields({ state, set }: RepeatFieldsProps) {
  // `every` is text and may be empty while typing. Only "1" gets the singular: "" and "2" both
  // show "weeks".
  const { recur, every, hasEnd, startDay } = state;
  const text = textsOf(state, set);
  return (
    <>
      <SelectField
        label="Repeat"
        value={recur}
        onChange={(event) => set({ recur: event.target.value as EventRecur | "" })}
      >
        {RECUR_OPTIONS.map(([value, label]) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </SelectField>
      {recur && (
        <div className="form-pair">
          <EveryField
            max={MAX_EVENT_INTERVAL}
            unit={plural(RECUR_UNIT[recur], every === "1" ? 1 : 2)}
            {...text("every")}
          />
          <SelectField
            label="Ends"
            value={hasEnd ? "on" : "never"}
            onChange={(event) => {
              const ends = event.target.value === "on";
              // Choosing an end suggests a last day 90 days after the start: 2026-03-02 gives
              // 2026-05-31. Going back to "Never" clears it, so that no hidden date stays in the
              // state.
              set({ hasEnd: ends, until: ends ? addDaysKey(startDay, 90) : "" });
            }}
          >
            <option value="never">Never</option>
            <option value="on">On date</option>
          </SelectField>
          {hasEnd && <TextField type="date" label="Last day" {...text("until")} />}
        </div>
      )}
    </>
  );
}
