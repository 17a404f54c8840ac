import type { Frame } from "playwright-core";
import { expect, test } from "vitest";
import { openApplication, startServer } from "./application.ts";

test("every tip plays to its end without a failure, and the last button ends the tour", async () => {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  const { page } = app;
  const failures: string[] = [];
  page.on("console", (message) => {
    if (message.type() === "error") failures.push(message.text());
  });
  await page.clock.install();
  await page.getByRole("button", { name: "Settings", exact: true }).click();
  await page.getByRole("button", { name: "About" }).click();
  await page.getByRole("button", { name: "Show tips" }).click();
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
    await expect
      .poll(async () => {
        await page.clock.runFor(1000);
        return lastStep.getAttribute("class");
      })
      .toBe("now");
    // On to the end of the clip, where a failure would show.
    await page.clock.runFor(9000);
    if (i === 3) await app.screenshot("tips");
    await tips.locator(".next").click();
  }
  await page.waitForSelector("iframe", { state: "detached" });
  expect(failures).toEqual([]);
});
