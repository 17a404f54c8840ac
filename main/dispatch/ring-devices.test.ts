/*
 * Runs two devices, each with its own in-memory store and its own timer and alarm watchers, and
 * checks that they agree once their exchanged writes have been delivered. A store change becomes
 * an Automerge change in the peer's inbox, and `receive` merges it and writes the result back to
 * the store, where the watchers react and may write again. Both devices share one controlled
 * clock, the second with a skewed reading of it. The steps come from a seeded generator, so a
 * failing seed can be replayed. Peers must be linked before the first document is created, because
 * sending uses `peer` directly.
 */
import * as Automerge from "@automerge/automerge";
import { expect, test } from "vitest";
import { ringDismissal } from "../../shared/alarms.ts";
import type { DocumentData } from "../../shared/documents.ts";
import { startTimer } from "../../shared/timers.ts";
import { controlledClock, type ControlledClock } from "../../tests/stand-ins/clock.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { AlarmWatcher } from "./alarm-watcher.ts";
import { TimerWatcher } from "./timer-watcher.ts";

/**
 * The id isn't part of the merged document. It travels beside the change, since both stores must
 * use the same one.
 */
interface Synced {
  type: string;
  title: string;
  data: DocumentData;
}

const plain = (value: unknown) => JSON.parse(JSON.stringify(value)) as DocumentData;
const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

/** A device that merges its documents field by field with another's, whenever changes arrive. */
class Device {
  readonly store: DocumentStore;
  readonly inbox: { id: string; change: Uint8Array }[] = [];
  readonly heard = new Set<string>();
  peer?: Device;
  readonly #merged = new Map<string, Automerge.Doc<Synced>>();

  constructor(clock: ControlledClock, skewMs: number) {
    // Only the reading of the time is skewed. Timeouts come from the shared clock, so both devices
    // wait equally long but can disagree on whether an item is due.
    const now = () => clock.now() + skewMs;
    this.store = new DocumentStore(":memory:", { now });
    this.store.onChange(({ id }) => this.#send(id));
    const fireEffects = (_: unknown, { id }: { id: string }) => void this.heard.add(id);
    const deps = { store: this.store, now, timers: clock.timers, fireEffects };
    this.start = () => {
      // New watchers are built on each start, so what the old ones held in memory is gone, as
      // after a restart.
      const watchers = [new TimerWatcher(deps), new AlarmWatcher(deps)];
      watchers.forEach((watcher) => watcher.start());
      this.stop = () => watchers.forEach((watcher) => watcher.stop());
    };
  }
  start: () => void;
  stop = () => {};

  #send(id: string): void {
    const { type, title, data } = this.store.get(id)!;
    const before = this.#merged.get(id) ?? Automerge.init<Synced>();
    // Changes that sync itself has just written aren't sent again.
    if (same(sorted(before.data), sorted(data))) return;
    const after = Automerge.change(before, (doc) => {
      if (!doc.data) Object.assign(doc, { type, title, data: {} });
      for (const key of Object.keys(doc.data)) if (!(key in data)) delete doc.data[key];
      // Only fields that differ are assigned. Rewriting the others would make them compete with
      // the peer's concurrent edits, and an old value could win the merge.
      for (const [key, value] of Object.entries(data)) {
        if (!same(doc.data[key], value)) doc.data[key] = value;
      }
    });
    this.#merged.set(id, after);
    this.peer!.inbox.push({ id, change: Automerge.getLastLocalChange(after)! });
  }

  /**
   * Takes a change from any place in the inbox. The merged document is stored before the store is
   * written, because that write calls `#send`, which compares the two and would otherwise send the
   * change back.
   */
  receive(index: number): void {
    const [{ id, change }] = this.inbox.splice(index, 1) as [(typeof this.inbox)[number]];
    const before = this.#merged.get(id) ?? Automerge.init<Synced>();
    const [after] = Automerge.applyChanges(before, [change]);
    this.#merged.set(id, after);
    // This change arrived before the one that it is based on.
    if (!after.data) return;
    const data = plain(after.data);
    const { type, title } = after;
    if (!this.store.get(id)) this.store.create({ id, type, title, data });
    else this.store.update(id, { data });
  }
}

