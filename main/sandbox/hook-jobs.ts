// The timer hooks of data plugins wait as jobs. Plugins sync and jobs do not, so a plugin
// names the one device that runs its timers. That one keeps a job for each, all others none;
// both follow from the documents, whoever changed them.

import { isDeepStrictEqual } from "node:util";
import { JOB_TYPE, type JobData } from "../../shared/jobs.ts";
import { timeMs } from "../../shared/time.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import {
  installedPlugins,
  type PluginDocument,
  type TimerHook,
  type TimersOn,
} from "./installed-plugins.ts";

/** A hundred years; the time of a later run could not be written. */
const LONGEST_SECONDS = 3.2e9;

interface HookJob {
  pluginId: string;
  timer: TimerHook;
}

/** Every interval counts from now, and what was due in the past runs again. */
export function restartTimerJobs(
  store: DocumentStore,
  { data: { manifest } }: PluginDocument,
  here: TimersOn,
  nowMs: number,
): void {
  store.transaction(() => {
    for (const { id, data } of store.list({ type: JOB_TYPE })) {
      if ((data as JobData).hook?.pluginId === manifest.id) store.delete(id);
    }
    settleTimerJobs(store, here, nowMs, manifest.id);
  });
}

/** Jobs for the timers that run on this device, and for no others. Those that wait go on waiting. */
export function settleTimerJobs(
  store: DocumentStore,
  here: TimersOn,
  nowMs: number,
  restarted?: string,
): void {
  store.transaction(() => {
    const jobs = store.list({ type: JOB_TYPE });
    const plugins = installedPlugins(store).map((plugin) => {
      const { timersOn, manifest } = plugin.data;
      // From before a device was named: it is the one whose jobs these are.
      const isFromBefore =
        !timersOn && jobs.some(({ data }) => (data as JobData).hook?.pluginId === manifest.id);
      return isFromBefore ? runTimersHere(store, plugin, here) : plugin;
    });
    const missing = plugins.flatMap((plugin) => timersOf(plugin, here));
    for (const { id, data } of jobs) {
      if (!(data as JobData).hook) continue;
      const at = missing.findIndex((wanted) => isJobOf(wanted, data as JobData));
      if (at === -1) store.delete(id);
      else missing.splice(at, 1);
    }
    for (const { pluginId, timer } of missing) {
      const { impl, at, everySeconds, effects } = timer;
      // It has run, here or on the device that was named before.
      const isOver = everySeconds === undefined && at !== undefined && timeMs(at) <= nowMs;
      if (isOver && pluginId !== restarted) continue;
      const data: JobData = {
        hook: { pluginId, hook: impl },
        status: "scheduled",
        nextRun: at ?? new Date(nowMs + (everySeconds ?? 0) * 1000).toISOString(),
        ...(everySeconds !== undefined && { everySeconds }),
        ...(effects?.length && { effects }),
      };
      store.create({ type: JOB_TYPE, title: `hook:${pluginId}:${impl}`, data });
    }
  });
}

function runTimersHere(store: DocumentStore, { id, data }: PluginDocument, here: TimersOn) {
  return store.update(id, { data: { ...data, timersOn: here } }) as PluginDocument;
}

function timersOf({ data }: PluginDocument, here: TimersOn): HookJob[] {
  const { manifest, hooks, disabled, enabled, timersOn } = data;
  if (!enabled || timersOn?.device !== here.device) return [];
  return (hooks?.timers ?? [])
    .filter((timer) => !disabled?.hooks?.includes(timer.impl) && hasTime(timer))
    .map((timer) => ({ pluginId: manifest.id, timer }));
}

/** Another device may have written anything. */
function hasTime({ at, everySeconds }: TimerHook): boolean {
  if (at !== undefined && (typeof at !== "string" || Number.isNaN(timeMs(at)))) return false;
  if (everySeconds === undefined) return at !== undefined;
  return typeof everySeconds === "number" && everySeconds > 0 && everySeconds < LONGEST_SECONDS;
}

function isJobOf({ pluginId, timer }: HookJob, { hook, ...job }: JobData): boolean {
  const { impl, at, everySeconds, effects = [] } = timer;
  return (
    isDeepStrictEqual(hook, { pluginId, hook: impl }) &&
    job.everySeconds === everySeconds &&
    (everySeconds !== undefined || job.nextRun === at) &&
    isDeepStrictEqual(job.effects ?? [], effects)
  );
}

export interface TakeOver {
  here: TimersOn;
  /** Those of them that the account has let go. */
  gone: (devices: string[]) => Promise<ReadonlySet<string>>;
  mayRun: (plugin: PluginDocument) => boolean;
  isShared: () => boolean;
}

/** From devices that have left the account. One that is only off keeps its timers. */
export async function takeOverTimers(store: DocumentStore, options: TakeOver): Promise<void> {
  const { here, gone, mayRun, isShared } = options;
  const isOurs = (on: TimersOn) => on.account === here.account;
  const elsewhere = () =>
    installedPlugins(store).flatMap((plugin) => {
      const { timersOn, hooks } = plugin.data;
      const isElsewhere = timersOn && timersOn.device !== here.device && hooks?.timers?.length;
      return isElsewhere && mayRun(plugin) ? [{ plugin, timersOn }] : [];
    });
  const ours = elsewhere().filter(({ timersOn }) => isOurs(timersOn));
  const left = await gone(ours.map(({ timersOn }) => timersOn.device));
  for (const { plugin, timersOn } of elsewhere()) {
    // Of other people's devices one only knows whether they still share the workspace.
    const isFree = isOurs(timersOn) ? left.has(timersOn.device) : !isShared();
    if (isFree) runTimersHere(store, plugin, here);
  }
}
