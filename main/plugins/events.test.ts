import { expect, test } from "vitest";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { toLocalIso, timeMs } from "../../shared/time.ts";

const local = (time: string) => toLocalIso(timeMs(time));

test("a repeating event is listed by occurrence within a range, once without", async () => {
  const { call, store } = await openTools();
  const trip = await call("event_create", {
    title: "Trip",
    start: "2026-05-01",
    end: "2026-05-03",
    location: "Sea",
    recur: "weekly",
  });
  expect(trip).toEqual({
    id: trip.id,
    title: "Trip",
    start: "2026-05-01",
    end: "2026-05-03",
    location: "Sea",
    recur: "weekly",
  });
  expect(store.get(trip.id)?.data).not.toHaveProperty("recurInterval");
  await call("event_create", { title: "Call", start: "2026-05-08T09:00", recur: "none" });

  const { events } = await call("event_list", { from: "2026-05-08", to: "2026-05-09" });
  expect(events).toMatchObject([
    {
      id: trip.id,
      start: "2026-05-08",
      end: "2026-05-10",
      series_start: "2026-05-01",
      series_end: "2026-05-03",
    },
    { title: "Call", start: local("2026-05-08T09:00") },
  ]);
  expect((await call("event_list")).events.map(({ title }: { title: string }) => title)).toEqual([
    "Trip",
    "Call",
  ]);
  const first = await call("event_list", { from: "2026-05-01", limit: 1000 });
  expect(first.events).toHaveLength(54);
  expect(await call("event_list", { from: "2026-05-01", limit: 1 })).toMatchObject({
    truncated: true,
    events: [{ start: "2026-05-01" }],
  });
});

test("an event moves with its length, and a deleted series takes its members along", async () => {
  const { call, store } = await openTools();
  const { id } = await call("event_create", {
    title: "Gym",
    start: "2026-05-01T09:00",
    end: "2026-05-01T10:00",
    recur: "weekly",
  });
  store.update(id, { data: { ...store.get(id)?.data, recurSkip: [2] } });
  const member = store.create({
    type: "event",
    title: "Gym",
    data: { start: "2026-05-15", seriesOf: id },
  });

  expect(await call("event_update", { id, start: "2026-05-01T18:00" })).toMatchObject({
    end: local("2026-05-01T19:00"),
  });
  expect(store.get(id)?.data.recurSkip).toEqual([2]);
  await call("event_update", { id, start: "2026-05-03T18:00", end: "", location: "Hall" });
  expect(store.get(id)?.data).toEqual({
    start: new Date(2026, 4, 3, 18).toISOString(),
    location: "Hall",
    recur: "weekly",
  });

  expect(await call("event_delete", { id })).toEqual({
    deleted: id,
    title: "Gym",
    also_deleted: [member.id],
  });
  expect(store.list()).toEqual([]);
});

test("impossible times and rules are refused, and nothing changes", async () => {
  const { call, refusal, store } = await openTools();
  const { id } = await call("event_create", {
    title: "Series",
    start: "2026-08-03",
    recur: "weekly",
  });
  store.create({
    id: "mirrored",
    type: "calendar-event",
    title: "Work",
    data: { start: "2026-05-01" },
  });
  const before = store.list();
  const start = "2026-05-01";
  const refusals: [string, object, string][] = [
    [
      "event_create",
      { title: "X", start: "soon" },
      'start must be an ISO-8601 date/datetime, got "soon"',
    ],
    ["event_create", { title: "X", start, end: "2026-04-30" }, "end must not be before start"],
    [
      "event_create",
      { title: "X", start, recur_every: 2 },
      "recur_every and recur_until need a recur",
    ],
    [
      "event_create",
      { title: "X", start, end: "2026-05-09", recur: "weekly" },
      "last longer than the repeat",
    ],
    ["event_update", { id, start: "2026-08-10" }, "is on or past this series' next occurrence"],
    ["event_update", { id, end: "2026-08-20" }, "last longer than the repeat"],
    ["event_update", { id: "mirrored", location: "Z" }, "no event with id mirrored"],
    ["event_list", { from: "then" }, 'from must be an ISO-8601 date/datetime, got "then"'],
  ];
  for (const [tool, args, message] of refusals)
    expect(await refusal(tool, args)).toContain(message);
  expect(store.list()).toEqual(before);
});
