/*
 * Drives a GoogleCalendarConnection from end to end against a local server that plays Google. A
 * tool call runs through the real connection, its requests are redirected to that server, and the
 * tests then compare the tool's answer, the connection's status or the events the server holds.
 * The variables google and calendar are shared and made anew before each test, while tests that
 * loop over many rounds reset them by hand. Faults are switched on through google.state.fault and
 * stay on until it is replaced. The second half covers repeating events: first cuts and moves with
 * known dates, then random ones, then failures placed at each step of a change.
 */
import fc from "fast-check";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { connectionsOf } from "../../../tests/stand-ins/calendar-server.ts";
import { startGoogleCalendar, type Fault } from "../../../tests/stand-ins/google-calendar.ts";
import { DesktopGoogleTokenSource } from "../../connections/google-calendar-auth.ts";
import { listCalendars } from "../calendar-servers.ts";
import { createRemoteEvent } from "../write-back.ts";
import { GoogleCalendarConnection } from "./google-calendar.ts";

let google: Awaited<ReturnType<typeof startGoogleCalendar>>;
let calendar: GoogleCalendarConnection;

/**
 * Rounds of the random series test: 20 unless CALENDAR_RUNS sets another number.
 */
const RUNS = Number(process.env.CALENDAR_RUNS ?? 20);
/**
 * The connection's clock stands still here, so the outcome doesn't depend on the day the tests
 * run. The events are dated later in 2026.
 */
const NOW = Date.parse("2026-01-01T12:00:00Z");

// The server comes first, because connect() already sends requests to google.url. A new server
// also means that no fault, page size or event is left from the test before.
beforeEach(async () => {
  google = await startGoogleCalendar();
  calendar = connection();
  await calendar.connect();
});

// The promise is returned so that the runner waits until the server has stopped.
afterEach(() => google[Symbol.asyncDispose]());

/**
 * The result isn't connected yet, so callers await connect() themselves. A later clock can be
 * passed in to act out a restart after some time.
 */
function connection(now = () => NOW) {
  // Keeps the path and query of a request and swaps only the host, so the code under test builds
  // its usual addresses. Sign-in and calendar requests both use it, and neither reaches the real
  // Google.
  const send: typeof fetch = (input, init) => {
    const { pathname, search } = new URL(input);
    return fetch(google.url + pathname + search, init);
  };
  // This store keeps nothing, so a second connection can't pick up a token that an earlier one
  // saved.
  const credentials = { get: async () => undefined, set: async () => {}, delete: async () => {} };
  // A callback given to after() runs as a microtask, even if it is cancelled, because the returned
  // function does nothing. One given to every() doesn't run at all, so a test has to trigger
  // repeated work itself.
  return new GoogleCalendarConnection({
    id: "google-calendar",
    label: "Google Calendar",
    tokens: new DesktopGoogleTokenSource({
      client: { clientId: "app", clientSecret: "secret" },
      refreshToken: "refresh-1",
      store: credentials,
      key: "google-calendar.refresh",
      fetch: send,
    }),
    fetch: send,
    // The pauses between attempts take no time in these tests.
    seams: {
      now,
      timers: { after: (_, run) => (queueMicrotask(run), () => {}), every: () => () => {} },
    },
  });
}

/** A tool's answer, as the assistant reads it. */
type Answer = ReturnType<typeof JSON.parse>;
/**
 * The answer is typed as any, so a misspelt field shows up only as a failed expectation.
 * Rejections of callTool pass through unchanged.
 */
const call = async (name: string, args: Record<string, unknown> = {}) =>
  (await calendar.callTool(name, args)) as Answer;

/** Events as text, in the time zone of the event: "2026-03-02 09:00 Stand-up". */
function days(from = "2026-01-01", to = "2027-03-01") {
  // Cutting at 16 characters drops the seconds and the offset: "2026-03-30T09:00:00+02:00" becomes
  // "2026-03-30 09:00". A series that keeps its local hour thus reads the same on both sides of a
  // clock change. Whole-day events show the date alone.
  return google.shown(`${from}T00:00:00Z`, `${to}T00:00:00Z`).map(({ start, summary }) => {
    const when = start!.date ?? start!.dateTime!.slice(0, 16).replace("T", " ");
    return `${when} ${summary}`;
  });
}

