/*
 * Draws a calendar as a month, a week or an agenda, all from the same basic props. The functions
 * of layout.ts decide which days, lanes and hours an entry takes, and the components here turn
 * those into styles and buttons. The selected day belongs to the caller: clicks are only reported
 * through `onSelectDay` and `onOpen`. Entries and days both answer clicks, so their handlers stop
 * the event from reaching an outer one. What counts as today, and the line for the present time,
 * come from `useMinuteTick`.
 */
import {
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
} from "react";
import {
  addDaysKey,
  calendarMonth,
  DAY_NAMES,
  dayParts,
  fromKey,
  monthDayKey,
} from "../../../shared/day-keys.ts";
import type { Document } from "../../../shared/documents.ts";
import { EVENT_TYPE } from "../../../shared/events.ts";
import { textOf } from "../../../shared/json.ts";
import { localDateKey, type DayKey } from "../../../shared/time.ts";
import { keptWithList } from "../../lib/kept-work.ts";
import { timeOfDay, useMinuteTick } from "../../lib/time-labels.ts";
import { RowsInSight } from "../../parts/RowsInSight.tsx";
import {
  agendaDays,
  agendaTime,
  blockPlace,
  entriesIn,
  eventDayKeys,
  HOUR_PX,
  hoursInto,
  isAllDay,
  isConfirmed,
  lastDayLabel,
  LANE_H,
  MONTH_HDR,
  MONTH_MAX_LANES,
  packLanes,
  packWeekSegs,
  shownHours,
  timeLabel,
  weekDays,
  type WeekSegment,
} from "./layout.ts";

/**
 * `at` is a point in the viewport. It can be the mouse event itself or a plain pair of numbers, so
 * a receiver can rely on the two coordinates only.
 */
export type OpenEntry = (entry: Document, at: { clientX: number; clientY: number }) => void;

export interface CalendarBodyProps {
  /**
   * Ids must be unique in this list, also among occurrences of one repeating event: days, lanes
   * and React keys are all looked up by id.
   */
  entries: readonly Document[];
  colorFor: (entry: Document) => string;
  selectedDay: DayKey | null;
  onSelectDay: (day: DayKey) => void;
  onOpen: OpenEntry;
}

/**
 * Gives a CSS class. An entry of another type than `EVENT_TYPE` needs `confirmed` to be exactly
 * true to count as "own"; a missing flag makes it "unconfirmed".
 */
function lookOf(entry: Document): string {
  return entry.type === EVENT_TYPE || isConfirmed(entry) ? "own" : "unconfirmed";
}

/**
 * The cast is needed because `CSSProperties` doesn't know custom properties such as `--hue`.
 */
const hue = (color: string) => ({ "--hue": color }) as CSSProperties;

/**
 * In the week a block lies inside its day's column, which selects the day when clicked. Without
 * `stopPropagation`, opening an entry there would also select the day.
 */
function opener(entry: Document, onOpen: OpenEntry) {
  return (event: MouseEvent<HTMLElement>) => {
    event.stopPropagation();
    // A click by key has no pointer position, so that of the entry is used.
    const box = event.currentTarget.getBoundingClientRect();
    // `detail` counts the clicks of a pointer and is 0 for the Enter or Space key. A box whose
    // left edge is at 50 and whose bottom is at 120 then gives the point 50, 112.
    onOpen(entry, event.detail ? event : { clientX: box.left, clientY: box.bottom - 8 });
  };
}

function selector(day: DayKey, onSelectDay: (day: DayKey) => void) {
  return (event: MouseEvent) => {
    event.stopPropagation();
    onSelectDay(day);
  };
}

/**
 * Calculates the rows of one month. The range runs to day 31 whatever the month's length; an entry
 * let in only by the surplus gets no bar, because `packWeekSegs` drops what touches no column.
 */
