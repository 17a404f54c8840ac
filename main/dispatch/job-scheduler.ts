// Runs scheduled jobs. The documents are the only lasting state: every start, and every
// change of a job, arms one timeout from what is stored. A run's own bookkeeping is such
// a change too, and that is what arms the next run.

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
import { dueJobs, recordJobRun } from "../plugins/jobs.ts";
import { logFailure, withMissedTime, type Effect, type ScheduledEffects } from "./effects.ts";

export interface TimerHookParams {
  /** When the run began. */
  firedAt: string;
  /** The job's stored time, which may lie in the past. */
  scheduledFor: string;
}

export interface JobRunReport {
  /** As it was just before the run. */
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
  /**
   * Whether a hook could run now. One whose plugin is gone or off makes no sound and no
   * notification; its run still tells why it was refused.
   */
  hookReady?: (pluginId: string, hook: string) => boolean;
  /**
   * Resolves once this device knows what the others did while it was off: one of them may have
   * taken over the plugin's timers, whose jobs then go.
   */
  hearNews?: () => Promise<void>;
  /** Whether the prompt that is due began before and was cut off by the end of the application. */
  hasBegun?: (job: Document) => boolean;
  fireEffects?: (effects: readonly Effect[], job: Document) => void;
  scheduleEffects?: (effects: ScheduledEffects) => void;
  cancelScheduledEffects?: (jobId: string) => void;
  onFired?: (report: JobRunReport) => void;
  onError?: OnError;
}

/** A run that begins so much after its time was missed: the computer was off, or slept. */
const MISSED_AFTER_MS = 5_000;
/** Without a line there is no news, and this computer may be the only one. */
const LONGEST_NEWS_WAIT_MS = 10 * MINUTE_MS;

export class JobScheduler {
  readonly now: Clock;
  readonly #deps: JobSchedulerDeps;
  readonly #timers: Timers;
  readonly #timeouts = new Map<string, () => void>();
  readonly #running = new Set<string>();
  /** Where the device was before, of jobs whose run was under way when that changed. */
  readonly #zonesLeft = new Map<string, string>();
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

  /** A run in progress that this cuts off is not recorded: it goes on at the next start. */
  stop(): void {
    this.#stopped = true;
    this.#unsubscribe();
    for (const cancel of this.#timeouts.values()) cancel();
    this.#timeouts.clear();
  }

  rearmAll(): void {
    for (const job of this.#deps.store.list({ type: JOB_TYPE })) this.#armGuarded(job);
  }

  /** Keeps "every evening at 9" at the nine of the place that this device has travelled to. */
  retime(lastZone: string): void {
    for (const job of this.#deps.store.list({ type: JOB_TYPE })) {
      // Its time names the run: with another one it would begin again.
      if (!this.#hasBegun(job)) this.#retime(job, lastZone);
      else if (!this.#zonesLeft.has(job.id)) this.#zonesLeft.set(job.id, lastZone);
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

  due(): Document[] {
    return dueJobs(this.#deps.store, this.now());
  }

  clear(id: string): void {
    this.#timeouts.get(id)?.();
    this.#timeouts.delete(id);
    this.#deps.cancelScheduledEffects?.(id);
  }

  arm(job: Document, nowMs: number = this.now()): void {
    const data = job.data as JobData;
    if (this.#stopped || data.status !== "scheduled") return;

    const dueAt = nextRunMs(data);
    const delayMs = dueAt - nowMs;
    if (delayMs <= 0 && data.missedPolicy === "skip" && !this.#hasBegun(job)) {
      this.#skipMissed(job);
      return;
    }
    const intervalMs = jobIntervalMs(data);
    // A day can have 25 hours, so one interval and a little is no sign yet.
    if (intervalMs && data.lastRun && delayMs > 2 * intervalMs) {
      // The clock was ahead when it last ran. The change that this write announces arms it.
      const next = plannedRunAfter(data, nowMs) ?? { status: "cancelled" };
      this.#deps.store.update(job.id, { data: { ...data, ...next } });
      return;
    }

    this.clear(job.id);
    // An unreadable time gives no delay: the run then stores a good one.
    const waitMs = Number.isNaN(delayMs) ? 0 : Math.max(0, Math.min(delayMs, MAX_TIMER_MS));
    this.#fireIn(waitMs, job.id);
    if (data.effects?.length) {
      const { id: jobId, title } = job;
      this.#deps.scheduleEffects?.({ jobId, fireAt: dueAt, effects: data.effects, title });
    }
  }

  /** Runs the job when it is due; at most one run of a job is in progress. */
  async fire(id: string, hasNews = false): Promise<void> {
    this.clear(id);
    if (this.#stopped || this.#running.has(id)) return;
    const job = this.#deps.store.get(id);
    if (job?.type !== JOB_TYPE) return;
    const data = job.data as JobData;
    if (data.status !== "scheduled") return;
    // The timeout was capped or a moment early, or the clock was set back. Looking at the
    // clock again could find the time just past, and count the run as missed.
    const nowMs = this.now();
    if (nextRunMs(data) > nowMs) return this.arm(job, nowMs);
    const wasMissed = nowMs - nextRunMs(data) > MISSED_AFTER_MS;
    if (data.hook && wasMissed && !hasNews) return this.#fireAfterNews(job, nowMs);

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

    const zoneLeft = this.#zonesLeft.get(id);
    this.#zonesLeft.delete(id);
    try {
      const recorded = recordJobRun(this.#deps.store, id, this.now(), report.error);
      if (zoneLeft) this.#retime(recorded, zoneLeft);
    } catch {
      // Deleted during the run, or the workspace has been closed.
    }
    this.#deps.onFired?.(report);
  }

  /** Waits no longer than to its next planned time: then it would run in any case. */
  async #fireAfterNews({ id, data }: Document, nowMs: number): Promise<void> {
    const planned = plannedRunAfter(data as JobData, nowMs);
    const waitMs = planned ? nextRunMs(planned) - nowMs : LONGEST_NEWS_WAIT_MS;
    this.#fireIn(Math.min(waitMs, LONGEST_NEWS_WAIT_MS), id, true);
    await this.#deps.hearNews?.();
    await this.fire(id, true);
  }

  #fireIn(delayMs: number, id: string, hasNews = false): void {
    const run = () =>
      this.fire(id, hasNews).catch((error: unknown) => this.#report(`job:${id}`, error));
    const cancel = this.#timers.after(delayMs, () => void run());
    this.#timeouts.set(id, cancel);
  }

  #hasBegun(job: Document): boolean {
    return job.data.begunRun === jobRunId(job) || this.#deps.hasBegun?.(job) === true;
  }

  /** A conversation goes on where it was cut off; a script would do all its work a second time. */
  #beginOnce(job: Document, hasBegun: boolean): void {
    if (hasBegun) throw new Error("cut off by the end of the application; it may have acted");
    this.#deps.store.update(job.id, { data: { ...job.data, begunRun: jobRunId(job) } });
  }

  /** A repeating job goes on at its next planned time; a one-shot is over. */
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
    // Scripts write jobs too, and null for what a job does not have.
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
