/*
 * Calls the event tools as the assistant would and compares their answers with what the store then
 * holds. Each test opens its own tools through `openTools`, where `call` returns a tool's answer
 * and `refusal` the message of a call that must fail. Most tests write through the tools and read
 * back with `event_list`; a few put documents straight into the store to set up a state. Those
 * about journeys change `process.env.TZ` between calls, so the order of their steps matters.
 */
import { expect, onTestFinished, test } from "vitest";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { documentStoreDatasource } from "../search/datasources.ts";
import { deviceTimeZone, toLocalIso, timeMs } from "../../shared/time.ts";

/**
 * Expected times take the same way through the local zone as the listed ones, so these tests don't
 * depend on the zone of the machine.
 */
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
  // The end comes back as the last day that was given, 3 May, although an all-day event is stored
  // with the day after it.
  expect(trip).toEqual({
    id: trip.id,
    title: "Trip",
    day: "Fri",
    start: "2026-05-01",
    end: "2026-05-03",
    location: "Sea",
    recur: "weekly",
    source: "local",
  });
  // An interval that wasn't given isn't written, because an absent one counts as 1.
  expect(store.get(trip.id)?.data).not.toHaveProperty("recurInterval");
  await call("event_create", { title: "Call", start: "2026-05-08T09:00", recur: "none" });

  // The second trip lasts from 8 to 10 May and so reaches beyond the range, but it is listed with
  // its full length. `series_start` and `series_end` give the times of the first one. The trip
  // comes before the call because a whole day counts from midnight.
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
  // Without a range nothing is expanded: the weekly trip appears once, not once a week.
  expect((await call("event_list")).events.map(({ title }: { title: string }) => title)).toEqual([
    "Trip",
    "Call",
  ]);
  // A range without an end still stops: the weekly trip is listed on day 0, day 7 and so on to day
  // 364, which is 53 times, and the call makes 54.
  const first = await call("event_list", { from: "2026-05-01", limit: 1000 });
  expect(first.events).toHaveLength(54);
  expect(await call("event_list", { from: "2026-05-01", limit: 1 })).toMatchObject({
    truncated: true,
    events: [{ start: "2026-05-01" }],
  });
});

test("an event moves with its length, and a deleted series takes its members along", async () => {
  const { call, refusal, store } = await openTools();
  const { id } = await call("event_create", {
    title: "Gym",
    start: "2026-05-01T09:00",
    end: "2026-05-01T10:00",
    recur: "weekly",
  });
  // Index 2 is the third Friday, 15 May, counted from 0 at 1 May. The event created next stands
  // for that day, as if it had been edited out of the series.
  store.update(id, { data: { ...store.get(id)?.data, recurSkip: [2] } });
  const member = store.create({
    type: "event",
    title: "Gym",
    data: { start: "2026-05-15", seriesOf: id },
  });

  const scope = "series";
  const [later, sunday] = ["2026-05-01T18:00", "2026-05-03T18:00"];
  // Asked to move the next lesson, a model gives the id of the series.
  expect(await refusal("event_update", { id, start: later })).toMatch(
    /Fri 2026-.*"series" for all/,
  );
  // The lesson lasts an hour, so moving its start from 9:00 to 18:00 takes the end to 19:00
  // without the call naming it.
  expect(await call("event_update", { id, start: later, scope })).toMatchObject({
    end: local("2026-05-01T19:00"),
  });
  // Skips are counted by index, and a new hour doesn't change which lesson is the third.
  expect(store.get(id)?.data.recurSkip).toEqual([2]);
  // An empty `end` removes the end, while a field that is left out stays as it was.
  await call("event_update", { id, scope, start: sunday, end: "", location: "Hall" });
  // Months count from 0 in `Date`, so this is 3 May at 18:00. The skipped index is still 2
  // although the series went from Friday to Sunday: the deleted lesson moves along with the
  // others.
  expect(store.get(id)?.data).toEqual({
    start: new Date(2026, 4, 3, 18).toISOString(),
    location: "Hall",
    recur: "weekly",
    recurZone: deviceTimeZone(),
    recurSkip: [2],
  });

  // In a listing each occurrence has the id of its series.
  expect(await refusal("event_delete", { id })).toContain('"series" for all');
  // The word "occurrence" names no day, so it is refused just as a missing scope is.
  expect(await refusal("event_delete", { id, scope: "occurrence" })).toContain('"series" for all');
  // The series and its member are both still there, so the refused deletions removed nothing.
  expect(store.list()).toHaveLength(2);
  expect(await call("event_delete", { id, scope: "series" })).toMatchObject({
    deleted: id,
    title: "Gym",
    also_deleted: [member.id],
  });
  // The member went too, found by its `seriesOf`. Otherwise it would stay in the calendar without
  // its series.
  expect(store.list()).toEqual([]);
});

