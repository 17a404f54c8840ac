/*
 * Runs a real in-memory document store against the timer relay and checks which messages reach
 * `send`. Store changes go to the relay through `onChange`, and what it sends lands in `sent`. The
 * relay holds an edit back for a moment, so a test edits, moves the controlled clock on by 250 ms
 * and only then looks at `sent`.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { DocumentData } from "../../shared/documents.ts";
import { controlledClock, type ControlledClock } from "../../tests/stand-ins/clock.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { TimerRelay, type TimerRelayBody, type TimerRelayOptions } from "./timer-relay.ts";

let clock: ControlledClock;
let store: DocumentStore;
let relay: TimerRelay;
let sent: Partial<TimerRelayBody>[];
const onError = vi.fn();
beforeEach(() => {
  clock = controlledClock("2025-01-01T12:00:00Z");
  store = new DocumentStore(":memory:");
  sent = [];
  const send: TimerRelayOptions["send"] = (body) => {
    sent.push(body);
    // The body is recorded before the outcome is chosen, so the first five sends succeed and the
    // sixth is rejected.
    return sent.length > 5 ? Promise.reject(new Error("sign in first")) : Promise.resolve();
  };
  relay = new TimerRelay({ send, onError, now: clock.now, timers: clock.timers });
  store.onChange((change) => relay.changed({ workspace: "w" }, store, change));
});

const endsAt = "2025-01-01T12:10:00.000Z";
const running = { status: "running", durationMs: 600_000, endsAt };
const aTimer = (data: DocumentData = running) =>
  store.create({ id: "t", type: "timer", title: "Tea", data });

test("a burst of edits is told once, and what changes nothing to see not at all", async () => {
  aTimer({ status: "paused" });
  store.update("t", { data: running });
  store.update("t", { title: "Green tea" });
  // The remaining time is worked out when the message goes out, not at the edit: 600,000 ms less
  // these 250 gives 599,750.
  await clock.advance(250);
  expect(sent).toEqual([
    {
      timerId: "t",
      label: "Green tea",
      status: "running",
      endsAt: Date.parse(endsAt),
      remainingMs: 599_750,
      durationMs: 600_000,
      heard: null,
      silent: [],
      workspace: "w",
    },
  ]);
  store.update("t", { body: "x" });
  await clock.advance(250);
  expect(sent).toHaveLength(1);

  // `endsAt` is still in the data here, but a paused timer reports its stored 5 ms.
  store.update("t", { data: { ...running, status: "paused", remainingMs: 5 } });
  await clock.advance(250);
  // The title is gone with the document, so the last message has the label "Timer".
  store.delete("t");
  await clock.advance(250);
  expect(sent.slice(1)).toMatchObject([
    { status: "paused", remainingMs: 5 },
    { status: "ended", label: "Timer" },
  ]);
});

test("nothing else is told: no notes, no timers unheard of, nothing after the end", async () => {
  store.create({ id: "n", type: "note", title: "Secret" });
  store.delete("n");
  aTimer();
  // Created and deleted within one wait, the timer was never announced, so no end is sent either.
  store.delete("t");
  await clock.advance(250);
  aTimer();
  // Closing during the wait drops the pending message.
  relay.close();
  await clock.advance(250);
  expect(sent).toEqual([]);
});

const cases: { name: string; data: DocumentData; body: Partial<TimerRelayBody> }[] = [
  { name: "one without an end rings", data: { status: "running" }, body: { status: "ringing" } },
  {
    name: "one that rings says since when",
    data: { status: "ringing", completedAt: endsAt },
    body: { endedAt: Date.parse(endsAt), remainingMs: 0 },
  },
  {
    name: "its audience is the list and everyone's own choice",
    data: { ...running, ringFor: ["ann", "bo"], "ringFor:cy": true, "ringFor:bo": false },
    body: { heard: ["cy", "ann", "bo"], silent: ["bo"] },
  },
  { name: "a finished one has ended", data: { status: "done" }, body: { status: "ended" } },
];
test.each(cases)("a timer: $name", async ({ data, body }) => {
  aTimer(data);
  await clock.advance(250);
  expect(sent).toMatchObject([body]);
});

test("a failure is reported, and the edit knows nothing of it", async () => {
  // Five entries are put in beforehand, so the timer's message is the sixth and fails.
  sent = [{}, {}, {}, {}, {}];
  aTimer();
  await clock.advance(250);
  expect(onError).toHaveBeenCalledWith("timer-relay:t", new Error("sign in first"));
});
