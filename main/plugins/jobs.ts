// Work that the assistant schedules for later: a prompt or a saved script, once or repeatedly. The
// job scheduler reads these documents and runs them on time.

import type { Document, SyncableStore } from "../../shared/documents.ts";
import {
  isAfterEnd,
  isDueJob,
  JOB_EFFECTS,
  JOB_TYPE,
  jobIntervalMs,
  jobRunId,
  MISSED_POLICIES,
  nextRunMs,
  plannedRunAfter,
  type JobData,
} from "../../shared/jobs.ts";
import { isRecord, recordOf } from "../../shared/json.ts";
import { excerpt } from "../../shared/text.ts";
import { DAY_MS, HOUR_MS, isDateOnly, timeMs, toLocalNaive, weekdayOf } from "../../shared/time.ts";
import type { UiSource, UiView } from "../../shared/ui-views.ts";
import { PluginError } from "../lib/errors.ts";
import {
  choiceOf,
  filledText,
  paramsOf,
  referenceOf,
  switchOf,
  textOf,
  textsOf,
  type ToolArguments,
} from "../tools/arguments.ts";
import {
  createCommonFields,
  createCommonProps,
  definePlugin,
  docRefProps,
  parseIsoInstant,
  resolveDoc,
  summarize,
} from "../tools/define-plugin.ts";
import { askBeforeLoss, lossOfDocument } from "../tools/loss.ts";
import {
  choiceProp,
  flagProp,
  listProp,
  numberProp,
  objectProp,
  textProp,
} from "../tools/value-schemas.ts";

/**
 * Counted in characters; recordJobRun cuts longer messages, as they are kept in the document and
 * shown in the table.
 */
const LONGEST_FAILURE = 300;

/**
 * A job that is over keeps its last nextRun, so the field can be required for both statuses.
 */
const jobDataSchema = objectProp(["status", "nextRun"], {
  prompt: textProp(),
  script: { type: "object" },
  hook: { type: "object" },
  status: choiceProp(["scheduled", "cancelled"]),
  nextRun: textProp("ISO-8601"),
  everyMinutes: numberProp(),
  everySeconds: numberProp(),
  until: textProp("The last day or time that it comes again"),
  effects: { type: "array" },
  missedPolicy: choiceProp(MISSED_POLICIES),
  lastRun: textProp(),
  runs: numberProp(),
  lastError: textProp(),
});

/**
 * Shared by both parts of the widget. The table in the full view leaves out this filter, so
 * cancelled jobs and their last failure can still be seen there.
 */
const scheduledJobs: UiSource = {
  docType: JOB_TYPE,
  where: [{ path: "data.status", op: "eq", value: "scheduled" }],
};

const jobsView: UiView = {
  id: "jobs",
  docType: JOB_TYPE,
  label: "Jobs",
  icon: "⏰",
  widget: {
    components: [
      { kind: "stat", source: scheduledJobs, label: "Scheduled jobs", aggregate: "count" },
      {
        kind: "list",
        source: { ...scheduledJobs, orderBy: "data.nextRun", limit: 2 },
        itemSummary: "{data.nextRun|relative}",
      },
    ],
  },
  view: {
    components: [
      {
        kind: "table",
        source: { docType: JOB_TYPE, orderBy: "data.nextRun" },
        allowDelete: true,
        columns: [
          { header: "Job", value: "{title}" },
          { header: "Status", value: "{data.status}" },
          { header: "Next run", value: "{data.nextRun|datetime}" },
          { header: "Runs", value: "{data.runs}" },
          { header: "Last failure", value: "{data.lastError}" },
        ],
      },
    ],
  },
};

/**
 * This is what the tools answer, not the whole data: missedPolicy, order and publicPart are left
 * out. The number of runs appears only once there has been a run, and an empty list of effects not
 * at all.
 */
