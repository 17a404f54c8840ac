/*
 * Checks what the hub keeps for each run and when it reports changed documents. The first two
 * tests fill the buffers through emit and read them back with taskEvents. The last one follows a
 * store in memory, where changes wait for the delayed event unless tellSynced sends it early.
 */
import { expect, test } from "vitest";
import type { BackendEvent } from "../../../bridge/events.ts";
import { DocumentStore } from "../../documents/document-store.ts";
import { EventHub } from "./event-hub.ts";

test("a long answer leaves the steps before it in the buffer", () => {
  const hub = new EventHub();
  const step = { type: "harness", event: { type: "step", taskId: "a", step: 1 } } as const;
  hub.emit(step);
  for (let piece = 0; piece < 2000; piece++) {
    // Pieces 0 and 1000 reset the answer and start an entry, and the 999 pieces after each are
    // joined to it. So 2000 pieces take two entries.
    hub.emit({ type: "chat-delta", taskId: "a", delta: ".", reset: piece % 1000 === 0 });
  }
  const half = { type: "chat-delta", taskId: "a", delta: ".".repeat(1000), reset: true };
  expect(hub.taskEvents("a")).toEqual([step, half, half]);
});

test("the events of the latest runs are kept, however many there were", () => {
  const hub = new EventHub();
  const say = (taskId: string) =>
    hub.emit({ type: "harness", event: { type: "step", taskId, step: 1 } });
  say("long");
  for (let number = 0; number < 200; number++) {
    say(`run ${number}`);
    say("long");
  }
  expect(hub.taskEvents("run 199")).toHaveLength(1);
  expect(hub.taskEvents("run 0")).toEqual([]);
  // One event before the loop and 200 within it. Each moves this run to the end, so it is never
  // the oldest.
  expect(hub.taskEvents("long")).toHaveLength(201);
});

test("who reads a document has heard before that sync changed it", () => {
  const store = new DocumentStore(":memory:");
  const hub = new EventHub();
  const [mine, theirs] = ["mine", "theirs"].map(
    (title) => store.create({ type: "note", title }).id,
  ) as [string, string];
  const stop = hub.follow(store);
  const heard: BackendEvent[] = [];
  hub.onEvent((event) => heard.push(event));

  store.update(mine, { body: "typed" });
  store.transaction(() => store.update(theirs, { body: "typed" }), "sync");
  store.update(theirs, { body: "typed here too" });
  // This document was changed here and not by sync, so nothing is sent yet.
  hub.tellSynced([mine]);
  expect(heard).toEqual([]);
  hub.tellSynced([theirs]);
  // The call before has cleared the synced ids, so this one stays silent.
  hub.tellSynced([theirs]);
  const changed = { types: ["note"], ids: [mine, theirs], syncedIds: [theirs] };
  expect(heard).toEqual([{ type: "docs-changed", changed }]);
  stop();
  store.close();
});