test("a part of the title names an event to change, and to delete with its day", async () => {
  const { call, refusal, store } = await openTools();
  // Leaves the key `recur` out entirely when none is given, instead of passing it as undefined.
  const create = (title: string, start: string, recur?: string) =>
    call("event_create", { title, start, ...(recur && { recur }) });
  const { id } = await create("Klavierstunde Mia", "2027-01-05T15:00", "weekly");
  const party = await create("Party", "2027-01-12T18:00");
  await create("Party at Ben's", "2027-01-19T18:00");
  // Part of the title is enough for a change. This cuts the series in two: the old one ends on 1
  // February, and a new one at 16:00 begins on the 2nd.
  await call("event_update", { title: "Klavier", scope: "from 2027-02-02", start: "16:00" });
  expect(store.get(id)?.data.recurUntil).toBe("2027-02-01");
  // Two series now have this title. Only the later one still has times from 2 March on, so the day
  // decides which is meant.
  const again = { title: "Klavierstunde Mia", scope: "from 2027-03-02" };
  expect(await call("event_delete", again)).toMatchObject({ deleted: "from 2027-03-02" });

  // For deleting, part of a title alone isn't enough; the refusal gives the id to use instead.
  expect(await refusal("event_delete", { title: "Klavierstunde" })).toContain(`id ${id}`);
  // 13 January is a Wednesday and the lesson is on Tuesdays, so the day doesn't confirm the
  // partial title and the deletion is refused again.
  expect(await refusal("event_delete", { title: "Klavier", scope: "2027-01-13" })).toContain(id);
  // The party is on the same day, but its title lacks the word. The lesson of 12 January is index
  // 1, since 5 January is 0.
  await call("event_delete", { title: "Klavier", scope: "2027-01-12" });
  expect(store.get(id)?.data.recurSkip).toEqual([1]);
  // The title is complete, so this event is meant, even though the day is wrong.
  await call("event_delete", { title: "Party", scope: "2027-01-19" });
  // If the day counted for more than the full title, "Party at Ben's" on the 19th would have been
  // deleted instead.
  expect(store.get(party.id)).toBeUndefined();
});

test("one lesson of a series is cancelled or moved by its day, and the others stay", async () => {
  const { call, refusal } = await openTools();
  const lesson = { title: "Lesson", start: "2026-12-01T15:00", end: "2026-12-01T16:00" };
  const { id } = await call("event_create", { ...lesson, recur: "weekly" });
  // Shortens each listed start to month, day and hour, such as "Tue 12-08T15", so that one
  // comparison shows weekday, day and hour together.
  const days = async () => {
    const { events } = await call("event_list", { from: "2026-12-01", to: "2026-12-31" });
    return events.map(({ day, start }: Record<string, string>) => `${day} ${start!.slice(5, 13)}`);
  };
  await call("event_delete", { title: "Lesson", scope: "2026-12-01" });
  // A scope may carry a time as well; only its day is used to find the lesson.
  expect(await call("event_delete", { id, scope: "2026-12-22T15:00" })).toMatchObject({
    deleted: `Tue ${local("2026-12-22T15:00")}`,
  });
  // The lesson of the 22nd has just been deleted, so the series no longer has a time on that day
  // to name.
  expect(await refusal("event_delete", { id, scope: "2026-12-22" })).toContain("not on 2026-12-22");
  // Only a day is given, so the hour stays at 15:00 and the end follows to 16:00. The moved lesson
  // is now an event of its own, which is why it has no `recur`.
  const moved = await call("event_update", { id, scope: "2026-12-29", start: "2026-12-31" });
  expect(moved).toMatchObject({ day: "Thu", end: local("2026-12-31T16:00") });
  expect(moved).not.toHaveProperty("recur");
  // December has five Tuesdays here: the 1st and 22nd were deleted, the 29th became Thursday the
  // 31st, and the 8th and 15th are untouched.
  expect(await days()).toEqual(["Tue 12-08T15", "Tue 12-15T15", "Thu 12-31T15"]);
});

