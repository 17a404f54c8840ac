/*
 * Mounts the whole calendar and uses it as a person would: once while the clock passes New Year,
 * and once while typing times into the form for a new event.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { mountPage } from "../../../tests/stand-ins/page.tsx";
import { CalendarView } from "./CalendarView.tsx";

test("left open over midnight, the month and the agenda are those of the new day", async () => {
  // Month 11 is December, so this is ten seconds before the new year. Other timers stay real.
  vi.useFakeTimers({ toFake: ["Date", "setInterval"], now: new Date(2026, 11, 31, 23, 59, 50) });
  onTestFinished(() => void vi.useRealTimers());
  const page = await mountPage(<CalendarView />);
  await page.click("Agenda");
  expect(page.text()).toContain("December 31");
  // Thirty seconds lead to 00:00:20 on January 1.
  await page.settle(() => vi.advanceTimersByTime(30_000));
  expect(page.text()).toContain("January 1");
  await page.click("Month");
  expect(page.text()).toContain("January 2027");
});

test("an event keeps its length when its start is emptied, left, and typed anew", async () => {
  const { type, settle } = await mountPage(<CalendarView startsNew />);
  const [start, end] = ['[aria-label="Start time"]', '[aria-label="End time"]'];
  const field = (selector: string) => document.querySelector<HTMLInputElement>(selector)!;
  await settle(() => field(start).focus());
  await type(start, "");
  await settle(() => field(end).focus());
  await settle(() => field(start).focus());
  await type(start, "14:00");
  // The hour between start and end has survived the empty field.
  expect(field(end).value).toBe("15:00");
});
