/*
 * Shows events as a month, a week or an agenda, and opens the popover and the form for them. The
 * documents lose their duplicates, then the entries of hidden calendars, and are expanded around
 * the month in view; the three views get the same result. Choosing an entry opens the popover,
 * from which it can be edited, deleted or confirmed. Editing first reads the whole event and then
 * opens the form. Failures of these changes end up in one error line above the calendar.
 */
import { useMemo, useRef, useState } from "react";
import { addDaysKey, dayParts, fromKey, monthDayKey } from "../../../shared/day-keys.ts";
import { canWriteCalendarEvent } from "../../../shared/calendar-identity.ts";
import type { Document } from "../../../shared/documents.ts";
import { bareAllDayEvent, isEventOccurrence, masterEventId } from "../../../shared/event-rules.ts";
import { CALENDAR_TYPE, EVENT_TYPE } from "../../../shared/events.ts";
import { textOf } from "../../../shared/json.ts";
import { localDateKey, type DayKey } from "../../../shared/time.ts";
import { errorText } from "../../lib/error-text.ts";
import { useHasDraft } from "../../lib/form-drafts.ts";
import { keptWithList } from "../../lib/kept-work.ts";
import { useLatestOnly } from "../../lib/latest-only.ts";
import { tagColor } from "../../lib/tags.ts";
import { useMinuteTick } from "../../lib/time-labels.ts";
import { useDocHeads } from "../../lib/use-docs.ts";
import { Button, IconButton } from "../../parts/Button.tsx";
import { ScreenTitle, Sign } from "../../parts/Glyph.tsx";
import { Loading } from "../../parts/Loading.tsx";
import { ErrorLine } from "../../parts/Notice.tsx";
import { Segments } from "../../parts/Segments.tsx";
import { withoutDuplicates, useCalendarTargets } from "../calendar-targets.ts";
import { keepToFirstButton } from "../double-click.ts";
import {
  calendarsFrom,
  calKey,
  createTargets,
  defaultTarget,
  type SidebarCalendar,
} from "./calendars.ts";
import { deleteEvent, submitEvent, toggleConfirmed, wholeEvent } from "./event-changes.ts";
import type { EditScope } from "./event-form.ts";
import { EventFormPanel, NEW_EVENT } from "./EventFormPanel.tsx";
import { EventPopover } from "./EventPopover.tsx";
import { eventDayKeys, expandAround, weekDays } from "./layout.ts";
import { AgendaList, MonthGrid, WeekGrid } from "./views.tsx";
import { UndoMessage } from "../../parts/UndoMessage.tsx";
import "./calendar.css";

const TYPES = [EVENT_TYPE, CALENDAR_TYPE];

const MODES = [
  { value: "month", label: "Month" },
  { value: "week", label: "Week" },
  { value: "agenda", label: "Agenda" },
] as const;

/**
 * Follows from `MODES`. A mode added there without its own branch would be drawn and titled like
 * the agenda.
 */
type Mode = (typeof MODES)[number]["value"];

interface OpenForm {
  /** Each opened form gets a new key, so it is a new one even while the last one slides out. */
  key: string;
  /**
   * Null for a new event.
   */
  editing: Document | null;
  scope: EditScope;
}

/**
 * Shared as the first state, so it must not be changed in place; `CalendarList` makes a new set
 * for each change.
 */
const NONE_HIDDEN: ReadonlySet<string> = new Set();

/**
 * `month` is the beginning of a day key: "2026-12" is expanded around "2026-12-01". Hidden
 * calendars are left out before the expansion, so their series cost no work there.
 */
const entriesAround = keptWithList(
  (once: readonly Document[], hidden: ReadonlySet<string>, month: string) => {
    const shown = hidden.size ? once.filter((entry) => !hidden.has(calKey(entry))) : once;
    return expandAround(shown, fromKey(`${month}-01`));
  },
);

