/*
 * Shows one event next to where it was clicked, with buttons to edit, delete or confirm it. For an
 * event with a repeat rule, the first click on Edit or Delete only sets `asking`, which swaps the
 * buttons, and the second click passes the chosen scope to the caller. The position is worked out
 * on opening, when `asking` changes and when the surrounding element is resized. The functions at
 * the end make the texts for the time and the rule.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { fromKey } from "../../../shared/day-keys.ts";
import type { Document } from "../../../shared/documents.ts";
import { eventRuleOf, type EventRule } from "../../../shared/event-rules.ts";
import { EVENT_ENTRIES, EVENT_TYPE } from "../../../shared/events.ts";
import { textOf } from "../../../shared/json.ts";
import { localDateKey, timeMs, type DayKey } from "../../../shared/time.ts";
import { shortDay, timeOfDay } from "../../lib/time-labels.ts";
import { Button } from "../../parts/Button.tsx";
import { useDismiss } from "../../parts/use-dismiss.ts";
import { plural, RECUR_UNIT } from "./EventFormPanel.tsx";
import type { EditScope } from "./event-form.ts";
import { eventDayKeys, isAllDay, isConfirmed, startMs, timeLabel } from "./layout.ts";
import { Sign } from "../../parts/Glyph.tsx";

interface EventPopoverProps {
  doc: Document;
  /** Where the user has clicked, in window coordinates. */
  at: { clientX: number; clientY: number };
  color: string;
  editable: boolean;
  /** The event's calendar is connected only on other devices of this user. */
  isElsewhere: boolean;
  onEdit: (scope: EditScope) => void;
  onDelete: (scope: EditScope) => void;
  onConfirm: () => void;
  onClose: () => void;
}

