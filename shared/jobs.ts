// Work that the system does later, on its own. Jobs never leave the device that holds
// them, so each runs in one place.

import type { Document } from "./documents.ts";
import { DAY_MS, timeMs, toLocalNaive } from "./time.ts";
import { deviceClock, meantWallMs, skippedTimeOf, type SkippedTime } from "./wall-clock.ts";

export const JOB_TYPE = "job";

export const JOB_EFFECTS = ["sound", "system-notification"] as const;
export type JobEffect = (typeof JOB_EFFECTS)[number];

export const MISSED_POLICIES = ["fire-late", "skip"] as const;

export type JobData = SkippedTime & {
  // One target; of several, the first here counts.
  /** Run as a new conversation. */
  prompt?: string;
  /** A saved script. */
  script?: { name: string; params?: Record<string, unknown> };
  /** A data plugin's timer hook. */
  hook?: { pluginId: string; hook: string };
  status: "scheduled" | "cancelled";
  nextRun: string;
  everyMinutes?: number;
  /** Goes before `everyMinutes`. */
  everySeconds?: number;
  /** The last day that it comes again, or the last minute on this device's clock. */
  until?: string;
  effects?: JobEffect[];
  /** For a run whose time passed while the application was closed; absent is late. */
  missedPolicy?: (typeof MISSED_POLICIES)[number];
  /** End of the last run. */
  lastRun?: string;
  runs?: number;
  /** Why the last run failed. */
  lastError?: string;
  /** The conversation had read what strangers wrote: its run may delete no more than it could. */
  isFromStrangers?: boolean;
  /** The run of a script or hook that began last, by its id. */
  begunRun?: string;
};

/**
 * The time from one run to the next, or undefined for a job that runs once. An interval
 * of nothing, which a script may have written, would run without pause.
 */
export function jobIntervalMs(
  job: Pick<JobData, "everySeconds" | "everyMinutes">,
): number | undefined {
  const ms =
    job.everySeconds !== undefined ? job.everySeconds * 1000 : Number(job.everyMinutes) * 60_000;
  return Number.isFinite(ms) && ms > 0 ? ms : undefined;
}

/**
 * The first planned run after a moment, counted from the stored one. However late a run was,
 * the next one keeps its time; whole days are days of the calendar, so "every morning at 7"
 * stays at 7 in summer. Undefined for a job that runs once, and after the last one.
 */
export function plannedRunAfter(job: PlannedRuns, afterMs: number): PlannedRun | undefined {
  const run = runAfter(job, afterMs);
  return run && isAfterEnd(run.nextRun, job.until) ? undefined : run;
}

export function isAfterEnd(time: string, until: string | undefined): boolean {
  return !!until && toLocalNaive(time).slice(0, until.length) > until;
}

type PlannedRun = Pick<JobData, "nextRun" | "skippedTime">;
type PlannedRuns = PlannedRun & Pick<JobData, "everySeconds" | "everyMinutes" | "until">;

/** The run at a time on this device's wall. */
export function runAtWall(wallMs: number): PlannedRun {
  const nextRun = new Date(deviceClock.instantOf(wallMs)).toISOString();
  return { nextRun, ...skippedTimeOf(wallMs) };
}

function runAfter(job: PlannedRuns, afterMs: number): PlannedRun | undefined {
  const intervalMs = jobIntervalMs(job);
  if (!intervalMs) return undefined;
  const stored = nextRunMs(job);
  const plannedMs = Number.isNaN(stored) ? afterMs : stored;

  const step = Math.floor((afterMs - plannedMs) / intervalMs) + 1;
  if (intervalMs % DAY_MS !== 0) {
    return { nextRun: new Date(plannedMs + step * intervalMs).toISOString() };
  }

  const wallMs = meantWallMs(plannedMs, job);
  // The clocks may have changed in between: then the step before or after is the first.
  const next = [step - 1, step, step + 1]
    .map((steps) => wallMs + steps * intervalMs)
    .find((wall) => deviceClock.instantOf(wall) > afterMs);
  return next === undefined ? undefined : runAtWall(next);
}

/**
 * Names one run of a job until it is recorded, so that a run which was cut off is found
 * again at the next start.
 */
export function jobRunId({ id, data }: Pick<Document, "id" | "data">): string {
  const { runs = 0, nextRun } = data as JobData;
  return `job:${id}:${runs}:${nextRun}`;
}

/** NaN when it cannot be read. Scripts write jobs too, and may leave the time out. */
export function nextRunMs({ nextRun }: { nextRun?: unknown }): number {
  return timeMs(nextRun);
}

export function isDueJob(job: JobData, nowMs: number): boolean {
  return job.status === "scheduled" && nextRunMs(job) <= nowMs;
}
