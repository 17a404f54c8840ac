/*
 * Repeats a call that keeps failing, on a clock moved by hand, and checks how long the pauses are
 * and what ends them. `failing` starts the attempts at once and hands back the promise of their
 * end with a counter, so a test moves the clock and then reads both.
 */
import { expect, test } from "vitest";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { withRetry } from "./retry.ts";

/** An operation that fails with this pause until the test says otherwise, and counts its calls. */
function failing(retryAfterMs: number) {
  const clock = controlledClock();
  const stop = new AbortController();
  let attempts = 0;
  const operation = async () => {
    attempts++;
    if (stop.signal.aborted) throw Object.assign(new Error("stopped"), { permanent: true });
    throw Object.assign(new Error("busy"), { retryAfterMs });
  };
  // With `random` at 0 no jitter is added, so a pause of 7000 ms ends after exactly 7000.
  const seams = { timers: clock.timers, random: () => 0, signal: stop.signal };
  const end = withRetry(operation, {}, undefined, seams).catch(String);
  return { clock, stop, end, attempts: () => attempts };
}

test("who asks to be left alone for some seconds is", async () => {
  const { clock, attempts } = failing(7_000);
  await clock.advance(6_999);
  expect(attempts()).toBe(1);
  await clock.advance(1);
  expect(attempts()).toBe(2);
});

test("nobody sits through a pause of an hour", async () => {
  const { end, attempts } = failing(3_600_000);
  // An hour is above the longest pause, so the call fails without the clock being moved.
  expect([await end, attempts()]).toEqual(["Error: busy", 1]);
});

test("a stop ends the pause", async () => {
  const { clock, stop, end } = failing(30_000);
  await clock.advance(1_000);
  stop.abort();
  expect([await end, clock.armed]).toEqual(["Error: stopped", 0]);
});
