// Opens every screen with some content, with each theme by day and by night, and checks that it can
// be used with a keyboard and a screen reader.

import type { Frame, Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { localDateKey } from "../../shared/time.ts";
import { barriers } from "./barriers.ts";
import { oneApplication } from "./one-application.ts";

/**
 * This name exists only in the page. Callbacks given to `page.evaluate` are sent there and run
 * there, so they can use it, but they can't see variables of the test; those have to be passed as
 * arguments.
 */
declare const assistant: AssistantBridge;

const shared = oneApplication();

/**
 * A skin and a scheme for one run; `test.each` spreads the pair over the two parameters. Only
 * paper is looked at by day. `as const` keeps the literal types, which `appearanceSet` and the
 * search for the skin's position rely on.
 */
const DRESSES = [
  ["paper", "light"],
  ["paper", "dark"],
  ["velmora", "dark"],
  ["nocturne", "dark"],
] as const;

test("the first screen shuts nobody out", async () => {
  const { app } = shared;
  await shared.makeNew();
  expect(await barriers(app.page)).toEqual([]);
  await app.signIn();
});

test.each(DRESSES)("no screen shuts anybody out on %s, %s", async (skin, scheme) => {
  const { page } = shared.app;
  // Barriers are gathered and compared only at the end, so one run reports all of them instead of
  // stopping at the first screen. A set keeps one entry when the same barrier turns up twice under
  // the same name, as with "an event".
  const found = new Set<string>();
  const look = async (name: string, at: Page | Frame = page) => {
    for (const barrier of await barriers(at)) found.add(`${name}: ${barrier}`);
  };
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.locator("nav").first().getByRole("button", { name: "Notes", exact: true }).click();
  await page.getByRole("button", { name: "+ New note" }).waitFor();
  await look("no notes");
  // The date is worked out in the test and handed in, because the page can't reach the import.
  // `on("09")` then gives the day followed by `T09:00`.
  await page.evaluate(async (today) => {
    const on = (hour: string) => `${today}T${hour}:00`;
    await assistant.docsCreate({ type: "note", title: "Bread", body: "# Rye\n\n- flour" });
    for (const data of [
      { start: today, allDay: true },
      { start: on("09"), end: on("10"), recur: "daily" },
    ]) {
      await assistant.docsCreate({ type: "event", title: "Fair", data });
    }
    // One to-do long overdue, one due today, one without a date and one done, so that the screens
    // have to show all four states.
    for (const data of [
      { status: "open", priority: "high", due: "2020-01-01" },
      { status: "open", priority: "medium", due: today },
      { status: "open", priority: "low" },
      { status: "done", completedAt: new Date().toISOString() },
    ]) {
      await assistant.docsCreate({ type: "todo", title: "Milk", data, tags: ["home"] });
    }
  }, localDateKey());
  // Restricted to `main`, so that a button of the same name in the navigation isn't pressed
  // instead.
  const press = (name: string | RegExp) =>
    page.locator("main").getByRole("button", { name }).first().click();

  await page.evaluate((next) => assistant.appearanceSet(next), scheme);
  const nav = page.locator("nav").first();
  await nav.getByRole("button", { name: "Settings", exact: true }).click();
  await press("Appearance");
  // The skin is found by position: "velmora" is at index 1, so the second `.skin` is clicked. The
  // names here must stay in the order in which the page shows them.
  await page.locator(".skin").nth(["paper", "velmora", "nocturne"].indexOf(skin)).click();
  // The last tab stays open after the loop, and "Show tips" is then looked for on it, so "About"
  // has to remain at the end.
  for (const tab of ["Model", "Appearance", "Harness", "Calendar", "About"]) {
    await page.locator(".settings-tabs").getByRole("button", { name: tab }).click();
    await look(`settings, ${tab}`);
  }
  await press("Show tips");
  // The tips are a document of their own, which is why the frame is passed to `look`. Their steps
  // are awaited first, since the frame can be there before its content.
  const tips = await (await page.waitForSelector("iframe")).contentFrame();
  await tips!.locator(".steps").first().waitFor();
  await look(`tips`, tips!);
  await page.keyboard.press("Escape");
  await page.waitForSelector("iframe", { state: "detached" });

  const group = nav.getByRole("button", { name: "Assistant", exact: true });
  // Clicked only while it is folded, so that a group that is already open is left as it is.
  if ((await group.getAttribute("aria-expanded")) === "false") await group.click();

  // The names are read from the navigation, so a new panel is visited without a change here.
  // Buttons with `aria-expanded` are groups and are left out. `evaluateAll` doesn't wait, so the
  // group has to be unfolded before.
  const panels = await nav
    .locator("button[aria-label]:not([aria-expanded])")
    .evaluateAll((buttons) => buttons.map((button) => button.getAttribute("aria-label") ?? ""));
  for (const panel of panels) {
    await nav.getByRole("button", { name: panel, exact: true }).click();
    await page.locator("main .loading").waitFor({ state: "detached" });
    const modes = page.locator("main [aria-label=View] [role=radio]");
    // A panel without a choice of views counts 0, and `Math.max` still gives it one pass, in which
    // nothing is clicked. With three views there are three passes, named 0 to 2.
    for (let mode = 0; mode < Math.max(1, await modes.count()); mode++) {
      if (await modes.count()) await modes.nth(mode).click();
      await look(`${panel} ${mode}`);
    }
    // Whether there is an entry is judged in the view that the loop chose last. `count` answers at
    // once, so panels without one are passed over without a timeout.
    const entry = page.locator(".agenda-row").first();
    if (await entry.count()) {
      await entry.click();
      await look(`an event`);
      await page.keyboard.press("Escape");
    }
    const alarm = page.locator("main").getByRole("radio", { name: "Alarm", exact: true });
    if (await alarm.count()) {
      await alarm.click();
      await page.locator("main").getByRole("button", { name: "Weekdays" }).click();
      await look("an alarm on weekdays");
    }
    const add = page.locator("main").getByRole("button", { name: /^\+ New (to-do|event)$/ });
    if (await add.count()) {
      await add.click();
      await look(`${panel}, form`);
      await page.keyboard.press("Escape");
      // The next panel is opened by a click in the navigation, so the dialog has to be gone first.
      await page.getByRole("dialog").waitFor({ state: "detached" });
    }
  }
  expect([...found]).toEqual([]);
});

test("in forced colours events can be read on any skin, and the focus is told from the choice", async () => {
  const { page } = shared.app;
  await page.evaluate(
    (day) =>
      assistant.docsCreate({ type: "event", title: "Fair", data: { start: `${day}T09:00` } }),
    localDateKey(),
  );
  const nav = page.locator("nav").first();
  await nav.getByRole("button", { name: "Settings" }).click();
  await page.getByRole("button", { name: "Appearance" }).click();
  await page.locator(".skin").last().click();
  // Set after the skin was chosen. Forced colours replace the skin's own, and the light scheme
  // makes the system's text colour black, which is the value expected below.
  await page.emulateMedia({ forcedColors: "active", colorScheme: "light" });
  await nav.getByRole("button", { name: "Calendar" }).click();
  // The callback runs in the page, so the property's name goes along as its second argument.
  const styleOf = (at: Locator, name: "color" | "outline") =>
    at.evaluate((element, name) => getComputedStyle(element)[name], name);

  await expect.poll(() => styleOf(page.getByTitle("Fair"), "color")).toBe("rgb(0, 0, 0)");
  const month = page.getByRole("radio", { name: "Month" });
  // The outline of the radio button before the keyboard has reached it. It is the value that the
  // focused state has to differ from.
  const chosen = await styleOf(month, "outline");
  // `press` focuses the button first, and Shift+Tab leaves it again. The Tab that follows comes
  // back by keyboard, so the browser shows the focus as it does for somebody who uses no pointer.
  await month.press("Shift+Tab");
  await page.keyboard.press("Tab");
  await expect.poll(() => styleOf(month, "outline")).not.toBe(chosen);
});
