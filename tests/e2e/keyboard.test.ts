/*
 * Works through the screens with key presses and asks the page after each step which element has
 * the focus. The answers are mostly polled, because the focus may move only after the screen has
 * been drawn again. The steps of the first test build on each other: its later part deletes a
 * to-do that its beginning made, and relies on the focus being where the step before left it. The
 * other two tests check single cases, quick typing into the alarm's fields and the last overdue
 * to-do.
 */
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { localDateKey } from "../../shared/time.ts";
import { pressTabUntil } from "./application.ts";
import { oneApplication } from "./one-application.ts";

declare const assistant: AssistantBridge;

const shared = oneApplication();

test("to-dos and events are made, done and undone without a pointer, and the focus never gets lost", async () => {
  const { app } = shared;
  const { page } = app;
  // Chains the presses, so that a key is sent only after the one before it has been handled.
  // `press("Control+z", "Control+z")` undoes two steps in order.
  const press = (...keys: string[]) =>
    keys.reduce((before, key) => before.then(() => page.keyboard.press(key)), Promise.resolve());
  const focused = () =>
    page.evaluate(() => {
      const element = document.activeElement;
      // A label wins over the text, so a checkbox answers "One: mark done" and a plain button its
      // caption, such as "+ New to-do".
      return element?.getAttribute("aria-label") ?? element?.textContent;
    });
  const tabTo = (name: string) => pressTabUntil(page, async () => (await focused()) === name);
  // Expects the focus on the button that opens the form. It can be called several times in a row
  // only because the focus returns to that button when the dialog closes. The title is awaited
  // before typing, or the first letters would go elsewhere.
  const make = async (title: string) => {
    await press("Enter");
    await page.getByLabel("Title").waitFor();
    await page.keyboard.type(title);
    await press("Enter");
    await page.getByRole("dialog").waitFor({ state: "detached" });
  };

  await tabTo("To-dos");
  await press("Enter");
  // Home has a button of the same name.
  await page.getByText("Recent notes").waitFor({ state: "detached" });
  await tabTo("+ New to-do");
  // A quick Enter would press whatever has the focus in between.
  const strayed = await page.evaluateHandle(() => {
    // The array lives in the page, and the handle refers to it, so `jsonValue` later reads what
    // the listener has added in the meantime.
    const strayed: string[] = [];
    const note = ({ target }: Event) => strayed.push((target as Element).textContent);
    // `focusin` bubbles, unlike `focus`, so one listener on the navigation notices the focus on
    // any button in it.
    document.querySelector("nav")!.addEventListener("focusin", note);
    return strayed;
  });
  for (const title of ["One", "Two", "Three"]) await make(title);
  expect(await strayed.jsonValue()).toEqual([]);
  await expect.poll(focused).toBe("+ New to-do");
  await tabTo("One: mark done");
  await press("Space");
  // The row that had the focus moves away once it is done, and the next one takes over. Deleting
  // "Two" below leads on to "Three" in the same way.
  await expect.poll(focused).toBe("Two: mark done");
  await tabTo("Delete “Two”");
  await press("Enter");
  await expect.poll(focused).toBe("Delete “Three”");
  // The first undo brings back "Two", the second takes the tick off "One", whose label is awaited
  // next.
  await press("Control+z", "Control+z");
  await page.getByLabel("One: mark done").waitFor();

  await page.locator("nav").first().getByRole("button", { name: "Calendar" }).focus();
  await press("Enter");
  await tabTo("+ New event");
  await make("Tea");
  const bar = page.getByTitle("Tea");
  await bar.focus();
  await press("Enter");
  await expect.poll(focused).toBe("Edit");
  await press("Escape");
  // Closing the details gives the focus back to the bar, so the next Enter opens them again.
  await expect.poll(focused).toContain("Tea");
  await press("Enter");
  await page.getByRole("button", { name: "Edit" }).waitFor();
  // The details open with the focus on "Edit". One Tab leads to the button behind it, and Enter
  // there has to make the event disappear.
  await press("Tab", "Enter");
  await bar.waitFor({ state: "detached" });
  await press("Control+z");
  await bar.waitFor();

  // Whatever happens to the focused element, the focus stays on the same screen.
  const isLost = () => page.evaluate(() => !document.activeElement?.closest("main, [role=dialog]"));
  const open = (name: string) =>
    page.locator("nav").first().getByRole("button", { name, exact: true }).click();
  const main = page.getByRole("main").first();
  // In these deeds the focused element is removed, disabled or replaced by what the key does. They
  // finish with the focus inside the screen, and the loop below checks that it stayed there.
  const deeds: [screen: string, deed: () => Promise<void>][] = [
    [
      "Home",
      async () => {
        await main.getByRole("checkbox").first().focus();
        await press("Space");
      },
    ],
    [
      "To-dos",
      async () => {
        await main.getByText("Three").first().focus();
        await press("Enter");
        await page.getByRole("dialog").getByRole("button", { name: "Delete" }).focus();
        await press("Enter");
      },
    ],
    [
      "Account",
      async () => {
        await main.getByRole("button", { name: "Test desk", exact: true }).focus();
        await press("Enter");
        await page.keyboard.type(" at home");
        await press("Enter");
        await expect.poll(focused).toContain("Test desk");
        await main.getByRole("textbox").waitFor({ state: "detached" });
        // The button is disabled during the sync.
        await main.getByRole("button", { name: "Sync now" }).focus();
        await press("Enter");
      },
    ],
    [
      "Lists",
      async () => {
        await main.getByRole("button", { name: "+ New list" }).click();
        // A line break is typed as Enter: the first one names the list, the second adds "tent" to
        // it.
        await page.keyboard.type("Trip\ntent\n");
        await main.getByRole("button", { name: "List options" }).focus();
        await press("Enter");
        await page.getByRole("menuitem", { name: "Delete list" }).focus();
        await press("Enter");
      },
    ],
    [
      "Notes",
      async () => {
        await main.getByRole("button", { name: "+ New note" }).click();
        await main.getByRole("radio", { name: "Live" }).focus();
        // In a group of radio buttons an arrow key moves the choice and the focus together, from
        // "Live" to "Source".
        await press("ArrowRight");
        await expect.poll(focused).toBe("Source");
        await main.getByRole("button", { name: "Delete", exact: true }).focus();
        await press("Enter");
        await page.getByRole("dialog").getByRole("button", { name: "Delete" }).focus();
        await press("Enter");
      },
    ],
    [
      "Memory",
      async () => {
        await main.getByLabel("Memory *").focus();
        await page.keyboard.type("Mia likes tea");
        await main.getByRole("button", { name: "Create" }).focus();
        await press("Enter");
      },
    ],
    [
      "Alarm / Timer",
      async () => {
        await main.getByRole("button", { name: "5 min", exact: true }).click();
        await main.getByRole("button", { name: "Start timer" }).focus();
        await press("Enter");
      },
    ],
  ];
  // Unfolds the group in the navigation, so that the screens inside it can be opened.
  await open("Assistant");
  for (const [screen, deed] of deeds) {
    await open(screen);
    await deed();
    // Some rows are animated before they disappear.
    await page.waitForTimeout(1500);
    // Lost means outside `main` and any dialog, so the body and the navigation both count. The
    // click in `open` went to the navigation, so a deed that never took the focus into the screen
    // would fail too. The message tells which screen it was.
    await expect.poll(isLost, { message: screen }).toBe(false);
  }

  // Another workspace opens a new screen. The focus stays on the workspace that was chosen.
  const switcher = page.locator("nav").first().getByTitle("Work");
  await page.evaluate(() => assistant.workspaceCreate({ name: "Work" }));
  await switcher.focus();
  await press("Enter");
  await page.getByRole("button", { name: "Family", exact: true }).focus();
  await press("Enter");
  // The button is found by the title "Work", so it is gone from this locator once the other
  // workspace is shown. Only then does the focus say anything about the new screen.
  await switcher.waitFor({ state: "detached" });
  await expect.poll(focused).toContain("Family");
});

