/*
 * Checks with hand-made engines that captures run in slices that let other work in between, and
 * that a failing transaction ends the run with its waiting ids kept.
 */
import { expect, test } from "vitest";
import type { EngineContext } from "./context.ts";
import { captureUnknown, retryCaptures } from "./reconcile.ts";
import { SLICE_MS } from "./slices.ts";

test("others get their turn while years of notes are read for the first time", async () => {
  const read: string[] = [];
  const slowStore = {
    get(id: string) {
      read.push(id);
      const until = performance.now() + SLICE_MS;
      while (performance.now() < until);
      return {};
    },
  };
  const engine = {
    unknown: new Set(["first", "second", "third"]),
    store: slowStore,
    database: { quickTransaction: (work: () => void) => work() },
    // Excluded documents are read but not captured, so this engine needs nothing beyond these
    // members.
    isExcluded: () => true,
  } as unknown as EngineContext;

  // Not awaited yet: the first read alone uses up a whole slice, so only "first" has been read
  // when the call returns.
  const all = captureUnknown(engine);
  expect(read).toEqual(["first"]);
  await all;
  expect(read).toEqual(["first", "second", "third"]);
});

test("a disk that is away is not asked again and again, and no document is forgotten", async () => {
  let tries = 0;
  const engine = {
    uncaptured: new Set(["first", "second"]),
    database: {
      // It throws without running the work it is given, so no id is taken out of `uncaptured`.
      quickTransaction() {
        if (++tries > 10) engine.isClosed = true;
        throw new Error("disk I/O error");
      },
    },
    isClosed: false,
  };
  await expect(retryCaptures(engine as unknown as EngineContext)).rejects.toThrow("disk I/O");
  expect(tries).toBe(1);
  expect([...engine.uncaptured]).toEqual(["first", "second"]);
});
