import { expect, onTestFinished, test, vi } from "vitest";
import type { Document } from "../../shared/documents.ts";
import type { JobData } from "../../shared/jobs.ts";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { inTimeZone } from "../../tests/stand-ins/time-zone.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { recordJobRun } from "../plugins/jobs.ts";
import { JobScheduler, type JobRunReport, type JobSchedulerDeps } from "./job-scheduler.ts";

const MINUTE = 60_000;

function scheduling(options: Partial<JobSchedulerDeps> = {}) {
  const clock = controlledClock("2024-01-01T12:00:00.000Z");
  const store = new DocumentStore(":memory:", { now: clock.now });
  const log: string[] = [];
  const reports: JobRunReport[] = [];
  // Minutes after noon UTC on the first day, as an ISO time: at(61) is 13:01. Negative minutes lie
  // in the past.
  const at = (minutes: number) =>
    new Date(Date.parse("2024-01-01T12:00:00Z") + minutes * MINUTE).toISOString();
  const scheduler = new JobScheduler({
    store,
    now: clock.now,
    timers: clock.timers,
    runPrompt: async (prompt) => log.push(prompt),
    runScript: async (name, params) => log.push(`${name}(${JSON.stringify(params)})`),
    runHook: async (plugin, hook, params) =>
      log.push(`${plugin}.${hook} ${params.firedAt} for ${params.scheduledFor}`),
    fireEffects: (effects, job) => log.push(`${job.title}: ${effects.join("+")}`),
    onFired: (report) => reports.push(report),
    onError: () => {},
    ...options,
  });
  // Without other data a job is a one-shot due at minute 1. A given nextRun of undefined
  // overwrites the default too, which leaves the job without a time.
  const add = (data: Partial<JobData>, title = "Job") =>
    store.create({ type: "job", title, data: { status: "scheduled", nextRun: at(1), ...data } }).id;
  return {
    clock,
    store,
    scheduler,
    log,
    reports,
    at,
    add,
    data: (id: string) => store.get(id)!.data as JobData,
  };
}

test("each target runs at its time, with its effects first", async () => {
  const { clock, scheduler, log, at, add, data } = scheduling();
  scheduler.start();
  const once = add({ prompt: "Plan", effects: ["sound", "system-notification"] }, "Plan");
  add({ script: { name: "sweep", params: { deep: true } }, nextRun: at(2) });
  add({ hook: { pluginId: "p", hook: "tick" }, nextRun: at(3) });
  await clock.advance(MINUTE - 1);
  expect(log).toEqual([]);
  await clock.advance(3 * MINUTE);
  expect(log).toEqual([
    "Plan: sound+system-notification",
    "Plan",
    'sweep({"deep":true})',
    `p.tick ${at(3)} for ${at(3)}`,
  ]);
  expect(data(once)).toMatchObject({ status: "cancelled", runs: 1, lastRun: at(1) });
  expect(clock.armed).toBe(0);
});

test("a repeating job runs at its next planned time after a long run, once at a time", async () => {
  let finish = () => {};
  let running = 0;
  const { clock, store, scheduler, at, add, data } = scheduling({
    runPrompt: () => {
      running++;
      return new Promise<void>((resolve) => (finish = resolve));
    },
  });
  scheduler.start();
  const id = add({ prompt: "Tidy", everyMinutes: 10 });
  await clock.advance(MINUTE);
  // This change arms the job again with no delay, since its stored time has come. The fire that
  // follows finds the id among the running jobs and returns.
  store.update(id, { title: "Edited while it runs" });
  await clock.advance(30 * MINUTE);
  expect(running).toBe(1);

  finish();
  await clock.advance(0);
  // The planned times are minutes 1, 11, 21, 31 and 41. The run ends at 31, and the next time must
  // be later than that, so it is 41.
  expect(data(id)).toMatchObject({ runs: 1, lastRun: at(31), nextRun: at(41) });
  await clock.advance(10 * MINUTE);
  expect(running).toBe(2);
});

