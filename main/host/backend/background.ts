// Runs everything in the open workspace that works without the user: jobs, timers, alarms, hooks of
// plugins and repeating to-dos. At each start, they are set up again from the documents.

import type { Document } from "../../../shared/documents.ts";
import { logFailure, NOTIFY_EFFECTS } from "../../dispatch/effects.ts";
import { JOB_TYPE, jobRunId } from "../../../shared/jobs.ts";
import { ringsFor } from "../../../shared/ring.ts";
import type { ToolRegistry } from "../../tools/tool-registry.ts";
import { AlarmWatcher } from "../../dispatch/alarm-watcher.ts";
import { startChangeHookDispatcher } from "../../dispatch/change-hooks.ts";
import { JobScheduler } from "../../dispatch/job-scheduler.ts";
import { TimerWatcher } from "../../dispatch/timer-watcher.ts";
import type { DocumentStore } from "../../documents/document-store.ts";
import { moveAlarmsWithClock } from "../../documents/own-clock.ts";
import { settledWithin } from "../../lib/async.ts";
import { followTimeZone } from "../../lib/time-zone.ts";
import { migrateMemoryDocs } from "../../plugins/memory.ts";
import { startRecurringTodos } from "../../plugins/todo-series.ts";
import { noteTimerRun } from "../../sandbox/hook-jobs.ts";
import type { SettingsStore } from "../../workspaces/settings-store.ts";
import type { ChatRuns } from "./chat-runs.ts";
import type { EventHub } from "./event-hub.ts";
import type { Extensions } from "./extensions.ts";
import type { BackendOptions } from "./types.ts";

/** Enough to notice that the computer woke up (ten seconds) and to get others' changes. */
const RING_CATCH_UP_MS = 20_000;
/** Other work doesn't wait any longer for the connections. */
const CONNECTIONS_LIMIT_MS = 30_000;

export interface BackgroundSetup {
  documents: DocumentStore;
  /** The same documents with the times as they are stored, by the account's clock. */
  stored: DocumentStore;
  registry: ToolRegistry;
  settings: SettingsStore;
  chat: ChatRuns;
  events: EventHub;
  account: BackendOptions["accountManager"];
  fireEffects: BackendOptions["fireEffects"];
  withdrawNotification: BackendOptions["withdrawNotification"];
  extensions: Pick<Extensions, "changeHooks" | "catchUp" | "hookReady" | "runHook">;
  /** Resolves when the saved connections are ready or have failed. */
  connected: Promise<unknown>;
}

/** `started` gets each part's function to stop it, in case a later part fails. */
export function startBackground(
  setup: BackgroundSetup,
  started: (stop: () => unknown) => void,
): void {
  const { documents, settings, chat, events, account, fireEffects, extensions } = setup;
  const docsChanged = () => events.emit({ type: "docs-changed" });

  const runHook = (pluginId: string, hook: string, params: object) =>
    extensions.runHook(pluginId, hook, params);

  // Overdue jobs run at once, and may need a tool of a connection.
  const connected = settledWithin(setup.connected, CONNECTIONS_LIMIT_MS);

  const scheduler = new JobScheduler({
    store: documents,
    hasBegun: (job) => chat.has(jobRunId(job)),
    runPrompt: async (prompt, job) => {
      const { status, error } = await chat.startOrResume(jobRunId(job), prompt, job);
      if (status === "failed") throw new Error(error ?? "the run failed");
    },
    runScript: (name, params) => runScript(setup.registry, name, params),
    runHook: (pluginId, hook, params) => {
      noteTimerRun(documents, pluginId, hook, params.scheduledFor);
      return runHook(pluginId, hook, params);
    },
    catchUp: () => extensions.catchUp(),
    hookReady: (pluginId, hook) => extensions.hookReady(pluginId, hook),
    fireEffects,
    onFired: ({ job, error }) => {
      docsChanged();
      // Somebody may rely on a silent job, such as one that switches on an alarm.
      if (error === undefined || typeof job.data.prompt !== "string") return;
      // A monthly job schedules its next run itself, so a failed run may have been its last.
      const comesAgain = documents
        .list({ type: JOB_TYPE, title: job.title })
        .some(({ data }) => data.status === "scheduled");
      const body = comesAgain
        ? `This could not be done: ${error}`
        : `This could not be done, and won't come again unless you press “Retry” in Chat: ${error}`;
      fireEffects(NOTIFY_EFFECTS, { ...job, body });
    },
  });
  let isClosing = false;
  started(() => {
    isClosing = true;
    scheduler.stop();
  });
  void connected.then(() => isClosing || scheduler.start());
  if (migrateMemoryDocs(documents) > 0) docsChanged();

  const followClock = () => {
    const { aheadMs } = account.clock;
    const lastMs = settings.get().alarmClockAheadMs ?? 0;
    if (aheadMs === lastMs) return;
    try {
      moveAlarmsWithClock(setup.stored, lastMs, aheadMs);
      settings.update({ alarmClockAheadMs: aheadMs });
    } catch (error) {
      // The disk may be full. The next start does it again.
      logFailure("alarm clock", error);
    }
  };
  followClock();

  started(() => setup.withdrawNotification?.());
  const ring = {
    store: documents,
    audible: (document: Document) => ringsFor(document.data, account.currentAccountId()),
    fireEffects,
    withdrawNotification: setup.withdrawNotification,
    onCompleted: docsChanged,
    catchUpMs: RING_CATCH_UP_MS,
  };
  const timers = new TimerWatcher(ring);
  started(() => timers.stop());
  timers.start();
  const alarms = new AlarmWatcher(ring);
  started(() => alarms.stop());
  alarms.start();
  // Alarms and timers are stored by the account's clock, so their times change with it.
  started(
    account.clock.onChange(() => {
      followClock();
      timers.rearmAll();
      alarms.rearmAll();
      docsChanged();
    }),
  );
  // Without this, an alarm for seven would ring at seven in the place that the user has left.
  started(
    followTimeZone(settings.get().alarmZone, (alarmZone) => {
      // At the first start there is no earlier zone, and alarms may come from another device.
      const lastZone = settings.get().alarmZone;
      if (lastZone) {
        alarms.retime();
        scheduler.retime(lastZone);
      }
      try {
        settings.update({ alarmZone });
      } catch (error) {
        // The disk may be full. The workspace still opens, and the next start tries this again.
        logFailure("alarm zone", error);
      }
    }),
  );

  started(
    startChangeHookDispatcher({
      store: documents,
      hooks: () => extensions.changeHooks(),
      runHook: (...call) => connected.then(() => runHook(...call)),
      onError: (pluginId, hook, message) =>
        console.error(`[backend] hook ${pluginId}#${hook}: ${message}`),
    }),
  );
  started(startRecurringTodos(documents, { remoteWrites: account.remoteWrites }));
  started(events.follow(documents));
  started(settings.onUpdate(() => events.emit({ type: "settings-changed" })));
}

async function runScript(registry: ToolRegistry, name: string, params: unknown): Promise<unknown> {
  const tool = registry.get("script_run");
  if (!tool) throw new Error("script_run tool is not registered");
  const result = await tool.execute({ name, params }, { taskId: "job", callId: "job-script" });
  const { ok, error } = result as { ok?: boolean; error?: { message?: string } };
  if (ok === false) throw new Error(error?.message ?? `script ${name} failed`);
  return result;
}
