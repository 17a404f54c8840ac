/*
 * Drives the timer and alarm watchers through a real in-memory store and a controlled clock, so
 * hours and days pass without waiting. `device` builds the store, the clock and helpers that write
 * documents. A test moves the clock and then compares the recorded effects and the stored data.
 * Documents written before `start` are picked up by its scan of the store, later ones through the
 * change handler, and several tests depend on that difference.
 */
import { afterEach, expect, test } from "vitest";
import { ringDismissal } from "../../shared/alarms.ts";
import type { Document } from "../../shared/documents.ts";
import { ringsFor } from "../../shared/ring.ts";
import { DAY_MS } from "../../shared/time.ts";
import { startTimer, type TimerData } from "../../shared/timers.ts";
import { controlledClock } from "../../tests/stand-ins/clock.ts";
import { DocumentStore } from "../documents/document-store.ts";
import { AlarmWatcher } from "./alarm-watcher.ts";
import type { WatcherDeps } from "./ring-watcher.ts";
import { TimerWatcher } from "./timer-watcher.ts";

const stops: (() => void)[] = [];
// Runs after a failed test too. `splice(0)` empties the list while reading it, so no device is
// stopped again after a later test.
afterEach(() => stops.splice(0).forEach((stop) => stop()));

/** A device at 12:00 local time on 3 January 2024, a Wednesday. `start` opens its workspace. */
function device(account = "ann", options: Partial<WatcherDeps> = {}) {
  // Built from local parts, as the alarm times are, so that noon here and an alarm's `hour: 12`
  // agree in whatever zone the tests run.
  const clock = controlledClock(new Date(2024, 0, 3, 12).getTime());
  const store = new DocumentStore(":memory:", { now: clock.now });
  const heard: string[] = [];
  const failures: string[] = [];
  let watchers: { stop(): void }[] = [];
  // Emptying the list makes a second call harmless: a test may stop its device itself before
  // `afterEach` does.
  const stop = () => watchers.splice(0).forEach((watcher) => watcher.stop());
  stops.push(stop);

  return {
    clock,
    store,
    /** What was played or shown, with the time in seconds. */
    heard,
    failures,
    stop,
    start() {
      const deps: WatcherDeps = {
        store,
        now: clock.now,
        timers: clock.timers,
        audible: (doc) => ringsFor(doc.data, account),
        // An entry holds the title and the joined effects, such as `Tea:
        // system-notification+sound`. Items are told apart by title alone, so titles must differ
        // within a test.
        fireEffects: (effects, doc) => heard.push(`${doc.title}: ${effects.join("+")}`),
        onError: (context) => failures.push(context),
        ...options,
      };
      const started = [new TimerWatcher(deps), new AlarmWatcher(deps)];
      started.forEach((watcher) => watcher.start());
      watchers = started;
    },
    timer(title: string, seconds: number, more = {}) {
      // `more` comes last and can replace what `startTimer` has set.
      const data = { ...startTimer(seconds * 1000, clock.now()), ...more };
      return store.create({ type: "timer", title, data }).id;
    },
    /** Creates an alarm for this many minutes past noon. */
    alarm(title: string, minute: number, more = {}) {
      // Minutes outside 0 to 59 roll over, so -30 gives 11:30 and creates an alarm that is already
      // overdue.
      const nextFireAt = new Date(2024, 0, 3, 12, minute).toISOString();
      const time = { hour: 12, minute, second: 0, days: [] as number[], nextFireAt };
      return store.create({ type: "alarm", title, data: { status: "enabled", ...time, ...more } })
        .id;
    },
    data: (id: string) => store.get(id)?.data,
    // Writes to the store without telling the watcher, which has to notice through its change
    // handler, as with a dismissal that arrives from another device.
    dismiss(id: string) {
      const dismissal = ringDismissal(store.get(id)!, clock.now());
      store.update(id, { data: dismissal!.data });
    },
  };
}

/**
 * The effects that begin a ring. Its repeats, and a ring taken up again after a restart, are
 * recorded as `sound` alone.
 */
const ALERT = "system-notification+sound";