/**
 * Each job was due at minute 1 and the scheduler starts at minute 60. With ten minutes between
 * runs, the first planned time after that is 61, whether the missed run is made up or skipped. A
 * zero interval counts as none, so the job ends instead of being due again at once.
 */
const missed = [
  { name: "a missed one-shot runs at the start", data: {}, runs: 1, then: { status: "cancelled" } },
  {
    name: "a missed one-shot that skips never runs",
    data: { missedPolicy: "skip" },
    runs: 0,
    then: { status: "cancelled" },
  },
  {
    name: "a missed repeating job runs once and then keeps to its times",
    data: { everyMinutes: 10 },
    runs: 1,
    then: { nextRun: 61 },
  },
  {
    name: "a repeating job that skips keeps to its grid",
    data: { everyMinutes: 10, missedPolicy: "skip" },
    runs: 0,
    then: { nextRun: 61 },
  },
  {
    name: "an interval of nothing is none",
    data: { everySeconds: 0, missedPolicy: "skip" },
    runs: 0,
    then: { status: "cancelled" },
  },
  {
    name: "an interval of nothing does not run again and again",
    data: { everySeconds: 0 },
    runs: 1,
    then: { status: "cancelled" },
  },
] as const;

for (const { name, data: given, runs, then } of missed) {
  test(name, async () => {
    const { clock, scheduler, log, at, add, data } = scheduling();
    const id = add({ prompt: "Run", ...given });
    await clock.advance(60 * MINUTE);
    scheduler.start();
    await clock.advance(0);
    expect(log).toHaveLength(runs);
    expect(data(id)).toMatchObject("nextRun" in then ? { nextRun: at(then.nextRun) } : then);
  });
}

test("a late reminder says when it was for", async () => {
  const told: string[] = [];
  const fireEffects = (_effects: unknown, { body }: Document) => void told.push(body);
  const { clock, scheduler, at, add } = scheduling({ fireEffects });
  add({ prompt: "Rent", effects: ["system-notification"] });
  await clock.advance(60 * MINUTE);
  scheduler.start();
  add({
    prompt: "Tea",
    effects: ["system-notification"],
    nextRun: at(60),
  });
  await clock.advance(0);
  expect(told).toEqual([expect.stringMatching(/^Missed on /), ""]);
});

test("a job days ahead runs at its time", async () => {
  const { clock, scheduler, log, at, add } = scheduling();
  scheduler.start();
  add({ prompt: "Far", nextRun: at(2 * 24 * 60) });
  await clock.advance(2 * 24 * 60 * MINUTE - 1);
  expect(log).toEqual([]);
  await clock.advance(1);
  expect(log).toEqual(["Far"]);
});

test("a cancelled or deleted job does not run, nor any after the stop", async () => {
  const { clock, store, scheduler, log, add, data } = scheduling();
  scheduler.start();
  const cancelled = add({ prompt: "Cancelled" });
  store.delete(add({ prompt: "Deleted" }));
  store.update(cancelled, { data: { ...data(cancelled), status: "cancelled" } });
  expect(clock.armed).toBe(0);
  add({ prompt: "Stopped" });
  scheduler.stop();
  await clock.advance(5 * MINUTE);
  expect(log).toEqual([]);
});

test("a failed run is reported, the job says why and goes on, until a run succeeds", async () => {
  let isDown = true;
  const { clock, scheduler, reports, at, add, data } = scheduling({
    runPrompt: async () => {
      if (isDown) throw new Error("no model");
    },
  });
  scheduler.start();
  const id = add({ prompt: "Ask", everyMinutes: 5 });
  add({});
  await clock.advance(MINUTE);
  expect(reports.map(({ ok, error }) => [ok, error])).toEqual([
    [false, "no model"],
    [false, "job has no target (prompt/script/hook)"],
  ]);
  expect(data(id)).toMatchObject({ status: "scheduled", nextRun: at(6), lastError: "no model" });
  isDown = false;
  await clock.advance(5 * MINUTE);
  // A failed run counts too, so the second run makes two. Its success removes the stored error.
  expect(data(id)).toMatchObject({ runs: 2 });
  expect(data(id)).not.toHaveProperty("lastError");
});

