import { expect, test } from "vitest";
import { JOB_TYPE } from "../../shared/jobs.ts";
import { HOUR_MS } from "../../shared/time.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { settleTimerJobs, takeOverTimers } from "./hook-jobs.ts";
import type { TimerHook, TimersOn } from "./installed-plugins.ts";

const on = (device: string, account = "ann"): TimersOn => ({ device, account });
const grant = { tools: [], docTypes: ["cup"], network: [], spaces: [], effects: [] };

function storeWith(timers: TimerHook[], timersOn?: TimersOn) {
  const store = new DocumentStore(":memory:");
  const data = {
    manifest: {
      id: "tea",
      name: "Tea",
      version: "1",
      docTypes: [{ type: "cup" }],
      tools: [{ name: "pour", description: "Pours", inputSchema: { type: "object" } }],
    },
    impls: {},
    hooks: { timers },
    grant,
    approvedGrant: grant,
    enabled: true,
    version: 1,
    versions: [],
    ...(timersOn && { timersOn }),
  };
  const { id } = store.create({ type: "plugin", title: "tea", data });
  return {
    store,
    jobs: () => store.list({ type: JOB_TYPE }),
    timersOn: () => store.get(id)!.data.timersOn,
    change: (change: object) => store.update(id, { data: { ...store.get(id)!.data, ...change } }),
  };
}

test("only the device that a plugin names has its jobs, also when it learns so by sync", () => {
  const { store, jobs, change } = storeWith([{ impl: "boil", everySeconds: 3600 }], on("desk"));
  settleTimerJobs(store, on("laptop"), 0);
  expect(jobs()).toEqual([]);
  settleTimerJobs(store, on("desk"), 0);
  const before = jobs();
  expect(before).toMatchObject([{ data: { nextRun: new Date(HOUR_MS).toISOString() } }]);

  settleTimerJobs(store, on("desk"), HOUR_MS / 2);
  expect(jobs(), "what waits goes on waiting").toEqual(before);
  change({ hooks: { timers: [{ impl: "boil", everySeconds: 60 }] } });
  settleTimerJobs(store, on("desk"), 0);
  expect(jobs()).toMatchObject([{ data: { everySeconds: 60 } }]);

  change({ timersOn: on("laptop") });
  settleTimerJobs(store, on("desk"), 0);
  expect(jobs()).toEqual([]);
});

test("a plugin from before any device was named stays where its jobs are", () => {
  const { store, jobs, timersOn, change } = storeWith(
    [{ impl: "boil", everySeconds: 60 }],
    on("old"),
  );
  settleTimerJobs(store, on("old"), 0);
  const before = jobs();
  change({ timersOn: undefined });
  settleTimerJobs(store, on("laptop"), 0);
  expect([jobs(), timersOn()]).toEqual([before, on("laptop")]);
});

const cases = [
  { name: "one that is off keeps them", from: on("desk"), to: on("desk") },
  { name: "one that has left the account loses them", from: on("lost"), to: on("laptop") },
  {
    name: "in a shared workspace somebody else's keeps them",
    from: on("bens", "ben"),
    shared: true,
    to: on("bens", "ben"),
  },
  { name: "in one's own again it loses them", from: on("bens", "ben"), to: on("laptop") },
];
for (const { name, from, to, shared = false } of cases) {
  test(`the device that runs a plugin's timers: ${name}`, async () => {
    const { store, timersOn } = storeWith([{ impl: "boil", everySeconds: 60 }], from);
    await takeOverTimers(store, {
      here: on("laptop"),
      gone: async (devices) => new Set(devices.filter((device) => device === "lost")),
      mayRun: () => true,
      isShared: () => shared,
    });
    expect(timersOn()).toEqual(to);
  });
}
