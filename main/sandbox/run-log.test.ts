/*
 * Checks, with a clock that the test moves itself, that noted runs reach the in-memory store only
 * after the delay and are added to whatever the documents hold then.
 */
import { expect, test } from "vitest";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { RunLog } from "./run-log.ts";

test("many runs are one write, onto what the scripts have become by then", async () => {
  const clock = controlledClock("2024-01-01T12:00:00Z");
  const store = new DocumentStore(":memory:");
  const log = new RunLog({ store, ...clock });
  const [kept, deleted] = ["kept", "deleted"].map((title) =>
    store.create({ type: "script", title, data: { source: "1", runs: 2 } }),
  );
  let writes = 0;
  store.onChange(() => writes++);
  for (let run = 0; run < 20; run++) log.note(kept!.id);
  log.note(deleted!.id);
  expect(writes).toBe(0);
  store.update(kept!.id, { data: { source: "2", runs: 2 } });
  store.delete(deleted!.id);
  await clock.advance(1_000);
  // The test's own update and delete account for two of the three, so 21 noted runs caused a
  // single write.
  expect(writes).toBe(3);
  expect(store.list()).toMatchObject([
    { data: { source: "2", runs: 22, lastRunAt: "2024-01-01T12:00:00.000Z" } },
  ]);
  await clock.advance(10_000);
  expect(writes).toBe(3);
});
