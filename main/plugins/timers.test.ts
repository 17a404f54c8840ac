/*
 * Drives the timer tools with a clock that is moved by hand, so hours pass at once and remainders
 * are exact. Each test opens its own store under a chosen account, calls the tools by name and
 * checks their answers, the stored data or both.
 */
import { expect, test } from "vitest";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { timeMs } from "../../shared/time.ts";
import { timerPlugin } from "./timers.ts";

/**
 * Null means that nobody is signed in. The plugin reads `clock.now` at each call, so setting that
 * field also moves time for timers already started.
 */
async function opened(account: string | null = "ann") {
  const clock = { now: Date.parse("2024-01-01T12:00:00.000Z") };
  const currentAccount = () => account;
  const tools = await openTools([timerPlugin({ currentAccount, now: () => clock.now })]);
  return { ...tools, clock };
}

/**
 * An hour less 30 minutes is 1800 seconds. 0.0006 seconds are 0.6 ms, which round up to 1 ms, the
 * shortest duration accepted. A null part counts as nothing.
 */
const durations = [
  { args: { minutes: 1.5 }, ms: 90_000 },
  { args: { hours: 1, minutes: -30 }, ms: 1_800_000 },
  { args: { hours: null, seconds: 0.0006 }, ms: 1 },
];

test("a timer counts the sum of its parts", async () => {
  const { call, refusal, store } = await opened();
  for (const { args, ms } of durations) {
    const timer = await call("timer_start", args);
    expect(timer).toMatchObject({ title: "Timer", status: "running" });
    expect(store.get(timer.id)?.data).toMatchObject({ durationMs: ms, ringFor: ["ann"] });
  }
  // A sum of zero, a negative one and one that isn't a number are all refused alike.
  for (const args of [{}, { seconds: 0 }, { minutes: -1 }, { minutes: "soon" }]) {
    expect(await refusal("timer_start", args)).toBe(
      "timer needs a positive hours/minutes/seconds duration",
    );
  }
});

test("pausing keeps what is left, and resuming counts on from there", async () => {
  const { call, refusal, store, clock } = await opened();
  const { id } = await call("timer_start", { label: "Tea", minutes: 5, silent: true });
  clock.now += 60_000;
  // One of five minutes has passed, which leaves 4 × 60,000 = 240,000 ms.
  expect(await call("timer_pause", { title: "tea" })).toMatchObject({ remainingMs: 240_000 });
  expect(await refusal("timer_pause", { id })).toBe('timer "Tea" is not running');

  // An hour spent in pause costs nothing: the end is set anew from the moment of resuming.
  clock.now += 3_600_000;
  const resumed = await call("timer_resume", { id });
  expect(timeMs(resumed.endsAt)).toBe(clock.now + 240_000);
  expect(await refusal("timer_resume", { id })).toBe('timer "Tea" is not paused');
  expect(store.get(id)?.data).toMatchObject({ ringFor: [] });

  // The timer has ended, but the watcher hasn't noticed yet.
  clock.now += 3_600_000;
  // The status is still running, so pausing is accepted, and the remainder stops at 0 instead of
  // going below it.
  expect(await call("timer_pause", { id })).toMatchObject({ remainingMs: 0 });
  await call("timer_stop", { id });
  // Stopping keeps the document as done, and the default list leaves it out.
  expect((await call("timer_list")).timers).toEqual([]);
  expect((await call("timer_list", { status: "done" })).timers).toHaveLength(1);
});

test("a second timer of one name tells of the first, which it may be meant to replace", async () => {
  const { call } = await opened();
  const { id, note } = await call("timer_start", { label: "Roast", minutes: 45 });
  expect(note).toBeUndefined();
  expect((await call("timer_start", { label: "roast", minutes: 55 })).note).toContain(id);
});

test("signed out, a timer names no audience", async () => {
  const { call, store } = await opened(null);
  const { id } = await call("timer_start", { minutes: 5, silent: true });
  // An absent list differs from the empty one that a silent timer gets when somebody is signed in.
  expect(store.get(id)?.data).not.toHaveProperty("ringFor");
});
