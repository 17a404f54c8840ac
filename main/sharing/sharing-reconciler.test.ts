/*
 * Checks when the reconciler asks the server, on a clock that moves only when a test advances it.
 * The fake `round` records the minute of each request, and the flags above the setup make it slow
 * or failing or report the connection as down. Tests change those flags midway, and the next
 * request or timer then acts on them.
 */
import { beforeEach, expect, test } from "vitest";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { SharingReconciler } from "./sharing-reconciler.ts";

const MINUTE = 60_000;

let clock: ReturnType<typeof controlledClock>;
let rounds: number[];
let isConnected: boolean;
let end: (() => void) | undefined;
let isFailing: boolean;
let isSlow: boolean;
let reconciler: SharingReconciler;

beforeEach(() => {
  clock = controlledClock(0);
  rounds = [];
  isConnected = true;
  isFailing = isSlow = false;
  end = undefined;
  reconciler = new SharingReconciler({
    async round() {
      rounds.push(clock.now() / MINUTE);
      // The promise stays open until a test calls `end`. `start` runs up to here without a pause,
      // so `end` is set as soon as it returns.
      if (isSlow) await new Promise<void>((resolve) => (end = resolve));
      if (isFailing) throw new Error("no server");
    },
    connected: () => isConnected,
    now: clock.now,
    timers: clock.timers,
  });
});

test("asks rarely while notices come through, and more often while they don't", async () => {
  reconciler.start();
  reconciler.start();
  await clock.advance(31 * MINUTE);
  expect(rounds).toEqual([0, 30]);
  isConnected = false;
  reconciler.reschedule();
  await clock.advance(4 * MINUTE);
  // The idle timer would have fired at 60. Rescheduling at 31 replaces it with one two minutes
  // later.
  expect(rounds).toEqual([0, 30, 33, 35]);
});

test("asks less and less while it fails, and as before after one success", async () => {
  isConnected = false;
  isFailing = true;
  reconciler.start();
  await clock.advance(33 * MINUTE);
  // The wait doubles from 2 to 4 and 8 minutes, then stops at 10.
  expect(rounds).toEqual([0, 4, 12, 22, 32]);
  isFailing = false;
  await clock.advance(12 * MINUTE);
  expect(rounds.slice(5)).toEqual([42, 44]);
});

test("what happens during a round costs one more, and nothing after the end", async () => {
  isSlow = true;
  reconciler.start();
  reconciler.kick();
  reconciler.kick();
  end!();
  await clock.advance(0);
  expect(rounds).toHaveLength(2);
  reconciler.stop();
  end!();
  await clock.advance(60 * MINUTE);
  expect([rounds.length, clock.armed]).toEqual([2, 0]);
});

test("a line that comes and goes costs one round, and what was missed meanwhile comes", async () => {
  reconciler.start();
  await clock.advance(10_000);
  for (let times = 0; times < 3; times++) {
    reconciler.catchUp();
    await clock.advance(1_000);
  }
  expect(rounds).toHaveLength(1);
  await clock.advance(20_000);
  // Each call moved the same timer to 30 seconds after the first round.
  expect(rounds).toHaveLength(2);
  await clock.advance(30_000);
  reconciler.catchUp();
  await clock.advance(0);
  expect(rounds).toHaveLength(3);
});
