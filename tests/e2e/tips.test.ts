/*
 * Goes through the tips that a new user sees after signing in, ten in an iframe, and then reloads
 * to see that they stay away. The page's clock is replaced before the sign-in, so the clips run
 * only when the test moves time on. Errors in the console are collected throughout and must be
 * none at the end.
 */
import type { Frame } from "playwright-core";
import { expect, test } from "vitest";
import { oneApplication } from "./one-application.ts";

const shared = oneApplication();

test("a newcomer is shown every tip to its end, and not again after the last button", async () => {
  const { app } = shared;
  const { page } = app;
  await shared.makeNew();
  await page.evaluate(() => localStorage.clear());
  const failures: string[] = [];
  page.on("console", (message) => {
    if (message.type() === "error") failures.push(message.text());
  });
  await page.clock.install();
  await app.signIn();
  const tips = (await page
    .waitForSelector("iframe")
    .then((frame) => frame.contentFrame())) as Frame;

  const count = 10;
  for (let i = 1; i <= count; i++) {
    await expect.poll(() => tips.textContent(".counter")).toBe(`${i} of ${count}`);
    const lastStep = tips
      .locator(".slide")
      .nth(i - 1)
      .locator(".steps li")
      .last();
    // Each try moves the clock on by one second, until the last step of this tip is the current
    // one.
    await expect
      .poll(async () => {
        await page.clock.runFor(1000);
        return lastStep.getAttribute("class");
      })
      .toBe("now");
    // Continues to the end of the clip, where an error would become visible.
    await page.clock.runFor(9000);
    if (i === 3) await app.screenshot("tips");
    await tips.locator(".next").click();
  }
  await page.waitForSelector("iframe", { state: "detached" });
  expect(failures).toEqual([]);

  await page.reload();
  await page.getByText("Recent notes").waitFor();
  expect(await page.locator("iframe").count()).toBe(0);
});
