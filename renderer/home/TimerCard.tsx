/*
 * Shows one timer with its clock, a progress bar and the buttons that suit its status. While the
 * timer runs, a countdown tick renders the card again; the remaining time is worked out from the
 * document each time, not counted down here. The buttons change the stored timer, and the card
 * follows when the new document arrives.
 */
import type { Document } from "../../shared/documents.ts";
import { pauseTimer, remainingMs, resumeTimer, type TimerData } from "../../shared/timers.ts";
import { errorText } from "../lib/error-text.ts";
import { useCountdownTick } from "../lib/use-countdown-tick.ts";
import { Button } from "../parts/Button.tsx";
import { Sign } from "../parts/Glyph.tsx";
import { changeRing, endRing } from "../planning/ring-changes.ts";
import { formatRemaining } from "./spotlight-choice.ts";

/** For longer timers, the bar moves a few pixels a second, and animating that only wastes power. */
const MAX_GLIDING_MS = 120_000;

interface TimerCardProps {
  doc: Document<TimerData>;
  onError: (text: string) => void;
}

export function TimerCard({ doc, onError }: TimerCardProps) {
  const { status, endsAt, durationMs } = doc.data;
  // The second argument keeps the tick to running timers.
  const nowMs = useCountdownTick(endsAt, status === "running");

  // Time only counts for a running timer. A paused one stores its remaining time.
  const leftMs = status === "running" ? remainingMs(doc.data, nowMs) : remainingMs(doc.data, 0);
  // With 75,000 ms left of 300,000, this is 1 − 0.25 = 0.75. The limits keep the bar within its
  // track if more time is left than the duration or the end has passed. A duration of 0 would
  // divide by zero, so it counts as nothing passed.
  const passed = durationMs > 0 ? Math.min(1, Math.max(0, 1 - leftMs / durationMs)) : 0;
  // A ringing timer has a full bar, whatever time its data still gives.
  const progress = status === "ringing" ? 1 : passed;

  const fail = (failure: unknown) => onError(errorText(failure));
  // The change is a function of the timer's data, and both callers read the clock inside it.
  // `nowMs` would be only as recent as the last tick.
  const write = (verb: string, change: (now: TimerData) => TimerData) => {
    changeRing(doc, verb, change).catch(fail);
  };
  // Serves both Stop and Dismiss; failures are reported through `onError`.
  const end = () => void endRing(doc).catch(fail);

  return (
    <div className="timer-card" data-status={status}>
      <div className="timer-clock" role="timer">
        {formatRemaining(leftMs)}
      </div>
      <div className="timer-actions">
        {status === "ringing" ? (
          <Button look="primary" onClick={end}>
            Dismiss
          </Button>
        ) : (
          <>
            <Button look="quiet" onClick={end}>
              Stop
            </Button>
            {status === "running" ? (
              <Button onClick={() => write("Paused", (data) => pauseTimer(data, Date.now()))}>
                <Sign text="⏸" /> Pause
              </Button>
            ) : (
              <Button
                look="primary"
                onClick={() => write("Resumed", (data) => resumeTimer(data, Date.now()))}
              >
                <Sign text="▶" /> Resume
              </Button>
            )}
          </>
        )}
      </div>
      <div className="timer-title ellipsis">{doc.title}</div>
      <div
        className="bar timer-bar"
        role="progressbar"
        aria-label="Time passed"
        aria-valuenow={Math.round(progress * 100)}
      >
        <div
          style={{
            transform: `scaleX(${progress})`,
            ...(durationMs > MAX_GLIDING_MS && { transition: "none" }),
          }}
        />
      </div>
    </div>
  );
}
