/*
 * Checks the ringing screen from two sides: pure helpers for clock text and the composer are
 * called directly, while the other tests mount AlarmTimerView on a fake bridge that holds
 * documents in memory. A page test seeds documents through open, presses buttons by their labels,
 * and then reads either the page text or the stored data through dataOf. Date.now stands still
 * during each test, so expected fire times and remaining lengths are exact. The later tests feed
 * in malformed data and rapid repeated submits, where the screen must stay usable and store no
 * duplicates.
 */
import { act } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Document, DocumentData } from "../../../shared/documents.ts";
import { aDocument, createFakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { mountPage, type Page } from "../../../tests/stand-ins/page.tsx";
import { AlarmTimerView } from "./AlarmTimerView.tsx";
import { formatAlarmDays, formatAlarmTime, formatHMS, to24 } from "./clock-text.ts";
import { alarmTime, cleared, NEW_COMPOSER, withClockFormat, withMode } from "./composer.ts";

/**
 * A Wednesday at 8:00 local time. The alarm tests lean on both facts: 7:30 has already passed
 * today, 21:00 has not, and tomorrow is still a weekday.
 */
const NOW = new Date(2026, 2, 4, 8, 0).getTime();
// The void matters: Vitest runs a function returned from beforeEach as cleanup, and spyOn returns
// a callable mock.
beforeEach(() => void vi.spyOn(Date, "now").mockReturnValue(NOW));
afterEach(() => void vi.restoreAllMocks());

const open = (docs: Document[] = []): Promise<Page> =>
  mountPage(
    <AlarmTimerView />,
    createFakeBridge(docs, {
      // Only the alarm has a remembered chime, so new alarms are expected with "trio" while new
      // timers are expected with "bell".
      settingsGet: () => ({ lastChimes: { alarm: "trio" } }) as never,
      settingsUpdate: () => ({}) as never,
      chimePreview: () => {},
    }),
  );
/**
 * No title is passed, yet the tests look for the id on the page, as in "Ring Eggs for me", so an
 * id here doubles as the visible name.
 */
const doc = (type: string, id: string, data: DocumentData) => aDocument({ type, id, data });
const dataOf = (page: Page, id: string) => page.bridge.docs.get(id)?.data;

test("lengths, times and days", () => {
  // A started second counts as a whole one, so 1 ms reads as 0:00:01, and hours run past 24
  // instead of wrapping into days.
  expect([1, 0, 360_000_000].map(formatHMS)).toEqual(["0:00:01", "0:00:00", "100:00:00"]);
  // 12 AM is hour 0 and 12 PM is hour 12. A 0, which a 12-hour clock doesn't have, is taken as 1,
  // hence 13 for PM.
  expect([to24(12, "AM"), to24(12, "PM"), to24(0, "PM")]).toEqual([0, 12, 13]);
  expect([formatAlarmTime(0, 0, 0, false), formatAlarmTime(7, 30, 5, true)]).toEqual([
    "12:00 AM",
    "07:30:05",
  ]);
  // Days are numbered from Sunday as 0. The list [5, 1, 3] shows that stored order doesn't matter,
  // and [3] that a single day gets its full name.
  const days = [[], [1, 2, 3, 4, 5], [0, 6], [3], [5, 1, 3], [0, 1], [0, 1, 2, 3, 4, 5, 6]];
  expect(days.map(formatAlarmDays)).toEqual([
    "Once",
    "Weekdays",
    "Weekend",
    "Wednesday",
    "Mo We Fr",
    "Su Mo",
    "Every day",
  ]);
});

test("the hour stays the same hour on either clock", () => {
  // 9 PM becomes 21 on the 24-hour clock and must come back as 9 with PM, so switching the format
  // never moves the alarm.
  const evening = { ...withMode(NEW_COMPOSER, "alarm"), hour: 9, minute: 15, ampm: "PM" as const };
  const on24 = withClockFormat(evening, true);
  expect(on24.hour).toBe(21);
  expect(withClockFormat(on24, false)).toMatchObject({ hour: 9, ampm: "PM" });
  // Clearing gives hour 0 even from a PM time, whereas a bare 0 in the AM field below is raised to
  // 1.
  expect(alarmTime(cleared(evening)).hour).toBe(0);
  expect(alarmTime({ ...evening, hour: 0, ampm: "AM" }).hour).toBe(1);
});

test("a timer needs a length, and then is there at once", async () => {
  const page = await open();
  // The composer starts without a length, so this press must show the message.
  await page.click("Start timer");
  expect(page.text()).toContain("Set a positive duration");

  await page.click("25 min");
  await page.click("Start timer");
  // Takes the first stored document, which is the timer just started, since the page opened with
  // none.
  const [timer] = [...page.bridge.docs.values()];
  expect(timer).toMatchObject({
    type: "timer",
    title: "Timer",
    data: { status: "running", durationMs: 1_500_000, sound: "bell" },
  });
  expect(page.text()).not.toContain("Set a positive duration");
  expect(page.root.querySelector(".hero-clock")!.textContent).toBe("0:25:00");

  await page.click("+1 min");
  await page.click("Pause");
  // 25 minutes plus one is 26 × 60,000 = 1,560,000 ms. Nothing has elapsed between the presses
  // because the clock is frozen.
  expect(dataOf(page, timer!.id)).toMatchObject({ status: "paused", remainingMs: 1_560_000 });
  await page.click("Resume");
  await page.click("Stop");
  // Stopping keeps the document and marks it done, and the composer comes back with its start
  // button.
  expect(dataOf(page, timer!.id)).toMatchObject({ status: "done", sound: "bell" });
  expect(page.button("Start timer")).toBeTruthy();
});

test("an hour typed with a leading zero is that hour", async () => {
  const page = await open();
  await page.click("Alarm");
  // The keys replace the 7 that is in the field.
  for (const text of ["0", "05"]) await page.type(".wheel input", text);
  // The lone "0" is a passing state while typing. If the field turned it into another hour at
  // once, the "05" that follows could not be relied on to end as 5. The 30 minutes and AM are the
  // composer's defaults.
  expect(page.text()).toContain("Fires at 5:30 AM");
});

test("an alarm is set with the last chime, edited, and turned off and on", async () => {
  const page = await open();
  await page.click("Alarm");
  await page.click("Set alarm");
  const [{ id }] = [...page.bridge.docs.values()] as [Document];
  // 7:30 on Wednesday is already past at 8:00, so the first firing is Thursday the 5th.
  expect(dataOf(page, id)).toMatchObject({
    status: "enabled",
    hour: 7,
    minute: 30,
    days: [1, 2, 3, 4, 5],
    nextFireAt: new Date(2026, 2, 5, 7, 30).toISOString(),
    sound: "trio",
  });

  await page.click("Turn off");
  // The key itself has to go, not just its value, so that an alarm that is off carries no fire
  // time.
  expect(dataOf(page, id)).not.toHaveProperty("nextFireAt");
  await page.click("Turn on");
  expect(dataOf(page, id)?.sound).toBe("trio");
  await page.click("Edit");
  await page.click("9:00 PM");
  await page.click("Save alarm");
  // 21:00 is still ahead today, so the edit moves the next firing back from the 5th to the 4th.
  expect(dataOf(page, id)).toMatchObject({
    status: "enabled",
    hour: 21,
    nextFireAt: new Date(2026, 2, 4, 21).toISOString(),
  });
  // Saving an edit writes to the same document instead of adding a second alarm.
  expect(page.bridge.docs.size).toBe(1);

  await page.click("Edit");
  // Deletes the alarm behind the open editor. Saving must then store it anew with its hour and
  // chime, not fail or lose the edit.
  await assistant.docsDelete(id);
  await page.click("Save alarm");
  expect([...page.bridge.docs.values()]).toMatchObject([{ data: { hour: 21, sound: "trio" } }]);
});

test("a ringing alarm that rings once goes off for good when it is dismissed", async () => {
  // The alarm time equals the frozen now, so the daily alarm's next firing must be strictly later:
  // tomorrow at 8:00, not this same moment.
  const time = { status: "ringing", hour: 8, minute: 0, second: 0 };
  const page = await open([
    doc("alarm", "Once", { ...time, days: [] }),
    doc("alarm", "Daily", { ...time, days: [0, 1, 2, 3, 4, 5, 6] }),
  ]);
  for (const title of ["Once", "Daily"]) {
    const row = [...page.root.querySelectorAll<HTMLElement>(".ring-row > button")].find((each) =>
      each.textContent.includes(title),
    );
    // Selects the row first, so that Dismiss acts on this alarm and not on the other one that is
    // ringing too.
    await page.settle(() => row!.click());
    await page.click("Dismiss");
  }
  expect(dataOf(page, "Once")?.status).toBe("disabled");
  expect(dataOf(page, "Daily")).toMatchObject({
    status: "enabled",
    nextFireAt: new Date(2026, 2, 5, 8).toISOString(),
  });
});

test("an alarm or a timer that a script wrote wrongly leaves the screen to the others", async () => {
  // Here nextFireAt is a number where the screen itself stores an ISO string, and the days below
  // are null or a number instead of a list.
  const time = { status: "enabled", hour: 8, minute: 0, second: 0, nextFireAt: 5 };
  const page = await open([
    doc("alarm", "No days", { ...time, days: null }),
    doc("alarm", "One day", { ...time, days: 5 }),
    doc("timer", "Eggs", { status: "running", durationMs: 60_000, startedAt: 5, endsAt: 5 }),
  ]);
  // All three names must appear, as an error thrown while rendering one row could take the others
  // off the screen with it.
  for (const title of ["No days", "One day", "Eggs"]) {
    expect(page.root.textContent).toContain(title);
  }
});

test("one person's switch leaves the others' alone, and a preview ends with its menu", async () => {
  // The end lies far beyond the frozen now, so the timer stays running throughout the test.
  const running = { status: "running", durationMs: 60_000, endsAt: "2999-01-01T00:00:00Z" };
  const page = await open([doc("timer", "Eggs", { ...running, ringFor: [] })]);
  await page.click("Ring Eggs for me");
  // The choice goes into a key of its own for this account, and the shared ringFor list is left
  // untouched. Two people switching at once therefore don't overwrite each other.
  expect(dataOf(page, "Eggs")).toEqual({ ...running, ringFor: [], "ringFor:account-1": true });
  expect(page.button("Silence Eggs for me")).toBeTruthy();

  await page.settle(() => page.root.querySelector<HTMLElement>(".sound-button")!.click());
  await page.click("Preview Glass");
  // The second press closes the menu, which has to send one more chimePreview call after the one
  // for Glass.
  await page.settle(() => page.root.querySelector<HTMLElement>(".sound-button")!.click());
  const played = page.bridge.calls.filter(({ key }) => key === "chimePreview");
  expect(played.map(({ args }) => args)).toEqual([["glass"], [""]]);
});

/**
 * Turning this object into text or a number throws a TypeError, because its toString isn't a
 * function and the inherited valueOf returns the object itself. It catches code that formats a
 * field without checking its type.
 */
const forged = { toString: 1 };

// "__proto__" is a real string, yet looking it up in a plain object finds the prototype instead of
// undefined, so a fallback for unknown statuses would not be reached.
test.each([
  ["alarm", { hour: forged, minute: forged, second: forged }],
  ["alarm", { days: [forged, 1] }],
  ["alarm", { status: forged }],
  ["timer", { status: forged }],
  ["timer", { status: "__proto__" }],
  ["timer", { status: "paused", durationMs: forged, remainingMs: forged }],
])("a forged %s can be looked at and deleted: %j", async (type, data) => {
  // The row's data is spread last, so its own status replaces "enabled".
  const page = await open([doc(type, "Bad", { status: "enabled", ...data })]);
  await page.settle(() => page.root.querySelector<HTMLElement>(".ring-row > button")!.click());
  // The paused timer has to be stopped before its delete button can be used.
  if (page.text().includes("Paused")) await page.click("Stop");
  await page.click(type === "timer" ? "Delete Bad" : "Delete");
  expect(page.bridge.docs.size).toBe(0);
});

test.each(["Timer", "Alarm"])(
  "Enter pressed twice in quick succession sets one %s",
  async (kind) => {
    const page = await open();
    await page.click(kind);
    // A timer is refused without a length, while an alarm can be set from its defaults.
    if (kind === "Timer") await page.click("25 min");
    const form = page.root.querySelector("form")!;
    // The host hasn't answered in between.
    act(() => form.requestSubmit());
    // Sent before the first submit has been answered, so the form can't rely on the stored
    // document to notice the repeat.
    await page.settle(() => form.requestSubmit());
    expect(page.bridge.docs.size).toBe(1);
  },
);