test("a timer rings at its end, again and again, until it is dismissed", async () => {
  const { clock, start, timer, heard, data, dismiss } = device();
  start();
  const tea = timer("Tea", 5, { sound: "ding", ringFor: ["ann"] });
  await clock.advance(4999);
  expect(heard).toEqual([]);

  // The first millisecond reaches the end at 5000 ms. The two intervals then bring repeats at 6800
  // and 8600 ms, which makes three entries.
  await clock.advance(1 + 1800 * 2);
  expect(heard).toEqual([`Tea: ${ALERT}`, "Tea: sound", "Tea: sound"]);
  expect(data(tea)).toMatchObject({ status: "ringing", sound: "ding", ringFor: ["ann"] });

  dismiss(tea);
  await clock.advance(60_000);
  expect(heard).toHaveLength(3);
  // Silence alone wouldn't show that the repeating timer was cancelled. Nothing may be left armed
  // on the clock.
  expect(clock.armed).toBe(0);
});

test("a paused timer stays still and a resumed one rings at its new end", async () => {
  const { clock, start, store, timer, heard } = device();
  start();
  const tea = timer("Tea", 60);
  const run = { durationMs: 60_000, startedAt: new Date(clock.now()).toISOString() };
  store.update(tea, { data: { ...run, status: "paused", remainingMs: 10_000 } });
  // The original end at 60 seconds passes in this time, so a timeout that survived the pause would
  // be heard.
  await clock.advance(120_000);
  expect(heard).toEqual([]);

  const endsAt = new Date(clock.now() + 10_000).toISOString();
  store.update(tea, { data: { ...run, status: "running", endsAt } });
  await clock.advance(10_000);
  expect(heard).toEqual([`Tea: ${ALERT}`]);
});

test("a wait longer than one timeout holds still ends on time", async () => {
  const { clock, start, timer, heard } = device();
  start();
  timer("Wine", (2 * DAY_MS) / 1000);
  // `#wait` cuts a long delay to `MAX_TIMER_MS`. When such a part ends, `complete` finds time
  // remaining and waits again. Stopping 1 ms short shows that none of the parts fires the timer
  // early.
  await clock.advance(2 * DAY_MS - 1);
  expect(heard).toEqual([]);
  await clock.advance(1);
  expect(heard).toEqual([`Wine: ${ALERT}`]);
});

test("a clock that was ahead for a moment does not silence an alarm", async () => {
  const { clock, start, alarm, heard, data } = device();
  const nextYear = new Date(2025, 0, 3, 12, 5).toISOString();
  const daily = alarm("Pill", 5, { days: [0, 1, 2, 3, 4, 5, 6], nextFireAt: nextYear });
  // Days count from Sunday as 0, so 2 is Tuesday, and 9 January is the next one. This time is
  // already right and must stay, while the daily alarm's, a year ahead, must give way to today's
  // 12:05.
  const weekly = alarm("Bins", 5, { days: [2], nextFireAt: new Date(2024, 0, 9, 12, 5) });
  start();
  await clock.advance(5 * 60_000);
  expect(heard).toEqual([`Pill: ${ALERT}`]);
  expect(data(daily)?.status).toBe("ringing");
  expect(data(weekly)?.nextFireAt).toEqual(new Date(2024, 0, 9, 12, 5).toISOString());
});

test("what fell due while the computer slept rings soon after it wakes", async () => {
  const { clock, start, timer, alarm, heard } = device();
  start();
  timer("Tea", 600);
  alarm("Up", 50);
  await clock.advance(60_000);
  // The computer wakes at 13:01, with Tea 51 minutes overdue and Up 11 minutes. Both were being
  // waited for and are less than a day late, so they still ring aloud. Repeats follow, which is
  // why the checks use `toContain`.
  clock.sleep(3_600_000);
  await clock.advance(30_000);
  expect(heard).toContain(`Tea: ${ALERT}`);
  expect(heard).toContain(`Up: ${ALERT}`);
});

test("what fell due days before the computer woke is told without a sound", async () => {
  const { clock, start, timer, alarm, heard, data } = device();
  start();
  const tea = timer("Tea", 600);
  const days = [0, 1, 2, 3, 4, 5, 6];
  const daily = alarm("Up", 50, { days });
  const nextFireAt = new Date(2024, 0, 4, 11, 30).toISOString();
  const justPassed = alarm("Pills", 30, { hour: 11, days, nextFireAt });
  await clock.advance(60_000);
  // It wakes at 12:01 on 6 January. Tea is almost three days late. The latest 12:50 for Up was
  // more than 23 hours ago, so both are told silently. Pills has a stored time two days back, but
  // its latest 11:30 was 31 minutes ago, and that one is expected to ring.
  clock.sleep(3 * DAY_MS);
  await clock.advance(60_000);
  expect(heard.slice(0, 3)).toEqual([
    "Tea: system-notification",
    "Up: system-notification",
    `Pills: ${ALERT}`,
  ]);
  expect(data(justPassed)).toMatchObject({ status: "ringing" });
  expect(data(tea)).toMatchObject({ status: "ringing", quiet: true });
  expect(data(daily)).toMatchObject({
    status: "enabled",
    nextFireAt: new Date(2024, 0, 6, 12, 50).toISOString(),
  });
});

