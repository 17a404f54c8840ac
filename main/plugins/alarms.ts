// The assistant's tools for alarms. They only write documents; the alarm watcher makes alarms ring.

import {
  ALARM_TYPE,
  alarmAfterRing,
  alarmOff,
  alarmOn,
  clockOf,
  computeNextFireAt,
  type AlarmData,
  type AlarmStatus,
} from "../../shared/alarms.ts";
import { DAY_NAMES, fromKey } from "../../shared/day-keys.ts";
import type { Document, SyncableStore } from "../../shared/documents.ts";
import { JOB_TYPE } from "../../shared/jobs.ts";
import { initialRingFor } from "../../shared/ring.ts";
import { HOUR_MS, localDateKey, readMs, timeMs, toLocalNaive } from "../../shared/time.ts";
import { PluginError } from "../lib/errors.ts";
import type { PluginDefinition } from "../tools/plugin-host.ts";
import { askBeforeLoss, lossOfSeries } from "../tools/loss.ts";
import type { ToolContext } from "../tools/tool-registry.ts";
import {
  choiceOf,
  filledText,
  partOf,
  referenceOf,
  switchOf,
  textOf,
  type ToolArguments,
} from "../tools/arguments.ts";
import { isNamedIn } from "../tools/closest-titles.ts";
import {
  definePlugin,
  docRefProps,
  parseIsoInstant,
  resolveDoc,
  summarize,
  withChange,
} from "../tools/define-plugin.ts";
import {
  choiceProp,
  flagProp,
  listProp,
  numberProp,
  objectProp,
  textProp,
} from "../tools/value-schemas.ts";
import { ringProps, silentProp, type RingPluginOptions } from "./ring-schema.ts";

const STATUSES = ["enabled", "disabled", "ringing"] as const;
const LISTED = [...STATUSES, "all"] as const;

/**
 * Seconds and days are required here, yet documents without days do turn up, so the code below
 * reads days through `daysOf`.
 */
const alarmDataSchema = objectProp(["status", "hour", "minute", "second", "days"], {
  status: choiceProp(STATUSES),
  hour: numberProp("0–23"),
  minute: numberProp("0–59"),
  second: numberProp("0–59"),
  days: listProp(numberProp(), "Weekdays 0=Sun…6=Sat; empty = once"),
  nextFireAt: textProp("ISO-8601 next fire instant"),
  ...ringProps,
});

/**
 * Takes numbers alone, so "7" as text is refused. The fraction is dropped before the range is
 * checked: 7.8 gives 7, while 60.5 with a limit of 59 becomes 60 and is refused. The message shows
 * the value as it came.
 */
function clampInt(value: unknown, high: number, field: string): number {
  if (typeof value !== "number" || !Number.isFinite(value)) {
    throw new PluginError(`${field} must be a number`);
  }
  const whole = Math.trunc(value);
  if (whole < 0 || whole > high) {
    throw new PluginError(`${field} must be 0–${high}, got ${value}`);
  }
  // `Math.trunc(-0.5)` is -0, which some comparisons tell from 0.
  return whole || 0;
}

/**
 * Gives distinct weekdays in rising order. A missing list and an empty one both mean that the
 * alarm rings once.
 */
function normalizeDays(value: unknown): number[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) {
    throw new PluginError("days must be an array of weekday numbers (0=Sun…6=Sat)");
  }
  // `Number` admits digits written as text, such as "1". Other words become NaN, which `clampInt`
  // refuses. Duplicates are removed after this step, because 1 and 1.9 are the same day only once
  // they are cut.
  const days = value.map((day) => clampInt(Number(day), 6, "days[]"));
  return [...new Set(days)].sort((a, b) => a - b);
}

/**
 * Expects distinct days from 0 to 6, as `normalizeDays` returns them: a list of seven is taken for
 * the whole week by its length alone. Days without a common name are listed in the order given.
 */
export function formatDays(days: readonly number[]): string {
  if (days.length === 0) return "once";
  if (days.length === 7) return "every day";
  if (days.length === 5 && [1, 2, 3, 4, 5].every((day) => days.includes(day))) return "weekdays";
  if (days.length === 2 && days.includes(0) && days.includes(6)) return "weekend";
  return `every ${days.map((day) => DAY_NAMES[day]).join(" ")}`;
}

