// The timers of data plugins run as jobs. Plugins sync but jobs don't, so each plugin names the one
// device that has jobs for its timers.

import { isDeepStrictEqual } from "node:util";
import { JOB_TYPE, plannedRunAfter, type JobData } from "../../shared/jobs.ts";
import { timeMs } from "../../shared/time.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import type { Clock } from "../lib/clock.ts";
import {
  findPlugin,
  installedPlugins,
  type PluginDocument,
  type TimerHook,
  type TimersOn,
} from "./installed-plugins.ts";

/** A hundred years. A later date couldn't be stored. */
const LONGEST_SECONDS = 3.2e9;

/** If two devices take over at the same time, both know by then which of them it is. */
const TAKE_OVER_DELAY_MS = 10_000;

interface PluginTimer {
  plugin: PluginDocument;
  timer: TimerHook;
}

/**
 * Intervals begin now, and a one-time timer in the past runs again. Only timers that repeat from a
 * given time keep to their times.
 */
export function restartTimerJobs(
  store: DocumentStore,
  plugin: PluginDocument,
  here: TimersOn,
  nowMs: number,
): void {
  const { manifest, hooks } = plugin.data;
  const kept = (hooks?.timers ?? [])
    .filter((timer) => timer.everySeconds !== undefined && hasBegun(store, { plugin, timer }))
    .map(runOf);
  store.transaction(() => {
    for (const { id, data } of store.list({ type: JOB_TYPE })) {
      if ((data as JobData).hook?.pluginId === manifest.id) store.delete(id);
    }
    store.timerRuns.keepOnly(plugin.id, kept);
    const { begun, ...data } = store.get(plugin.id)?.data ?? {};
    if (begun) store.update(plugin.id, { data: { ...data, ...(kept.length && { begun: kept }) } });
    matchTimerJobs(store, here, nowMs);
  });
}

/** Notes a run before it begins, so if this device is lost, the next one doesn't repeat it. */
export function noteTimerRun(
  store: DocumentStore,
  pluginId: string,
  hook: string,
  scheduledFor: string,
): void {
  const plugin = findPlugin(store, pluginId);
  if (!plugin) return;
  const { id, data } = plugin;
  const isDue = (timer: TimerHook) =>
    timer.everySeconds === undefined
      ? ownTimeOf({ plugin, timer }) === scheduledFor
      : timer.at !== undefined && timeMs(timer.at) <= timeMs(scheduledFor);
  const runs = (data.hooks?.timers ?? [])
    .filter((timer) => timer.impl === hook && isDue(timer))
    .map(runOf);
  const begun = begunOf(plugin);
  const newRuns = runs.filter((run) => !begun.includes(run));
  store.transaction(() => {
    for (const run of runs) store.timerRuns.add(id, run);
    if (newRuns.length) store.update(id, { data: { ...data, begun: [...begun, ...newRuns] } });
  });
}

const runOf = ({ impl, at }: TimerHook) => `${impl} ${at}`;

const begunOf = ({ data: { begun } }: PluginDocument) => (Array.isArray(begun) ? begun : []);

/** Whether the timer's first run has begun, here or on the device that ran it before. */
function hasBegun(store: DocumentStore, { plugin, timer }: PluginTimer): boolean {
  const run = runOf(timer);
  return begunOf(plugin).includes(run) || store.timerRuns.has(plugin.id, run);
}

/** When the timer should first run; undefined if it only has an interval. */
function ownTimeOf({ plugin, timer: { at } }: PluginTimer): string | undefined {
  const from = plugin.data.timersOn?.from;
  return at && typeof from === "string" && timeMs(at) < timeMs(from) ? from : at;
}

/** When the timer runs next; undefined if its only run is over. */
function nextRunOf(store: DocumentStore, wanted: PluginTimer, nowMs: number): string | undefined {
  const { at, everySeconds } = wanted.timer;
  if (at && hasBegun(store, wanted)) {
    return plannedRunAfter({ nextRun: at, everySeconds }, nowMs)?.nextRun;
  }
  return ownTimeOf(wanted) ?? new Date(nowMs + (everySeconds ?? 0) * 1000).toISOString();
}

