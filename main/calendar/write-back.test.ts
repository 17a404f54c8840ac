import { expect, test } from "vitest";
import { calendarServer, connectionsOf } from "../../tests/stand-ins/calendar-server.ts";
import { inTimeZone } from "../../tests/stand-ins/time-zone.ts";
import {
  createArgs,
  createdEventId,
  createRemoteEvent,
  defaultCalendarOf,
  deleteRemoteEvent,
  isMcpCalendarWriteTool,
  rruleOf,
  updateArgs,
  updateRemoteEvent,
  writableCalendarTargets,
} from "./write-back.ts";

const ref = { serverId: "s", calendarId: "c", eventId: "e" };

test("times go out on the device's clock, with an end when none was given", () => {
  inTimeZone("Europe/Berlin", () => {
    // Berlin is two hours ahead of UTC in May, so 07:30Z goes out as 09:30, and the missing end
    // becomes one hour later.
    const timed = { serverId: "s", calendarId: "c", title: "T", start: "2026-05-01T07:30:00.000Z" };
    expect(createArgs("create-event", timed)).toEqual({
      calendarId: "c",
      summary: "T",
      start: "2026-05-01T09:30:00",
      end: "2026-05-01T10:30:00",
      timeZone: "Europe/Berlin",
    });
    // An all-day event ends on the day after its start. An interval of 1 adds nothing to the rule.
    const allDay = { ...timed, start: "2026-05-01", notes: "N", recur: "weekly", recurInterval: 1 };
    expect(createArgs("create-event", allDay)).toMatchObject({
      end: "2026-05-02",
      description: "N",
      recurrence: ["RRULE:FREQ=WEEKLY"],
    });
    expect(createArgs("create_event", allDay)).toEqual({ title: "T", start: "2026-05-01" });
    const weekly = "RRULE:FREQ=WEEKLY;INTERVAL=2;UNTIL=";
    // The last second of 30 June in Berlin is 21:59:59 UTC. An all-day series takes the bare day
    // instead.
    expect(rruleOf("weekly", 2, "2026-06-30", false)).toBe(`${weekly}20260630T215959Z`);
    expect(rruleOf("weekly", 2, "2026-06-30", true)).toBe(`${weekly}20260630`);
  });
});

test("a time in the hour that comes twice says which of the two it is", () => {
  inTimeZone("Europe/Berlin", () => {
    // Berlin sets its clocks back at 01:00Z on 31 October 2027, so 02:00 to 02:59 comes twice. The
    // rows end just before that hour, span both passes of it, and start in its second pass. The
    // last row crosses the spring change, where 02:30 doesn't exist and no offset is needed.
    for (const [at, start, end] of [
      ["2027-10-30T22:59Z", "2027-10-31T00:59:00", "2027-10-31T01:59:00"],
      ["2027-10-31T00:30Z", "2027-10-31T02:30:00+02:00", "2027-10-31T02:30:00+01:00"],
      ["2027-10-31T01:00Z", "2027-10-31T02:00:00+01:00", "2027-10-31T03:00:00"],
      ["2027-03-28T00:30Z", "2027-03-28T01:30:00", "2027-03-28T03:30:00"],
    ] as const) {
      const event = { ...ref, title: "T", start: at };
      expect(createArgs("create-event", event)).toMatchObject({ start, end });
      // The end passed in is already local text, so this also shows that converting it a second
      // time changes nothing.
      expect(updateArgs("update-event", { ...event, end })).toMatchObject({ start, end });
    }
  });
});

test("an update sends what was given, a cleared place included", () => {
  expect(updateArgs("update-event", { ...ref, location: "" })).toEqual({
    calendarId: "c",
    eventId: "e",
    timeZone: expect.any(String),
    location: "",
  });
  expect(updateArgs("update_event", { ...ref, title: "New" })).toEqual({ id: "e", title: "New" });
});

test("a calendar without notes and repeats refuses them before anything is made", async () => {
  const { connection, calls } = calendarServer({ id: "s", style: "_" });
  const event = { serverId: "s", title: "T", start: "2026-05-01" };
  const host = connectionsOf([connection]);
  await expect(createRemoteEvent(host, { ...event, notes: "N" })).rejects.toThrow("without notes");
  // The refusal has to come before the tool call, or an event without its notes would be left
  // behind.
  expect(calls).toEqual([]);
  expect(await createRemoteEvent(host, event)).toMatchObject({ id: "e1" });
});

test("a write says which server it cannot reach, and what that lacks", async () => {
  const away = calendarServer({ id: "s" });
  away.status = "error";
  // The bare reference changes nothing, which is enough here because the checks run before any
  // arguments are built.
  const write = (connection: typeof away.connection) =>
    updateRemoteEvent(connectionsOf([connection]), ref);
  await expect(write(away.connection)).rejects.toThrow('Calendar server "s" is not connected');
  const noCalendar = calendarServer({ id: "s", without: ["list-events"] });
  await expect(write(noCalendar.connection)).rejects.toThrow('Server "s" is not a calendar');
  const fixed = calendarServer({ id: "s", without: ["update-event", "delete-event"] });
  await expect(write(fixed.connection)).rejects.toThrow('Server "s" has no update-event tool');
  await expect(deleteRemoteEvent(connectionsOf([fixed.connection]), ref)).rejects.toThrow(
    "has no delete-event tool",
  );
});

test("the calendars to write to, and what stands in for a list that did not come", async () => {
  const listing = calendarServer({
    id: "a",
    calendars: [
      { id: "mine", primary: true },
      { id: "holidays", accessRole: "reader" },
    ],
  });
  const silent = calendarServer({ id: "b", calendars: [] });
  const plain = calendarServer({ id: "c", style: "_" });
  const away = calendarServer({ id: "d" });
  away.status = "disconnected";
  const targets = await writableCalendarTargets(
    connectionsOf([listing, silent, plain, away].map(({ connection }) => connection)),
  );
  const primary = [{ id: "primary", name: "Primary", primary: true }];
  expect(targets).toEqual([
    { serverId: "a", calendars: [{ id: "mine", name: "mine", primary: true }] },
    { serverId: "b", calendars: primary, standIn: true },
    { serverId: "c", calendars: primary },
  ]);
  expect(targets.map(defaultCalendarOf)).toEqual(["mine", undefined, "primary"]);
});

test("an answer's event id, and the tools that change events", () => {
  // The last answer's "event" is a text and not an object, so the id is read from the answer
  // itself.
  const answers = [{ event: { eventId: "a" } }, '{"id":"b"}', "made it", { event: "x", id: "c" }];
  expect(answers.map(createdEventId)).toEqual(["a", "b", undefined, "c"]);
  // The third name has nothing between the prefix and the tool, so it names no server.
  const names = ["mcp__w__update-event", "mcp__g__create_event", "mcp____create_event"];
  expect([...names, "mcp__w__create_events"].map(isMcpCalendarWriteTool)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});
