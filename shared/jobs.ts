// Work that the system does later, by itself. Jobs never leave the device that holds them, so each
// runs in only one place.

import type { Document } from "./documents.ts";
import { DAY_MS, timeMs, toLocalNaive } from "./time.ts";
import { deviceClock, meantWallMs, skippedTimeOf, type SkippedTime } from "./wall-clock.ts";

export const JOB_TYPE = "job";

export const JOB_EFFECTS = ["sound", "system-notification"] as const;
export type JobEffect = (typeof JOB_EFFECTS)[number];

export const MISSED_POLICIES = ["fire-late", "skip"] as const;

export type JobData = SkippedTime & {
  // What the job runs. If several are given, the first one listed here counts.
  /** Starts a new conversation with this text. */
  prompt?: string;
  script?: { name: string; params?: Record<string, unknown> };
  /** A data plugin's timer hook. */
  hook?: { pluginId: string; hook: string };
  status: "scheduled" | "cancelled";
  nextRun: string;
  everyMinutes?: number;
  /** If `everyMinutes` is given as well, this counts. */
  everySeconds?: number;
  /** The last day on which the job repeats, or the last minute on this device's clock. */
  until?: string;
  effects?: JobEffect[];
  /** What to do if its time passed while the application was closed: by default it runs late. */
  missedPolicy?: (typeof MISSED_POLICIES)[number];
  lastRun?: string;
  runs?: number;
  lastError?: string;
  /** What the user wrote when a model scheduled this. Empty if a web page may have ordered it. */
  order?: string;
  /** The title and prompt without the words that only the user's documents had, if there are any. */
  publicPart?: string;
  /** The id of the script's or hook's latest run. */
  begunRun?: string;
};

/** Undefined for a job that runs once. An interval of zero doesn't count: it would never pause. */
export function jobIntervalMs(
  job: Pick<JobData, "everySeconds" | "everyMinutes">,
): number | undefined {
  const ms =
    job.everySeconds !== undefined ? job.everySeconds * 1000 : Number(job.everyMinutes) * 60_000;
  return Number.isFinite(ms) && ms > 0 ? ms : undefined;
}

/**
 * The next run after a moment, counted from the planned time, so a late run doesn't shift it. Whole
 * days follow the calendar: "every morning at 7" stays at 7 in summer.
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
  // The clocks may have changed in between, so the right step may be the one before or after.
  const next = [step - 1, step, step + 1]
    .map((steps) => wallMs + steps * intervalMs)
    .find((wall) => deviceClock.instantOf(wall) > afterMs);
  return next === undefined ? undefined : runAtWall(next);
}

/** Stays the same until the run is recorded, so an interrupted run is known at the next start. */
export function jobRunId({ id, data }: Pick<Document, "id" | "data">): string {
  const { runs = 0, nextRun } = data as JobData;
  return `job:${id}:${runs}:${nextRun}`;
}

/** NaN when there is no readable time. Scripts write jobs too, and may leave it out. */
export function nextRunMs({ nextRun }: { nextRun?: unknown }): number {
  return timeMs(nextRun);
}

export function isDueJob(job: JobData, nowMs: number): boolean {
  return job.status === "scheduled" && nextRunMs(job) <= nowMs;
}
