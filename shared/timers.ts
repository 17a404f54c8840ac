// A countdown timer. While it runs, only its end is stored, so every device rings at the same time.
// The functions here return the timer's complete new data. A field that they leave out is deleted,
// except those that say who hears it, which the document store keeps.

import type { RingAudience } from "./ring.ts";
import { timeMs } from "./time.ts";

export const TIMER_TYPE = "timer";

export type TimerStatus = "running" | "paused" | "ringing" | "done";

export type TimerData = RingAudience & {
  status: TimerStatus;
  durationMs: number;
  /** Changes only with a new run, so together with the id it identifies the run. */
  startedAt: string;
  /** When the countdown ends; only while it runs. */
  endsAt?: string;
  /** What is left; only while the timer is paused. */
  remainingMs?: number;
  /** When the countdown ended or was stopped. */
  completedAt?: string;
  /** It has stopped ringing for everyone, but still waits to be dismissed. */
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

/** The time left; 0 for a timer that no longer counts. */
export function remainingMs(data: TimerData, nowMs: number): number {
  if (data.status === "paused") return data.remainingMs ?? 0;
  if (data.status !== "running" || !data.endsAt) return 0;
  return Math.max(0, timeMs(data.endsAt) - nowMs) || 0;
}

/** The fields that stay the same as long as a run lasts. */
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

export function restartTimer(data: TimerData, nowMs: number): TimerData {
  return { status: "running", ...runOf(data), endsAt: isoTime(nowMs + data.durationMs) };
}

export function stopTimer(data: TimerData, nowMs: number): TimerData {
  return { status: "done", ...runOf(data), completedAt: isoTime(nowMs) };
}
