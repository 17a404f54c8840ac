/*
 * Calls the alarm tools as the assistant would and checks their answers, their refusals and what
 * is left in the store. Where the time matters, `opened` supplies a clock that the plugin reads at
 * each call, so assigning `clock.now` moves the time. `call` gives a tool's answer and `refusal`
 * the text of its error. Ringing is written straight to the store, because the tools don't start
 * it.
 */
import { expect, test } from "vitest";
import { timeMs, toLocalNaive } from "../../shared/time.ts";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { alarmPlugin, formatDays } from "./alarms.ts";

/** 3 January 2024 was a Wednesday. */
async function opened(time = "2024-01-03T06:00:00") {
  const clock = { now: timeMs(time) };
  const tools = await openTools([alarmPlugin({ now: () => clock.now })]);
  return { ...tools, clock };
}

const localNext = (alarm: { nextFireAt: string }) => toLocalNaive(alarm.nextFireAt);

test("an alarm is set for the next such time", async () => {
  const { call, store } = await opened();
  // The blank title is replaced, and the fraction of the hour is dropped: 7.8 is 7.
  const once = await call("alarm_create", { title: " ", hour: 7.8 });
  expect(once).toMatchObject({ title: "Alarm", status: "enabled", hour: 7, repeat: "once" });
  expect(localNext(once)).toBe("2024-01-03T07:00:00");

  // The days become 5, 1, 5 and 1, then 1 and 5. From Wednesday 3 January the next of them is
  // Friday the 5th.
  const weekly = await call("alarm_create", { title: "Run", hour: 5, days: [5, "1", 5, 1.9] });
  expect(weekly).toMatchObject({ days: [1, 5], repeat: "every Mon Fri" });
  expect(localNext(weekly)).toBe("2024-01-05T05:00:00");

  const off = await call("alarm_create", { title: "Off", hour: 7, enabled: false });
  expect(store.get(off.id)?.data).not.toHaveProperty("nextFireAt");
});

test("an alarm for a date is set when it will ring on that day, and never on another", async () => {
  // At 5:00 on the 3rd the next 6:00 is an hour away, a day too early. The refusal names the
  // evening before, twelve hours ahead of the wanted ring.
  const { call, refusal, store, clock } = await opened("2024-01-03T05:00:00");
  const alarm = { title: "Fly", hour: 6, date: "2024-01-04" };
  expect(await refusal("alarm_create", alarm)).toMatch(
    /at "2024-01-03T18:00".*"Fly" for 6:00 on 2024-01-04/,
  );
  // 8 January is a Monday, but an alarm for weekdays would already ring on the 3rd. The days and
  // the silence have to be in the prompt, or the later alarm would lack them.
  const school = {
    title: "School",
    hour: 7,
    date: "2024-01-08",
    days: [1, 2, 3, 4, 5],
    silent: true,
  };
  expect(await refusal("alarm_create", school)).toMatch(
    /2024-01-08, repeating weekdays, silent\.$/,
  );
  clock.now = timeMs("2024-01-04T06:30:00");
  expect(await refusal("alarm_create", alarm)).toContain("is past");
  expect(store.list({ type: "alarm" })).toEqual([]);

  // Now 6:00 on the 3rd is over, so the same call finds the 4th as its next ring.
  clock.now = timeMs("2024-01-03T18:00:00");
  expect(localNext(await call("alarm_create", alarm))).toBe("2024-01-04T06:00:00");
});

test("a wrong argument is named, the first one first", async () => {
  const { refusal, store } = await opened();
  // The first case has two wrong values and expects the hour to be named. 60.5 is cut to 60, which
  // is still too high, and the message repeats the number as it was given.
  const cases = [
    [{ hour: "seven", minute: 99 }, "hour must be a number"],
    [{ hour: 24 }, "hour must be 0–23, got 24"],
    [{ hour: 7, minute: 60.5 }, "minute must be 0–59, got 60.5"],
    [{ hour: 7, days: 3 }, "days must be an array of weekday numbers (0=Sun…6=Sat)"],
    [{ hour: 7, days: [7] }, "days[] must be 0–6, got 7"],
  ] as const;
  for (const [args, message] of cases) {
    expect(await refusal("alarm_create", { title: "Up", ...args })).toBe(message);
  }
  expect(store.list({ type: "alarm" })).toEqual([]);
});

