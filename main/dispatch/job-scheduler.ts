// Runs scheduled jobs from what is stored in their documents. Recording a run changes the job, and
// every change of a job sets the timeout for its next run.

import type { Document, SyncableStore } from "../../shared/documents.ts";
import {
  JOB_TYPE,
  jobIntervalMs,
  jobRunId,
  nextRunMs,
  plannedRunAfter,
  runAtWall,
  type JobData,
} from "../../shared/jobs.ts";
import { DAY_MS, MINUTE_MS } from "../../shared/time.ts";
import { meantWallMs, wallClocks } from "../../shared/wall-clock.ts";
import { MAX_TIMER_MS, systemClock, systemTimers, type Clock, type Timers } from "../lib/clock.ts";
import { errorText, type OnError } from "../lib/errors.ts";
import { recordJobRun } from "../plugins/jobs.ts";
import { logFailure, withMissedTime, type Effect } from "./effects.ts";

export interface TimerHookParams {
  firedAt: string;
  scheduledFor: string;
}

export interface JobRunReport {
  /** The job as it was just before the run. */
  job: Document;
  ok: boolean;
  error?: string;
}

export interface JobSchedulerDeps {
  store: SyncableStore;
  now?: Clock;
  timers?: Timers;
  runPrompt: (prompt: string, job: Document) => Promise<unknown>;
  runScript: (
    name: string,
    params: Record<string, unknown> | null,
    job: Document,
  ) => Promise<unknown>;
  runHook: (pluginId: string, hook: string, params: TimerHookParams) => Promise<unknown>;
  /** False if the plugin is gone or off. Then nothing sounds, but the run reports why it failed. */
  hookReady?: (pluginId: string, hook: string) => boolean;
  /** Waits for the latest changes: another device may have taken over the plugin's timers. */
  catchUp?: () => Promise<void>;
  /** Whether the prompt of this run had already started when the application ended. */
  hasBegun?: (job: Document) => boolean;
  fireEffects?: (effects: readonly Effect[], job: Document) => void;
  onFired?: (report: JobRunReport) => void;
  onError?: OnError;
}

/** A run that starts later than this was missed, because the computer was off or asleep. */
const MISSED_AFTER_MS = 5_000;
/** Without a connection there are no changes to wait for, and this may be the only computer. */
const LONGEST_CATCH_UP_MS = 10 * MINUTE_MS;

export class JobScheduler {
  readonly now: Clock;
  readonly #deps: JobSchedulerDeps;
  readonly #timers: Timers;
  readonly #timeouts = new Map<string, () => void>();
  readonly #running = new Set<string>();
  /** The previous time zone for jobs that were running when the time zone changed. */
  readonly #earlierZones = new Map<string, string>();
  #unsubscribe = () => {};
  #stopped = true;

  constructor(deps: JobSchedulerDeps) {
    this.#deps = deps;
    this.now = deps.now ?? systemClock;
    this.#timers = deps.timers ?? systemTimers;
  }