/**
 * Makes the comparison independent of the order of top-level keys: `{b: 1, a: 2}` becomes
 * `[["a",2],["b",1]]`. A document without data yet gives undefined, which equals no real data.
 */
function sorted(data: DocumentData | undefined): unknown {
  return data && Object.entries(plain(data)).sort(([a], [b]) => (a < b ? -1 : 1));
}

/**
 * The returned function gives whole numbers from 0 to `below - 1`. For seed 1 the first call is
 * `random(5000)`, which gives 1186, so the second device's clock is 1314 ms behind.
 */
function randomFrom(seed: number) {
  let state = seed * 2654435761 + 1;
  return (below: number) => {
    state = (state * 48271) % 2147483647;
    return Math.floor((state / 2147483647) * below);
  };
}

test("two devices end with one state of each ring, in whatever order their writes arrive", async () => {
  for (let seed = 1; seed <= 60; seed++) {
    const random = randomFrom(seed);
    const clock = controlledClock(new Date(2024, 0, 3, 12).getTime());
    const devices = [new Device(clock, 0), new Device(clock, random(5000) - 2500)] as const;
    devices[0].peer = devices[1];
    devices[1].peer = devices[0];
    devices.forEach((device) => device.start());

    const [{ store }] = devices;
    const alarm = (minute: number, days: number[]) => {
      const nextFireAt = new Date(2024, 0, 3, 12, minute).toISOString();
      const data = { status: "enabled", hour: 12, minute, second: 0, days, nextFireAt };
      return store.create({ type: "alarm", title: "", data }).id;
    };
    const timerData = startTimer(60_000, clock.now());
    const ids = [
      store.create({ type: "timer", title: "", data: timerData }).id,
      alarm(1, []),
      alarm(1, [0, 1, 2, 3, 4, 5, 6]),
    ];
    // Both devices must start from the same created documents, so that later edits merge into one
    // `data` object.
    while (devices[1].inbox.length) devices[1].receive(0);

    for (let step = 0; step < 60; step++) {
      const device = devices[random(2)]!;
      const doc = device.store.get(ids[random(ids.length)]!)!;
      // Actions 4 and 5 move the clock. A 0 for an item that isn't ringing falls through to a
      // delivery, and with an empty inbox to the clock as well.
      const action = random(6);
      if (action === 0 && doc.data.status === "ringing") {
        device.store.update(doc.id, { data: ringDismissal(doc, clock.now())!.data });
      } else if (action === 1) {
        device.stop();
        device.start();
      } else if (action < 4 && device.inbox.length) {
        device.receive(random(device.inbox.length));
      } else {
        await clock.advance(random(4000));
      }
    }

    // The clock stands still here, so new messages can only be answers to delivered ones. Watchers
    // that kept correcting each other would never empty the inboxes, hence the limit on rounds.
    for (let round = 0; devices.some(({ inbox }) => inbox.length); round++) {
      expect(round, `seed ${seed}: the devices keep answering each other`).toBeLessThan(20);
      for (const device of devices) while (device.inbox.length) device.receive(0);
    }
    // 1800 ms is one ring interval, so whatever still rings sounds again in this time, and the
    // sets show which items each device is ringing.
    devices.forEach((device) => device.heard.clear());
    await clock.advance(1800);
    const states = devices.map((device) => ids.map((id) => sorted(device.store.get(id)!.data)));
    expect(states[0], `seed ${seed}`).toEqual(states[1]);
    expect([...devices[0].heard].sort(), `seed ${seed}`).toEqual([...devices[1].heard].sort());
    devices.forEach((device) => device.stop());
  }
});
