/*
 * Checks how jobs are planned, moved on after a run, listed, cancelled and refused. Most jobs are
 * made through the job_schedule tool; recordJobRun is then called directly with a chosen time, in
 * place of a scheduler, so that no test has to wait. The clock is the real one: dates in 2036
 * stand for times to come and dates in 2024 for times long past. Because recordJobRun stores the
 * next run, successive calls on one job build on each other and their order matters.
 */
import { expect, test } from "vitest";
import { timeMs, toLocalNaive } from "../../shared/time.ts";
import { inTimeZone } from "../../tests/stand-ins/time-zone.ts";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { dueJobs, recordJobRun } from "./jobs.ts";

test("a job is scheduled, runs on its interval and is cancelled", async () => {
  const { call, store } = await openTools();
  const before = Date.now();
  // One character more than a title may have: it is cut to 57 and three dots, 60 in all, while the
  // prompt itself stays whole.
  const prompt = "p".repeat(61);
  const job = await call("job_schedule", {
    prompt,
    every_minutes: 5,
    every_seconds: 30,
  });
  expect(job).toMatchObject({
    title: `${"p".repeat(57)}...`,
    prompt,
    everyMinutes: 5,
    everySeconds: 30,
  });
  // With both intervals given, the seconds decide: the first run comes after about 30 seconds, not
  // after five minutes.
  const waitMs = Date.parse(job.nextRun) - before;
  expect(waitMs).toBeGreaterThan(28_000);
  expect(waitMs).toBeLessThan(60_000);

  // These runs come years after the planned time. The next one must still lie within 30 seconds
  // after the last run, so missed runs are not made up one by one.
  recordJobRun(store, job.id, Date.parse("2030-01-01T00:00:00Z"));
  const ran = recordJobRun(store, job.id, Date.parse("2030-01-01T00:01:00Z"));
  expect(ran.data).toMatchObject({
    runs: 2,
    lastRun: "2030-01-01T00:01:00.000Z",
  });
  const restMs = Date.parse(String(ran.data.nextRun)) - Date.parse("2030-01-01T00:01:00Z");
  expect(restMs).toBeGreaterThan(0);
  expect(restMs).toBeLessThanOrEqual(30_000);

  expect(await call("job_cancel", { id: job.id })).toMatchObject({ status: "cancelled", runs: 2 });
  expect((await call("job_list")).jobs).toEqual([]);
  // Cancelling keeps the document, so it can still be listed on request.
  expect((await call("job_list", { include_cancelled: true })).jobs).toHaveLength(1);
});

const daily = { prompt: "What is on?", every_minutes: 1440 };

test("every morning at seven stays at seven: after a late run, after the clocks change, asked in the evening", async () => {
  const { call, store } = await openTools();
  // Both the run and the result are local times, so this must be called inside inTimeZone when the
  // zone matters.
  const nextAfter = (id: string, ranAt: string) =>
    toLocalNaive(String(recordJobRun(store, id, timeMs(ranAt)).data.nextRun));

  const morning = await call("job_schedule", { ...daily, at: "2036-03-28T07:00" });
  const { summer, winter, passed } = inTimeZone("Europe/Berlin", () => {
    // The job above was planned in the computer's own zone. This copy starts at 06:00 UTC, which
    // is seven o'clock in Berlin in winter.
    const { id } = store.create({
      type: "job",
      title: "Morning",
      data: { ...store.get(morning.id)!.data, nextRun: "2036-03-28T06:00:00.000Z" },
    });
    // The properties are evaluated from top to bottom, so the dates must go forward: March, July,
    // October. The clocks change on 30 March and 26 October, so those days' runs come 23 and 25
    // hours after the ones before, not 24.
    return {
      summer: [nextAfter(id, "2036-03-28T09:45"), nextAfter(id, "2036-03-29T07:01")],
      passed: nextAfter(id, "2036-07-01T07:00"),
      winter: [nextAfter(id, "2036-10-25T07:01"), nextAfter(id, "2036-10-26T07:01")],
    };
  });
  expect(summer).toEqual(["2036-03-29T07:00:00", "2036-03-30T07:00:00"]);
  expect(passed).toBe("2036-07-02T07:00:00");
  expect(winter).toEqual(["2036-10-26T07:00:00", "2036-10-27T07:00:00"]);

  // A repeating job with a first time long past is not refused but moves on to the next seven
  // o'clock.
  const late = await call("job_schedule", { ...daily, at: "2024-01-01T07:00" });
  expect(Date.parse(late.nextRun)).toBeGreaterThan(Date.now());
  expect(toLocalNaive(late.nextRun)).toContain("T07:00:00");
});

test("a reminder for some days is over after its last one, whatever a model does then", async () => {
  const { call, refusal, store } = await openTools();
  // A date alone as the end includes that whole day, so the run at 20:00 on 2 January still takes
  // place.
  const days = { ...daily, at: "2036-01-01T20:00", until: "2036-01-02" };
  const { id } = await call("job_schedule", days);
  const statusAfter = (ranAt: string) => recordJobRun(store, id, timeMs(ranAt)).data.status;
  expect(statusAfter("2036-01-01T20:01")).toBe("scheduled");
  expect(statusAfter("2036-01-02T20:01")).toBe("cancelled");
  expect(await refusal("job_schedule", { ...days, until: "2035-01-02" })).toContain("before");
});