type AlarmTime = Pick<AlarmData, "hour" | "minute" | "second" | "days">;

/** What the call leaves out stays as it was, except that "at 7" means 7:00. */
function readTime(input: Record<string, unknown>, before: Partial<AlarmTime>): AlarmTime {
  const { hour, days } = input;
  // For an alarm at 6:30, `hour: 7` gives 7:00, while `minute: 15` alone gives 6:15. Null counts
  // as left out.
  const minute = input.minute ?? (typeof hour === "number" ? 0 : undefined);
  // Looks at the minute worked out above, so a new hour sets the seconds to 0 as well.
  const second = input.second ?? (typeof minute === "number" ? 0 : undefined);
  // The checks run in this order, so the first wrong field is the one named. A new alarm has no
  // earlier hour to fall back on and fails here without one.
  return {
    hour: clampInt(hour ?? before.hour, 23, "hour"),
    minute: clampInt(minute ?? before.minute ?? 0, 59, "minute"),
    second: clampInt(second ?? before.second ?? 0, 59, "second"),
    days: normalizeDays(days ?? before.days),
  };
}

/** Alarms ring at the next matching time, so one for a later date has to be set by a job. */
function checkDate({ title, silent, date }: ToolArguments, time: AlarmTime, nowMs: number): void {
  if (!filledText(date)) return;
  const { hour, minute, second, days } = time;
  // Reduces the date to its local day, so a time of day written with it has no effect. The hour
  // comes from `time`.
  const day = localDateKey(timeMs(parseIsoInstant(date, "date")));
  const wantedMs = fromKey(day).setHours(hour, minute, second);
  const clock = `${clockOf(time)} on ${day}`;
  // A repeating alarm goes on, since it still has rings to come after this date.
  if (wantedMs <= nowMs && days.length === 0) {
    throw new PluginError(`${clock} is past: no alarm was set. Tell the user.`);
  }
  // The alarm can be set if its next ring isn't before the wanted one. At 5:00 on the 3rd, an
  // alarm for 6:00 on the 4th would ring the same morning, so it is held back. At 18:00 on the 3rd
  // it passes.
  if (timeMs(computeNextFireAt(hour, minute, second, days, nowMs)) >= wantedMs) return;
  // Twelve hours ahead, the same clock time of the day before is over, so the job's alarm finds
  // the right day: 6:00 on the 4th gives "2024-01-03T18:00". The cut removes the seconds.
  const eve = toLocalNaive(wantedMs - 12 * HOUR_MS).slice(0, 16);
  const manner =
    (days.length ? `, repeating ${formatDays(days)}` : "") +
    (switchOf(silent, false) ? ", silent" : "");
  // The error is an instruction to the model. The job later sees nothing but its prompt, so title,
  // time, repeat and silence all have to be in it.
  throw new PluginError(
    "Not set yet: an alarm waits for a day at most. If it replaces one for that day, job_cancel that one's job. " +
      `Now call job_schedule with at "${eve}", without effects, ` +
      `and with this prompt in the user's language: Set the alarm "${String(title)}" for ${clock}${manner}.`,
  );
}

/** Other clients leave the days out when there are none, and a script may write anything. */
function daysOf({ data: { days } }: Document): number[] {
  return Array.isArray(days) ? days.filter((day) => typeof day === "number") : [];
}