test("a run cut off by closing goes on at the next start, even one that is skipped when late", async () => {
  let cutOff = (_: Error) => {};
  const begun = new Set<string>();
  const runs: string[] = [];
  const { clock, scheduler, log, at, add, data } = scheduling({
    hasBegun: ({ id }) => begun.has(id),
    runPrompt: (prompt, { id }) => {
      runs.push(prompt);
      if (begun.has(id)) return Promise.resolve();
      begun.add(id);
      return new Promise((_resolve, reject) => (cutOff = reject));
    },
  });
  scheduler.start();
  const id = add({ prompt: "Letter", effects: ["sound"], missedPolicy: "skip" }, "Letter");
  await clock.advance(MINUTE);
  // The stop must come before the error. A failure after the stop isn't recorded, so the job keeps
  // its planned time and can go on; otherwise it would end as a failed one-shot.
  scheduler.stop();
  cutOff(new Error("Run cancelled"));
  await clock.advance(MINUTE);
  expect(data(id)).toMatchObject({ status: "scheduled", nextRun: at(1) });

  // The job is now a minute late and has the skip policy, but a run that has begun is exempt from
  // skipping. It is armed without delay, and its effects don't sound a second time.
  scheduler.start();
  await clock.advance(0);
  expect(runs).toEqual(["Letter", "Letter"]);
  expect(log).toEqual(["Letter: sound"]);
  expect(data(id)).toMatchObject({ status: "cancelled", runs: 1 });
});

test.each<{ name: string; target: Partial<JobData> }>([
  { name: "script", target: { script: { name: "pay" } } },
  { name: "hook", target: { hook: { pluginId: "p", hook: "pay" } } },
])("a $name that was cut off in the middle does its work once", async ({ target }) => {
  // A promise that never settles acts like a process that was killed: the run is neither finished
  // nor recorded, but the mark that it began is already in the store.
  const never = () => new Promise(() => {});
  const killed = scheduling({ runScript: never, runHook: never });
  const { clock, store, at, add, data } = killed;
  const once = add(target);
  const hourly = add({ ...target, everyMinutes: 60 });
  killed.scheduler.start();
  await clock.advance(2 * MINUTE);
  killed.scheduler.stop();

  const ran: unknown[] = [];
  const run = async (...call: unknown[]) => ran.push(call);
  const next = new JobScheduler({
    store,
    now: clock.now,
    timers: clock.timers,
    runPrompt: run,
    runScript: run,
    runHook: run,
  });
  next.start();
  await clock.advance(MINUTE);
  // The new scheduler finds begunRun equal to this run's id and fails the run without calling the
  // target. That failure is recorded as a run, so the one-shot ends and the hourly job moves to
  // minute 61, whose run has a new id and goes ahead.
  expect(ran).toEqual([]);
  expect(data(once)).toMatchObject({ status: "cancelled", runs: 1 });
  expect(data(hourly)).toMatchObject({ status: "scheduled", nextRun: at(61) });
  await clock.advance(60 * MINUTE);
  expect(ran).toHaveLength(1);
  next.stop();
});

test("the day with 25 hours does not bring the next run forward", () =>
  inTimeZone("Europe/Berlin", () => {
    const { clock, scheduler, add, data } = scheduling();
    clock.sleep(Date.parse("2024-10-26T05:01:00Z") - clock.now());
    // Both times are about 7:00 in Berlin, before and after the clocks go back. The wait is 24
    // hours and 59 minutes, more than the interval of 24 hours, but a time counts as too far ahead
    // once it is over two intervals away.
    const times = { lastRun: "2024-10-26T05:00:30.000Z", nextRun: "2024-10-27T06:00:00.000Z" };
    const id = add({ prompt: "Morning", everyMinutes: 1440, ...times });
    scheduler.start();
    scheduler.stop();
    expect(data(id).nextRun).toBe(times.nextRun);
  }));