test("after a restart rings go on, and what was missed is told without a sound", async () => {
  const { clock, start, stop, timer, alarm, heard, data, store } = device();
  start();
  const ringing = timer("Ringing", 1);
  const missed = timer("Missed", 60);
  const later = timer("Later", 7200);
  const once = alarm("Once", 30);
  const daily = alarm("Daily", 30, { days: [0, 1, 2, 3, 4, 5, 6], sound: "citadel" });
  // Read before the timer completes, because `completedAt` must later equal this planned end and
  // not the moment when the restarted watcher found it.
  const { endsAt } = store.get(missed)!.data;
  await clock.advance(1000);
  stop();
  heard.length = 0;
  await clock.advance(3_600_000);
  expect(heard).toEqual([]);

  // It is now 13:00:01. Unlike after a sleep, items that are already past when the watcher starts
  // count as found too late, even by half an hour, and get a notification without sound.
  start();
  const told = ["Daily", "Missed", "Once"].map((title) => `${title}: system-notification`);
  // Sorted because the order in which the watchers go through the items doesn't matter here. The
  // timer that was already ringing goes on with its sound and isn't notified a second time.
  expect(heard.sort()).toEqual([...told, "Ringing: sound"]);
  expect(data(ringing)).toMatchObject({ status: "ringing" });
  expect(data(missed)).toMatchObject({ status: "ringing", quiet: true, completedAt: endsAt });
  expect(data(once)).toMatchObject({ status: "disabled" });
  expect(data(daily)).toMatchObject({
    status: "enabled",
    sound: "citadel",
    nextFireAt: new Date(2024, 0, 4, 12, 30).toISOString(),
  });
  store.delete(ringing);
  // Reaches 15:00:01, past the end of Later at 14:00, which shows that the restart also set the
  // timeouts for items not yet due.
  await clock.advance(2 * 3_600_000);
  expect(data(later)).toMatchObject({ status: "ringing" });
});

test("whoever opens the application while others ring leaves their ring alone", async () => {
  const { clock, start, store, timer, alarm, data } = device("ben", { catchUpMs: 10_000 });
  const ringing = [timer("Tea", 5), alarm("Wake up", 1)];
  const missed = timer("Eggs", 5);
  await clock.advance(65_000);
  // All three items are overdue by now. With `catchUpMs` set they aren't completed at once but
  // held back for 10 seconds.
  start();
  await clock.advance(2000);
  // The others' rings arrive 2 seconds into that wait. Completing the items anyway would add
  // `quiet` to the shared document and silence a ring that others still hear. Eggs gets no such
  // write, so it is completed quietly when the wait ends.
  for (const id of ringing) store.update(id, { data: { ...data(id), status: "ringing" } });
  await clock.advance(60_000);
  for (const id of ringing) {
    expect(data(id)).toMatchObject({ status: "ringing" });
    expect(data(id)).not.toHaveProperty("quiet");
  }
  expect(data(missed)).toMatchObject({ status: "ringing", quiet: true });
});

test("a computer that slept does not ring what somebody dismissed elsewhere meanwhile", async () => {
  const { clock, start, timer, alarm, heard, dismiss } = device("ann", { catchUpMs: 10_000 });
  start();
  const rungElsewhere = [timer("Tea", 600), alarm("Wake up", 50)];
  timer("Eggs", 600);
  await clock.advance(60_000);
  clock.sleep(9 * 3_600_000);
  await clock.advance(5000);
  // Comes 5 seconds after waking, before a catch-up wait of 10 seconds can have ended, so these
  // two are no longer waiting when their turn comes.
  for (const id of rungElsewhere) dismiss(id);
  await clock.advance(45_000);
  // Eggs is nearly nine hours late, still under a day, and rings aloud. The set folds its repeated
  // sounds into one entry.
  expect(new Set(heard)).toEqual(new Set([`Eggs: ${ALERT}`, "Eggs: sound"]));
});