test.each([
  { status: 404, advice: "take it out of your list" },
  { status: 410, advice: "tried again" },
])("a calendar that answers $status is named, with what to do", async ({ status, advice }) => {
  // Only the shared calendar fails. The call still has to resolve, since one calendar in trouble
  // mustn't hide the others, and the advice is read from calendar.error.
  google.state.fault = (_, path) => (path.includes("team@") ? status : undefined);
  await call("list-events", { calendarId: ["primary", "team@group.calendar"] });
  expect(calendar.error).toContain(advice);
});

test("reads calendars by the names the user gave them, page by page", async () => {
  // Three events will match below, which is more than one page of two can hold, so the rest has to
  // be fetched with a page token.
  google.state.pageSize = 2;
  for (const day of ["01", "02", "03", "04", "05"]) {
    await call("create-event", {
      calendarId: "team",
      summary: `Day ${day}`,
      start: `2026-02-${day}`,
    });
  }
  // Creating the events looked up names too. Emptying the log here lets the count below cover the
  // listing alone.
  google.requests.length = 0;
  // The list arrives as text with single quotes, which stringList turns into two names. Events
  // created in "team" come back under "work", as both names lead to the same calendar. The end is
  // exclusive: Day 05 starts exactly at timeMax and is left out, and Day 01 is over when the
  // window opens.
  const { events } = await call("list-events", {
    calendarId: "['work', 'primary']",
    timeMin: "2026-02-02",
    timeMax: "2026-02-05T00:00:00",
    timeZone: "UTC",
  });
  expect(events.map(({ summary }: Answer) => summary)).toEqual(["Day 02", "Day 03", "Day 04"]);
  expect(events[0]).toMatchObject({ calendarId: "team@group.calendar", startDayOfWeek: "Monday" });
  // The list of calendars is fetched once per call, and not at all when each entry is "primary" or
  // contains an @.
  expect(google.requests.filter(({ path }) => path.endsWith("calendarList"))).toHaveLength(1);
  // An unknown name is sent on as if it were an id, so it appears in the path that the refusal
  // quotes.
  await expect(call("list-events", { calendarId: "Nowhere" })).rejects.toThrow(/Nowhere.*\(404\)/);
});

test("refuses a near-certain duplicate and reports what overlaps", async () => {
  // No end is given. The overlap of "1 hour" and "100%" below shows that such an event lasts an
  // hour.
  const event = { summary: "Review", start: "2026-02-02T10:00:00Z" };
  await call("create-event", event);
  await expect(call("create-event", event)).rejects.toThrow(
    'Duplicate event detected (95% similar). Event "Review" already exists.',
  );
  // With allowDuplicates the likeness no longer stops the creation, but it is still reported in
  // the answer.
  const second = await call("create-event", { ...event, allowDuplicates: true });
  expect(second.duplicates[0].suggestion).toContain("appears to be a duplicate");
  expect(second.conflicts[0].overlap).toEqual({ duration: "1 hour", percentage: "100%" });

  const { event: other } = await call("create-event", {
    summary: "Tea",
    start: "2026-02-02T12:00:00Z",
  });
  // From 10:30 to 11:30 it overlaps both reviews, which run from 10:00 to 11:00, hence two
  // conflicts. At noon it touched neither.
  const moved = { start: "2026-02-02T10:30:00Z", end: "2026-02-02T11:30:00Z" };
  const answer = await call("update-event", { eventId: other.id, ...moved });
  expect(answer.warnings).toEqual(["Found 2 scheduling conflict(s)"]);
});

test("the user may have two events alike, and gets back one of them that was deleted", async () => {
  const event = { serverId: "google-calendar", title: "Lunch", start: "2026-02-02T12:00:00Z" };
  // The serverId of the event has to equal the id that connection() gives the calendar.
  const host = connectionsOf([calendar]);
  await createRemoteEvent(host, event);
  await expect(createRemoteEvent(host, event)).rejects.toThrow("Duplicate event detected");
  await createRemoteEvent(host, event, { allowDuplicates: true });
  // Two and not three: the refused attempt in between has left nothing behind.
  expect(days()).toHaveLength(2);
});

test("a sign-in that Google has ended shows, whoever asked last", async () => {
  // Both steps are needed. While the access token still works, nobody would notice that the
  // refresh token is no longer accepted.
  google.state.refreshToken = "another";
  google.expireAccess();
  const reason = expect.stringContaining("needs to be connected again") as string;
  // The listing gives an empty list instead of rejecting, so the reason has to be readable from
  // the connection itself.
  expect(await listCalendars(calendar)).toEqual([]);
  expect(calendar).toMatchObject({ status: "error", error: reason, tools: [] });
});