/** Somebody who relies on an alarm would notice too late that it doesn't ring as it did. */
function askBeforeSilence(
  call: ToolContext,
  store: SyncableStore,
  alarm: Document,
  verb: "Switch off" | "Delete" | "Change",
  after?: AlarmTime,
): void {
  const { id, title, data, createdAt } = alarm;
  const repeats = daysOf(alarm).length > 0;
  const isDeletion = verb === "Delete";
  const isOff = data.status === "disabled" && !isDeletion;
  // An alarm that is off has no ring to lose unless it is deleted, and one that rings without
  // repeating has already done its work.
  if (isOff || (data.status === "ringing" && !repeats)) return;
  // Deleting a repeating alarm, or changing it to ring once, gives up all its later times, so it
  // is treated as the loss of a series. Switching off keeps the days and gets the milder question
  // below.
  if (repeats && verb !== "Switch off" && !after?.days.length) {
    const hint = `all times of "${title}" would go. ${SKIP_ONE} If the user wants that`;
    return askBeforeLoss(call, { ...lossOfSeries("Delete", alarm), hint });
  }
  const rings = `${clockOf(data)} ${formatDays(daysOf(alarm))}`;
  const ringsThen = after && `${clockOf(after)} ${formatDays(after.days)}`;
  // Compares the wording a person would read, so an update with nothing but a new title passes
  // without a question.
  if (rings === ringsThen) return;
  const lasts = isDeletion ? "" : ", until it is switched on again";
  const loss = ringsThen
    ? { deed: `Change “${title}”`, changes: [{ before: rings, after: ringsThen }] }
    : { deed: `${verb} “${title}”, ${rings}${lasts}` };
  // A job can't ask. So that it can skip a day, it may change an alarm that its prompt names.
  const { isUnwatched, hasJustReadStrangers, said = "" } = call.inChat ?? {};
  // Outside a chat these values are undefined, so the exception doesn't apply. A deletion is never
  // let through this way.
  const maySkip = isUnwatched && !hasJustReadStrangers && !isDeletion;
  if (maySkip && isNamedIn(said, alarm, () => store.list({ type: ALARM_TYPE }))) return;
  const hasSameDays = after && formatDays(after.days) === formatDays(daysOf(alarm));
  // Nothing is returned to the callers, so a refusal can stop them only by throwing. They
  // therefore have to come here before they write to the store.
  askBeforeLoss(call, {
    ...loss,
    createdAt,
    // Only "No, at 6" may change it unasked: "My flight is at 7" must not move the alarm for it.
    ...(hasSameDays && { id, becomes: [clockOf(after)] }),
  });
}

/**
 * The days are passed on as stored, but `repeat` is worded through `daysOf`, so a document without
 * days reads "once".
 */
function alarmSummary(alarm: Document) {
  const { status, hour, minute, second, days, nextFireAt } = alarm.data as AlarmData;
  return summarize(alarm, {
    status,
    hour,
    minute,
    second,
    days,
    repeat: formatDays(daysOf(alarm)),
    nextFireAt,
  });
}

/** "Wake me at 7" may find yesterday's alarm, which is off. */
const SILENT_NOTES: Partial<Record<AlarmStatus, string>> = {
  disabled: "It is off and will NOT ring. alarm_toggle with enabled true turns it on.",
  ringing: "It is ringing now. To ring again later, set a new one with alarm_create.",
};

/** Models turn an alarm off for good when asked for "no alarm tomorrow". */
const SKIP_ONE =
  "If only one time was to be skipped, keep the alarm with all its days, switched off by alarm_toggle, and job_schedule switching it on after that time.";
const SWITCH_ON = "If it is to ring again later, job_schedule switching it on.";

/**
 * Compares the days before and after a change, where an alarm that is off counts as having none.
 * From Monday and Tuesday to Monday alone, the note names Tuesday. An alarm without days, or one
 * that wasn't on before, gets no note.
 */
function silencedDays(before: Document, after: Document): { note?: string } {
  const stays = after.data.status === "disabled" ? [] : daysOf(after);
  const silent = daysOf(before).filter((day) => !stays.includes(day));
  if (before.data.status !== "enabled" || silent.length === 0) return {};
  const advice = stays.length ? SKIP_ONE : SWITCH_ON;
  return { note: `It no longer rings ${formatDays(silent)}. ${advice}` };
}