/** Creates missing jobs for the timers of this device, and deletes those that don't belong here. */
export function matchTimerJobs(store: DocumentStore, here: TimersOn, nowMs: number): void {
  store.transaction(() => {
    const jobs = store.list({ type: JOB_TYPE });
    const missing = installedPlugins(store).flatMap((plugin) => timersOf(plugin, here));
    for (const { id, data } of jobs) {
      if (!(data as JobData).hook) continue;
      const at = missing.findIndex((wanted) => isJobOf(wanted, data as JobData));
      if (at === -1) store.delete(id);
      else missing.splice(at, 1);
    }
    for (const wanted of missing) {
      const nextRun = nextRunOf(store, wanted, nowMs);
      if (!nextRun) continue;
      const { impl, everySeconds, effects } = wanted.timer;
      const { id: pluginId, name } = wanted.plugin.data.manifest;
      const data: JobData = {
        hook: { pluginId, hook: impl },
        status: "scheduled",
        nextRun,
        everySeconds,
        ...(effects?.length && { effects }),
      };
      store.create({ type: JOB_TYPE, title: `${name}: ${impl}`, data });
    }
  });
}

function timersOf(plugin: PluginDocument, here: TimersOn): PluginTimer[] {
  const { hooks, disabled, enabled, timersOn } = plugin.data;
  if (!enabled || timersOn?.device !== here.device) return [];
  return (hooks?.timers ?? [])
    .filter((timer) => !disabled?.hooks?.includes(timer.impl) && hasTime(timer))
    .map((timer) => ({ plugin, timer }));
}

/** Another device may have written anything, so the times are checked. */
function hasTime({ at, everySeconds }: TimerHook): boolean {
  if (at !== undefined && (typeof at !== "string" || Number.isNaN(timeMs(at)))) return false;
  if (everySeconds === undefined) return at !== undefined;
  return typeof everySeconds === "number" && everySeconds > 0 && everySeconds < LONGEST_SECONDS;
}

function isJobOf(wanted: PluginTimer, { hook, ...job }: JobData): boolean {
  const { impl, everySeconds, effects = [] } = wanted.timer;
  return (
    isDeepStrictEqual(hook, { pluginId: wanted.plugin.data.manifest.id, hook: impl }) &&
    job.everySeconds === everySeconds &&
    (everySeconds !== undefined || job.nextRun === ownTimeOf(wanted)) &&
    isDeepStrictEqual(job.effects ?? [], effects)
  );
}

interface TakeOver {
  here: TimersOn;
  /** Returns the devices that have been removed from the account. */
  gone: (devices: string[]) => Promise<ReadonlySet<string>>;
  /** Returns false if another device may have written something that isn't here yet. */
  catchUp: () => Promise<boolean>;
  now: Clock;
  mayRun: (plugin: PluginDocument) => boolean;
  isShared: () => boolean;
}

/** A device that is only switched off keeps its timers. */
export async function takeOverTimers(store: DocumentStore, options: TakeOver): Promise<void> {
  const { here, gone, catchUp, now, mayRun, isShared } = options;
  const isOurs = (on: TimersOn) => on.account === here.account;
  const elsewhere = () =>
    installedPlugins(store).flatMap((plugin) => {
      const { timersOn, hooks } = plugin.data;
      const isElsewhere = timersOn && timersOn.device !== here.device && hooks?.timers?.length;
      return isElsewhere && mayRun(plugin) ? [{ plugin, timersOn }] : [];
    });
  const ours = elsewhere().filter(({ timersOn }) => isOurs(timersOn));
  const removed = await gone(ours.map(({ timersOn }) => timersOn.device));
  const free = () =>
    elsewhere().filter(({ timersOn }) =>
      // About other people's devices we only know whether the workspace is still shared.
      isOurs(timersOn) ? removed.has(timersOn.device) : !isShared(),
    );
  // Another device may have taken them over already.
  if (free().length === 0 || !(await catchUp())) return;
  const from = new Date(now() + TAKE_OVER_DELAY_MS).toISOString();
  for (const { plugin } of free()) {
    store.update(plugin.id, { data: { ...plugin.data, timersOn: { ...here, from } } });
  }
}
