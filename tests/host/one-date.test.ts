// Two people change the same date of a series while neither knows of the other's change.

import { expect, onTestFinished, test } from "vitest";
import { planningActions } from "../../main/host/backend/planning-actions.ts";
import { changeOwnEvent, type EventEdit } from "../../main/plugins/events.ts";
import type { Document } from "../../shared/documents.ts";
import { eventRuleOf, expandEventRecurrences } from "../../shared/event-rules.ts";
import { LogServer, TestDevice } from "../stand-ins/sync-devices.ts";

/**
 * A Monday, one week after the series starts on 2026-01-05, so it is the second date of the weekly
 * series and the one that both devices change.
 */
const DAY = "2026-01-12";
/**
 * Without a zone the time is read as local time and then written in UTC, the same way the series
 * gets its start and end, so the texts can be compared directly.
 */
const at = (time: string) => new Date(`${DAY}T${time}`).toISOString();

/** Two devices with one series, on Mondays from 15:00 to 16:00. */
async function aCouple() {
  const server = new LogServer();
  const devices = ["a", "b"].map((name) => new TestDevice(name, server));
  for (const device of devices) device.start();
  onTestFinished(() => devices.forEach(({ engine }) => engine!.close()));
  // The devices sync in turn, a, b, a, b, a, b. What b sends in its first turn can reach a only in
  // a later one, so a single round would leave a behind.
  const sync = async () => {
    for (const { engine } of [...devices, ...devices, ...devices]) await engine!.syncNow();
  };
  const start = new Date("2026-01-05T15:00").toISOString();
  const end = new Date("2026-01-05T16:00").toISOString();
  const { id } = devices[0]!.store.create({
    type: "event",
    title: "Swimming",
    data: { start, end, recur: "weekly" },
  });
  await sync();
  return { id, sync, stores: devices.map(({ store }) => store) };
}

/**
 * Unfolds the series into its dates and keeps those that start on DAY or later within the window.
 * A date that was split in two by the changes would show up here as two documents.
 */
function onThatDay(store: TestDevice["store"]): Document[] {
  const [from, to] = [new Date(`${DAY}T00:00`), new Date(`${DAY}T23:59`)];
  return expandEventRecurrences(store.list({ type: "event" }), from, to).filter(
    ({ data }) => new Date(String(data.start)) >= from,
  );
}

test.each<{ name: string; edits: [EventEdit, EventEdit]; becomes: object }>([
  {
    name: "one sets another time, the other a place",
    edits: [{ start: "16:00" }, { location: "South pool" }],
    becomes: { start: "16:00", end: "17:00", location: "South pool" },
  },
  {
    name: "one gives it a name, the other a time and a place",
    edits: [{ new_title: "Race" }, { start: "09:00", location: "South pool" }],
    becomes: { title: "Race", start: "09:00", end: "10:00", location: "South pool" },
  },
])("$name: it is one event, with both changes", async ({ edits, becomes }) => {
  const { id, sync, stores } = await aCouple();
  // Both stores are changed before the next sync, so each edit is made on the untouched series.
  // Passing DAY as the scope limits the edit to that date.
  for (const [index, store] of stores.entries()) {
    changeOwnEvent(store, store.get(id)!, { ...edits[index], scope: DAY });
  }
  await sync();

  for (const store of stores) {
    const thatDay = onThatDay(store).map(({ title, data }) => {
      return { title, ...data, recur: eventRuleOf(data) };
    });
    const expected = { title: "Swimming", ...becomes } as Record<string, string>;
    // The array has one element, so a second event on that day fails the test. Where just the
    // start is edited, the end must follow: 16:00 for a lesson of an hour gives 17:00.
    expect(thatDay).toEqual([
      expect.objectContaining({ ...expected, start: at(expected.start!), end: at(expected.end!) }),
    ]);
  }
});

test.each(["one after the other", "at once"])(
  "changes to one date that both take back, %s, leave it there once",
  async (order) => {
    const { sync, stores } = await aCouple();
    const actions = stores.map((store) => planningActions(store, () => {}));
    const changes = [{ start: at("16:00"), end: at("17:00") }, { location: "South pool" }];
    const steps = stores.map((store, index) => {
      // Each step is built from what its own store showed before the sync, so the first knows
      // nothing of the place and the second nothing of the new time.
      const before = onThatDay(store)[0]!;
      const after = { ...before, data: { ...before.data, ...changes[index] } };
      return actions[index]!.eventChange(before, { before, after }, "occurrence");
    });
    await sync();
    const seen = () =>
      stores.map((store) => onThatDay(store).map(({ data }) => [data.start, data.location]));
    expect(seen()).toEqual(stores.map(() => [[at("16:00"), "South pool"]]));

    actions[0]!.docsTakeBack(steps[0]!);
    // Taking back the first change may undo only the time: 15:00 returns and South pool stays. In
    // the order "at once" this sync is left out, and the second device takes back its change
    // before it hears of the first.
    if (order !== "at once") {
      await sync();
      expect(seen()).toEqual(stores.map(() => [[at("15:00"), "South pool"]]));
    }
    actions[1]!.docsTakeBack(steps[1]!);
    await sync();
    expect(seen()).toEqual(stores.map(() => [[at("15:00"), undefined]]));
  },
);
