// A countdown timer and its transitions. Nothing here counts: a running timer is only
// the instant it ends, so every device shows and rings the same one. Each transition
// gives the whole new data; a field it leaves out is gone after the write, save the
// ring audience, which the document store keeps.

import type { RingAudience } from "./ring.ts";
import { timeMs } from "./time.ts";

export type TimerStatus = "running" | "paused" | "ringing" | "done";

export type TimerData = RingAudience & {
  status: TimerStatus;
  durationMs: number;
  /** Start of this run. Only a new run changes it, so with the id it names the run. */
  startedAt: string;
  /** While running. */
  endsAt?: string;
  /** While paused. */
  remainingMs?: number;
  /** When the countdown ended or was stopped. */
  completedAt?: string;
  /** It rings for nobody any more but still waits to be dismissed. */
  quiet?: true;
  /** A chime id; absent means each device's last-used one. */
  sound?: string;
};

const isoTime = (ms: number) => new Date(ms).toISOString();

export function startTimer(durationMs: number, nowMs: number): TimerData {
  return {
    status: "running",
    durationMs,
    startedAt: isoTime(nowMs),
    endsAt: isoTime(nowMs + durationMs),
  };
}

/** What is left on the clock; 0 for a timer that no longer counts. */
export function remainingMs(data: TimerData, nowMs: number): number {
  if (data.status === "paused") return data.remainingMs ?? 0;
  if (data.status !== "running" || !data.endsAt) return 0;
  return Math.max(0, timeMs(data.endsAt) - nowMs) || 0;
}

/** What stays through all states of a run. */
function runOf({ durationMs, startedAt, sound }: TimerData) {
  return { durationMs, startedAt, ...(sound !== undefined && { sound }) };
}

export function pauseTimer(data: TimerData, nowMs: number): TimerData {
  return { status: "paused", ...runOf(data), remainingMs: remainingMs(data, nowMs) };
}

export function resumeTimer(data: TimerData, nowMs: number): TimerData {
  const endsAt = isoTime(nowMs + remainingMs(data, nowMs));
  return { status: "running", ...runOf(data), endsAt };
}

/** The whole time once more. */
export function restartTimer(data: TimerData, nowMs: number): TimerData {
  return { status: "running", ...runOf(data), endsAt: isoTime(nowMs + data.durationMs) };
}

export function stopTimer(data: TimerData, nowMs: number): TimerData {
  return { status: "done", ...runOf(data), completedAt: isoTime(nowMs) };
}