// An hourly job ends at the given time, that time included, or with the day if only a date is
// given. A daily job ignores the time, so midnight on 3 January still allows the run at noon.
test.each([
  { every_minutes: 60, until: "2036-01-01T18:00", last: "2036-01-01T18:00" },
  { every_minutes: 60, until: "2036-01-01", last: "2036-01-01T23:00" },
  { every_minutes: 1440, until: "2036-01-03T00:00", last: "2036-01-03T12:00" },
])("every $every_minutes minutes until $until comes last at $last", async ({ last, ...rule }) => {
  const { call, store } = await openTools();
  const { id } = await call("job_schedule", { prompt: "Drink", at: "2036-01-01T12:00", ...rule });
  // A millisecond before the last time, that time is still ahead; at the last time itself, nothing
  // is left.
  expect(recordJobRun(store, id, timeMs(last) - 1).data.status).toBe("scheduled");
  expect(recordJobRun(store, id, timeMs(last)).data.status).toBe("cancelled");
});

test("a reminder is noticed also when the model forgot to say how, and tells when it comes again", async () => {
  const { call } = await openTools();
  // 43,200 minutes are 30 days, not a month: from 25 January the job drifts to 24 February and 25
  // March.
  const monthly = { prompt: "Pay", at: "2036-01-25T09:00", every_minutes: 43_200 };
  // An empty list is a choice for silence, unlike effects left out, which give a notification.
  expect(await call("job_schedule", { ...monthly, effects: [] })).not.toHaveProperty("effects");
  expect(await call("job_schedule", monthly)).toMatchObject({
    effects: ["system-notification"],
    then: [expect.stringMatching(/^Sun 2036-02-24/), expect.stringMatching(/^Tue 2036-03-25/)],
  });
});

test("a job that runs once is over after its run, and is not planned for a day long past", async () => {
  const { call, refusal, store } = await openTools();
  const tidy = { script_name: "tidy", params: { a: 1 } };
  expect(await refusal("job_schedule", { ...tidy, every_minutes: 5 })).toContain(
    "no script titled",
  );
  const paramsSchema = { properties: { a: { type: "number" } }, required: ["a"] };
  store.create({ type: "script", title: "tidy", data: { paramsSchema } });
  expect(await refusal("job_schedule", { ...tidy, params: {}, every_minutes: 5 })).toContain(
    "a is missing",
  );
  expect(await refusal("job_schedule", { ...tidy, at: "2024-01-01T10:00" })).toContain("is past");
  // A minute late is within the hour of grace, so the job is accepted and is due at once.
  const justNow = new Date(Date.now() - 60_000).toISOString();
  const job = await call("job_schedule", { ...tidy, at: justNow });
  expect(job).toMatchObject({ title: "run tidy", script: { name: "tidy", params: { a: 1 } } });
  expect(job).not.toHaveProperty("effects");
  expect(job.on).toBe("this computer only");
  const [listed] = (await call("job_list", { due_only: true })).jobs;
  // The answer to job_schedule may hold more than the listed job, such as on, so the listed one is
  // the pattern here.
  expect(job).toMatchObject(listed);
  expect(recordJobRun(store, job.id).data).toMatchObject({ status: "cancelled", runs: 1 });
});

test("due jobs are told by the instant, however it is written", async () => {
  const { store } = await openTools();
  // In UTC these are 07:30, 07:00 and 08:30. Compared as text with 08:00, the first would wrongly
  // seem to be still to come.
  for (const nextRun of [
    "2024-01-01T12:30:00+05:00",
    "2024-01-01T07:00:00.000Z",
    "2024-01-01T08:30:00Z",
  ]) {
    store.create({
      type: "job",
      title: nextRun.slice(11, 16),
      data: { status: "scheduled", nextRun },
    });
  }
  const due = dueJobs(store, Date.parse("2024-01-01T08:00:00Z"));
  expect(due.map(({ title }) => title)).toEqual(["07:00", "12:30"]);
});

test.each([
  [{ every_minutes: 5 }, "provide exactly one of prompt or script_name"],
  [
    { prompt: "a", script_name: "b", every_minutes: 5 },
    "provide exactly one of prompt or script_name",
  ],
  [{ prompt: "a" }, "provide at (ISO-8601) and/or every_minutes/every_seconds"],
  [{ prompt: "a", every_seconds: -1 }, "every_seconds must be positive"],
  [{ prompt: "a", at: "noon" }, 'at must be an ISO-8601 date/datetime, got "noon"'],
])("scheduling %j is refused", async (args, message) => {
  const { refusal, store } = await openTools();
  expect(await refusal("job_schedule", args)).toBe(message);
  // Refusals come before anything is stored.
  expect(store.list()).toEqual([]);
});
