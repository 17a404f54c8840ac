import { expect, onTestFinished, test, vi } from "vitest";
import { mountPage } from "../../../tests/stand-ins/page.tsx";
import { CalendarView } from "./CalendarView.tsx";

test("left open over midnight, the month and the agenda are those of the new day", async () => {
  vi.useFakeTimers({ toFake: ["Date", "setInterval"], now: new Date(2026, 11, 31, 23, 59, 50) });
  onTestFinished(() => void vi.useRealTimers());
  const page = await mountPage(<CalendarView />);
  await page.click("Agenda");
  expect(page.text()).toContain("December 31");
  await page.settle(() => vi.advanceTimersByTime(30_000));
  expect(page.text()).toContain("January 1");
  await page.click("Month");
  expect(page.text()).toContain("January 2027");
});
