// Two people change one date of a series before they hear of each other.

import { expect, test } from "vitest";
import { changeOwnEvent, type EventEdit } from "../../main/plugins/events.ts";
import { eventRuleOf, expandEventRecurrences } from "../../shared/event-rules.ts";
import { LogServer, TestDevice } from "../stand-ins/sync-devices.ts";

const DAY = "2026-01-12";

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
  const server = new LogServer();
  const devices = ["a", "b"].map((name) => new TestDevice(name, server));
  for (const device of devices) device.start();
  const sync = async () => {
    for (const { engine } of [...devices, ...devices]) await engine!.syncNow();
  };
  const at = (time: string) => new Date(`${DAY}T${time}`).toISOString();
  const start = new Date("2026-01-05T15:00").toISOString();
  const end = new Date("2026-01-05T16:00").toISOString();
  const { id } = devices[0]!.store.create({
    type: "event",
    title: "Swimming",
    data: { start, end, recur: "weekly" },
  });
  await sync();
  for (const [index, { store }] of devices.entries()) {
    changeOwnEvent(store, store.get(id)!, { ...edits[index], scope: DAY });
  }
  await sync();
  await sync();

  for (const { store } of devices) {
    const [from, to] = [new Date(`${DAY}T00:00`), new Date(`${DAY}T23:59`)];
    const thatDay = expandEventRecurrences(store.list({ type: "event" }), from, to)
      .filter(({ data }) => new Date(String(data.start)) >= from)
      .map(({ title, data }) => ({ title, ...data, recur: eventRuleOf(data) }));
    const expected = { title: "Swimming", ...becomes } as Record<string, string>;
    expect(thatDay).toEqual([
      expect.objectContaining({ ...expected, start: at(expected.start!), end: at(expected.end!) }),
    ]);
  }
  for (const { engine } of devices) engine!.close();
});