function jobSummary(job: Document) {
  const { status, nextRun, prompt, script, hook, everySeconds, everyMinutes, until, ...others } =
    job.data as JobData;
  const { effects, lastRun, runs = 0, lastError } = others;
  return summarize(job, {
    status,
    nextRun,
    prompt,
    script,
    hook,
    everySeconds,
    everyMinutes,
    until,
    ...(effects?.length && { effects }),
    ...(lastRun && { lastRun, runs }),
    lastError,
  });
}

/**
 * The job that has waited longest comes first. Sorting goes by instant, as the texts may carry
 * different offsets: 12:30+05:00 comes before 08:00Z.
 */
export function dueJobs(store: SyncableStore, nowMs = Date.now()): Document[] {
  return store
    .list({ type: JOB_TYPE })
    .filter((job) => isDueJob(job.data as JobData, nowMs))
    .sort((a, b) => nextRunMs(a.data) - nextRunMs(b.data));
}

/** Also records why a run failed, as nobody was watching. Only a repeating job goes on. */
export function recordJobRun(
  store: SyncableStore,
  id: string,
  ranAtMs = Date.now(),
  failure?: string,
): Document {
  const job = store.get(id);
  // An id of another kind of document is refused too, so that a note can't be given the fields of
  // a job.
  if (job?.type !== JOB_TYPE) throw new PluginError(`no job with id ${id}`);
  const data = job.data as JobData;
  // No planned run means that the job ran once or has reached its end. The old nextRun then stays
  // in the data, and only the status tells that it is over.
  const next: Partial<JobData> = plannedRunAfter(data, ranAtMs) ?? { status: "cancelled" };
  const lastRun = new Date(ranAtMs).toISOString();
  const lastError = failure?.slice(0, LONGEST_FAILURE);
  const runs = (data.runs ?? 0) + 1;
  // The order of the spreads counts: next must come after data to replace its nextRun or status.
  // lastError comes last and is undefined after a good run, so an earlier failure doesn't linger.
  return store.update(id, { data: { ...data, lastRun, runs, ...next, lastError } });
}

const isScheduled = (job: Document) => job.data.status === "scheduled";

/**
 * Checks the model's arguments and works out the first run without storing anything, so every
 * error here leaves no trace. The current time is passed in so that all comparisons use the same
 * instant.
 */