const monthRows = keptWithList((entries: readonly Document[], year: number, month: number) => {
  const [first, last] = [monthDayKey(year, month, 1), monthDayKey(year, month, 31)];
  const { within, dayKeys } = entriesIn(entries, first, last);
  return calendarMonth(year, month).weeks.map((days) => {
    // Cells outside the month have no key, so a bar that runs past the month's edge is cut off at
    // the last real day.
    const columns = days.map((day) => day && monthDayKey(year, month, day)) as (
      DayKey | undefined
    )[];
    const segments = packWeekSegs(within, columns, dayKeys);
    const deeper = segments.filter(({ lane }) => lane >= MONTH_MAX_LANES);
    // Counts for each cell the bars that found no room. Lanes start at 0, so lanes 0 to 3 are
    // shown, and a bar in lane 4 over columns 2 to 4 adds one to the number in each of those three
    // cells.
    const hidden = columns.map(
      (_, i) => deeper.filter(({ startCol, endCol }) => startCol <= i && i <= endCol).length,
    );
    return { columns, hidden, shown: segments.filter(({ lane }) => lane < MONTH_MAX_LANES) };
  });
});

interface SpanBarProps {
  segment: WeekSegment;
  color: string;
  /**
   * Where lane 0 begins, in pixels from the top: the month leaves room for the day numbers, the
   * week only a small margin.
   */
  baseTop: number;
  onOpen: OpenEntry;
  /** Whether the Tab key reaches this bar. In the month it stops at one bar, not at all of them. */
  isStop?: boolean;
  /**
   * The month uses this to remember which bar the Tab key should return to. The week leaves it
   * out, as all its bars are stops.
   */
  onFocus?: () => void;
}

/**
 * Places one bar by sevenths of the row's width. In the month, columns 2 to 4 in lane 1 give a
 * left edge of about 28.6% plus 3px, a width of about 42.9% less 6px, and a top of 22 + 20 = 42px.
 */
function SpanBar(props: SpanBarProps) {
  const { segment, color, baseTop, onOpen, isStop = true, onFocus } = props;
  const { doc, startCol, endCol, isStart, isEnd, multiDay, lane } = segment;
  // Only a timed entry of a single day can be light. The week draws such entries as blocks
  // instead, so there this is always false.
  const isLight = !multiDay && !isAllDay(doc) && !isConfirmed(doc);
  const classes = [
    "ellipsis span-bar",
    lookOf(doc),
    isLight && "light",
    !isStart && "continued",
    !isEnd && "continues",
  ];
  return (
    <button
      type="button"
      className={classes.filter(Boolean).join(" ")}
      title={doc.title}
      tabIndex={isStop ? 0 : -1}
      onFocus={onFocus}
      style={{
        ...hue(color),
        left: `calc(${(startCol / 7) * 100}% + 3px)`,
        width: `calc(${((endCol - startCol + 1) / 7) * 100}% - 6px)`,
        top: baseTop + lane * LANE_H,
      }}
      onClick={opener(doc, onOpen)}
    >
      {!multiDay && !isAllDay(doc) && <time>{timeLabel(doc)} </time>}
      {doc.title}
      <DayAloud of={doc} />
    </button>
  );
}

/**
 * Steps through the list of day buttons, in which a week is seven places. Blank cells have no
 * button, but they lie only before the first day or after the last, so from the 3rd, ArrowDown
 * still finds the 10th.
 */
const DAY_STEPS: Record<string, number> = {
  ArrowLeft: -1,
  ArrowRight: 1,
  ArrowUp: -7,
  ArrowDown: 7,
};

/** The Tab key stops once for the days and once for the events; the arrow keys do the rest. */
function moveInMonth(event: KeyboardEvent): void {
  // Keys without a step keep their normal effect. For the arrow keys `preventDefault` stops the
  // page from scrolling while the focus moves.
  const step = DAY_STEPS[event.key];
  if (!step) return;
  event.preventDefault();
  const isEvent = (event.target as Element).matches(".span-bar");
  const stops = event.currentTarget.querySelectorAll<HTMLElement>(
    isEvent ? ".span-bar" : ".month-day > button",
  );
  // Bars follow each other in document order and not in a grid, so `Math.sign` reduces up and down
  // to one bar back or forward. Beyond either end the index finds nothing and the focus stays
  // where it is. Moving the focus doesn't select a day.
  const at = [...stops].indexOf(event.target as HTMLElement);
  stops[at + (isEvent ? Math.sign(step) : step)]?.focus();
}