test("an alarm set to another hour on one device and dismissed on another rings at its new hour", async () => {
  const { clock, start, store, alarm, heard, data } = device();
  start();
  const tomorrow = (hour: number) => new Date(2024, 0, 4, hour, 5).toISOString();
  const id = alarm("Up", 5, { days: [0, 1, 2, 3, 4, 5, 6], nextFireAt: tomorrow(12) });
  // After merging, the alarm has the hour from one device and the next time from the other.
  store.update(id, { data: { ...data(id), hour: 9 } });
  // Checked without moving the clock: the watcher corrects the time while the update is still
  // being handled.
  expect(data(id)).toMatchObject({ hour: 9, nextFireAt: tomorrow(9) });
  // 21 hours and 5 minutes after noon is 9:05 the next day, so the single entry also shows that
  // the alarm rang at the new hour and not at 12:05.
  await clock.advance(21 * 3_600_000 + 5 * 60_000);
  expect(heard).toEqual([`Up: ${ALERT}`]);

  // The alarm was set in another time zone and keeps its time there.
  const abroad = alarm("Abroad", 5, { days: [1], nextFireAt: tomorrow(20) });
  // Only the days change here. `hour` is 12 while the next time is 20:05, and that difference
  // alone must not move the alarm. 4 January is a Thursday, day 4, so the time fits the new days
  // too.
  store.update(abroad, { data: { ...data(abroad), days: [1, 4] } });
  expect(data(abroad)).toMatchObject({ nextFireAt: tomorrow(20) });
});

test("an alarm rings at its time, and a repeating one again the next day", async () => {
  const { clock, start, alarm, heard, data, dismiss } = device();
  start();
  const once = alarm("Once", 10);
  const daily = alarm("Daily", 20, { days: [0, 1, 2, 3, 4, 5, 6], sound: "nebula" });
  await clock.advance(10 * 60_000);
  expect(data(once)).toMatchObject({ status: "ringing" });
  dismiss(once);
  expect(data(once)).toMatchObject({ status: "disabled" });

  await clock.advance(10 * 60_000);
  dismiss(daily);
  // Drops the rings of the first day, so that what follows can only come from the second.
  heard.length = 0;
  await clock.advance(DAY_MS - 1);
  expect(heard).toEqual([]);
  await clock.advance(1);
  expect(heard).toEqual([`Daily: ${ALERT}`]);
  expect(data(daily)).toMatchObject({ status: "ringing", sound: "nebula" });
});

test("an alarm set back to enabled with its old time does not ring again at once", async () => {
  const { clock, start, alarm, store, heard, data } = device();
  start();
  const id = alarm("Up", 1);
  await clock.advance(60_000);
  // The alarm is ringing at 12:01 when this write arrives. Enabled with a time that isn't ahead,
  // it would be due at once and ring in a loop, so it has to move to the next day. The ring under
  // way ends too, before its first repeat.
  store.update(id, { data: { ...data(id), status: "enabled" } });
  expect(data(id)).toMatchObject({
    status: "enabled",
    nextFireAt: new Date(2024, 0, 4, 12, 1).toISOString(),
  });
  await clock.advance(60_000);
  expect(heard).toEqual([`Up: ${ALERT}`]);
});

test("who does not hear an item gets one notification for each ring", async () => {
  const { clock, start, timer, alarm, store, heard, data } = device("bo");
  start();
  const tea = timer("Tea", 5, { ringFor: ["ann"] });
  alarm("Up", 1, { ringFor: ["ann"] });
  await clock.advance(5000);
  // Another device has written the ring of the same run.
  store.update(tea, { data: { ...data(tea), completedAt: new Date(clock.now()).toISOString() } });
  await clock.advance(120_000);
  expect(heard).toEqual(["Tea: system-notification", "Up: system-notification"]);

  const { startedAt } = data(tea) as TimerData;
  // The timer runs again with its old `startedAt` but a new end. This counts as a new ring and is
  // notified again, so `startedAt` alone can't identify a ring.
  store.update(tea, { data: { ...startTimer(5000, clock.now()), startedAt } });
  await clock.advance(5000);
  expect(heard.slice(2)).toEqual(["Tea: system-notification"]);
});

