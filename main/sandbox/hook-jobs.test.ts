/*
 * Checks which device holds the jobs for a plugin's timers, and when those jobs run next. Each
 * test puts one plugin into an in-memory store, changes its data as a sync would, and reads back
 * the jobs or the device that the plugin names. Device and time are passed in as arguments, so one
 * store can stand for several devices in turn and no test has to wait.
 */
import { expect, test } from "vitest";
import { JOB_TYPE } from "../../shared/jobs.ts";
import { HOUR_MS } from "../../shared/time.ts";
import { teaPlugin } from "../../tests/stand-ins/tea-plugin.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { noteTimerRun, restartTimerJobs, matchTimerJobs, takeOverTimers } from "./hook-jobs.ts";
import type { PluginDocument, TimerHook, TimersOn } from "./installed-plugins.ts";

const on = (device: string, account = "ann"): TimersOn => ({ device, account });

function storeWith(timers: TimerHook[], timersOn?: TimersOn) {
  const store = new DocumentStore(":memory:");
  const data = {
    ...teaPlugin({}),
    hooks: { timers },
    enabled: true,
    ...(timersOn && { timersOn }),
  };
  const { id } = store.create({ type: "plugin", title: "tea", data });
  return {
    store,
    jobs: () => store.list({ type: JOB_TYPE }),
    timersOn: () => store.get(id)!.data.timersOn,
    // Merges only the top level: new `hooks` replace the old ones whole, and a key given as
    // undefined hides what was stored under it.
    change: (change: object) => store.update(id, { data: { ...store.get(id)!.data, ...change } }),
  };
}

test("only the device that a plugin names has its jobs, also when it learns so by sync", () => {
  const { store, jobs, change } = storeWith([{ impl: "boil", everySeconds: 3600 }], on("desk"));
  matchTimerJobs(store, on("laptop"), 0);
  expect(jobs()).toEqual([]);
  matchTimerJobs(store, on("desk"), 0);
  const before = jobs();
  expect(before).toMatchObject([{ data: { nextRun: new Date(HOUR_MS).toISOString() } }]);

  // An interval job is matched by its hook, interval and effects, not by its next run. Otherwise
  // each pass would push the run ahead, here from one hour to one and a half.
  matchTimerJobs(store, on("desk"), HOUR_MS / 2);
  expect(jobs(), "what waits goes on waiting").toEqual(before);
  change({ hooks: { timers: [{ impl: "boil", everySeconds: 60 }] } });
  matchTimerJobs(store, on("desk"), 0);
  expect(jobs()).toMatchObject([{ data: { everySeconds: 60 } }]);

  change({ timersOn: on("laptop") });
  matchTimerJobs(store, on("desk"), 0);
  expect(jobs()).toEqual([]);
});

const at = new Date(HOUR_MS).toISOString();
const lost = [
  {
    name: "one-time, not run",
    timer: { at },
    hasRun: false,
    next: new Date(2 * HOUR_MS + 10_000).toISOString(),
  },
  { name: "one-time, run", timer: { at }, hasRun: true, next: undefined },
  {
    name: "daily, run",
    timer: { at, everySeconds: 86_400 },
    hasRun: true,
    next: new Date(25 * HOUR_MS).toISOString(),
  },
];
for (const { name, timer, hasRun, next } of lost) {
  test(`a timer whose device was lost after its time runs once: ${name}`, () => {
    const { store, jobs, change } = storeWith([{ impl: "boil", ...timer }], on("lost"));
    if (hasRun) noteTimerRun(store, "tea", "boil", at);
    const from = new Date(2 * HOUR_MS + 10_000).toISOString();
    change({ timersOn: { ...on("laptop"), from } });
    // The second pass must find the job of the first. For the one-time timer that works only
    // because its own time counts as `from`, 2 h 10 s, and no longer as the 1 h in `at`.
    for (let times = 0; times < 2; times++) {
      matchTimerJobs(store, on("laptop"), 2 * HOUR_MS);
      expect(jobs().map(({ data }) => data.nextRun)).toEqual(next ? [next] : []);
    }
    noteTimerRun(store, "tea", "boil", from);
    // Without `from` the one-time timer is due at 1 h again, so the job planned for 2 h 10 s no
    // longer fits and is deleted. The noted run keeps a new one from being made.
    change({ timersOn: on("desk") });
    matchTimerJobs(store, on("desk"), 2 * HOUR_MS);
    expect(jobs(), "nor on the next").toHaveLength("everySeconds" in timer ? 1 : 0);
  });
}

test.each([
  { name: "one-time", timer: { at }, ranAt: at, next: [], restarted: [at] },
  {
    name: "daily",
    timer: { at, everySeconds: 86_400 },
    ranAt: new Date(25 * HOUR_MS).toISOString(),
    next: [new Date(49 * HOUR_MS).toISOString()],
  },
])(
  "no other device can take back that a timer has run here: $name",
  ({ timer, ranAt, next, restarted = next }) => {
    const { store, jobs, change } = storeWith([{ impl: "boil", ...timer }], on("desk"));
    const planned = () => jobs().map(({ data }) => data.nextRun);
    // The run is already in the synced list, so noting it adds only the store's own record. That
    // record alone must count once `begun` is gone.
    change({ begun: [`boil ${at}`] });
    noteTimerRun(store, "tea", "boil", ranAt);
    const plugin = change({ begun: undefined }) as PluginDocument;
    matchTimerJobs(store, on("desk"), 26 * HOUR_MS);
    expect(planned()).toEqual(next);

    // A restart forgets the run of a one-time timer, which is then planned for `at` again, though
    // that is past. The daily one keeps its times: 1 h, 25 h, then 49 h as the first after 26 h.
    restartTimerJobs(store, plugin, on("desk"), 26 * HOUR_MS);
    expect(planned(), "switched on anew here").toEqual(restarted);
  },
);

const cases = [
  { name: "one that is off keeps them", from: on("desk"), to: on("desk") },
  { name: "one that has left the account loses them", from: on("lost"), to: on("laptop") },
  {
    name: "in a shared workspace somebody else's keeps them",
    from: on("bens", "ben"),
    shared: true,
    to: on("bens", "ben"),
  },
  {
    name: "one that took over meanwhile keeps them",
    from: on("lost"),
    news: on("desk"),
    to: on("desk"),
  },
  {
    name: "nobody takes over before hearing the news",
    from: on("lost"),
    isRead: false,
    to: on("lost"),
  },
  { name: "in one's own again it loses them", from: on("bens", "ben"), to: on("laptop") },
];
for (const { name, from, to, news, isRead = true, shared = false } of cases) {
  test(`the device that runs a plugin's timers: ${name}`, async () => {
    const { store, timersOn, change } = storeWith([{ impl: "boil", everySeconds: 60 }], from);
    await takeOverTimers(store, {
      here: on("laptop"),
      gone: async (devices) => new Set(devices.filter((device) => device === "lost")),
      catchUp: async () => {
        if (news) change({ timersOn: news });
        return isRead;
      },
      now: () => 0,
      mayRun: () => true,
      isShared: () => shared,
    });
    // A partial match, because a device that takes over also writes `from`, here ten seconds after
    // 0.
    expect(timersOn()).toMatchObject(to);
  });
}