test("a series changes from a day on; what was before stays, also what was edited singly", async () => {
  const { call, refusal, store } = await openTools();
  const club = { title: "Club", start: "2027-01-07T17:30", end: "2027-01-07T19:00" };
  const { id } = await call("event_create", { ...club, recur: "weekly" });
  const times = async () => {
    const { events } = await call("event_list", { from: "2027-01-01", to: "2027-03-05" });
    return events.map(({ day, start }: Record<string, string>) => `${day} ${start!.slice(5, 16)}`);
  };
  // This deletion and the two edits after it lie on both sides of the later cut, to show what each
  // half of the series keeps.
  await call("event_delete", { id, scope: "2027-02-11" });
  for (const day of ["2027-01-21", "2027-02-18"]) {
    await call("event_update", { id, scope: day, start: "12:00" });
  }
  // 1 February is a Monday, so the first Thursday from then on is the 4th. The club lasts an hour
  // and a half, so its end moves to 19:30.
  const later = await call("event_update", { id, scope: "from 2027-02-01", start: "18:00" });
  expect(later).toMatchObject({ start: local("2027-02-04T18:00"), end: local("2027-02-04T19:30") });
  // The note names the lesson of 18 February, which was edited singly and so didn't get the new
  // hour. The one of 21 January lies before the cut and isn't mentioned.
  expect(later.note).toContain("left so: Thu 2027-02-18");
  const january = ["Thu 01-07T17:30", "Thu 01-14T17:30", "Thu 01-21T12:00", "Thu 01-28T17:30"];
  // 11 February is missing because the deleted lesson stays deleted in the new series, too.
  const february = ["Thu 02-04T18:00", "Thu 02-18T12:00", "Thu 02-25T18:00", "Thu 03-04T18:00"];
  expect(await times()).toEqual([...january, ...february]);

  // A start after the next occurrence means the same, even on another weekday.
  const { id: next } = later;
  const moved = { id: next, scope: "series", start: "2027-03-01T16:30" };
  expect(await call("event_update", moved)).toMatchObject({ day: "Mon", recur: "weekly" });
  // The whole week of 1 March changes, so the lesson of Thursday the 4th gives way to the one on
  // Monday. February is left alone.
  expect(await times()).toEqual([...january, ...february.slice(0, 3), "Mon 03-01T16:30"]);

  // The new start lies before the day from which the series should change, so it would overlap
  // with times that are meant to stay.
  const early = { id, scope: "from 2027-01-14", start: "2027-01-11T17:30" };
  expect(await refusal("event_update", early)).toContain("on 2027-01-14 or later");
  // The first series was cut at the beginning of February and has nothing left in May.
  expect(await refusal("event_delete", { id, scope: "from 2027-05-01" })).toContain("no time");
  const once = await call("event_create", { title: "Once", start: "2027-01-07T17:30" });
  const fromLater = { id: once.id, scope: "from 2027-02-01" };
  // The event is on 7 January, before the day named. Deleting "from February" must not take it
  // away.
  expect(await refusal("event_delete", fromLater)).toContain("does not repeat");
  await call("event_delete", { id: once.id });
  // Takes 25 February and also the singly edited 18 February, which has belonged to this series
  // since the first cut. 4 February stays.
  await call("event_delete", { id: next, scope: "from 2027-02-11" });
  // The day is before the first lesson, so the January series goes as a whole, with its lesson
  // moved to noon.
  await call("event_delete", { id, scope: "from 2027-01-01" });
  expect(await times()).toEqual(["Thu 02-04T18:00", "Mon 03-01T16:30"]);
  // Two documents are left, one series for each listed time. An emptied series or a forgotten
  // member would show up here.
  expect(store.list({ type: "event" })).toHaveLength(2);
});

test("of a series whose first times were cancelled nothing unseen is left behind", async () => {
  const { call } = await openTools();
  const club = { title: "Club", start: "2027-01-07T17:30", recur: "weekly" };
  const { id } = await call("event_create", club);
  await call("event_delete", { id, scope: "2027-01-07" });
  // The first lesson that is still held is on the 14th, whether one counts from the 10th or from
  // the start. So the series is changed in place and keeps its id, and no empty series for the
  // deleted 7 January remains.
  const later = await call("event_update", { id, scope: "from 2027-01-10", start: "18:00" });
  expect(later).toMatchObject({ id, start: local("2027-01-14T18:00") });
  // An occurrence that was moved to an earlier day isn't meant.
  await call("event_update", { id, scope: "2027-01-21", start: "2027-01-11" });
  // The answer is the id and not "from 2027-01-12", as nothing of the series itself comes before
  // that day.
  expect(await call("event_delete", { id, scope: "from 2027-01-12" })).toMatchObject({
    deleted: id,
  });
  // The lesson moved from the 21st to the 11th now starts before the day named, so it outlives the
  // series it came from.
  expect((await call("event_list")).events).toMatchObject([{ start: local("2027-01-11T18:00") }]);
});