function jobDataFrom(input: ToolArguments, nowMs: number): JobData {
  const prompt = filledText(input.prompt);
  const script = filledText(input.script_name);
  const { params } = input;
  // Both sides are equal when both are given or both are missing, so one test covers the two
  // mistakes.
  if (!prompt === !script) {
    throw new PluginError("provide exactly one of prompt or script_name");
  }
  const at = filledText(input.at);
  const everyMinutes = intervalArg(input, "every_minutes");
  const everySeconds = intervalArg(input, "every_seconds");
  if (!at && !everyMinutes && !everySeconds) {
    throw new PluginError("provide at (ISO-8601) and/or every_minutes/every_seconds");
  }
  const wanted = (textsOf(input.effects) ?? []).flatMap(
    (effect) => choiceOf(effect, JOB_EFFECTS, "effects") ?? [],
  );
  // A prompt produces something to read, so without other instructions it ends with a notification.
  const isLeftOut = textsOf(input.effects) === undefined;
  // Only effects that are left out get the default. An explicit empty list stays empty, and
  // job_schedule then asks for consent. A script gets no default either.
  const effects = isLeftOut && prompt ? ["system-notification" as const] : wanted;
  const missedPolicy = choiceOf(input.missed_policy, MISSED_POLICIES, "missed_policy");

  const last = filledText(input.until);
  // Turned into local time first, because the cut below takes the date and the minutes from fixed
  // places in the text.
  const end = last && toLocalNaive(parseIsoInstant(last, "until"));
  // "Every hour until six" ends at six; a job that runs once a day or less ends with the day.
  const isHourly = (jobIntervalMs({ everySeconds, everyMinutes }) ?? DAY_MS) < DAY_MS;
  // Sixteen characters keep the minutes, ten only the day. For an hourly job "2036-01-01T18:00"
  // stays as it is; for a daily one "2036-01-03T00:00" becomes "2036-01-03", which allows the run
  // at noon. Without an interval, the day counts as well.
  const until = end && end.slice(0, isHourly && !isDateOnly(last) ? 16 : 10);
  const interval = { everySeconds, everyMinutes, until };
  // A day without a time means nine in the morning, not midnight.
  const first = at
    ? parseIsoInstant(isDateOnly(at) ? `${at}T09:00` : at, "at")
    : new Date(nowMs).toISOString();
  // Asked in the evening for "every morning at 7", models write 7 o'clock of this morning.
  const isToCome = at !== undefined && timeMs(first) > nowMs;
  // A first time still ahead is kept. Otherwise the plan is carried on from it: 07:00 daily, asked
  // at 20:00, gives 07:00 tomorrow. Without at, counting starts now, so every 30 seconds first
  // runs in 30 seconds. A job without an interval has no next run here and falls back to first
  // below.
  const next = isToCome
    ? { nextRun: first }
    : plannedRunAfter({ nextRun: first, ...interval }, nowMs);
  // With last year's date, a reminder for January would go off now.
  if (!next && !jobIntervalMs(interval) && timeMs(first) < nowMs - HOUR_MS) {
    // Reached only by a job that runs once and is more than an hour late; one that is a minute
    // late keeps its time and is due at once. The current time is in the message so that the model
    // can correct its date.
    const [then, now] = [first, nowMs].map((time) => toLocalNaive(time).slice(0, 16));
    throw new PluginError(`nothing was scheduled: ${then} is past, it is ${now} now`);
  }
  // Checked against the run that is really planned, which may be later than the time the model
  // gave.
  if (isAfterEnd(next?.nextRun ?? first, until)) {
    throw new PluginError(`until (${until}) is before the first time`);
  }

  // Holds either script or prompt, never both. Params are kept only if they are an object, and
  // they are dropped for a prompt.
  return {
    ...(script ? { script: { name: script, ...(isRecord(params) && { params }) } } : { prompt }),
    status: "scheduled",
    ...(next ?? { nextRun: first }),
    ...interval,
    ...(effects.length && { effects }),
    missedPolicy,
  };
}

/**
 * Missing, null, zero and empty text all mean no interval, as many models fill in every argument.
 * Numbers written as text are accepted: "5" gives 5.
 */
function intervalArg(input: ToolArguments, name: string): number | undefined {
  const interval = Number(input[name] ?? 0);
  if (interval === 0) return undefined;
  // Written as a negation so that NaN, from a text such as "often", is refused together with
  // negative numbers.
  if (!(interval > 0)) throw new PluginError(`${name} must be positive`);
  return interval;
}

/**
 * Used when the model gives no title. A prompt of 61 characters becomes 57 and three dots; a
 * script named tidy gives "run tidy".
 */
function jobTitle({ prompt, script }: JobData): string {
  return excerpt(prompt ?? `run ${script?.name}`, 60, 57, "...");
}