test.each(["run", "skipped"])(
  "a job for 2:30 is at 2:30 again after the night without one (%s)",
  (how) =>
    inTimeZone("Europe/Berlin", () => {
      const { clock, store, scheduler, add, data } = scheduling();
      const nextRun = "2027-03-27T01:30:00.000Z";
      const id = add({ prompt: "Back up", everyMinutes: 1440, missedPolicy: "skip", nextRun });
      // The clock is set one minute past each planned time. Either the run is recorded by hand or
      // the start skips it, and both must plan the same next time.
      const runs = Array.from({ length: 3 }, () => {
        clock.sleep(Date.parse(data(id).nextRun) + MINUTE - clock.now());
        if (how === "run") recordJobRun(store, id, clock.now());
        scheduler.start();
        scheduler.stop();
        return data(id).nextRun.slice(5, 16);
      });
      // In Berlin these are 3:30, because 2:30 doesn't exist that night, and then 2:30 twice in
      // summer time. A plan that added 24 hours to the last time would stay at 3:30.
      expect(runs).toEqual(["03-28T01:30", "03-29T00:30", "03-30T00:30"]);
    }),
);

test("a clock that was a year ahead for a moment costs a repeating job one interval", async () => {
  const { clock, scheduler, log, at, add, data } = scheduling();
  const aYear = 365 * 24 * 60;
  // A lastRun together with a next run more than two intervals ahead shows that the clock was
  // wrong. The job planned for next year has no lastRun, so its time is kept.
  const times = { lastRun: at(aYear), nextRun: at(aYear + 10) };
  const id = add({ prompt: "Tidy", everyMinutes: 10, ...times });
  const planned = add({ prompt: "New year", everyMinutes: 10, nextRun: at(aYear) });
  scheduler.start();
  expect(data(id).nextRun).toBe(at(10));
  expect(data(planned).nextRun).toBe(at(aYear));
  await clock.advance(10 * MINUTE);
  expect(log).toEqual(["Tidy"]);
});

test("a hook whose plugin is gone makes no sound", async () => {
  const { clock, scheduler, log, add } = scheduling({
    hookReady: (pluginId) => pluginId === "here",
    runHook: async () => {},
  });
  scheduler.start();
  // Its run still takes place, but without the sound, since hookReady returns false for it.
  add({ hook: { pluginId: "gone", hook: "tick" }, effects: ["sound"] }, "Gone");
  add({ hook: { pluginId: "here", hook: "tick" }, effects: ["sound"] }, "Here");
  await clock.advance(MINUTE);
  expect(log).toEqual(["Here: sound"]);
});

test("a malformed job does not keep the others from running", async () => {
  const { clock, store, scheduler, log, add, data } = scheduling();
  store.create({ type: "job", title: "Empty", data: {} });
  const timeless = add({ prompt: "Timeless", nextRun: undefined });
  const unreadable = add({ prompt: "Unreadable", nextRun: "soon", everyMinutes: 10 });
  add({ prompt: "Sound" });
  scheduler.start();
  await clock.advance(MINUTE);
  expect(log.sort()).toEqual(["Sound", "Timeless", "Unreadable"]);
  expect(data(timeless).status).toBe("cancelled");
  expect(data(unreadable).nextRun).toBe("2024-01-01T12:10:00.000Z");
});

test("a job that fell due while the computer slept runs soon after it wakes", async () => {
  const { clock, scheduler, log, add, at } = scheduling();
  scheduler.start();
  add({ prompt: "Morning", nextRun: at(8 * 60) });
  await clock.advance(MINUTE);
  clock.sleep(9 * 60 * MINUTE);
  await clock.advance(MINUTE);
  expect(log).toEqual(["Morning"]);
});

/**
 * Each hook was due at minute -1. It waits for catchUp, for ten minutes at most, and no longer
 * than to its next planned time: every 4 minutes from -1 gives 3.
 */