const ten = { start: "2026-12-30T10:00", end: "2026-12-30T10:30" };
const trip = { start: "2026-12-28", end: "2026-12-30" };
/**
 * Each row has a name, the event as created, the change and the expected times. Times are written
 * without a zone; the test turns those with an hour into local ones.
 */
const wishes: [string, object, object, object][] = [
  [
    "another day keeps the hour",
    ten,
    { start: "2026-12-31" },
    { start: "2026-12-31T10:00", end: "2026-12-31T10:30" },
  ],
  [
    "another day, also given as the end, keeps the hour",
    ten,
    { start: "2026-12-31", end: "2026-12-31" },
    { start: "2026-12-31T10:00", end: "2026-12-31T10:30" },
  ],
  ["days as start and end make it all-day", ten, trip, trip],
  [
    "so does its own day",
    ten,
    { start: "2026-12-30", end: "2026-12-30" },
    { start: "2026-12-30", end: "2026-12-30" },
  ],
  [
    "another last day keeps the hour",
    ten,
    { end: "2026-12-31" },
    { ...ten, end: "2026-12-31T10:30" },
  ],
  [
    "a trip is moved whole",
    trip,
    { start: "2027-01-04" },
    { start: "2027-01-04", end: "2027-01-06" },
  ],
  ["a listed end given back changes nothing", trip, trip, trip],
  [
    "one day is written twice",
    trip,
    { start: "2026-12-29", end: "2026-12-29" },
    { start: "2026-12-29", end: "2026-12-29" },
  ],
  [
    "a midnight is the end of the day before",
    trip,
    { end: "2026-12-30T00:00" },
    { ...trip, end: "2026-12-29" },
  ],
];

test.each(wishes)("the model's times are the user's: %s", async (_, made, change, times) => {
  const { call } = await openTools();
  // A bare day such as "2026-12-30" has 10 characters and is compared as it is; longer texts have
  // an hour and go through `local`.
  const said = (given: object) =>
    Object.fromEntries(
      Object.entries(given).map(([key, time]: [string, string]) => [
        key,
        time.length > 10 ? local(time) : time,
      ]),
    );
  // The answer on creation is checked as well, so a last day must already come back as it was
  // entered, before any change.
  const { id, ...created } = await call("event_create", { title: "X", ...made });
  expect(created).toMatchObject(said(made));
  expect(await call("event_update", { id, ...change })).toMatchObject(said(times));
  // The listing is built from the stored data, so it shows whether the answer to the update
  // matches what was saved.
  expect((await call("event_list")).events).toMatchObject([said(times)]);
});

test("the search reads an event as it is told, and no place into its time zone", async () => {
  const { call, store } = await openTools();
  const source = documentStoreDatasource(store);
  const { id } = await call("event_create", { title: "Trip", ...trip });
  // The trip is stored with 31 December as its end. The search text must have the 30th, the last
  // day as people say it.
  expect((await source.readDoc(id))?.text).toContain("2026-12-28 2026-12-30");
  // The zone is written straight into the store, so this doesn't depend on where the test runs. If
  // the search read that field, a search for the city would find each repeating event made in its
  // zone.
  const data = { ...ten, recur: "weekly", recurZone: "Europe/Berlin" };
  store.create({ type: "event", title: "Choir", data });
  expect(store.search("Berlin")).toEqual([]);
});