export function MonthGrid(props: CalendarBodyProps & { year: number; month: number }) {
  const { year, month, colorFor, selectedDay, onSelectDay, onOpen } = props;
  const rows = monthRows(props.entries, year, month);
  const today = localDateKey(useMinuteTick());
  const days = rows.flatMap(({ columns }) => columns);
  // Exactly one day can be reached by Tab: the selected one if it is in this month, else today,
  // else the first. The list also holds the empty values of blank cells, hence the check of `day`.
  const stop = [selectedDay, today].find((day) => day && days.includes(day)) ?? days.find(Boolean);
  const [focused, setFocused] = useState("");
  // An event that runs over a weekend has a bar in two rows, so its id alone wouldn't tell them
  // apart. The row's number comes first in the key.
  const bars = rows.flatMap(({ shown }, week) => shown.map(({ doc }) => `${week} ${doc.id}`));
  // The remembered bar may be gone after a change of month or entries. The first bar then takes
  // over, as otherwise Tab would reach none.
  const eventStop = bars.includes(focused) ? focused : bars[0];
  return (
    <div className="month" onKeyDown={moveInMonth}>
      <div className="weekdays">
        {DAY_NAMES.map((name) => (
          <span key={name}>{name}</span>
        ))}
      </div>
      {rows.map(({ columns, hidden, shown }, week) => (
        <div key={week} className="month-week">
          {columns.map((day, i) =>
            day ? (
              <div
                key={day}
                className="month-day"
                data-today={day === today || undefined}
                data-selected={day === selectedDay || undefined}
                onClick={selector(day, onSelectDay)}
              >
                <button
                  type="button"
                  tabIndex={day === stop ? 0 : -1}
                  aria-label={spokenDay(day)}
                  aria-pressed={day === selectedDay}
                  aria-current={day === today ? "date" : undefined}
                >
                  {dayParts(day).day}
                </button>
                {hidden[i] ? <span className="more">+{hidden[i]}</span> : null}
              </div>
            ) : (
              <div key={i} className="month-day blank" />
            ),
          )}
          {shown.map((segment) => (
            <SpanBar
              key={segment.doc.id}
              segment={segment}
              color={colorFor(segment.doc)}
              baseTop={MONTH_HDR}
              onOpen={onOpen}
              isStop={`${week} ${segment.doc.id}` === eventStop}
              onFocus={() => setFocused(`${week} ${segment.doc.id}`)}
            />
          ))}
        </div>
      ))}
    </div>
  );
}