const missedTimers = [
  { name: "with the news", newsAfter: 2, runsAt: 2 },
  { name: "after ten minutes without a line", newsAfter: Infinity, runsAt: 10 },
  { name: "at its next planned time", everyMinutes: 4, newsAfter: Infinity, runsAt: 3 },
  { name: "not at all when another device has taken over", isTaken: true, newsAfter: 2 },
];
for (const { name, everyMinutes, newsAfter, runsAt, isTaken } of missedTimers) {
  test(`a plugin's timer that was missed runs ${name}`, async () => {
    const { clock, store, scheduler, log, at, add } = scheduling({
      catchUp: () =>
        new Promise((resolve) => {
          if (newsAfter === Infinity) return;
          clock.timers.after(newsAfter * MINUTE, () => {
            // The job is gone before the wait ends, so fire finds nothing to run. runsAt is
            // undefined here, and so is log[0].
            if (isTaken) store.delete(id);
            resolve();
          });
        }),
    });
    const id = add({ hook: { pluginId: "p", hook: "tick" }, nextRun: at(-1), everyMinutes });
    scheduler.start();
    await clock.advance(11 * MINUTE);
    expect(log[0]).toBe(runsAt && `p.tick ${at(runsAt)} for ${at(-1)}`);
    // Planned times 3, 7 and 11 give three runs. The others run at most once, because the fire
    // after the news also clears the waiting timeout.
    expect(log.length).toBeLessThanOrEqual(everyMinutes ? 3 : 1);
  });
}

test("a timeout that ends a moment early does not count as a missed run", async () => {
  const dueAt = Date.parse("2024-01-01T12:01:00.000Z");
  let looks: number[] = [];
  const { clock, scheduler, log, add } = scheduling({
    now: () => looks.shift() ?? clock.now(),
  });
  scheduler.start();
  const id = add({ prompt: "Plan", missedPolicy: "skip" });
  // fire reads one millisecond before the due time and passes that on to arm. If arm read the
  // clock itself, it would get the due time, take the job for missed and skip it.
  looks = [dueAt - 1, dueAt];
  await scheduler.fire(id);
  looks = [];
  await clock.advance(MINUTE);
  expect(log).toEqual(["Plan"]);
});

/**
 * The clock stands at 12:00 UTC. 21:00 in Berlin becomes 21:00 in New York, 02:00 UTC the next
 * day. 8:00 in New York would be 07:00 UTC in Berlin, already over, so it moves to the next day.
 * The third was overdue, but 7:30 in New York is still to come at 12:30 UTC.
 */
const journeys = [
  { from: "Europe/Berlin", to: "America/New_York", was: "01T20:00", then: "02T02:00" },
  { from: "America/New_York", to: "Europe/Berlin", was: "01T13:00", then: "02T07:00" },
  { from: "Europe/Berlin", to: "America/New_York", was: "01T06:30", then: "01T12:30" },
];
for (const { from, to, was, then } of journeys) {
  test(`a daily reminder at ${was} goes along from ${from} to ${to}`, () => {
    const { scheduler, add, data } = scheduling();
    const instant = (time: string) => `2024-01-${time}:00.000Z`;
    const daily = add({ prompt: "Drops", everyMinutes: 1440, nextRun: instant(was) });
    const once = add({ prompt: "Call", nextRun: instant(was) });
    inTimeZone(to, () => scheduler.retime(from));
    expect([data(daily).nextRun, data(once).nextRun]).toEqual([instant(then), instant(was)]);
  });
}

test("a daily reminder goes along also when the journey is noticed during its run", async () => {
  vi.stubEnv("TZ", "America/New_York");
  onTestFinished(() => void vi.unstubAllEnvs());
  const run = Promise.withResolvers<void>();
  const { clock, scheduler, add, data } = scheduling({ runScript: () => run.promise });
  scheduler.start();
  // Noon in Berlin. The job became due during the flight.
  const nextRun = "2024-01-01T11:00:00.000Z";
  const id = add({ script: { name: "drops" }, everyMinutes: 1440, nextRun });
  await clock.advance(0);
  // The run has begun, so its planned time must not change now. The scheduler keeps the old zone
  // and moves the next time after recording: noon in New York is 17:00 UTC.
  scheduler.retime("Europe/Berlin");
  run.resolve();
  await clock.advance(0);
  expect(data(id)).toMatchObject({ runs: 1, nextRun: "2024-01-02T17:00:00.000Z" });
});