export const jobsPlugin = definePlugin(
  {
    id: "scheduled-jobs",
    name: "Scheduled jobs",
    version: "0.1.0",
    description: "Agent prompts scheduled to run once or on an interval",
  },
  [{ type: JOB_TYPE, description: "A scheduled agent job.", dataSchema: jobDataSchema }],
  [
    {
      name: "job_schedule",
      description:
        'Remind the user on a later date, or do something yourself at a time ("every morning tell me what is on"). Give prompt (or script_name), and at and/or every_minutes. Reminders need effects ["sound","system-notification"]; the title is read first.',
      properties: {
        prompt: textProp("What you are told then"),
        script_name: textProp("A saved script instead"),
        params: { type: "object" },
        title: textProp('Short, like "Ring the plumber"'),
        at: textProp("First or only time; a date alone is 9:00"),
        every_minutes: numberProp(
          "Repeats: 1440 daily, 10080 weekly. Months, years, first Mondays: without it, and prompt tells the rule and to schedule the next",
        ),
        every_seconds: numberProp(),
        until: textProp("Last day or time"),
        effects: listProp(choiceProp(JOB_EFFECTS)),
        missed_policy: choiceProp(MISSED_POLICIES),
        ...createCommonProps,
      },
      // Arguments, consent and script are checked in turn, and the document is created only after
      // all of them, so a refusal at any step leaves no job behind.
      async run(input, { store }, call) {
        const data = jobDataFrom(input, Date.now());
        // Nobody would notice that it goes on reading, even when the user has chosen another model.
        if (data.prompt && !data.effects) {
          // This waits for the answer before going on. Outside a chat there is nobody to ask, and
          // the job is scheduled without the question.
          await call.inChat?.agreeTo?.([
            { deed: `Do this later without telling you: ${data.prompt}` },
          ]);
        }
        // Both values can only be taken now, as the chat is not there when the job runs. They are
        // stored with the job but are not part of the answer. Without a chat they stay unset.
        if (call.inChat) {
          data.order = call.inChat.hasJustReadStrangers ? "" : call.inChat.order;
          data.publicPart = call.inChat.publicPartOf?.(
            [textOf(input.title), data.prompt].join(" "),
          );
        }
        if (data.script) {
          // Looked up by title, so a misspelt name is refused now instead of failing at the time
          // of the run. Only the name is stored.
          const script = resolveDoc(store, "script", { title: data.script.name }, "script");
          // When the job runs, nobody is there to add a missing parameter.
          paramsOf(data.script.params, recordOf(script.data.paramsSchema), call);
        }
        // An empty title counts as none.
        const title = textOf(input.title) || jobTitle(data);
        const common = createCommonFields(input);
        const job = jobSummary(store.create({ type: JOB_TYPE, title, data, ...common }));
        // The second date shows the model its mistake if it takes 43,200 minutes for a month.
        const second = plannedRunAfter(data, nextRunMs(data));
        // Each later run is planned from the one before, as if that one had run exactly on time. A
        // job that runs once, or ends sooner, has fewer dates, and flatMap leaves out the gaps.
        const third = second && plannedRunAfter(data, nextRunMs(second));
        const later = [second, third].flatMap((run) => run?.nextRun ?? []);
        // With the day of the week, a wrong date is easier to notice: "every Monday" would show
        // another day.
        const then = later.map((run) => `${weekdayOf(run)} ${run}`);
        return {
          ...job,
          ...(then.length > 0 && { then }),
          on: "this computer only",
        };
      },
    },
    {
      name: "job_list",
      description: "List reminders and work scheduled with job_schedule.",
      properties: { due_only: flagProp(), include_cancelled: flagProp() },
      // due_only goes first: when it is set, include_cancelled has no effect.
      run(input, { store }) {
        const jobs = switchOf(input.due_only, false)
          ? dueJobs(store)
          : store
              .list({ type: JOB_TYPE })
              .filter((job) => switchOf(input.include_cancelled, false) || isScheduled(job));
        return { jobs: jobs.map(jobSummary) };
      },
    },
    {
      name: "job_cancel",
      description: "Cancel what job_schedule has scheduled.",
      properties: docRefProps,
      mayLose: true,
      run(input, { store }, call) {
        // The filter isScheduled is passed along because a job that is over has nothing left to
        // cancel.
        const job = resolveDoc(store, JOB_TYPE, referenceOf(input), "job", isScheduled);
        // A run may end its own job, as on the last day of "until the party".
        const isOwn = call.taskId === jobRunId(job);
        // The id and title name this one job in the question, so that the user can tell which job
        // would be lost.
        const loss = { ...lossOfDocument(job, "Cancel"), id: job.id, title: job.title };
        // Must come before the update, so that nothing has changed yet if the user is asked and
        // declines.
        if (!isOwn) askBeforeLoss(call, loss);
        // The document is kept with its runs and last failure. Only the status changes, so
        // job_list can still show it with include_cancelled.
        return jobSummary(store.update(job.id, { data: { ...job.data, status: "cancelled" } }));
      },
    },
  ],
  { views: [jobsView] },
);