test("an edit reschedules an alarm, and leaves a ringing one ringing", async () => {
  const { call, store } = await opened();
  const { id } = await call("alarm_create", { title: "Up", hour: 7 });
  // With an id, the title is a new one and is stored without its outer spaces.
  expect(localNext(await call("alarm_update", { id, minute: 30, title: " Early " }))).toBe(
    "2024-01-03T07:30:00",
  );
  expect(store.get(id)?.title).toBe("Early");

  store.update(id, { data: { ...store.get(id)!.data, status: "ringing" } });
  // Without an id, "earl" serves to find the alarm, so the title stays "Early". The hour changes,
  // but the instant of the present ring doesn't.
  const ringing = await call("alarm_update", { title: "earl", hour: 9 });
  expect(ringing).toMatchObject({ status: "ringing", hour: 9, title: "Early" });
  expect(localNext(ringing)).toBe("2024-01-03T07:30:00");
});

test("whoever changes an alarm that is off, as after its ring, is told that it stays silent", async () => {
  const { call } = await opened();
  const { id } = await call("alarm_create", { title: "Up", hour: 7 });
  expect(await call("alarm_update", { id, hour: 8 })).not.toHaveProperty("note");
  // The alarm hasn't rung yet and doesn't repeat, so dismissing it switches it off.
  await call("alarm_dismiss", { id });
  const { status, note } = await call("alarm_update", { id, hour: 9 });
  expect([status, note]).toEqual(["disabled", expect.stringContaining("NOT ring. alarm_toggle")]);
});

test("after a ring an alarm comes back at its next time, not the one just rung", async () => {
  const { call, refusal, store, clock } = await opened();
  const once = await call("alarm_create", { title: "Once", hour: 7 });
  const daily = await call("alarm_create", { title: "Workdays", hour: 7, days: [1, 2, 3, 4, 5] });
  // The system woke the application a moment early.
  clock.now = timeMs("2024-01-03T06:59:59.900");
  for (const { id } of [once, daily]) {
    store.update(id, { data: { ...store.get(id)!.data, status: "ringing" } });
  }
  // Without `enabled` the state is flipped, and ringing counts as not on. The next 7:00 by the
  // clock is 100 ms away, but that is the ring just heard, so the 4th is expected.
  const again = await call("alarm_toggle", { id: once.id });
  expect(again.status).toBe("enabled");
  expect(localNext(again)).toBe("2024-01-04T07:00:00");
  expect(localNext(await call("alarm_dismiss", { id: daily.id }))).toBe("2024-01-04T07:00:00");

  // The toggle had set this alarm for the 4th. The first dismissal switches it off, and a second
  // finds nothing to dismiss.
  expect(await call("alarm_dismiss", { id: once.id })).toMatchObject({ status: "disabled" });
  expect(await refusal("alarm_dismiss", { id: once.id })).toBe('alarm "Once" is not ringing');
  expect((await call("alarm_list", { status: "enabled" })).alarms).toHaveLength(1);
  expect(await refusal("alarm_delete", { id: daily.id })).toMatch(
    /all times of ".+" would go\. If only one/,
  );
  // The answer names day and hour, so the model notices if another alarm was meant.
  const deleted = { deleted: true, day: "Thu", hour: 7 };
  // The dismissal moved the next ring to 4 January, a Thursday.
  expect(await call("alarm_delete", { id: daily.id })).toMatchObject(deleted);
});

