/*
 * Draws the large view of one timer or one alarm. The document's status picks the heading, the
 * texts and the buttons, and the buttons only call back to the parent, so the view changes when a
 * new document arrives. The timer's view also reads a ticking clock, from which it derives the
 * remaining time, the progress bar and the expected end. The alarm's view has no countdown and
 * shows the stored time.
 */
import type { ReactNode } from "react";
import type { AlarmData } from "../../../shared/alarms.ts";
import type { Document } from "../../../shared/documents.ts";
import { remainingMs, type TimerData, type TimerStatus } from "../../../shared/timers.ts";
import { useCountdownTick } from "../../lib/use-countdown-tick.ts";
import { Button } from "../../parts/Button.tsx";
import { endsHint, formatAlarmTime, formatHMS } from "./clock-text.ts";
import { ClockFormat } from "./ClockFormat.tsx";
import { DayPicker, RepeatSummary } from "./ringing-inputs.tsx";

/**
 * Typed by status, so a new status without a heading fails the type check.
 */
const TIMER_HEADINGS: Readonly<Record<TimerStatus, string>> = {
  ringing: "Time's up",
  paused: "Paused",
  done: "Completed",
  running: "Timer",
};

interface TimerHeroProps {
  doc: Document<TimerData>;
  use24h: boolean;
  /**
   * One callback for both directions, so the caller has to look at the status to know which one is
   * meant.
   */
  onPauseResume: () => void;
  /**
   * Serves the Stop button of a live timer as well as the Dismiss button of a ringing one.
   */
  onStop: () => void;
  onRestart: () => void;
  onAddMin: () => void;
  onNew: () => void;
  onDelete: () => void;
}

/**
 * The callbacks are gathered in one object, which keeps them apart from the data.
 */
export function TimerHero({ doc, use24h, ...on }: TimerHeroProps) {
  const { status, durationMs, endsAt } = doc.data;
  // A single reading serves the clock, the bar and the end hint, so that they agree with each
  // other.
  const nowMs = useCountdownTick(endsAt, status === "running");
  const leftMs = remainingMs(doc.data, nowMs);
  // In both states the clock reads 0:00:00, the bar is full, and the buttons to stop, pause or add
  // a minute are gone.
  const isOver = status === "ringing" || status === "done";
  // The share of the time that has passed, in percent: with 10 of 25 minutes left it is (1 - 10 /
  // 25) * 100 = 60. The minimum of 2 keeps a bit of the bar visible at the start, and also covers
  // a remaining time longer than the duration. If both are 0, the division gives NaN, which the
  // last part turns into 2.
  const passed = isOver ? 100 : Math.min(100, Math.max(2, (1 - leftMs / durationMs) * 100)) || 2;
  const length = <b>{formatHMS(durationMs)}</b>;

  // Here too, the type demands a line for each status. With 10 minutes left at 18:55, the running
  // one ends in "~7:05 PM".
  const lines: Readonly<Record<TimerStatus, ReactNode>> = {
    running: (
      <>
        of {length} · ends {endsHint(leftMs, use24h, nowMs)}
      </>
    ),
    paused: <>of {length} · paused</>,
    ringing: "Dismiss to clear, or restart the same duration.",
    done: <>Finished · {length}</>,
  };

  return (
    <>
      <header className="hero-head">
        <h2>{TIMER_HEADINGS[status]}</h2>
        {!isOver && (
          <Button small look="danger" onClick={on.onStop}>
            Stop
          </Button>
        )}
      </header>
      <div className="hero-title">{doc.title}</div>
      <div className="hero-clock" role="timer">
        {formatHMS(isOver ? 0 : leftMs)}
      </div>
      <p className="ring-hint">{lines[status]}</p>
      <div
        className="bar hero-bar"
        role="progressbar"
        aria-label="Time passed"
        aria-valuenow={Math.round(passed)}
      >
        <div style={{ width: `${passed}%` }} />
      </div>
      <div className="buttons hero-actions">
        {!isOver && (
          <>
            <Button onClick={on.onAddMin}>+1 min</Button>
            <Button look="primary" onClick={on.onPauseResume}>
              {status === "running" ? "Pause" : "Resume"}
            </Button>
          </>
        )}
        {status === "ringing" && (
          <>
            <Button onClick={on.onRestart}>Restart</Button>
            <Button look="primary" onClick={on.onStop}>
              Dismiss
            </Button>
          </>
        )}
        {status === "done" && (
          <>
            <Button look="danger" onClick={on.onDelete}>
              Delete
            </Button>
            <Button onClick={on.onNew}>New timer</Button>
            <Button look="primary" onClick={on.onRestart}>
              Restart
            </Button>
          </>
        )}
      </div>
    </>
  );
}

interface AlarmHeroProps {
  doc: Document<AlarmData>;
  use24h: boolean;
  /**
   * Turns the alarm on or off, depending on its status. It isn't offered while the alarm rings, as
   * Dismiss takes its place.
   */
  onToggle: () => void;
  onDismiss: () => void;
  onDelete: () => void;
  onEdit: () => void;
  /**
   * Gets the complete new list of days, not just the day that was clicked.
   */
  onDays: (days: number[]) => void;
  onClockFormat: (use24h: boolean) => void;
}

/**
 * The days and the clock format can be changed right here, and each click is reported at once. For
 * the time and the name, this view has only the Edit button.
 */
export function AlarmHero({ doc, use24h, ...on }: AlarmHeroProps) {
  const { status, hour, minute, second, days } = doc.data;
  const isRinging = status === "ringing";
  // Any status other than ringing or enabled is shown as off.
  const isOn = status === "enabled";
  return (
    <>
      <header className="hero-head">
        <h2>{isRinging ? "Alarm ringing" : isOn ? "Alarm" : "Alarm off"}</h2>
        <ClockFormat use24h={use24h} onChange={on.onClockFormat} />
      </header>
      <div className="hero-title">{doc.title}</div>
      <div className="hero-clock">{formatAlarmTime(hour, minute, second, use24h)}</div>
      <p className="ring-hint">{isRinging ? "Ringing" : isOn ? "Enabled" : "Off"}</p>
      <DayPicker days={days} onChange={on.onDays} />
      <RepeatSummary days={days} />
      <div className="buttons hero-actions">
        <Button look="danger" onClick={on.onDelete}>
          Delete
        </Button>
        {isRinging ? (
          <Button look="primary" onClick={on.onDismiss}>
            Dismiss
          </Button>
        ) : (
          <>
            <Button onClick={on.onEdit}>Edit</Button>
            <Button look="primary" onClick={on.onToggle}>
              {isOn ? "Turn off" : "Turn on"}
            </Button>
          </>
        )}
      </div>
    </>
  );
}