export function WeekGrid(props: CalendarBodyProps & { day: DayKey }) {
  const { entries, day, colorFor, selectedDay, onSelectDay, onOpen } = props;
  // The work below depends on the Sunday and not on `day`, so moving to another day of the same
  // week doesn't repeat it.
  const sunday = weekDays(day)[0]!;
  const nowMs = useMinuteTick();
  const today = localDateKey(nowMs);
  const week = useMemo(() => {
    const days = weekDays(sunday);
    const { within, dayKeys } = entriesIn(entries, sunday, addDaysKey(sunday, 6));
    // Decides between a bar above the hours and a block among them. 22:00 to 00:01 covers two days
    // and becomes a bar; 20:00 to midnight covers one and stays a block.
    const isSpanning = (entry: Document) =>
      isAllDay(entry) || (dayKeys.get(entry.id)?.length ?? 0) > 1;
    const timed = within.filter(
      (entry) => !isSpanning(entry) && days.includes(dayKeys.get(entry.id)?.[0] ?? ""),
    );
    // Lanes are packed for each day separately, so a crowded Monday doesn't narrow the blocks of
    // Tuesday.
    const columns = days.map((key) => {
      const dayEntries = timed.filter((entry) => dayKeys.get(entry.id)?.[0] === key);
      return { day: key, entries: dayEntries, lanes: packLanes(dayEntries) };
    });
    const spanning = packWeekSegs(within.filter(isSpanning), days, dayKeys);
    // Only the blocks can widen the hours. Bars have no place on the hour scale, so a night from
    // 22:00 to 06:00 doesn't stretch it.
    return { columns, spanning, hours: shownHours(timed) };
  }, [entries, sunday]);

  const { columns, spanning, hours } = week;
  // The leading 0 covers a week without bars, where `Math.max` would give minus infinity. The row
  // for bars is then left out.
  const lanes = Math.max(0, ...spanning.map(({ lane }) => lane + 1));
  // Measured from the first hour shown: with 8 as the first, 14:30 gives 6.5, and the line is
  // drawn at 6.5 × 44 = 286px.
  const nowHour = hoursInto(nowMs, hours.first);
  const shown = hours.end - hours.first;
  // At 7:30 the value would be -0.5 and at 21:00 it would be 13 of 12 hours, so in a week showing
  // 8 to 20 neither has a line.
  const hasNow = columns.some((column) => column.day === today) && nowHour >= 0 && nowHour < shown;
  return (
    <div className="week">
      <div className="week-row weekdays">
        <span />
        {columns.map(({ day: key }, i) => (
          <button
            key={key}
            type="button"
            title={spokenDay(key)}
            aria-pressed={key === selectedDay}
            aria-current={key === today ? "date" : undefined}
            data-today={key === today || undefined}
            data-selected={key === selectedDay || undefined}
            onClick={selector(key, onSelectDay)}
          >
            {DAY_NAMES[i]} <b>{dayParts(key).day}</b>
          </button>
        ))}
      </div>
      {lanes > 0 && (
        <div className="week-row">
          <span className="gutter">all-day</span>
          <div className="week-spans" style={{ height: lanes * LANE_H + 6 }}>
            {spanning.map((segment) => (
              <SpanBar
                key={segment.doc.id}
                segment={segment}
                color={colorFor(segment.doc)}
                baseTop={3}
                onOpen={onOpen}
              />
            ))}
          </div>
        </div>
      )}
      <div className="week-row week-hours" style={{ height: shown * HOUR_PX }}>
        <div className="gutter">
          {Array.from({ length: shown }, (_, i) => (
            <span key={i} style={{ height: HOUR_PX }}>
              {timeOfDay(new Date(2000, 0, 1, hours.first + i).getTime())}
            </span>
          ))}
        </div>
        {columns.map(({ day: key, entries: dayEntries, lanes: places }) => (
          <div key={key} className="week-day" onClick={selector(key, onSelectDay)}>
            {dayEntries.map((entry) => {
              // `packLanes` got this same list, so each entry has a place and the fallback only
              // satisfies the type. Index 1 of 2 gives a left edge of 50% plus 2px.
              const { index, count } = places.get(entry.id) ?? { index: 0, count: 1 };
              // The first hour must be the one used for the labels and the present-time line, or
              // the blocks would stand beside the wrong hours.
              const place = blockPlace(entry, hours.first);
              // An entry without an end is drawn as 45 minutes, which is 33px and therefore short;
              // a full hour is 44px and isn't.
              const size = place.height < 36 ? "short" : "";
              return (
                <button
                  key={entry.id}
                  type="button"
                  className={`time-block ${lookOf(entry)} ${size}`}
                  title={entry.title}
                  style={{
                    ...hue(colorFor(entry)),
                    ...place,
                    left: `calc(${(index / count) * 100}% + 2px)`,
                    width: `calc(${100 / count}% - 4px)`,
                  }}
                  onClick={opener(entry, onOpen)}
                >
                  <b>{entry.title}</b>
                  <time>{timeLabel(entry)}</time>
                  <DayAloud of={entry} />
                </button>
              );
            })}
          </div>
        ))}
        {hasNow && <div className="now-line" style={{ top: nowHour * HOUR_PX }} />}
      </div>
    </div>
  );
}

