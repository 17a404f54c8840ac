/*
 * Simulates several computers that share one account while their clocks disagree. Each gets its
 * own onOwnClock view of a single in-memory store, so what one writes, another reads through its
 * own offset. The moments passed to a computer's at function are server time, and the fake system
 * clock is moved to what that computer would show. The tests then check that timers, cards and
 * alarms come due at the same real moment everywhere.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  AFTER_RING_MS,
  alarmAfterRing,
  alarmOff,
  alarmOn,
  computeNextFireAt,
} from "../../shared/alarms.ts";
import type { AlarmData } from "../../shared/alarms.ts";
import { spotlightExpired } from "../../shared/spotlight.ts";
import { HOUR_MS } from "../../shared/time.ts";
import { remainingMs, startTimer, type TimerData } from "../../shared/timers.ts";
import { inTimeZone } from "../../tests/stand-ins/time-zone.ts";
import { DocumentStore } from "./document-store.ts";
import { onOwnClock } from "./own-clock.ts";

/**
 * Seven in the morning on 4 May 2026, in the time zone of the test run, since months count from 0.
 */
const SEVEN = new Date(2026, 4, 4, 7).getTime();

// Storing an alarm may read Date.now() itself, so passing a time as an argument isn't enough: the
// system clock has to be faked too.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** One account's documents, on computers whose clocks are ahead by these times. */
function account(...aheadMs: number[]) {
  const stored = new DocumentStore(":memory:");
  return aheadMs.map((ms) => {
    const store = onOwnClock(stored, () => ms);
    /** Does something at `atMs`, and passes what this computer's clock says then. */
    const at = <T>(atMs: number, act: (nowMs: number) => T): T => {
      // The clock stays there after act returns, so code that depends on the time belongs inside
      // act.
      vi.setSystemTime(atMs + ms);
      return act(Date.now());
    };
    return { store, at };
  });
}

test("a timer has as long to go on every computer, whoever pauses it", () => {
  const [laptop, desk] = account(0, 2 * HOUR_MS) as [Computer, Computer];
  const { id } = desk.at(SEVEN, (now) =>
    desk.store.create({ type: "timer", title: "Eggs", data: startTimer(60_000, now) }),
  );
  const left = ({ store, at }: Computer) =>
    at(SEVEN + 20_000, (now) => remainingMs(store.get(id)!.data as TimerData, now));
  // The desk starts the timer when its clock shows nine. Its times are stored two hours earlier
  // and shifted again for each reader, so 20 of the 60 seconds are gone on both.
  expect([left(laptop), left(desk)]).toEqual([40_000, 40_000]);
});

test("a card lives as long on every computer", () => {
  const [laptop, desk] = account(0, 2 * HOUR_MS) as [Computer, Computer];
  const expiresAt = new Date(SEVEN + HOUR_MS).toISOString();
  const data = { priority: 0, expiresAt };
  const { id } = laptop.store.create({ type: "spotlight", title: "Leave", data });
  const isOver = (atMs: number) =>
    desk.at(atMs, (now) => spotlightExpired(desk.store.get(id)!, now));
  // At seven the desk's clock shows nine. Compared with an unconverted expiry of eight, the card
  // would be over an hour too early.
  expect([isOver(SEVEN), isOver(SEVEN + HOUR_MS)]).toEqual([false, true]);
});

type Computer = ReturnType<typeof account>[number];

/**
 * Both numbers are hours ahead of the server: "set" for the computer that makes the alarm,
 * "dismissed" for the one that ends its first ring.
 */
const cases = [
  { name: "the one that is right", set: 0, dismissed: 2 },
  { name: "the one that is ahead", set: 2, dismissed: 0 },
  { name: "the one that is behind", set: -2, dismissed: 0 },
  { name: "the one that is right, ended on one that is behind", set: 0, dismissed: -2 },
];
for (const { name, set, dismissed } of cases) {
  test(`an alarm set for seven rings at the seven of ${name}, every day`, () => {
    const [here, there] = account(set * HOUR_MS, dismissed * HOUR_MS) as [Computer, Computer];
    const time = { hour: 7, minute: 0, second: 0, days: [0, 1, 2, 3, 4, 5, 6] };
    // In server time, a clock two hours ahead shows seven at five, and one two hours behind shows
    // it at nine.
    let rings = SEVEN - set * HOUR_MS;
    const { id } = here.at(rings - HOUR_MS, (now) => {
      const nextFireAt = computeNextFireAt(7, 0, 0, time.days, now);
      const data: AlarmData = { status: "enabled", ...time, nextFireAt };
      return here.store.create({ type: "alarm", title: "Up", data });
    });
    // The computers take turns, because the offset of the clock that set the alarm must survive
    // updates from either side.
    for (const computer of [there, here, there]) {
      const { nextFireAt } = computer.store.get(id)!.data as AlarmData;
      computer.at(rings, (now) => expect(Date.parse(nextFireAt!)).toBe(now));
      computer.at(rings + AFTER_RING_MS, (now) => {
        // This works out the next ring by the clock of the computer that ends it. The store must
        // turn that into seven by the clock that set the alarm.
        const data = alarmAfterRing(computer.store.get(id)!.data as AlarmData, now);
        computer.store.update(id, { data });
      });
      rings += 24 * HOUR_MS;
    }
  });
}

test.each([120, 10, -10, -120])(
  "a 2:30 alarm rings once in the night without a 2:30, ended on a computer %i minutes ahead",
  (minutes) =>
    inTimeZone("Europe/Berlin", () => {
      const [here, there] = account(0, minutes * 60_000) as [Computer, Computer];
      const time = { hour: 2, minute: 30, second: 0, days: [0, 1, 2, 3, 4, 5, 6] };
      const { id } = here.at(Date.parse("2027-03-26T12:00Z"), (now) =>
        here.store.create({ type: "alarm", title: "Drops", data: alarmOn(time, now) }),
      );
      const rings = Array.from({ length: 3 }, () => {
        const { nextFireAt = "" } = here.store.get(id)!.data as AlarmData;
        there.at(Date.parse(nextFireAt) + AFTER_RING_MS, (now) => {
          const data = alarmAfterRing(there.store.get(id)!.data as AlarmData, now);
          there.store.update(id, { data });
        });
        return nextFireAt.slice(5, 16);
      });
      // These are UTC times. Berlin skips from 2:00 to 3:00 on 28 March 2027, so that night's ring
      // comes at 3:30 summer time, which is 01:30 UTC. A day later, 2:30 is 00:30 UTC.
      expect(rings).toEqual(["03-27T01:30", "03-28T01:30", "03-29T00:30"]);
    }),
);

test("an alarm that is switched on rings at the seven of that computer, wherever it was made", () => {
  const [laptop, desk] = account(0, 2 * HOUR_MS) as [Computer, Computer];
  const time = { hour: 7, minute: 0, second: 0, days: [] };
  // Even an alarm that is off is stored with the desk's offset, as its time of day is new.
  const { id } = desk.store.create({ type: "alarm", title: "Up", data: alarmOff(time) });
  const { data } = laptop.at(SEVEN - 8 * HOUR_MS, (now) =>
    laptop.store.update(id, { data: alarmOn(time, now) }),
  );
  // Switching it on replaces that offset with the laptop's, which is 0. With the desk's it would
  // ring at five.
  expect(data.nextFireAt).toBe(new Date(SEVEN).toISOString());
});
