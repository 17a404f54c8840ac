/*
 * Creates a daily event in the form, then changes one day, deletes another and deletes the whole
 * series, and undoes the two deletions. The number of bars shows what the month view draws, and
 * `docsList` shows what is stored. The steps build on each other: each expected count and each
 * bar's position depends on the deeds before it.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { oneApplication } from "./one-application.ts";

declare const assistant: AssistantBridge;

const shared = oneApplication();

const events = (page: Page) => page.evaluate(() => assistant.docsList({ type: "event" }));

test("a repeating event is changed once, deleted once and as a whole, and all of it comes back", async () => {
  const { app } = shared;
  const { page } = app;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await button("Calendar").first().click();

  await button("+ New event").click();
  const form = page.getByRole("dialog", { name: /event/i });
  await form.getByLabel("Title").fill("Standup");
  await form.getByLabel("Start date").fill("2027-03-01");
  await form.getByLabel("Start time").focus();
  // While this is typed, the time is 1 o'clock for a moment.
  await page.keyboard.type("1130AM");
  // The end stays one hour after the start, 11:30 to 12:30, although the start passed through
  // another time while it was typed.
  expect(await form.getByLabel("End time").inputValue()).toBe("12:30");
  await form.getByLabel("Repeat").selectOption("daily");
  await form.getByLabel("Ends").selectOption("on");
  await form.getByLabel("Last day").focus();
  // After the first key the date isn't complete.
  await page.keyboard.type("04152027");
  expect(await form.getByLabel("Last day").inputValue()).toBe("2027-04-15");
  await form.getByLabel("Ends").selectOption("never");
  // An interval of zero is refused and the form stays open, so the same form can be corrected and
  // sent again.
  await form.getByLabel("Every").fill("0");
  await form.getByRole("button", { name: "Create" }).click();
  await form.getByText("must be a whole number").waitFor();
  await form.getByLabel("Every").fill("1");
  await form.getByRole("button", { name: "Create" }).click();
  await form.waitFor({ state: "detached" });

  // Goes to the month in which the event begins.
  while (!(await page.getByRole("heading", { name: "March 2027" }).isVisible())) {
    await button("Next").click();
  }
  const bars = page.locator(".span-bar");
  // The series begins on March 1 and has no end, which makes one bar for each of the 31 days.
  await expect.poll(() => bars.count()).toBe(31);

  // If the window becomes smaller, what was opened at the right edge moves with it.
  await page.setViewportSize({ width: 1280, height: 800 });
  await bars.nth(5).click();
  await page.setViewportSize({ width: 640, height: 400 });
  const opened = page.getByRole("dialog", { name: "Standup" });
  await expect
    .poll(async () => {
      const { x, y, width, height } = (await opened.boundingBox())!;
      return x + width <= 640 && y + height <= 400;
    })
    .toBe(true);
  await page.keyboard.press("Escape");
  await page.setViewportSize({ width: 1280, height: 800 });

  await bars.nth(2).click();
  await button("Edit").click();
  await button("This event").click();
  await form.getByLabel("Title").fill("Standup, outside");
  await form.getByRole("button", { name: "Save" }).click();
  await page.getByTitle("Standup, outside").waitFor();
  // The changed day takes the place of the one it was made from, so the count stays at 31.
  await expect.poll(() => bars.count()).toBe(31);
  await bars.nth(4).click();
  await button("Delete").click();
  await button("This event").click();
  await expect.poll(() => bars.count()).toBe(30);
  const before = await events(page);
  // Skipped days are counted from zero from the start of the series: bar 2 was edited and bar 4
  // deleted.
  expect(before.find(({ title }) => title === "Standup")!.data.recurSkip).toEqual([2, 4]);

  await bars.nth(0).click();
  await button("Delete").click();
  await button("All events").click();
  // Deleting all events also takes the renamed day, otherwise one bar would be left.
  await expect.poll(() => bars.count()).toBe(0);
  await page.keyboard.press("ControlOrMeta+z");
  await expect.poll(() => bars.count()).toBe(30);
  // Equal ids show that the undo brought back the same documents and not new copies.
  expect((await events(page)).map(({ id }) => id).sort()).toEqual(
    before.map(({ id }) => id).sort(),
  );
  // The second undo takes back the deletion of the single day, so 30 bars become 31.
  await page.keyboard.press("ControlOrMeta+z");
  await expect.poll(() => bars.count()).toBe(31);
  await app.screenshot("calendar");
});
