// The assistant's tools for countdown timers. They only write documents; the timer watcher makes
// timers ring.

import type { Document } from "../../shared/documents.ts";
import { initialRingFor } from "../../shared/ring.ts";
import {
  pauseTimer,
  resumeTimer,
  startTimer,
  stopTimer,
  TIMER_TYPE,
  type TimerData,
} from "../../shared/timers.ts";
import type { UiSource, UiView } from "../../shared/ui-views.ts";
import { PluginError } from "../lib/errors.ts";
import type { PluginDefinition } from "../tools/plugin-host.ts";
import { askBeforeLoss, lossOfDocument } from "../tools/loss.ts";
import type { ToolContext } from "../tools/tool-registry.ts";
import {
  choiceOf,
  filledText,
  partOf,
  referenceOf,
  switchOf,
  type ToolArguments,
} from "../tools/arguments.ts";
import { namedAll } from "../tools/closest-titles.ts";
import {
  definePlugin,
  docRefProps,
  resolveDoc,
  summarize,
  withChange,
  type ToolSpecification,
} from "../tools/define-plugin.ts";
import { choiceProp, numberProp, objectProp, textProp } from "../tools/value-schemas.ts";
import { ringProps, silentProp, type RingPluginOptions } from "./ring-schema.ts";

const STATUSES = ["running", "paused", "ringing", "done"] as const;
/**
 * What `timer_list` accepts: the stored statuses and two words for groups of them.
 */
const LISTED = [...STATUSES, "active", "all"] as const;

const timerDataSchema = objectProp(["status", "durationMs", "startedAt"], {
  status: choiceProp(STATUSES),
  durationMs: numberProp(),
  startedAt: textProp("ISO-8601"),
  endsAt: textProp("ISO-8601; present while running"),
  remainingMs: numberProp("present while paused"),
  completedAt: textProp(),
  ...ringProps,
});

/**
 * Shared by the widget and the count, so that both agree on which timers to show.
 */
const activeTimers: UiSource = {
  docType: TIMER_TYPE,
  where: [{ path: "data.status", op: "neq", value: "done" }],
};

/**
 * The widget leaves out what is done. The full view lists finished timers too, latest start first,
 * with the status in each line to tell them apart.
 */
const timersView: UiView = {
  id: "timers",
  docType: TIMER_TYPE,
  label: "Alarm / Timer",
  icon: "⏱️",
  accent: "teal",
  widget: {
    components: [
      {
        kind: "list",
        source: { ...activeTimers, orderBy: "data.endsAt" },
        itemSummary: "{data.endsAt|countdown}",
      },
    ],
  },
  view: {
    components: [
      { kind: "stat", source: activeTimers, label: "Active timers", aggregate: "count" },
      {
        kind: "list",
        source: { docType: TIMER_TYPE, orderBy: "data.startedAt", direction: "desc" },
        itemSummary: "{data.status} · {data.endsAt|countdown}",
      },
    ],
  },
};

/**
 * All the timer tools describe a timer in this form, so a change here shows in each of their
 * answers.
 */
function timerSummary(timer: Document) {
  const { status, endsAt, remainingMs } = timer.data as TimerData;
  return summarize(timer, { status, endsAt, remainingMs });
}

/**
 * Names the live statuses instead of excluding "done", so a document with a missing or unknown
 * status doesn't count as active.
 */
function isActive(timer: Document): boolean {
  return ["running", "paused", "ringing"].includes((timer.data as TimerData).status);
}

/** The timer for the oven must not be ended because another one is wanted. */
function askBeforeSilence(call: ToolContext, timer: Document, verb: "Pause" | "Stop"): void {
  // Only a running timer has a countdown to lose. One that is paused or ringing is ended without
  // asking.
  if (timer.data.status !== "running") return;
  const { id, title } = timer;
  askBeforeLoss(call, { ...lossOfDocument(timer, `${verb} the timer`), id, title });
}

/**
 * Adds the parts in seconds and rounds to whole milliseconds. Parts may be fractions or negative
 * as long as the sum is positive: 1 hour and -30 minutes give 3600 - 1800 = 1800 seconds, so
 * 1,800,000 ms.
 */
function durationOf({ hours, minutes, seconds }: ToolArguments): number {
  const total = Number(hours ?? 0) * 3600 + Number(minutes ?? 0) * 60 + Number(seconds ?? 0);
  const durationMs = Math.round(total * 1000);
  // Text that is no number makes the sum NaN, which fails this comparison too, so it ends in the
  // same error as zero. So does a sum that rounds to 0, such as 0.0004 seconds.
  if (durationMs > 0) return durationMs;
  throw new PluginError("timer needs a positive hours/minutes/seconds duration");
}