export function CalendarView({ startsNew = false }: { startsNew?: boolean }) {
  const { docs, loaded, error: readError } = useDocHeads(TYPES);
  const calendarTargets = useCalendarTargets({ onDocChange: true });
  const { targets, defaultHome, elsewhere } = calendarTargets;
  const [mode, setMode] = useState<Mode>("month");
  // Worked out at each draw, so a calendar left open moves on to the new day after midnight.
  const today = localDateKey(useMinuteTick());
  /** Null until the user goes to another page. Until then the calendar follows the present day. */
  const [chosenDay, setCursor] = useState<DayKey | null>(null);
  const cursor = chosenDay ?? today;
  const [hidden, setHidden] = useState(NONE_HIDDEN);
  const [selectedDay, setSelectedDay] = useState<DayKey | null>(null);
  const [popover, setPopover] = useState<{ entry: Document; at: MouseEventPlace } | null>(null);
  // Read at the first draw only. A later change of `startsNew` opens no form.
  const [form, setForm] = useState<OpenForm | null>(() =>
    startsNew ? { editing: null, scope: "series", key: crypto.randomUUID() } : null,
  );
  const hasDraft = useHasDraft(NEW_EVENT);
  // Keeps a slow reading of one event from opening its form after the user has asked for something
  // else.
  const opening = useLatestOnly();
  const [error, setError] = useState<string | null>(null);
  const fail = (failure: unknown) => setError(errorText(failure));

  const calendars = useMemo(
    () => calendarsFrom(docs, targets, elsewhere),
    [docs, targets, elsewhere],
  );
  const calendarOf = (entry: Document) => calendars.find(({ key }) => key === calKey(entry));
  // An entry whose calendar isn't in the list still gets a colour, derived from its calendar's
  // key.
  const colorFor = (entry: Document) => calendarOf(entry)?.color ?? tagColor(calKey(entry));
  const { year, month } = dayParts(cursor);
  // The agenda begins with today, even if the user has gone to another month before. `cursor`
  // keeps that place for the other two views.
  const shownDay = mode === "agenda" ? today : cursor;
  const entries = entriesAround(
    withoutDuplicates(docs as Document[], calendarTargets),
    hidden,
    shownDay.slice(0, 7),
  );

  // An occurrence of a series has an id of its own, so the series is looked up by the id derived
  // from it. If the series isn't among the documents, the occurrence itself is returned.
  const masterOf = (entry: Document): Document => {
    if (!isEventOccurrence(entry.id)) return entry;
    const id = masterEventId(entry.id);
    return (docs as Document[]).find((doc) => doc.id === id) ?? entry;
  };
  // The same calendar may be connected twice, and only one connection may allow writing.
  const canEdit = ({ type, data }: Document) =>
    type === EVENT_TYPE || canWriteCalendarEvent(targets, data);

  // For the cursor "2026-12-31", the month view accepts each day that begins with "2026-12".
  // Without a day the answer is no, except in the agenda, which accepts everything.
  const isInSight = (day: DayKey | null) =>
    mode === "agenda" ||
    (mode === "week" ? weekDays(cursor).includes(day ?? "") : day?.startsWith(cursor.slice(0, 7)));
  // The day for a new event if neither the selected day nor today is in sight.
  const firstDay = mode === "week" ? weekDays(cursor)[0]! : monthDayKey(year, month - 1, 1);
  const body = useRef<HTMLDivElement>(null);
  const showToday = () => {
    setCursor(null);
    // The page with today may not be drawn yet, so the search for it waits for the next frame.
    requestAnimationFrame(() => {
      const shown = body.current?.querySelector("[data-today]");
      if (shown) shown.scrollIntoView({ block: "nearest" });
      // If there is nothing today, the agenda begins with a later day.
      else body.current?.querySelector(".agenda-days")?.scrollTo(0, 0);
    });
  };

  const openForm = (next: Omit<OpenForm, "key">) => {
    // An event that is still being read must not replace the form that opens now.
    opening.drop();
    setForm({ ...next, key: crypto.randomUUID() });
  };
  // Only the scope "occurrence" edits the single entry; otherwise the series is edited. In both
  // cases the body comes from the stored event, read by the id of the series, and the other fields
  // come from the entry in the list.
  const edit = async (entry: Document, scope: EditScope) => {
    const target = scope === "occurrence" ? entry : masterOf(entry);
    const isLatest = opening.begin();
    try {
      const whole = await wholeEvent(masterEventId(target.id));
      // The user may have begun a new event in the meantime.
      if (!isLatest()) return;
      // Nothing opens in this case, and the popover is already closed, so the message is the only
      // answer to the click.
      if (!whole) return setError("This event is no longer there: somebody has deleted it.");
      openForm({ editing: { ...target, body: whole.body }, scope });
    } catch (failure) {
      fail(failure);
    }
  };
  const remove = (entry: Document, scope: EditScope) => {
    deleteEvent(entry, scope).catch(fail);
  };
  // Goes by seven days or to the first of the neighbouring month. Keeping the day instead would be
  // a problem on the 31st, as the next month may lack it. In December, a step forward passes 12 as
  // the month and relies on `monthDayKey` to reach January.
  const step = (by: -1 | 1) =>
    setCursor(mode === "week" ? addDaysKey(cursor, 7 * by) : monthDayKey(year, month - 1 + by, 1));

  // Compares with the month still in view: with December 17 selected in December, the week of the
  // 17th opens, while a selection left from November is ignored.
  const show = (next: Mode) => {
    // When the user goes from the month to the week, it is the week of the selected day.
    if (mode === "month" && selectedDay?.startsWith(cursor.slice(0, 7))) setCursor(selectedDay);
    setMode(next);
  };

  const shared = {
    entries,
    colorFor,
    selectedDay,
    onSelectDay: setSelectedDay,
    // Keeps just the two coordinates, because the popover outlives the click.
    onOpen: (entry: Document, { clientX, clientY }: MouseEventPlace) =>
      setPopover({ entry, at: { clientX, clientY } }),
  };
  // The entry is looked up again at each draw, so an open popover shows changes to its document.
  // Occurrences that exist only through the expansion aren't found and stay as they were when
  // clicked.
  const opened = popover && {
    ...popover,
    entry: bareAllDayEvent(
      (docs as Document[]).find(({ id }) => id === popover.entry.id) ?? popover.entry,
    ),
  };
  // A click that reaches the outermost element clears the selected day. The header stops its
  // clicks, or "+ New event" would lose the day that the form is to begin with.
  return (
    <div
      className="calendar"
      onClickCapture={keepToFirstButton}
      onClick={() => setSelectedDay(null)}
    >
      <UndoMessage
        of={["event"]}
        shows={(event) =>
          entriesAround([event], hidden, shownDay.slice(0, 7)).some((entry) =>
            eventDayKeys(entry).some(isInSight),
          )
        }
      />
      <div className="planning-main">
        <header className="buttons planning-bar" onClick={(event) => event.stopPropagation()}>
          <ScreenTitle id="events">Calendar</ScreenTitle>
          <Segments label="View" value={mode} options={MODES} onChange={show} />
          <div className="calendar-title">
            {mode !== "agenda" && (
              <IconButton label="Previous" onClick={() => step(-1)}>
                <Sign text="‹" />
              </IconButton>
            )}
            <h2>{titleOf(mode, shownDay)}</h2>
            {mode !== "agenda" && (
              <IconButton label="Next" onClick={() => step(1)}>
                <Sign text="›" />
              </IconButton>
            )}
          </div>
          <Button className="calendar-today" onClick={showToday}>
            Today
          </Button>
          <Button look="primary" onClick={() => openForm({ editing: null, scope: "series" })}>
            {!form && hasDraft ? "Continue new event" : "+ New event"}
          </Button>
        </header>
        <ErrorLine message={error} onHide={() => setError(null)} />
        {readError && <p className="field-hint">{readError}</p>}
        <div className="calendar-room">
          <CalendarList calendars={calendars} hidden={hidden} onHidden={setHidden} />
          <div ref={body} className="calendar-body">
            {!loaded ? (
              <Loading />
            ) : mode === "month" ? (
              <MonthGrid {...shared} year={year} month={month - 1} />
            ) : mode === "week" ? (
              <WeekGrid {...shared} day={cursor} />
            ) : (
              <AgendaList {...shared} />
            )}
          </div>
        </div>
      </div>
      {opened && (
        <EventPopover
          key={opened.entry.id}
          doc={opened.entry}
          at={opened.at}
          color={colorFor(opened.entry)}
          editable={canEdit(opened.entry)}
          isElsewhere={elsewhere.includes(textOf(opened.entry.data.sourceKey))}
          onEdit={(scope) => {
            // `opened` belongs to this draw, so the entry can still be used after the popover's
            // state is cleared.
            setPopover(null);
            void edit(opened.entry, scope);
          }}
          onDelete={(scope) => {
            setPopover(null);
            remove(opened.entry, scope);
          }}
          onConfirm={() => {
            setPopover(null);
            toggleConfirmed(opened.entry).catch(fail);
          }}
          onClose={() => setPopover(null)}
        />
      )}
      {form && (
        <EventFormPanel
          key={form.key}
          editing={form.editing}
          scope={form.scope}
          createTargets={createTargets(targets)}
          readOnlyCalendars={calendars.filter(({ editable }) => !editable)}
          defaultTarget={defaultTarget(defaultHome, targets)}
          defaultDay={[selectedDay, today].find((day) => day && isInSight(day)) ?? firstDay}
          calendar={form.editing && calendarOf(form.editing)}
          onClose={() => setForm(null)}
          onDelete={() => form.editing && remove(form.editing, form.scope)}
          onSubmit={async (submit) => {
            // A failure is passed on to the form by this promise, and the old error stays until an
            // event was really saved.
            await submitEvent(submit);
            setError(null);
          }}
          onError={fail}
        />
      )}
    </div>
  );
}

