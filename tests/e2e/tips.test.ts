import type { Frame } from "playwright-core";
import { expect, test } from "vitest";
import { openApplication } from "./application.ts";

test("every tip plays to its end without a failure, and closing the tour says so once", async () => {
  await using app = await openApplication();
  const { page } = app;
  const failures: string[] = [];
  page.on("console", (message) => {
    if (message.type() === "error") failures.push(message.text());
  });
  await page.clock.install();
  await page.evaluate(() => {
    const frame = document.createElement("iframe");
    frame.style.cssText = "position:fixed;inset:0;width:100%;height:100%;z-index:99";
    frame.setAttribute("sandbox", "allow-scripts");
    frame.src = "./tour.html?first=1&dark=0";
    const heard: unknown[] = [];
    Object.assign(window, { heard });
    addEventListener("message", (event) => heard.push(event.data));
    document.body.append(frame);
  });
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
  expect(await page.evaluate("heard")).toEqual([{ type: "velmora-tour-done" }]);
  expect(failures).toEqual([]);
});
