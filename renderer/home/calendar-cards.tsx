/*
 * Draws the home screen's two calendar parts: the one event that comes next, and an agenda of the
 * coming days. useEvents reads the documents and drops duplicates. Both cards take a value of that
 * shape and the current time as props, let agenda.ts choose and order the events, and turn the
 * result into text here.
 */
import { useMemo } from "react";
import type { Document } from "../../shared/documents.ts";
import { CALENDAR_TYPE, EVENT_TYPE } from "../../shared/events.ts";
import { isAllDayEvent } from "../../shared/event-rules.ts";
import { textOf } from "../../shared/json.ts";
import { localDateKey } from "../../shared/time.ts";
import { relative, timeOfDay } from "../lib/time-labels.ts";
import { useDocs, type Docs } from "../lib/use-docs.ts";
import { lastDayLabel } from "../planning/calendar/layout.ts";
import { withoutDuplicates, useCalendarTargets } from "../planning/calendar-targets.ts";
import { Sign } from "../parts/Glyph.tsx";
import { dayLabel, endLabel, homeAgenda, nextUpEvent, startOf } from "./agenda.ts";
import { HomeCard, noteFor, type FirstStep } from "./HomeCard.tsx";

/**
 * Made once, outside the hook, so useDocs gets the same array at every render.
 */
const EVENT_TYPES = [EVENT_TYPE, CALENDAR_TYPE];

export type Events = Pick<Docs, "docs" | "loaded" | "error">;

export function useEvents(): Events {
  const { docs, loaded, error } = useDocs(EVENT_TYPES);
  // Both cards memoize on this docs array by reference, so a new array makes them choose again.
  return { docs: withoutDuplicates(docs, useCalendarTargets()), loaded, error };
}

interface CardProps {
  events: Events;
  nowMs: number;
  /**
   * Undefined makes the NextUp card a plain section instead of a button.
   */
  onOpen: (() => void) | undefined;
}

export function NextUp({ events, nowMs, onOpen }: CardProps) {
  const next = useMemo(() => nextUpEvent(events.docs, nowMs), [events.docs, nowMs]);
  if (!next) {
    // The sentence about a free day waits for loaded events without an error, so that a pending or
    // failed read does not pass for an empty calendar.
    return (
      <section className="card next-up" aria-label="Next up">
        <div className="next-up-when">
          <Sign text="▸" size={14} /> Next up
        </div>
        {events.loaded && !events.error && <p>Nothing scheduled — the rest of the day is yours.</p>}
      </section>
    );
  }

  // For an event under way, dayMs is today and not the day it began: a trip from Mar 3 seen on Mar
  // 4 reads "Today".
  const { event, allDay, startMs, dayMs } = next;
  // Empty if the end cannot be read; then only the start is shown, without a dash.
  const end = endLabel(event);
  const place = textOf(event.data.location);
  const content = (
    <>
      <div className="next-up-when">
        <Sign text="▸" size={14} /> Next up ·{" "}
        {allDay ? dayLabel(dayMs, nowMs) : relative(startMs, nowMs)}
      </div>
      <div className="next-up-title">{event.title}</div>
      <div className="next-up-time">
        {allDay ? "all-day" : timeOfDay(startMs) + (end && ` – ${end}`)}
        {place && ` · ${place}`}
      </div>
    </>
  );
  return onOpen ? (
    <button type="button" className="card next-up" title="Open Calendar" onClick={onOpen}>
      {content}
    </button>
  ) : (
    <section className="card next-up">{content}</section>
  );
}

export function CalendarCard(props: CardProps & { firstStep: FirstStep | undefined }) {
  const { events, nowMs, onOpen, firstStep } = props;
  // An empty list also switches the note, the body class and the focus of the body below.
  const days = useMemo(() => homeAgenda(events.docs, nowMs), [events.docs, nowMs]);
  return (
    <HomeCard
      title="Calendar"
      glyph="events"
      weight={1.2}
      onOpen={onOpen}
      note={noteFor(events, days.length, "Nothing in the next two weeks.")}
      firstStep={firstStep}
      bodyClass={days.length ? "coming" : ""}
      isBodyFocusable={days.length > 0}
    >
      {days.map(({ dayMs, events: dayEvents }) => (
        <section key={dayMs} className="coming-day">
          <h2 className="group-title">{dayLabel(dayMs, nowMs)}</h2>
          {dayEvents.map((event) => (
            <AgendaRow key={event.id} event={event} dayMs={dayMs} />
          ))}
        </section>
      ))}
    </HomeCard>
  );
}

function AgendaRow({ event, dayMs }: { event: Document; dayMs: number }) {
  const allDay = isAllDayEvent(event.data);
  const startMs = startOf(event);
  const end = endLabel(event);
  // homeAgenda lists an event from an earlier day under today, so a start before dayMs means it is
  // still running. A shift since 20:00 yesterday shows "now", but one that began at 7:00 today
  // shows its time.
  const time = allDay ? "all-day" : startMs < dayMs ? "now" : timeOfDay(startMs);
  const place = textOf(event.data.location);
  const lastDay = lastDayLabel(event, localDateKey(dayMs));
  // The end is shown only if there is neither a last day nor a place. If all three are empty, the
  // small line is left out.
  const detail =
    lastDay && place ? `${lastDay} · ${place}` : lastDay || place || (end && `until ${end}`);
  return (
    <div className="coming-row">
      <span className="coming-time">{time}</span>
      <span className="coming-what">
        <span className="ellipsis">{event.title}</span>
        {detail && <small className="ellipsis">{detail}</small>}
      </span>
    </div>
  );
}