/**
 * A mouse event fits this too, so views can pass theirs as it is.
 */
interface MouseEventPlace {
  clientX: number;
  clientY: number;
}

interface CalendarListProps {
  calendars: readonly SidebarCalendar[];
  /**
   * Holds the keys of hidden calendars, not of shown ones, so a newly connected calendar is
   * visible at first.
   */
  hidden: ReadonlySet<string>;
  onHidden: (hidden: ReadonlySet<string>) => void;
}

function CalendarList({ calendars, hidden, onHidden }: CalendarListProps) {
  return (
    <aside className="planning-side calendar-list" aria-label="Calendars">
      <h2 className="group-title">Calendars</h2>
      {calendars.map(({ key, name, color, editable }) => {
        const isShown = !hidden.has(key);
        return (
          <button
            key={key}
            type="button"
            className="row"
            aria-pressed={isShown}
            title={`${isShown ? "Hide" : "Show"} ${name}`}
            onClick={(event) => {
              // Otherwise the click would also clear the selected day.
              event.stopPropagation();
              // The key is taken out first and added again only when hiding. The result is a new
              // set, since React would ignore the same one changed in place.
              const rest = [...hidden].filter((other) => other !== key);
              onHidden(new Set(isShown ? [...rest, key] : rest));
            }}
          >
            <i style={{ color }}>{isShown && "✓"}</i>
            <span className="ellipsis">{name}</span>
            <small>{editable ? "edit" : "synced"}</small>
          </button>
        );
      })}
    </aside>
  );
}