export function AgendaList(props: CalendarBodyProps) {
  const { entries, colorFor, selectedDay, onSelectDay, onOpen } = props;
  const today = localDateKey(useMinuteTick());
  const scroller = useRef<HTMLDivElement>(null);
  // `today` is a string, so a new minute changes nothing here until the date does. The hooks stand
  // above the early return because React needs them called in the same order each time.
  const days = useMemo(() => agendaDays(entries, today), [entries, today]);
  if (days.length === 0) {
    return <p className="agenda-empty">Nothing upcoming — the calendar’s clear.</p>;
  }
  // The row height is calculated from the number of entries and not measured, so it has to follow
  // the styles. One entry gives 60 + 25 = 85, three give 112 + 25 = 137.
  return (
    <div ref={scroller} className="agenda-days">
      <RowsInSight
        rows={days}
        keyOf={({ day }) => day}
        scroller={scroller}
        rowHeight={({ entries: dayEntries }) => Math.max(60, dayEntries.length * 39 - 5) + 25}
        varying
        fewRows={20}
      >
        {({ day, entries: dayEntries }) => (
          <section className="agenda-day">
            <button
              type="button"
              className="agenda-label"
              title="Select this day for a new event"
              aria-pressed={day === selectedDay}
              aria-current={day === today ? "date" : undefined}
              data-today={day === today || undefined}
              data-selected={day === selectedDay || undefined}
              onClick={selector(day, onSelectDay)}
            >
              <AgendaLabel day={day} />
            </button>
            <div>
              {dayEntries.map((entry) => (
                <button
                  key={entry.id}
                  type="button"
                  className={`agenda-row ${lookOf(entry)}`}
                  style={hue(colorFor(entry))}
                  onClick={opener(entry, onOpen)}
                >
                  <time>{agendaTime(entry, day)}</time>
                  <span className="ellipsis">
                    {entry.title}
                    {lastDayLabel(entry, day) && <small> · {lastDayLabel(entry, day)}</small>}
                    {textOf(entry.data.location) && <small> · {textOf(entry.data.location)}</small>}
                  </span>
                  {entry.type !== EVENT_TYPE && (
                    <small>{textOf(entry.data.calendarName) || "synced"}</small>
                  )}
                  <DayAloud of={entry} />
                </button>
              ))}
            </div>
          </section>
        )}
      </RowsInSight>
    </div>
  );
}

/**
 * Each part is formatted on its own, so the order stays weekday, day, month whatever the locale
 * would prefer.
 */
function AgendaLabel({ day }: { day: DayKey }) {
  const part = (options: Intl.DateTimeFormatOptions) =>
    fromKey(day).toLocaleDateString(undefined, options);
  return (
    <>
      <span>{part({ weekday: "short" })}</span>
      <b>{part({ day: "numeric" })}</b>
      <span>{part({ month: "short" })}</span>
    </>
  );
}

// Made once, because making one is slow. `new Date(day)` below is midnight in UTC, and in the time
// zone of a user in America that would be the day before.
const dayFormat = new Intl.DateTimeFormat(undefined, {
  weekday: "long",
  month: "long",
  day: "numeric",
  timeZone: "UTC",
});

/**
 * Needs a key that is a date alone. With a time but no zone, `new Date` would read it as local
 * time, and the UTC format could name another day.
 */
function spokenDay(day: DayKey): string {
  return dayFormat.format(new Date(day));
}

/** The event's day for screen readers. Others see it from the column. */
function DayAloud({ of }: { of: Document }) {
  // Takes the first day of the whole event, also for a bar continued from an earlier row. An entry
  // without a start has no days, and nothing is rendered.
  const [day] = eventDayKeys(of);
  return day && <span className="sr-only">, {spokenDay(day)}</span>;
}