test("a calendar that couldn't be reached comes back with the network, a refused one doesn't", async () => {
  for (const [fault, status] of [
    ["cut", "connected"],
    [403, "error"],
  ] as const) {
    // Both faults make connect() fail, and both are gone before recover() runs. Only the lost
    // network is worth another attempt by itself; after a 403 the connection stays in error
    // although the server would answer again.
    google.state.fault = () => fault;
    await expect(calendar.connect()).rejects.toThrow();
    google.state.fault = () => undefined;
    await calendar.recover();
    expect(calendar.status).toBe(status);
  }
});

test("a batch says what was created and stops asking in vain", async () => {
  const good = { summary: "A", start: "2026-02-02" };
  const bad = { summary: "B", start: '{"date": 1}' };
  // Items 0 and 3 are created, though they are alike. The failures at 1 and 2 don't end the batch,
  // but after those at 4, 5 and 6 the valid item 7 is skipped and carries the text of the earlier
  // failure. That makes 2 created and 6 failed.
  const answer = await call("create-events", {
    events: [good, bad, bad, good, bad, bad, bad, good],
  });
  expect(answer).toMatchObject({ totalRequested: 8, totalCreated: 2, totalFailed: 6 });
  expect(answer.failed.at(-1)).toMatchObject({ index: 7, error: /^Skipped: Invalid time object/ });
  await expect(call("create-events", { events: [] })).rejects.toThrow("1 to 50");
});

test("answers an invitation for the whole series or one event of it", async () => {
  // The entry marked self is the one whose answer is changed.
  const attendees = [{ email: "ann@example.org", self: true }, { email: "bo@example.org" }];
  const { event: series } = await call("create-event", {
    summary: "Stand-up",
    start: "2026-02-02",
    recurrence: ["RRULE:FREQ=DAILY;COUNT=3"],
    attendees,
  });
  // Here the series id and an original start together name one event. The id in the answer is the
  // series id followed by that day.
  const one = await call("respond-to-event", {
    eventId: series.id,
    response: "declined",
    comment: "Away",
    modificationScope: "thisEventOnly",
    originalStartTime: "2026-02-03",
  });
  expect(one.message).toBe(
    'Your response has been set to "declined" for this instance only with note: "Away"',
  );
  expect(one.event.id).toBe(`${series.id}_20260203`);
  // The other way round: the id of a single event with the scope "all" has to lead back to the
  // series.
  const all = await call("respond-to-event", {
    eventId: `${series.id}_20260204`,
    response: "accepted",
    modificationScope: "all",
  });
  expect(all.event.id).toBe(series.id);
  expect(all.event.attendees[0].responseStatus).toBe("accepted");
});

test("tells when somebody is busy, by the names that were asked for", async () => {
  // Exactly three months, which is still accepted. One second more, as tried below, is refused.
  const window = { timeMin: "2026-01-01T00:00:00Z", timeMax: "2026-04-01T00:00:00Z" };
  const answer = await call("get-freebusy", {
    calendars: [{ id: "ann@example.org" }, { id: "Team" }],
    ...window,
  });
  // The keys are the names as they were asked for, not the ids they were resolved to. A calendar
  // that isn't found carries its own error and doesn't spoil the answer for the other.
  expect(answer.calendars).toMatchObject({
    "ann@example.org": { busy: [{ start: "a", end: "b" }] },
    Team: { busy: [], errors: [{ reason: "notFound" }] },
  });
  const longer = { ...window, timeMax: "2026-04-01T00:00:01Z" };
  await expect(call("get-freebusy", { calendars: [{ id: "x@y" }], ...longer })).rejects.toThrow(
    "less than 3 months",
  );
});

test("works on with a new token, and says when it isn't connected", async () => {
  // The next request gets a 401. GoogleApi then drops its token and sends the request once more
  // with a new one, so the caller notices nothing.
  google.expireAccess();
  expect((await call("list-calendars")).calendars).toHaveLength(3);
  await calendar.close();
  await expect(call("list-calendars")).rejects.toThrow("Google Calendar is not connected");
});

