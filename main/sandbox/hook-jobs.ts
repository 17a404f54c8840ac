// The timer hooks of data plugins wait as jobs. Jobs stay on the device that made them
// while plugins sync, so they are held against the plugins whenever documents change.

import { JOB_TYPE, type JobData } from "../../shared/jobs.ts";
import { timeMs } from "../../shared/time.ts";
import type { DocumentStore } from "../documents/document-store.ts";
import { findPlugin, type PluginDocument } from "./installed-plugins.ts";

const titlePrefix = (pluginId: string) => `hook:${pluginId}:`;

export interface ArmOptions {
  nowMs: number;
  /** Leaves out hooks for a time that has passed: they have run. */
  skipPast?: boolean;
}

/** Every interval counts from now; whatever waited before is replaced. */
export function armTimerJobs(
  store: DocumentStore,
  { data: { manifest, hooks, disabled } }: PluginDocument,
  { nowMs, skipPast = false }: ArmOptions,
): void {
  store.transaction(() => {
    disarmTimerJobs(store, manifest.id);
    for (const { impl, at, everySeconds, effects } of hooks?.timers ?? []) {
      if (disabled?.hooks?.includes(impl)) continue;
      if (skipPast && at && everySeconds === undefined && timeMs(at) <= nowMs) continue;
      const data: JobData = {
        hook: { pluginId: manifest.id, hook: impl },
        status: "scheduled",
        nextRun: at ?? new Date(nowMs + (everySeconds ?? 0) * 1000).toISOString(),
        ...(everySeconds !== undefined && { everySeconds }),
        ...(effects?.length && { effects }),
      };
      store.create({ type: JOB_TYPE, title: titlePrefix(manifest.id) + impl, data });
    }
  });
}

export function disarmTimerJobs(store: DocumentStore, pluginId: string): void {
  for (const { id, title } of store.list({ type: JOB_TYPE })) {
    if (title.startsWith(titlePrefix(pluginId))) store.delete(id);
  }
}

/** Takes away the jobs of plugins that were removed or switched off, here or elsewhere. */
export function sweepHookJobs(store: DocumentStore): void {
  for (const { id, data } of store.list({ type: JOB_TYPE })) {
    const { hook } = data as JobData;
    if (!hook) continue;
    const plugin = findPlugin(store, hook.pluginId);
    const waits = plugin?.data.hooks?.timers?.some(({ impl }) => impl === hook.hook);
    if (!plugin?.data.enabled || !waits) store.delete(id);
  }
}