test("quick fingers set an alarm's time, and Tab leads on from its fields", async () => {
  const { app } = shared;
  const { page } = app;
  await page.getByRole("button", { name: "Alarm / Timer" }).click();
  await page.getByRole("radio", { name: "Alarm", exact: true }).click();
  const field = (name: string) => page.getByRole("textbox", { name, exact: true });
  await field("Hour").waitFor();

  // Everything happens before the next frame, as on a busy computer.
  await page.locator(".wheel input").evaluateAll(async (fields: HTMLInputElement[]) => {
    const [hour, minute] = fields;
    const frame = () => new Promise(requestAnimationFrame);
    // Selecting and inserting without a pause raises the same input events as typing, but leaves
    // the page no frame in between to react to the hour before the minutes begin.
    hour!.select();
    document.execCommand("insertText", false, "6");
    minute!.select();
    document.execCommand("insertText", false, "4");
    // Two frames give anything the page had put off the chance to run. If it moved the focus or
    // selected the minutes again, the "5" typed next would land elsewhere or replace the "4"
    // instead of making "45".
    await frame();
    await frame();
  });
  await page.keyboard.type("5");
  const values = async () => [await field("Hour").inputValue(), await field("Min").inputValue()];
  await expect.poll(values).toEqual(["6", "45"]);
  for (let presses = 0; presses < 3; presses++) await page.keyboard.press("Tab");
  const name = field("Alarm name");
  await expect.poll(() => name.evaluate((input) => input.matches(":focus"))).toBe(true);
});

test("after the last overdue to-do is marked done, the keyboard is not on another's Delete", async () => {
  const { app } = shared;
  const { page } = app;
  await page.evaluate(async (today) => {
    // Of these two only "Passport" is overdue. Marking it done empties that group, while "Plants"
    // is still there to receive the focus.
    for (const [title, due] of Object.entries({ Passport: "2020-01-01", Plants: today })) {
      await assistant.docsCreate({ type: "todo", title, data: { status: "open", due } });
    }
  }, localDateKey());
  await page.locator("nav").first().getByRole("button", { name: "To-dos" }).click();
  await page.getByRole("radio", { name: "Dashboard" }).click();
  const markDone = page.getByRole("button", { name: "Mark done" });
  await markDone.press("Enter");
  await markDone.waitFor({ state: "detached" });
  // The focus has to land on the control that marks "Plants" done. On its Delete button, another
  // Enter would remove it.
  await expect
    .poll(() => page.locator(":focus").getAttribute("aria-label"))
    .toBe("Plants: mark done");
});