test("what nobody hears is notified once and rings for nobody", async () => {
  const { clock, start, timer, alarm, heard, data } = device();
  start();
  // With an empty list there is nobody to leave the item to, so `isForOthers` is false and this
  // device tells its user. The timer then stays as a quiet ring, while the one-time alarm goes
  // straight to disabled.
  const tea = timer("Tea", 5, { ringFor: [] });
  const up = alarm("Up", 1, { ringFor: [] });
  await clock.advance(120_000);
  expect(heard).toEqual(["Tea: system-notification", "Up: system-notification"]);
  expect(data(tea)).toMatchObject({ status: "ringing", quiet: true });
  expect(data(up)).toMatchObject({ status: "disabled" });
});

test("documents that another client wrote badly do not disturb the others", async () => {
  const { clock, start, timer, alarm, heard, failures, store } = device();
  // These five are in the store before the start. `rearmAll` guards each document separately,
  // because an error that left its loop would keep the remaining ones, such as Tea, from being
  // armed.
  alarm("No such day", 1, { days: [9], nextFireAt: undefined });
  alarm("No days", 1, { days: undefined, nextFireAt: 5 });
  alarm("Overdue", -1, { days: [9], hour: "x" });
  store.create({ type: "timer", title: "Empty", data: {} });
  store.create({ type: "timer", title: "Odd", data: { status: "running", endsAt: 7 } });
  timer("Tea", 5);
  start();
  // Written after the start, so it goes through the change handler and its guard. Up, created
  // next, must still be armed.
  alarm("Late and bad", 1, { days: "Monday" });
  alarm("Up", 1);
  await clock.advance(60_000);
  expect(heard).toContain(`Tea: ${ALERT}`);
  expect(heard).toContain(`Up: ${ALERT}`);
  // The context is built from the watcher's type, the step and the id, so this shows that an error
  // was reported from the scan at the start and not swallowed.
  expect(failures).toContainEqual(expect.stringContaining("alarm:start:"));
});

test("a notification goes with its item", async () => {
  const withdrawn: string[] = [];
  const withdrawNotification = (id: string) => void withdrawn.push(id);
  const { start, timer, store } = device("ann", { withdrawNotification });
  start();
  const tea = timer("Tea", 60);
  const soup = timer("Soup", 90);
  expect(withdrawn).toEqual([]);
  store.delete(tea);
  // Nothing has rung yet. A withdrawal is expected for a paused timer just as for a deleted one,
  // whereas creating the two has caused none.
  store.update(soup, { data: { status: "paused", durationMs: 1, startedAt: "", remainingMs: 1 } });
  expect(withdrawn).toEqual([tea, soup]);
});

test("a device that changed its zone sets its alarms to their hour there", async () => {
  const { alarm, clock, store, data } = device();
  const id = alarm("Up", 30, { nextFireAt: new Date(2024, 0, 3, 18, 30).toISOString() });
  const missed = alarm("Flight", -30, { hour: 11, minute: 30 });
  const { now, timers } = clock;
  // Built by hand because `device` doesn't hand out its watchers, and `retime` is called on the
  // watcher itself. `stops` has to be told of it separately.
  const watcher = new AlarmWatcher({ store, now, timers, catchUpMs: 20_000 });
  stops.push(() => watcher.stop());
  watcher.start();
  watcher.retime();
  expect(data(id)).toMatchObject({ nextFireAt: new Date(2024, 0, 3, 12, 30).toISOString() });
  // Flight is half an hour overdue and waits for the catch-up. `retime` must neither move it to
  // another day nor cancel that wait, so after 20 seconds it is completed and disabled.
  await clock.advance(20_000);
  expect(data(missed)).toMatchObject({ status: "disabled" });
});

test("somebody else's alarm keeps its hour, whatever zone this device is in", async () => {
  const { start, alarm, clock, store, data } = device();
  const days = [0, 1, 2, 3, 4, 5, 6];
  const nextFireAt = new Date(2024, 0, 3, 18, 30).toISOString();
  const id = alarm("Up", 30, { days, nextFireAt, ringFor: ["ben"] });
  const audible = (doc: Document) => ringsFor(doc.data, "ann");
  const watcher = new AlarmWatcher({ store, now: clock.now, timers: clock.timers, audible });
  stops.push(() => watcher.stop());
  watcher.start();
  watcher.retime();
  // Stopped before the device starts its own alarm watcher on the same store.
  watcher.stop();
  clock.sleep(2 * DAY_MS);
  start();
  await clock.advance(60_000);
  // Two days later the stored time is long past, but this account doesn't hear the alarm. Writing
  // a next time here would use this device's zone and change the hour for the person who does.
  expect(data(id)).toMatchObject({ status: "enabled", nextFireAt });
});