/** Whoever wants to be woken at 7 must not be woken by their daily alarm at 6:45. */
function othersThatDay(store: SyncableStore, { id, data }: Document): { note?: string } {
  const { days, nextFireAt } = data as AlarmData;
  // Instants are compared by local day, so 5:00 and 6:45 on one Thursday match.
  const nextDay = (at: unknown) => localDateKey(readMs(at));
  const others = store.list({ type: ALARM_TYPE }).filter((other) => {
    const theirs = other.data as AlarmData;
    if (other.id === id || !nextFireAt || theirs.status !== "enabled") return false;
    // Either test can succeed alone. A new alarm for Friday meets one for Thursday and Friday
    // through the shared weekday, though their next rings differ. An alarm that rings once has no
    // weekdays and is found by its next day.
    return (
      nextDay(theirs.nextFireAt) === nextDay(nextFireAt) ||
      days.some((day) => daysOf(other).includes(day))
    );
  });
  if (others.length === 0) return {};
  const named = others.map(
    (other) => `"${other.title}" at ${clockOf(other.data)} ${formatDays(daysOf(other))}`,
  );
  return {
    note:
      `On the same day there also rings: ${named.join(", ")}. If the new one is to ring in its place, ` +
      "leave the other only its remaining days with alarm_update. If none remain, or for one time only, load alarm_toggle: it says how to skip it.",
  };
}