export function timerPlugin(options: RingPluginOptions = {}): PluginDefinition {
  const { currentAccount, now = Date.now } = options;

  // Makes the `run` of pausing and of resuming, which differ only in the status they need and in
  // the function that works out the new data.
  const changingOne =
    (status: TimerData["status"], change: typeof pauseTimer): ToolSpecification["run"] =>
    (input, { store }, call) => {
      // Ended timers stay in the store under their old titles, so the lookup is told which ones
      // are active.
      const timer = resolveDoc(store, TIMER_TYPE, partOf(input, call), "timer", isActive);
      const data = timer.data as TimerData;
      // The two changes start from fields that depend on the status: an end while running, a
      // remainder while paused. A timer in another status is therefore refused before its data is
      // touched.
      if (data.status !== status) throw new PluginError(`timer "${timer.title}" is not ${status}`);
      // Must come before the write, while the countdown is still intact. For resuming it does
      // nothing, as the status is then "paused".
      askBeforeSilence(call, timer, "Pause");
      return timerSummary(store.update(timer.id, { data: change(data, now()) }));
    };

  return definePlugin(
    {
      id: "timer",
      name: "Timer",
      version: "0.1.0",
      description: "Countdown timers with pause/resume",
    },
    [{ type: TIMER_TYPE, description: "A countdown timer.", dataSchema: timerDataSchema }],
    [
      {
        name: "timer_start",
        description:
          'Ring after a while: "in 20 minutes", "an egg timer". At a clock time use alarm_create.',
        properties: {
          label: textProp(),
          hours: numberProp(),
          minutes: numberProp(),
          seconds: numberProp(),
          silent: silentProp,
        },
        run(input, { store }) {
          // Who hears the timer is settled once, at the start, from the account of this call. For
          // ann that is ["ann"], or an empty list if silent; signed out, the field is absent.
          const data = {
            ...startTimer(durationOf(input), now()),
            ...initialRingFor(currentAccount?.(), switchOf(input.silent, false)),
          };
          const title = filledText(input.label) ?? "Timer";
          // Looked up before the new timer is created, or it would find itself among the others.
          // Titles match whatever their case, and ended timers don't count.
          const others = store.list({ type: TIMER_TYPE, title }).filter(isActive);
          const timer = timerSummary(store.create({ type: TIMER_TYPE, title, data }));
          // A namesake doesn't prevent the new timer. It only adds a note, so that the caller can
          // decide whether the older one should end.
          if (others.length === 0) return timer;
          const note = `There also runs ${namedAll(others)}. If this one is to ring in its place, end that with timer_stop.`;
          return { ...timer, note };
        },
      },
      {
        name: "timer_pause",
        description: "Pause a running timer, by id or title.",
        properties: docRefProps,
        mayLose: true,
        run: changingOne("running", pauseTimer),
      },
      {
        name: "timer_resume",
        description: "Resume a paused timer, by id or title.",
        properties: docRefProps,
        run: changingOne("paused", resumeTimer),
      },
      {
        name: "timer_stop",
        description: "End a timer, also one that rings.",
        properties: docRefProps,
        mayLose: true,
        // Unlike pausing, this asks for no particular status, so a paused or ringing timer can be
        // ended too.
        run(input, { store }, call) {
          const timer = resolveDoc(store, TIMER_TYPE, referenceOf(input), "timer", isActive);
          askBeforeSilence(call, timer, "Stop");
          const data = stopTimer(timer.data as TimerData, now());
          // Arguments are evaluated from left to right, so the first summary shows the timer as it
          // was before the update.
          return withChange(timerSummary(timer), timerSummary(store.update(timer.id, { data })));
        },
      },
      {
        name: "timer_list",
        description: "List timers.",
        properties: {
          status: choiceProp(LISTED, "Default: active"),
        },
        run(input, { store }) {
          const status = choiceOf(input.status, LISTED, "status") ?? "active";
          const timers = store.list({ type: TIMER_TYPE }).filter((timer) => {
            // "active" is a group and not a stored status, so comparing it with the data would
            // match nothing.
            if (status === "active") return isActive(timer);
            return status === "all" || timer.data.status === status;
          });
          return { timers: timers.map(timerSummary) };
        },
      },
    ],
    { views: [timersView] },
  );
}