describe("a series", () => {
  // Local times without an offset, each a few weeks at most before its zone changes its clocks:
  // Berlin on 29 March, Sydney on 5 April and New York on 1 November 2026.
  const berlin = { start: "2026-03-16T09:00:00", timeZone: "Europe/Berlin" };
  const newYork = { start: "2026-10-12T18:30:00", timeZone: "America/New_York" };
  const sydney = { start: "2026-03-23T00:30:00", timeZone: "Australia/Sydney" };
  const wholeDay = { start: "2026-03-16" };

  // Each case creates a series with rule, applies change from the event at from onwards, and lists
  // the days without their year. In the Sydney case UNTIL is Monday 20 April, 00:30 local time.
  // Moving the events by two days has to turn MO into WE and move UNTIL along, or 22 April would
  // be missing.
  const cases = [
    {
      name: "renamed from its third event on, across the start of summer time",
      event: berlin,
      rule: "FREQ=WEEKLY;BYDAY=MO;COUNT=5",
      from: "2026-03-30T09:00:00+02:00",
      change: { summary: "New" },
      days: [
        "03-16 09:00 Old",
        "03-23 09:00 Old",
        "03-30 09:00 New",
        "04-06 09:00 New",
        "04-13 09:00 New",
      ],
    },
    {
      name: "daily, cut on the day after the clocks changed",
      event: { ...berlin, start: "2026-03-27T09:00:00" },
      rule: "FREQ=DAILY;UNTIL=20260331T070000Z",
      from: "2026-03-29T09:00:00+02:00",
      change: { summary: "New" },
      days: [
        "03-27 09:00 Old",
        "03-28 09:00 Old",
        "03-29 09:00 New",
        "03-30 09:00 New",
        "03-31 09:00 New",
      ],
    },
    {
      name: "moved to an earlier hour across the end of summer time",
      event: newYork,
      rule: "FREQ=WEEKLY;COUNT=5",
      from: "2026-10-26",
      change: { start: "2026-10-26T08:00:00", timeZone: "America/New_York" },
      days: [
        "10-12 18:30 Old",
        "10-19 18:30 Old",
        "10-26 08:00 Old",
        "11-02 08:00 Old",
        "11-09 08:00 Old",
      ],
    },
    {
      name: "moved from Mondays to Wednesdays, ending in the same week",
      event: sydney,
      rule: "FREQ=WEEKLY;BYDAY=MO;UNTIL=20260419T143000Z",
      from: "2026-04-06T00:30:00+10:00",
      change: { start: "2026-04-08T00:30:00", timeZone: "Australia/Sydney" },
      days: [
        "03-23 00:30 Old",
        "03-30 00:30 Old",
        "04-08 00:30 Old",
        "04-15 00:30 Old",
        "04-22 00:30 Old",
      ],
    },
    {
      name: "of whole days",
      event: wholeDay,
      rule: "FREQ=WEEKLY;UNTIL=20260406",
      from: "2026-03-30",
      change: { summary: "New" },
      days: ["03-16 Old", "03-23 Old", "03-30 New", "04-06 New"],
    },
    {
      name: "of whole days that becomes timed",
      event: wholeDay,
      rule: "FREQ=DAILY;UNTIL=20260319",
      from: "2026-03-18",
      change: { start: "2026-03-18T10:00:00", timeZone: "UTC" },
      days: ["03-16 Old", "03-17 Old", "03-18 10:00 Old", "03-19 10:00 Old"],
    },
    {
      name: "on the second Tuesday, moved to the next day",
      event: { ...berlin, start: "2026-03-10T09:00:00" },
      rule: "FREQ=MONTHLY;BYDAY=2TU;COUNT=4",
      from: "2026-05-12",
      change: { start: "2026-05-13T09:00:00", timeZone: "Europe/Berlin" },
      days: ["03-10 09:00 Old", "04-14 09:00 Old", "05-13 09:00 Old", "06-10 09:00 Old"],
    },
    {
      name: "changed from its first event on",
      event: berlin,
      rule: "FREQ=WEEKLY;COUNT=2",
      from: "2026-03-16",
      change: { summary: "New" },
      days: ["03-16 09:00 New", "03-23 09:00 New"],
    },
  ];
  for (const { name, event, rule, from, change, days: expected } of cases) {
    test(`${name} has the right days`, async () => {
      const { event: series } = await call("create-event", {
        summary: "Old",
        ...event,
        recurrence: [`RRULE:${rule}`],
      });
      // The value of from may be a bare date or a time with an offset; both have to find the same
      // event of the series.
      await call("update-event", {
        eventId: series.id,
        modificationScope: "thisAndFollowing",
        futureStartDate: from,
        ...change,
      });
      // The whole list is compared, so an event lost or doubled at the cut shows. COUNT has to be
      // divided: of five events, two stay in the old part and three go to the new one.
      expect(days()).toEqual(expected.map((day) => `2026-${day}`));
    });
  }

  test("has the right days whatever its rule, its zone and the event from which it changes", async () => {
    const rules = [
      "FREQ=DAILY",
      "FREQ=DAILY;INTERVAL=3",
      "FREQ=WEEKLY",
      "FREQ=WEEKLY;BYDAY=MO,TH",
      "FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,SA",
    ];
    // Both values of month are Mondays, so the first event fits each of the rules. Lord Howe
    // changes its clocks by half an hour only, and Tokyo not at all. As from is at least 1, an
    // event always stays before the cut.
    const aChange = fc.record({
      zone: fc.constantFrom(
        "Europe/Berlin",
        "America/New_York",
        "Australia/Lord_Howe",
        "Asia/Tokyo",
      ),
      rule: fc.constantFrom(...rules),
      end: fc.constantFrom("COUNT=12", "UNTIL=20261103T235959Z", ""),
      isWholeDay: fc.boolean(),
      month: fc.constantFrom("2026-03-16", "2026-10-12"),
      from: fc.integer({ min: 1, max: 8 }),
      movedDays: fc.integer({ min: -1, max: 3 }),
      hour: fc.constantFrom("00:30", "09:00", "23:30"),
      newHour: fc.constantFrom("00:30", "09:00", "23:30"),
    });
    await fc.assert(
      fc.asyncProperty(aChange, async (change) => {
        // The hook before each test doesn't run between rounds, so the events of the last round
        // have to be removed here.
        google.events.clear();
        const { zone, rule, isWholeDay, month, from, movedDays, hour, newHour } = change;
        // A whole-day series needs a bare date as its end: "UNTIL=20261103T235959Z" becomes
        // "UNTIL=20261103". The other endings stay as they are.
        const end = isWholeDay ? change.end.replace("T235959Z", "") : change.end;
        await call("create-event", {
          summary: "Old",
          start: isWholeDay ? month : `${month}T${hour}:00`,
          timeZone: zone,
          recurrence: [["RRULE:" + rule, end].filter(Boolean).join(";")],
        });
        // Read over the same period as shown below, so that an index means the same event in both
        // lists.
        const before = days("2026-01-01", "2026-12-15");
        const shown = google.shown("2026-01-01T00:00:00Z", "2026-12-15T00:00:00Z");
        const first = shown[from];
        // A short series may not reach the chosen event. Every second week on MO,SA from 12
        // October until 3 November gives four events, so there is nothing at index 8 and the round
        // passes.
        if (!first) return;

        // A bare date is read as UTC, where a day has 24 hours throughout, so adding milliseconds
        // can't slip at a clock change.
        const shift = (day: string) =>
          new Date(Date.parse(day) + movedDays * 86_400_000).toISOString().slice(0, 10);
        const newDay = shift(before[from]!.slice(0, 10));
        await call("update-event", {
          eventId: first.id,
          modificationScope: "thisAndFollowing",
          futureStartDate: first.start!.date ?? first.start!.dateTime,
          start: isWholeDay ? newDay : `${newDay}T${newHour}:00`,
          timeZone: zone,
          summary: "New",
        });
        // The expected days come from plain date arithmetic on the old list, independent of how
        // the rule is rewritten: events before the cut stay, later ones get the new day, hour and
        // name.
        const moved = before.map((event, index) => {
          if (index < from) return event;
          const time = isWholeDay ? "" : ` ${newHour}`;
          return `${shift(event.slice(0, 10))}${time} New`;
        });
        // Near the end of the period, one of two endless series may have one occurrence more.
        const isInside = (day: string) => day < "2026-12-08";
        const after = days("2026-01-01", "2026-12-15").filter(isInside);
        // Sorted, because a move by -1 day can put the first changed event on the same day as the
        // last unchanged one.
        expect(after.sort()).toEqual(moved.filter(isInside).sort());
      }),
      { numRuns: RUNS },
    );
  });

  test("keeps cancelled and struck out events away when it is cut and moved", async () => {
    // Seven Mondays from 16 March to 27 April. COUNT includes the two struck out by EXDATE, 23
    // March and 13 April.
    const { event: series } = await call("create-event", {
      summary: "Old",
      ...berlin,
      recurrence: [
        "RRULE:FREQ=WEEKLY;COUNT=7",
        "EXDATE;TZID=Europe/Berlin:20260323T090000,20260413T090000",
      ],
    });
    // The id of a timed event ends in its start in UTC: 07:00 is 09:00 in Berlin in summer.
    await call("delete-event", { eventId: `${series.id}_20260406T070000Z` });
    await call("update-event", {
      eventId: series.id,
      modificationScope: "thisAndFollowing",
      futureStartDate: "2026-03-30",
      start: "2026-03-31T11:00:00",
      timeZone: "Europe/Berlin",
    });
    // The cut at 30 March moves everything after it by one day and two hours. The gaps have to
    // move too, or events would reappear on 7 and 14 April.
    expect(days()).toEqual([
      "2026-03-16 09:00 Old",
      "2026-03-31 11:00 Old",
      "2026-04-21 11:00 Old",
      "2026-04-28 11:00 Old",
    ]);
  });

  for (const [kind, event, third, expected] of [
    ["timed", berlin, "2026-03-30T09:00:00+02:00", "2026-03-30 09:00 New"],
    ["whole-day", wholeDay, "2026-03-30", "2026-03-30 New"],
  ] as const) {
    test(`of ${kind} events: one of them is changed alone, or all are`, async () => {
      const { event: series } = await call("create-event", {
        summary: "Old",
        ...event,
        recurrence: ["RRULE:FREQ=WEEKLY;COUNT=4"],
      });
      await call("update-event", {
        eventId: series.id,
        modificationScope: "thisEventOnly",
        originalStartTime: third,
        summary: "New",
      });
      expect(days().filter((day) => day.endsWith("New"))).toEqual([expected]);

      // Only the fourth event, on 6 April, lies in this period.
      const last = google.shown("2026-04-05T00:00:00Z", "2026-05-01T00:00:00Z")[0]!;
      await call("update-event", { eventId: last.id, modificationScope: "all", location: "Hall" });
      const places = google.shown("2026-01-01T00:00:00Z", "2027-01-01T00:00:00Z");
      // Three of four: the event renamed alone has become an exception and keeps its own details
      // when the series changes.
      expect(places.filter(({ location }) => location === "Hall")).toHaveLength(3);
    });
  }

  test("moved as a whole by one of its later events keeps the earlier ones", async () => {
    await call("create-event", {
      summary: "Old",
      ...berlin,
      recurrence: ["RRULE:FREQ=WEEKLY;BYDAY=MO;COUNT=3"],
    });
    // The third event, on 30 March. Its new start is a day and an hour later, and that difference
    // has to be applied to the first event. Taken literally, the new start would make the series
    // begin on 31 March.
    const later = google.shown("2026-03-29T00:00:00Z", "2026-04-01T00:00:00Z")[0]!;
    await call("update-event", {
      eventId: later.id,
      modificationScope: "all",
      start: "2026-03-31T10:00:00+02:00",
    });
    expect(days()).toEqual([
      "2026-03-17 10:00 Old",
      "2026-03-24 10:00 Old",
      "2026-03-31 10:00 Old",
    ]);
  });
});