test("a range has what still lasts as it begins, and its last day whole", async () => {
  const { call, store } = await openTools();
  await call("event_create", { title: "Holiday", start: "2026-12-21", end: "2027-01-02" });
  await call("event_create", { title: "Dinner", start: "2026-12-27T18:00" });
  await call("event_create", { title: "Call", start: "2026-12-25T23:00", end: "2026-12-26T00:00" });
  // The day after the last one is stored, and the ranges below depend on that.
  expect(store.list({ title: "Holiday" })[0]!.data.end).toBe("2027-01-03");
  const titles = async (from: string, to: string) =>
    (await call("event_list", { from, to })).events.map(({ title }: { title: string }) => title);
  // The call ends exactly as the 26th begins and is left out, while the holiday is still going on.
  // The dinner at 18:00 counts because a bare last day lasts until its midnight.
  expect(await titles("2026-12-26", "2026-12-27")).toEqual(["Holiday", "Dinner"]);
  // With an hour given, the range ends at that hour, before the dinner.
  expect(await titles("2026-12-26", "2026-12-27T12:00")).toEqual(["Holiday"]);
  // 2 January is still a day of the holiday and the 3rd no longer is, although the 3rd is the
  // stored end.
  expect(await titles("2027-01-02", "2027-01-02")).toEqual(["Holiday"]);
  expect(await titles("2027-01-03", "2027-01-09")).toEqual([]);
});

test("impossible times and rules are refused, and nothing changes", async () => {
  const { call, refusal, store } = await openTools();
  const { id } = await call("event_create", {
    title: "Series",
    start: "2026-08-03",
    recur: "weekly",
  });
  // Written straight into the store without the `serverId` and `uid` that a mirrored event needs,
  // so that changing it must fail.
  store.create({
    id: "mirrored",
    type: "calendar-event",
    title: "Work",
    data: { start: "2026-05-01" },
  });
  const before = store.list();
  const start = "2026-05-01";
  // Each row is a tool, its arguments and a piece of the message. Nine days from 1 to 9 May, like
  // the stay until 20 August, are longer than the week after which the event repeats.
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
    ["event_update", { id, scope: "series", end: "2026-08-20" }, "last longer than the repeat"],
    ["event_update", { id: "mirrored", location: "Z" }, "mirrored event is missing serverId/uid"],
    ["event_list", { from: "then" }, 'from must be an ISO-8601 date/datetime, got "then"'],
  ];
  for (const [tool, args, message] of refusals)
    expect(await refusal(tool, args)).toContain(message);
  // Compared after the whole table has run: a tool that saved first and refused afterwards would
  // be noticed here.
  expect(store.list()).toEqual(before);
});

/**
 * The zone belongs to the whole process, so it is put back when the test ends, even if it fails. A
 * variable that wasn't set has to be deleted, because assigning undefined would store the text
 * "undefined".
 */
function beginInBerlin(): void {
  const zoneBefore = process.env.TZ;
  onTestFinished(() => {
    if (zoneBefore === undefined) delete process.env.TZ;
    else process.env.TZ = zoneBefore;
  });
  process.env.TZ = "Europe/Berlin";
}

// In Berlin the clocks go from 2:00 to 3:00 on 28 March 2027, so a dance from 22:00 to 2:00 has an
// end that doesn't exist that night. The cases reach that night in different ways, and the weeks
// after it must not inherit a shifted end.
test.each([
  { name: "made for that night", first: "2027-03-27", last: "2027-03-28" },
  { name: "moved to it", edit: { scope: "series", start: "2027-03-27" } },
  { name: "changed from it on", edit: { scope: "from 2027-03-27", location: "Hall" } },
  {
    name: "moved away from it",
    first: "2027-03-27",
    last: "2027-03-28",
    edit: { scope: "series", start: "2027-03-26" },
  },
])("a series ends at 2:00 after the night without one: $name", async (given) => {
  const { first = "2027-03-23", last = "2027-03-24", edit } = given;
  beginInBerlin();
  const { call } = await openTools();
  // Without an occurrence on 27 March the change "from" that day would start later. The series
  // begins on Tuesday the 23rd, so only a daily one has it.
  const recur = edit?.location ? "daily" : "weekly";
  await call("event_create", {
    title: "Dance",
    recur,
    start: `${first}T22:00`,
    end: `${last}T02:00`,
  });
  if (edit) await call("event_update", { title: "Dance", ...edit });
  const { events } = await call("event_list", { from: "2027-04-01", to: "2027-04-30" });
  const ends = events.map(({ end }: { end: string }) => toLocalIso(timeMs(end)).slice(11, 16));
  // Comparing sets requires the same end for each event in April, and an empty listing fails, too.
  expect(new Set(ends)).toEqual(new Set(["02:00"]));
});

