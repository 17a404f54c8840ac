/*
 * Runs the joiner on a clock that the test moves by hand and compares everything that was sent,
 * order included.
 */
import { expect, test } from "vitest";
import type { BackendEvent } from "../../bridge/events.ts";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { withJoinedPieces } from "./joined-pieces.ts";

test("a flood of pieces reaches the window as a few, whole and in the order of each run", async () => {
  const clock = controlledClock();
  const sent: BackendEvent[] = [];
  const forward = withJoinedPieces((event) => sent.push(event), clock.timers);
  const text = (taskId: string, delta: string, reset = false) =>
    ({ type: "chat-delta", taskId, delta, reset }) as const;
  const thought = { ...text("a", "Hm", true), type: "chat-reasoning" } as const;

  forward(thought);
  // The two runs alternate, yet their 2000 pieces become two, because a piece joins the last one
  // waiting for its own run.
  for (let piece = 0; piece < 1000; piece++) {
    forward(text("a", "a"));
    forward(text("b", "b"));
  }
  await clock.advance(16);
  expect(sent.splice(0)).toEqual([
    thought,
    text("a", "a".repeat(1000)),
    text("b", "b".repeat(1000)),
  ]);

  const end = {
    type: "harness",
    event: { type: "task-complete", taskId: "a" },
  } as const;
  // “lost” stays by itself, since a reset piece opens a new entry. `end` sends both waiting pieces
  // before the clock moves.
  [text("a", "lost"), text("a", "An", true), text("a", "ew"), end].forEach(forward);
  await clock.advance(16);
  expect(sent).toEqual([text("a", "lost"), text("a", "Anew", true), end]);
});