export function EventPopover(props: EventPopoverProps) {
  const { doc, at, color, editable, onConfirm, onClose } = props;
  const [asking, setAsking] = useState<"Edit" | "Delete" | null>(null);
  // Read during the first render, before the layout effect moves the focus into the popover. Any
  // later it could be one of the popover's own buttons.
  const [opener] = useState(() => document.activeElement);
  const box = useRef<HTMLDivElement>(null);
  useDismiss(true, box, onClose);

  useEffect(() => {
    return () => {
      // The focus goes back to the event, unless something else has it by now.
      const isFree = document.activeElement === document.body;
      if (isFree && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, [opener]);

  // Keeps the popover inside the calendar, so that the assistant beside that never covers it.
  useLayoutEffect(() => {
    const element = box.current;
    const screen = element?.offsetParent as HTMLElement | null;
    // Without a positioned ancestor there is nothing to measure against, so the popover is neither
    // moved nor focused.
    if (!element || !screen) return;
    const moveInside = () => {
      const bounds = screen.getBoundingClientRect();
      // Window coordinates are scaled, but the lengths set in `style` are not. If a layout width
      // of 800 is shown 600 wide, the zoom is 0.75, and a click 300 from the left edge gives 400 +
      // 8. A width of zero would give NaN or 0, hence the fallback to 1.
      const zoom = bounds.width / screen.offsetWidth || 1;
      // In a width of 800, a popover 300 wide gets at most 492 as its left edge. The lower limit
      // is applied last, so a popover too large for the space starts at 8 and runs over at the far
      // side.
      const within = (value: number, most: number) => Math.max(8, Math.min(value, most));
      const x = (at.clientX - bounds.left) / zoom + 8;
      const y = (at.clientY - bounds.top) / zoom + 8;
      element.style.left = `${within(x, screen.offsetWidth - element.offsetWidth - 8)}px`;
      element.style.top = `${within(y, screen.offsetHeight - element.offsetHeight - 8)}px`;
    };
    moveInside();
    // Needed again after `asking` changes, because the button that had the focus is gone. The
    // caller should keep `at` the same object, since a new one on each render would run this
    // effect and pull the focus back every time.
    element.querySelector<HTMLElement>("button:not(.quiet)")?.focus({ preventScroll: true });
    const observer = new ResizeObserver(moveInside);
    observer.observe(screen);
    return () => observer.disconnect();
  }, [at, asking]);

  const isLocal = doc.type === EVENT_TYPE;
  // Connected events get no rule here, so `choose` never asks for them and acts on "series" at
  // once.
  const rule = isLocal ? eventRuleOf(doc.data) : undefined;
  const when = isAllDay(doc) ? allDayRange(doc) : timedRange(doc);
  const act = (choice: "Edit" | "Delete", scope: EditScope) =>
    choice === "Edit" ? props.onEdit(scope) : props.onDelete(scope);
  const choose = (choice: "Edit" | "Delete") => (rule ? setAsking(choice) : act(choice, "series"));
  return (
    <div ref={box} className="popover event-popover" role="dialog" aria-label={doc.title}>
      <h3>
        <i style={{ background: color }} />
        {doc.title}
      </h3>
      {when && <p>{when}</p>}
      {rule && (
        <p>
          <Sign text="🔁" size={14} /> {describeEventRule(rule)}
        </p>
      )}
      {EVENT_ENTRIES.map(
        ({ field, sign }) =>
          textOf(doc.data[field]) && (
            <p key={field}>
              <Sign text={sign} size={14} /> {textOf(doc.data[field])}
            </p>
          ),
      )}
      {!isLocal && <p>{textOf(doc.data.calendarName) || "Synced calendar"}</p>}
      {props.isElsewhere && !editable && (
        <p>
          Its calendar is connected on your other device. To change it here, connect the calendar
          here too, under Connections.
        </p>
      )}
      {asking && <p>{asking} this event, or every event in the series?</p>}
      <div className="event-popover-buttons">
        {editable && asking && (
          <>
            <Button small look="quiet" onClick={() => setAsking(null)}>
              Cancel
            </Button>
            {(["occurrence", "series"] as const).map((scope) => (
              <Button
                key={scope}
                small
                look={asking === "Delete" ? "danger" : "plain"}
                onClick={() => act(asking, scope)}
              >
                {scope === "occurrence" ? "This event" : "All events"}
              </Button>
            ))}
          </>
        )}
        {editable && !asking && (
          <>
            <Button small onClick={() => choose("Edit")}>
              Edit
            </Button>
            <Button small look="danger" onClick={() => choose("Delete")}>
              Delete
            </Button>
          </>
        )}
        {!isLocal && (
          <Button small onClick={onConfirm}>
            {isConfirmed(doc) ? "✓ Confirmed" : "Confirm"}
          </Button>
        )}
      </div>
    </div>
  );
}

function allDayRange(doc: Document): string {
  const days = eventDayKeys(doc);
  const [first, last] = [days[0], days.at(-1)];
  if (!first || !last) return "";
  if (first === last) return `${shortDay(fromKey(first))} · all-day`;
  return `${shortDay(fromKey(first))} – ${shortDay(fromKey(last))}`;
}

function timedRange(doc: Document): string {
  const start = startMs(doc);
  // Infinity counts as having no start. The empty text makes the popover leave the line out.
  if (start === Infinity) return "";
  const range = `${shortDay(start)} · ${timeLabel(doc)}`;
  const end = timeMs(textOf(doc.data.end));
  // Without a readable end, the start alone is shown.
  if (Number.isNaN(end)) return range;
  // An event that ends at midnight belongs only to the day before.
  const isSameDay = localDateKey(Math.max(start, end - 1)) === localDateKey(start);
  // From 22:00 on 2 March to midnight, `end - 1` still falls on 2 March, so only the time is
  // added. An end at 01:00 on 3 March gets its day in front. `Math.max` keeps an event without
  // length on its own day, even if it starts at midnight.
  return `${range} – ${isSameDay ? "" : `${shortDay(end)} · `}${timeOfDay(end)}`;
}

function describeEventRule({ recur, interval, until }: EventRule): string {
  // An interval of 1 gives "Repeats weekly", and 2 gives "Repeats every 2 weeks".
  const often = interval === 1 ? recur : `every ${interval} ${plural(RECUR_UNIT[recur], interval)}`;
  return `Repeats ${often}${until ? ` until ${untilLabel(until)}` : ""}`;
}

function untilLabel(day: DayKey): string {
  return fromKey(day).toLocaleDateString(undefined, {
    month: "short",
    day: "numeric",
    year: "numeric",
  });
}