/** The calendar that the grid uses. The user's own calendar may have other months. */
const GRID = { calendar: "gregory" } as const;

/**
 * The month's title uses the calendar of the grid, so that both name the same month. The agenda's
 * title is a single day and follows the user's own settings.
 */
function titleOf(mode: Mode, day: DayKey): string {
  if (mode === "week") return weekTitle(day);
  const options: Intl.DateTimeFormatOptions =
    mode === "month"
      ? { ...GRID, month: "long", year: "numeric" }
      : { weekday: "long", month: "long", day: "numeric" };
  return fromKey(day).toLocaleDateString(undefined, options);
}

/**
 * The month is named twice only if the week crosses into another one. In American English,
 * December 7 to 13 gives "Dec 7 – 13", and December 28 to January 3 gives "Dec 28 – Jan 3".
 */
function weekTitle(day: DayKey): string {
  const days = weekDays(day);
  const [first, last] = [days[0], days[6]] as [DayKey, DayKey];
  const label = (key: DayKey) =>
    fromKey(key).toLocaleDateString(undefined, { ...GRID, month: "short", day: "numeric" });
  // Compares year and month together, such as "2026-12" with "2027-01".
  const isOneMonth = first.slice(0, 7) === last.slice(0, 7);
  return `${label(first)} – ${isOneMonth ? dayParts(last).day : label(last)}`;
}