// The columns are the zone travelled to, the rule, the start in Berlin, the last day, the day to
// delete and the new hour. In the first row 20:00 on 3 May in Berlin is 3:00 on the 4th in Tokyo.
// The new 10:00 there is 3:00 on the 4th in Berlin, so the day changes at home but not for the
// traveller.
test.each([
  ["Asia/Tokyo", "daily", "2027-05-03T20:00", "2027-05-09", "2027-05-06", "10:00"],
  ["America/New_York", "weekly", "2027-05-03T20:00", "2027-05-31", "2027-05-10", "19:00"],
  ["America/New_York", "daily", "2027-05-03T02:00", "2027-05-09", "2027-05-05", "09:00"],
  ["Asia/Tokyo", "monthly", "2027-06-01T09:00", "2027-12-01", "2027-08-01", "05:00"],
])(
  "a new hour in %s leaves a %s series its days, though at home it is past midnight",
  async (zone, recur, start, recur_until, deleted, hour) => {
    beginInBerlin();
    const { call } = await openTools();
    await call("event_create", { title: "Call", recur, start, recur_until });
    // The series is made in Berlin first and must keep being counted there. From here on, days and
    // hours are meant as they are seen in the new zone.
    process.env.TZ = zone;
    await call("event_delete", { title: "Call", scope: deleted });
    const starts = async (): Promise<string[]> =>
      (await call("event_list", { from: "2027-04-01", to: "2028-03-01" })).events.map(
        (event: { start: string }) => toLocalIso(timeMs(event.start)).slice(0, 16),
      );
    const before = await starts();
    await call("event_update", { title: "Call", scope: "series", start: hour });
    // Only the hour may differ. Comparing whole lists also shows that the deleted day stays
    // deleted and that no time is added at either end.
    expect(await starts()).toEqual(before.map((time) => time.slice(0, 11) + hour));
  },
);

// 20:00 in Berlin is 3:00 the next day in Tokyo, and 2:00 is 20:00 the evening before in New York.
// So the day shown on the journey isn't the day on which the series counts the occurrence.
test.each([
  ["Asia/Tokyo", "20:00"],
  ["America/New_York", "02:00"],
])("on a journey to %s a series is cut where it is seen to be", async (zone, time) => {
  beginInBerlin();
  const { call } = await openTools();
  const daily = { title: "Call", recur: "daily", recur_until: "2027-04-08" };
  await call("event_create", { ...daily, start: `2027-04-01T${time}` });

  process.env.TZ = zone;
  const starts = async () =>
    (await call("event_list", { from: "2027-03-30", to: "2027-04-12" })).events.map(
      (event: { start: string }) => event.start,
    );
  const before = await starts();
  // Only the title changes, so cutting the series in two must neither lose nor double a time.
  await call("event_update", { title: "Call", scope: "from 2027-04-04", new_title: "Chat" });
  expect(await starts()).toEqual(before);
  await call("event_delete", { title: "Chat", scope: "from 2027-04-04" });
  // Comparing texts is enough here: "2027-04-03T…" sorts before "2027-04-04", and a start on the
  // 4th is longer than the bare day and sorts after it.
  expect(await starts()).toEqual(before.filter((start: string) => start < "2027-04-04"));
});

// The new day is the 4th and the old one the 3rd. The change has to begin with the year or month
// of the new start, or 3 January 2091 would stay beside the 4th. The monthly event keeps 3
// December, which lies before that month.
test.each([
  { recur: "yearly", start: "1950-01-03", days: ["2091-01-04"] },
  { recur: "monthly", start: "2090-06-03", days: ["2090-12-03", "2091-01-04"] },
])("a $recur event that moves to a later day doesn't come twice", async ({ days, ...event }) => {
  const { call } = await openTools();
  const { id } = await call("event_create", { title: "Grandpa", ...event });
  await call("event_update", { id, scope: "series", start: "2091-01-04" });
  const { events } = await call("event_list", { from: "2090-12-01", to: "2091-01-31" });
  expect(events.map(({ start }: { start: string }) => start)).toEqual(days);
});

test("notes are added to those that an event has, unless they contain them", async () => {
  const { call, store } = await openTools();
  const event = { title: "Dentist", start: "2091-01-04T10:00", notes: "Bring the card" };
  const { id } = await call("event_create", event);
  await call("event_update", { id, notes: "Ask about Ben" });
  // New notes go below the old ones after a blank line, since the model may not know that there
  // are any.
  expect(store.get(id)?.body).toBe("Bring the card\n\nAsk about Ben");
  // This text contains the stored notes, so it takes their place. Adding it would repeat them.
  const whole = "Bring the card\n\nAsk about Ben and Lea";
  await call("event_update", { id, notes: whole });
  expect(store.get(id)?.body).toBe(whole);
});
