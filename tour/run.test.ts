/*
 * Checks how a pass keeps time, using a clock and frames driven by hand. Each test starts work on
 * the run, then steps frames and looks at the outcome. No real time has to pass for a wait to end.
 */
import { expect, test } from "vitest";
import { CANCEL, Run } from "./run.ts";

/** A pass whose frames and time are controlled by the test. */
function aPass() {
  let now = 0;
  let onFrame = () => {};
  const run = new Run(document.createElement("div"), () => {}, {
    now: () => now,
    requestFrame: (callback) => ((onFrame = callback), 1),
    cancelFrame: () => (onFrame = () => {}),
  });
  const frame = async (ms: number) => {
    now += ms;
    onFrame();
    // Lets promise callbacks run before the test looks at their effects.
    await new Promise((resolve) => setTimeout(resolve));
  };
  return { run, frame };
}

test("a wait stands still while the pass is paused, and a stalled page costs it one short frame", async () => {
  const { run, frame } = aPass();
  let isOver = false;
  void run.sleep(400).then(() => (isOver = true));
  await frame(100);
  run.pause();
  await frame(5000);
  run.resume();
  await frame(2000);
  // 100 ms before the pause, none during it, and 250 of the 2000 after it make 350.
  expect([run.vt, isOver]).toEqual([350, false]);
  await frame(50);
  expect(isOver).toBe(true);
});

test("a movement ends exactly on its last value", async () => {
  const { run, frame } = aPass();
  const drawn: number[][] = [];
  void run.tween(100, (eased, raw) => drawn.push([eased, raw]));
  await frame(50);
  await frame(70);
  await frame(70);
  // The frame at 120 ms is cut to 1, and the third draws nothing.
  expect(drawn).toEqual([
    [0.875, 0.5],
    [1, 1],
  ]);
});

test("the script of a killed pass goes no further", async () => {
  const { run, frame } = aPass();
  let wentOn = false;
  const goOn = () => (wentOn = true);
  run.sleep(10).then(goOn, goOn);
  run.kill();
  await frame(100);
  expect(wentOn).toBe(false);
  await expect(run.sleep(10)).rejects.toBe(CANCEL);
  expect(() => run.check()).toThrow();
});