test("the answer says which days an alarm no longer rings on", async () => {
  const { call } = await openTools([alarmPlugin()]);
  const { id } = await call("alarm_create", { title: "School", hour: 7, days: [1, 2] });
  // Tuesday is lost while Monday stays, so the advice is about skipping one time. Once the toggle
  // leaves no day, the advice is to switch the alarm on again later.
  const fewer = await call("alarm_update", { id, days: [1] });
  expect(fewer.note).toMatch(/^It no longer rings every Tue\. If only one time/);
  expect((await call("alarm_toggle", { id })).note).toMatch(/every Mon\. If it is to ring again/);
  expect(await call("alarm_delete", { id })).toMatchObject({ deleted: true });
});

test("an alarm at another hour rings on the hour, with the sound it had", async () => {
  const { call, store } = await openTools([alarmPlugin()]);
  const { id } = await call("alarm_create", { title: "Wake up", hour: 6, minute: 30 });
  store.update(id, { data: { ...store.get(id)!.data, sound: "trio" } });
  // A null minute counts as left out, so the new hour starts at 0 and the old 30 is dropped. A
  // minute alone keeps the hour.
  expect(await call("alarm_update", { id, hour: 7, minute: null })).toMatchObject({ minute: 0 });
  expect(await call("alarm_update", { id, minute: 15 })).toMatchObject({ hour: 7, minute: 15 });
  for (const enabled of [false, true]) await call("alarm_toggle", { id, enabled });
  expect(store.get(id)?.data).toMatchObject({ status: "enabled", sound: "trio" });
});

test("repeats are named as people say them", () => {
  const names = [
    [],
    [0, 1, 2, 3, 4, 5, 6],
    [1, 2, 3, 4, 5],
    [0, 6],
    [0, 1, 2, 3, 4, 5],
    [1, 6],
  ].map(formatDays);
  expect(names).toEqual([
    "once",
    "every day",
    "weekdays",
    "weekend",
    "every Sun Mon Tue Wed Thu Fri",
    "every Mon Sat",
  ]);
});

test("a new alarm tells what else rings on its days", async () => {
  const { call, store } = await opened();
  const { note: none } = await call("alarm_create", {
    title: "School",
    hour: 6,
    minute: 45,
    days: [4, 5],
  });
  expect(none).toBeUndefined();
  // It is Wednesday, 6:00, and "School" rings next on Thursday. The first case shares Friday with
  // it. The third has missed 5:00 today, so it rings on Thursday too. The last still rings today.
  const cases = [
    { hour: 7, days: [5], tells: true },
    { hour: 7, days: [6], tells: false },
    { hour: 5, tells: true },
    { hour: 20, tells: false },
  ];
  for (const { tells, ...time } of cases) {
    const { id, note } = await call("alarm_create", { title: "New", ...time });
    expect([time, note?.includes('"School" at 6:45 every Thu Fri') ?? false]).toEqual([
      time,
      tells,
    ]);
    // Otherwise this alarm would be among the others when the next case is created.
    store.delete(id);
  }
});

test("whoever looks for the alarm of a later day, or moves it, is led to its job", async () => {
  const { call, refusal } = await opened("2024-01-03T05:00:00");
  expect(await call("alarm_list")).toEqual({ alarms: [] });
  await call("job_schedule", { at: "2090-01-03T18:00", prompt: 'Set the alarm "Fly" for 6:00.' });
  expect((await call("alarm_list")).note).toContain("job_list");
  const moved = { title: "Fly", hour: 7, date: "2090-01-04" };
  expect(await refusal("alarm_create", moved)).toContain("job_cancel");
});

test("an alarm is told as set beside one that was written without minute and days", async () => {
  const { call, store } = await opened();
  const nextFireAt = new Date(timeMs("2024-01-03T07:00")).toISOString();
  // `minute` and `days` are missing on purpose: the note has to read them as 0 and as no repeat.
  store.create({ type: "alarm", title: "Up", data: { status: "enabled", hour: 7, nextFireAt } });
  const { note } = await call("alarm_create", { title: "Run", hour: 8 });
  expect(note).toContain('"Up" at 7:00 once');
});
