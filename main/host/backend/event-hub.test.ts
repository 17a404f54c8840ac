import { expect, test } from "vitest";
import { EventHub } from "./event-hub.ts";

test("the events of the latest runs are kept, however many there were", () => {
  const hub = new EventHub();
  const say = (taskId: string) =>
    hub.emit({ type: "chat-delta", taskId, delta: ".", reset: false });
  say("long");
  for (let number = 0; number < 200; number++) {
    say(`run ${number}`);
    say("long");
  }
  expect(hub.taskEvents("run 199")).toHaveLength(1);
  expect(hub.taskEvents("run 0")).toEqual([]);
  expect(hub.taskEvents("long")).toHaveLength(201);
});