export function alarmPlugin(options: RingPluginOptions = {}): PluginDefinition {
  // `now` is called anew in each tool run and not kept, so every schedule starts from the present
  // moment.
  const { currentAccount, now = Date.now } = options;

  return definePlugin(
    {
      id: "alarm",
      name: "Alarm",
      version: "0.1.0",
      description: "Wall-clock alarms with weekday repeat",
    },
    [
      {
        type: ALARM_TYPE,
        description: "A wall-clock alarm (optional weekday repeat).",
        dataSchema: alarmDataSchema,
      },
    ],
    [
      {
        name: "alarm_create",
        description:
          "Wake the user, or ring at a clock time, once. `days` repeats EVERY week, without end.",
        properties: {
          title: textProp(),
          hour: numberProp("0–23"),
          minute: numberProp(),
          second: numberProp(),
          date: textProp("Its day. After tomorrow it needs a job: see the answer"),
          days: listProp(numberProp(), "0=Sunday … 6=Saturday; omit to ring once"),
          enabled: flagProp(),
          silent: silentProp,
        },
        required: ["title", "hour"],
        run(input, { store }) {
          const time = readTime(input, {});
          const title = textOf(input.title)?.trim();
          // A missing title is an error, while a blank one is accepted and becomes "Alarm" below.
          if (title === undefined) throw new PluginError("an alarm needs a title");
          // Has to come before the document is created, so that a refused date leaves no alarm
          // behind.
          checkDate(input, time, now());
          const data = {
            ...(switchOf(input.enabled, true) ? alarmOn(time, now()) : alarmOff(time)),
            ...initialRingFor(currentAccount?.(), switchOf(input.silent, false)),
          };
          const alarm = store.create({ type: ALARM_TYPE, title: title || "Alarm", data });
          // The others are looked up after the alarm is stored, so it is in the list itself and is
          // left out by its id.
          return { ...alarmSummary(alarm), ...othersThatDay(store, alarm) };
        },
      },
      {
        name: "alarm_update",
        description: "Change an alarm.",
        properties: {
          id: docRefProps.id,
          title: textProp(),
          hour: numberProp("Without minute on the hour"),
          minute: numberProp(),
          second: numberProp(),
          days: listProp(numberProp(), "[] rings once"),
        },
        mayLose: true,
        run(input, { store }, call) {
          const reference = referenceOf(input);
          const part = call.inChat && !reference.id;
          const alarm = resolveDoc(store, ALARM_TYPE, { ...reference, part }, "alarm");
          const before = alarm.data as AlarmData;
          // Wrong numbers are refused here, before anybody is asked about the change.
          const time = readTime(input, before);
          askBeforeSilence(call, store, alarm, "Change", time);
          const { status } = before;
          // Starts from all the old data, so fields that the call can't set, such as the sound,
          // are carried along.
          const changed = { ...before, ...time };
          // A ringing alarm goes on ringing, so it keeps the instant at which it went off.
          const data =
            status === "enabled"
              ? alarmOn(changed, now())
              : status === "disabled"
                ? alarmOff(changed)
                : changed;
          // Without an id, the title says which alarm is meant and isn't a new title.
          const title = reference.id ? filledText(input.title) : undefined;
          const updated = store.update(alarm.id, { data, title });
          // An alarm that was on has no entry here, so its answer names the days it lost instead.
          // For the other states the more urgent news is that the change won't make it ring.
          const note = SILENT_NOTES[status];
          return {
            ...withChange(alarmSummary(alarm), alarmSummary(updated)),
            ...(note ? { note } : silencedDays(alarm, updated)),
          };
        },
      },
      {
        name: "alarm_delete",
        description: "Delete an alarm. One for a later day: job_cancel.",
        properties: docRefProps,
        mayLose: true,
        run(input, { store }, call) {
          // The document is kept in hand, because the answer is built from it after the deletion.
          const alarm = resolveDoc(store, ALARM_TYPE, referenceOf(input), "alarm");
          askBeforeSilence(call, store, alarm, "Delete");
          store.delete(alarm.id);
          // Includes the day, so the model notices if another alarm was meant.
          return { deleted: true, ...alarmSummary(alarm) };
        },
      },
      {
        name: "alarm_toggle",
        description:
          "Switch an alarm off or on, from now. If it is to ring again later, also job_schedule switching it on, after the last time to skip. To skip only a later day, leave it on now and job_schedule both: off the evening before, with missed_policy skip, and on after its time that day.",
        properties: {
          ...docRefProps,
          enabled: flagProp("If omitted, flips the current state"),
        },
        mayLose: true,
        run(input, { store }, call) {
          const alarm = resolveDoc(store, ALARM_TYPE, partOf(input, call), "alarm");
          const before = alarm.data as AlarmData;
          // Without `enabled`, an alarm that is on goes off, and one that is off or ringing is set
          // for its next time.
          const enable = switchOf(input.enabled, before.status !== "enabled");
          // Switching on loses no ring, so it isn't asked about.
          if (!enable) askBeforeSilence(call, store, alarm, "Switch off");
          const data = enable ? alarmOn(before, now()) : alarmOff(before);
          const toggled = store.update(alarm.id, { data });
          return { ...alarmSummary(toggled), ...silencedDays(alarm, toggled) };
        },
      },
      {
        name: "alarm_dismiss",
        description:
          "Dismiss a ringing alarm. Recurring alarms stay enabled and reschedule; one-shot alarms become disabled.",
        properties: docRefProps,
        mayLose: true,
        run(input, { store }, call) {
          const alarm = resolveDoc(store, ALARM_TYPE, partOf(input, call), "alarm");
          const before = alarm.data as AlarmData;
          // An alarm that is on but not yet ringing passes this check. If it repeats, it stays on.
          if (before.status === "disabled") {
            throw new PluginError(`alarm "${alarm.title}" is not ringing`);
          }
          // Worked out before anything is stored, because the new status decides whether a
          // question is needed.
          const data = alarmAfterRing(before, now());
          // This alarm hasn't rung yet and doesn't repeat, so it would never ring.
          if (before.status === "enabled" && data.status === "disabled") {
            askBeforeSilence(call, store, alarm, "Switch off");
          }
          return alarmSummary(store.update(alarm.id, { data }));
        },
      },
      {
        name: "alarm_list",
        description: "List alarms.",
        properties: { status: choiceProp(LISTED) },
        run(input, { store }) {
          const status = choiceOf(input.status, LISTED, "status") ?? "all";
          const alarms = store
            .list({ type: ALARM_TYPE })
            .filter(({ data }) => status === "all" || data.status === status);
          // Any waiting job with a prompt brings the note, whatever the prompt says, since it
          // might be the one that sets an alarm.
          const hasJobs = store
            .list({ type: JOB_TYPE })
            .some(({ data }) => data.status === "scheduled" && data.prompt);
          const note = "One for a later day is not among them: until its eve it is in job_list.";
          // Without such a job, `false` is spread, which adds no field, so the answer has no
          // `note` at all.
          return { alarms: alarms.map(alarmSummary), ...(hasJobs && { note }) };
        },
      },
    ],
  );
}