describe("when Google fails between any two requests", () => {
  const FAULTS = [401, 403, 409, 410, 429, 500, "cut", "lost"] as const;
  const OLD = ["03-02", "03-09", "03-16", "03-23"].map((day) => `2026-${day} 09:00 Old`);
  const SPLIT = OLD.map((day, index) => (index < 2 ? day : day.replace("Old", "New")));

  async function aSeries(): Promise<string> {
    const { event } = await call("create-event", {
      summary: "Old",
      start: "2026-03-02T09:00:00",
      timeZone: "Europe/Berlin",
      recurrence: ["RRULE:FREQ=WEEKLY;COUNT=4"],
    });
    return event.id as string;
  }

  /** Repeats a call as the agent does, unless the failure says that it is permanent. */
  async function persist(name: string, args: Record<string, unknown>): Promise<string | undefined> {
    // Gives undefined on success and otherwise the last message, after four attempts at most.
    // These come on top of the repeats that GoogleApi makes for a single request.
    for (let attempt = 0; ; attempt++) {
      try {
        await call(name, args);
        return undefined;
      } catch (error) {
        if ((error as { permanent?: boolean }).permanent || attempt === 3)
          return (error as Error).message;
      }
    }
  }

  /** Makes requests fail, beginning with the given one counted from now. */
  function failFrom(first: number, fault: Fault, times: number) {
    // Starts at -1 so that the next request is number 0. With first 2 and times 5, requests 2 to 6
    // fail. Repeated requests count as well.
    let count = -1;
    google.state.fault = () => (++count >= first && count < first + times ? fault : undefined);
  }

  // Ends the fault and connects anew with a clock ten minutes ahead. An unfinished cut is marked
  // by velmoraSplit in the stored events, and the work on it may go on after connect() has
  // resolved, so this waits until no event carries the mark.
  const recovered = async () => {
    google.state.fault = () => undefined;
    // The application is started again later, here or on another device.
    calendar = connection(() => NOW + 10 * 60_000);
    await calendar.connect();
    const left = () => JSON.stringify([...google.events.get("ann@example.org")!.values()]);
    await vi.waitFor(() => expect(left()).not.toContain("velmoraSplit"), {
      timeout: 60_000,
      interval: 2,
    });
  };

  for (const fault of FAULTS) {
    test(`${fault}: a series is never cut without its continuation, nor doubled`, async () => {
      // A single failure can be bridged by a repeat, five outlast the four attempts of one
      // request, and a thousand last for the whole call. Each is tried from twelve starting
      // points, to hit the gaps between the steps of the cut.
      for (const times of [1, 5, 1000]) {
        for (let first = 0; first < 12; first++) {
          google.events.clear();
          google.state.fault = () => undefined;
          // A new connection for each round, since recovered() has left one whose clock is ahead.
          calendar = connection();
          await calendar.connect();
          // The series has to exist before failFrom, so that the count begins with the update.
          const eventId = await aSeries();
          failFrom(first, fault, times);
          const message = await persist("update-event", {
            eventId,
            modificationScope: "thisAndFollowing",
            futureStartDate: "2026-03-16",
            summary: "New",
          });
          const told = `${fault} × ${times} from request ${first}: ${message}`;
          const before = days();
          // Whole means either untouched or completely cut and renamed from 16 March on. Anything
          // between is allowed only if the message warns of it, so a silent half-done change
          // fails.
          const isWhole = [OLD, SPLIT].some((whole) => whole.join() === before.join());
          if (!isWhole) expect(message, told).toContain("may be missing for now");
          else if (message?.includes("as it was before")) expect(before, told).toEqual(OLD);
          else if (!message) expect(before, told).toEqual(SPLIT);

          await recovered();
          const after = days();
          expect([OLD.join(), SPLIT.join()], told).toContain(after.join());
          // Recovery may only complete or undo what was half done. If the calendar was whole
          // already, it has to stay exactly as the user was told.
          if (isWhole) expect(after, told).toEqual(before);
        }
      }
    });

    test(`${fault}: an event is created once, and a failure says what is true`, async () => {
      for (const times of [1, 2, 1000]) {
        for (let first = 0; first < 4; first++) {
          google.events.clear();
          const event = { summary: "Tea", start: "2026-03-02T09:00:00", timeZone: "UTC" };
          failFrom(first, fault, times);
          const message = await persist("create-event", event);
          google.state.fault = () => undefined;
          const told = `${fault} × ${times} from request ${first}: ${message}`;
          // Success means exactly one event, and a plain failure means none. Only a message that
          // the outcome isn't known leaves both open.
          if (!message) expect(days(), told).toHaveLength(1);
          else if (!message.includes("isn't known")) expect(days(), told).toHaveLength(0);

          // The user asks again.
          const again = await persist("create-event", event);
          // If the first attempt did create the event after all, the check for duplicates refuses
          // the second. Either way one event remains.
          if (again) expect(again, told).toContain("already exists");
          expect(days(), told).toHaveLength(1);

          failFrom(first, fault, times);
          // The id is read from the server directly, which the fault doesn't affect.
          const { id } = google.shown("2026-01-01T00:00:00Z", "2027-01-01T00:00:00Z")[0]!;
          const undone = await persist("delete-event", { eventId: id });
          // A 410 says that the event is already gone, so the deletion can count as done while the
          // server still holds it.
          if (!undone && fault !== 410) expect(days(), told).toEqual([]);
          google.state.fault = () => undefined;
          // The outcome is ignored, because the event may have been deleted by the call before.
          await persist("delete-event", { eventId: id });
          expect(days(), told).toEqual([]);
        }
      }
    });
  }
});
