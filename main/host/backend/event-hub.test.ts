import { expect, test } from "vitest";
import { EventHub } from "./event-hub.ts";

test("a long answer leaves the steps before it in the buffer", () => {
  const hub = new EventHub();
  const step = { type: "harness", event: { type: "step", taskId: "a", step: 1 } } as const;
  hub.emit(step);
  for (let piece = 0; piece < 2000; piece++) {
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
  expect(hub.taskEvents("long")).toHaveLength(201);
});
