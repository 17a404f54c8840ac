/*
 * Covers the labels, the ordering of rings and the bar that shows them. The plain functions are
 * called directly; the bar is mounted on a fake bridge, and its text, its buttons and the calls to
 * the host are checked.
 */
import { expect, test } from "vitest";
import type { DocumentData } from "../../shared/documents.ts";
import { aDocument, createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { held, mountPage } from "../../tests/stand-ins/page.tsx";
import { clockLabel, durationLabel } from "../lib/time-labels.ts";
import { ringingNow } from "./ringing.ts";
import { RingingBar } from "./RingingBar.tsx";

/**
 * A ringing timer of five minutes that ended at 15:07. Fields in `data` replace these defaults,
 * also with `undefined`.
 */
function timer(id: string, data: DocumentData = {}) {
  const ringing = { status: "ringing", durationMs: 300_000, startedAt: "2026-03-02T15:00:00" };
  return aDocument({
    type: "timer",
    id,
    title: id,
    data: { ...ringing, completedAt: "2026-03-02T15:07:00", ...data },
  });
}

test("lengths and times of day", () => {
  // 59.6 seconds round up to a full minute, seconds are dropped once there are hours, and `NaN`
  // counts as zero.
  const lengths = [90_000, 3_600_000, 3_661_000, 59_600, 0, Number.NaN].map(durationLabel);
  expect(lengths).toEqual(["1 min 30 s", "1 h", "1 h 1 min", "1 min", "0 s", "0 s"]);
  expect([clockLabel(0, 5), clockLabel(12, 0), clockLabel(23, 59)]).toEqual([
    "12:05 AM",
    "12:00 PM",
    "11:59 PM",
  ]);
});

test("a timer whose sound has ended says when", () => {
  const details = ringingNow([
    timer("a", { quiet: true }),
    timer("b", { quiet: true, completedAt: undefined }),
  ]);
  // "b" comes first: without a time of ending its `rangAt` is 0, and the detail leaves the end
  // out. The day is named for "a" because it did not end today.
  expect(details.map((ring) => ring.detail)).toEqual([
    "Timer · 5 min",
    "Timer · 5 min · ended Mon, Mar 2, 3:07 PM",
  ]);
});

test("the oldest ring is named; dismissing hides it at once, and a refusal brings it back", async () => {
  const alarm = aDocument({
    type: "alarm",
    id: "Wake up",
    title: "Wake up",
    data: {
      status: "ringing",
      hour: 7,
      minute: 0,
      second: 0,
      days: [],
      nextFireAt: "2026-03-02T07:00:00",
    },
  });
  // Rings for somebody else only, so it must not be counted: the bar speaks of three rings, not
  // four.
  const others = timer("For Ada", { ringFor: ["ada"] });
  const bridge = createFakeBridge([
    timer("Tea"),
    timer("Bread", { completedAt: "2026-03-02T15:08:00" }),
    alarm,
    others,
  ]);
  const page = await mountPage(<RingingBar />, bridge);
  expect(page.text()).toContain("Wake up is ringing.Alarm · 7:00 AM · 2 more ringing");
  page.button("Dismiss all 3");

  // The host's answer is held back, so "Tea" can move up only if the alarm is hidden before the
  // answer.
  const answer = held<never>();
  bridge.answer({ docsUpdate: () => answer.promise });
  await page.click("Dismiss");
  expect(page.text()).toContain("Tea is ringing");
  expect(bridge.calls.at(-1)).toMatchObject({
    key: "docsChange",
    args: ["Wake up", {}, { data: { status: "disabled" } }],
  });
  // The refusal must bring the alarm back to the front and show the reason.
  await page.settle(() => answer.reject(new Error("The workspace is closed")));
  expect(page.text()).toContain("Wake up is ringing");
  expect(page.text()).toContain("The workspace is closed");
});

test("silenced from the keyboard, it gives the focus back to where somebody was writing", async () => {
  const bridge = createFakeBridge([]);
  const page = await mountPage(
    <>
      <input />
      <RingingBar />
    </>,
    bridge,
  );
  const field = document.querySelector("input")!;
  field.focus();
  const { type, title, data } = timer("Tea");
  // The timer is created while the field has the focus, so the bar appears in the middle of
  // writing.
  await page.settle(() => bridge.api.docsCreate({ type, title, data }));
  // The focused button disappears along with the ring, so the focus has to be handed back to the
  // field.
  page.button("Dismiss").focus();
  await page.click("Dismiss");
  expect(document.activeElement).toBe(field);
});

test("an alarm with a forged time is named and can be dismissed", async () => {
  // `toString` is a number here, so turning this hour into text throws a TypeError. The bar still
  // has to draw the alarm and let it be dismissed.
  const data = { status: "ringing", hour: { toString: 1 }, minute: 5, second: 0, days: [] };
  const bridge = createFakeBridge([aDocument({ type: "alarm", id: "Bad", data })]);
  const page = await mountPage(<RingingBar />, bridge);
  await page.click("Dismiss");
  expect(bridge.docs.get("Bad")!.data.status).toBe("disabled");
});
