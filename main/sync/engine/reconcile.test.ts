import { expect, test } from "vitest";
import type { EngineContext } from "./context.ts";
import { captureUnknown } from "./reconcile.ts";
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
    isExcluded: () => true,
  } as unknown as EngineContext;

  const all = captureUnknown(engine);
  expect(read).toEqual(["first"]);
  await all;
  expect(read).toEqual(["first", "second", "third"]);
});