  start(): void {
    this.#unsubscribe();
    this.#stopped = false;
    this.#unsubscribe = this.#deps.store.onChange(({ id, docType }) => {
      if (docType !== JOB_TYPE) return;
      this.clear(id);
      const doc = this.#deps.store.get(id);
      if (doc) this.#armGuarded(doc);
    });
    this.rearmAll();
  }

  /** A run that is interrupted by this isn't recorded, so it continues at the next start. */
  stop(): void {
    this.#stopped = true;
    this.#unsubscribe();
    for (const cancel of this.#timeouts.values()) cancel();
    this.#timeouts.clear();
  }

  rearmAll(): void {
    for (const job of this.#deps.store.list({ type: JOB_TYPE })) this.#armGuarded(job);
  }

  /** "Every evening at 9" is 9 o'clock where the user is now. */
  retime(lastZone: string): void {
    for (const job of this.#deps.store.list({ type: JOB_TYPE })) {
      // If the planned time, which identifies a run, changed during it, the job would start again.
      if (!this.#hasBegun(job)) this.#retime(job, lastZone);
      else if (!this.#earlierZones.has(job.id)) this.#earlierZones.set(job.id, lastZone);
    }
  }

  #retime(job: Document, lastZone: string): void {
    const data = job.data as JobData;
    const intervalMs = jobIntervalMs(data);
    const dueMs = nextRunMs(data);
    if (data.status !== "scheduled" || data.hook || !intervalMs || intervalMs % DAY_MS) return;
    if (Number.isNaN(dueMs)) return;

    const nowMs = this.now();
    const moved = runAtWall(meantWallMs(dueMs, data, wallClocks()(lastZone)));
    const isOver = dueMs > nowMs && nextRunMs(moved) <= nowMs;
    const next = isOver ? plannedRunAfter({ ...data, ...moved }, nowMs) : moved;
    if (next) this.#deps.store.update(job.id, { data: { ...data, ...next } });
  }

  clear(id: string): void {
    this.#timeouts.get(id)?.();
    this.#timeouts.delete(id);
  }

  arm(job: Document, nowMs: number = this.now()): void {
    const data = job.data as JobData;
    if (this.#stopped || data.status !== "scheduled") return;

    const delayMs = nextRunMs(data) - nowMs;
    if (delayMs <= 0 && data.missedPolicy === "skip" && !this.#hasBegun(job)) {
      this.#skipMissed(job);
      return;
    }
    const intervalMs = jobIntervalMs(data);
    // A day can have 25 hours, so a little more than one interval is normal.
    if (intervalMs && data.lastRun && delayMs > 2 * intervalMs) {
      // The clock was ahead at the last run. The change caused by this write arms the job.
      const next = plannedRunAfter(data, nowMs) ?? { status: "cancelled" };
      this.#deps.store.update(job.id, { data: { ...data, ...next } });
      return;
    }

    this.clear(job.id);
    // If the time can't be read, the job runs at once, and a valid time is stored afterwards.
    const waitMs = Number.isNaN(delayMs) ? 0 : Math.max(0, Math.min(delayMs, MAX_TIMER_MS));
    this.#fireIn(waitMs, job.id);
  }

  /** Runs the job if it is due. It never runs twice at the same time. */
  async fire(id: string, isCaughtUp = false): Promise<void> {
    this.clear(id);
    if (this.#stopped || this.#running.has(id)) return;
    const job = this.#deps.store.get(id);
    if (job?.type !== JOB_TYPE) return;
    const data = job.data as JobData;
    if (data.status !== "scheduled") return;
    // The timeout ended early, or the clock was set back. The time is passed on, because reading
    // the clock again could find that the job is now late and count it as missed.
    const nowMs = this.now();
    if (nextRunMs(data) > nowMs) return this.arm(job, nowMs);
    const wasMissed = nowMs - nextRunMs(data) > MISSED_AFTER_MS;
    if (data.hook && wasMissed && !isCaughtUp) return this.#fireWhenCaughtUp(job, nowMs);

    const report: JobRunReport = { job, ok: true };
    this.#running.add(id);
    try {
      const hasBegun = this.#hasBegun(job);
      const shown = wasMissed ? withMissedTime(job, nextRunMs(data)) : job;
      if (!hasBegun) this.#fireEffects(shown, data);
      if (typeof data.prompt !== "string") this.#beginOnce(job, hasBegun);
      await this.#runTarget(job, data);
    } catch (error) {
      report.ok = false;
      report.error = errorText(error);
    } finally {
      this.#running.delete(id);
    }
    if (this.#stopped && !report.ok) return;

    const zoneLeft = this.#earlierZones.get(id);
    this.#earlierZones.delete(id);
    try {
      const recorded = recordJobRun(this.#deps.store, id, this.now(), report.error);
      if (zoneLeft) this.#retime(recorded, zoneLeft);
    } catch {
      // The job was deleted during the run, or the workspace has been closed.
    }
    this.#deps.onFired?.(report);
  }

  /** Waits at most until the next planned time, since the job would run then anyway. */
  async #fireWhenCaughtUp({ id, data }: Document, nowMs: number): Promise<void> {
    const planned = plannedRunAfter(data as JobData, nowMs);
    const waitMs = planned ? nextRunMs(planned) - nowMs : LONGEST_CATCH_UP_MS;
    this.#fireIn(Math.min(waitMs, LONGEST_CATCH_UP_MS), id, true);
    await this.#deps.catchUp?.();
    await this.fire(id, true);
  }

  #fireIn(delayMs: number, id: string, isCaughtUp = false): void {
    const run = () =>
      this.fire(id, isCaughtUp).catch((error: unknown) => this.#report(`job:${id}`, error));
    const cancel = this.#timers.after(delayMs, () => void run());
    this.#timeouts.set(id, cancel);
  }

  #hasBegun(job: Document): boolean {
    return job.data.begunRun === jobRunId(job) || this.#deps.hasBegun?.(job) === true;
  }

  /** A script that was cut off would repeat everything. A conversation can continue. */
  #beginOnce(job: Document, hasBegun: boolean): void {
    if (hasBegun) throw new Error("cut off by the end of the application; it may have acted");
    this.#deps.store.update(job.id, { data: { ...job.data, begunRun: jobRunId(job) } });
  }

  /** A repeating job continues at its next planned time; any other is finished. */
  #skipMissed(job: Document): void {
    const change = plannedRunAfter(job.data as JobData, this.now()) ?? { status: "cancelled" };
    this.#deps.store.update(job.id, { data: { ...job.data, ...change } });
  }

  #fireEffects(job: Document, { effects, prompt, script, hook }: JobData): void {
    if (!effects?.length) return;
    const runsHook = typeof prompt !== "string" && !script && hook;
    if (runsHook && this.#deps.hookReady?.(hook.pluginId, hook.hook) === false) return;
    try {
      this.#deps.fireEffects?.(effects, job);
    } catch (error) {
      this.#report(`effects:${job.id}`, error);
    }
  }

  async #runTarget(job: Document, { prompt, script, hook, nextRun }: JobData): Promise<void> {
    // Scripts write jobs too, and may use null for missing fields.
    if (typeof prompt === "string") {
      await this.#deps.runPrompt(prompt, job);
    } else if (script) {
      await this.#deps.runScript(script.name, script.params ?? null, job);
    } else if (hook) {
      const firedAt = new Date(this.now()).toISOString();
      await this.#deps.runHook(hook.pluginId, hook.hook, { firedAt, scheduledFor: nextRun });
    } else {
      throw new Error("job has no target (prompt/script/hook)");
    }
  }

  #armGuarded(job: Document): void {
    try {
      this.arm(job);
    } catch (error) {
      this.#report(`arm:${job.id}`, error);
    }
  }

  #report(context: string, error: unknown): void {
    (this.#deps.onError ?? logFailure)(context, error);
  }
}
