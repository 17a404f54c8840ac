/*
 * Presses the undo key on one screen after another and checks that it takes back what the user
 * would expect, and nothing that is hidden behind it. Small helpers do the clicking and typing,
 * and the message in the status area tells when an undo is finished. Titles and data are read
 * through the bridge, to see what really exists. The second test ticks many to-dos quickly, and
 * then takes all of them back. Both use the same application, and their steps build on each other.
 */
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { oneApplication } from "./one-application.ts";

declare const assistant: AssistantBridge;

const shared = oneApplication();

test("the undo key takes back what one sees, on every screen and whatever lies over it", async () => {
  const { app } = shared;
  const { page } = app;
  const { keyboard } = page;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const go = (name: string) =>
    page.locator("nav").getByRole("button", { name, exact: true }).first().click();
  const titles = async (type: string) =>
    (await page.evaluate((type) => assistant.docsList({ type }), type)).map((one) => one.title);
  const title = page.getByLabel("Title", { exact: true });
  const closed = () => page.getByRole("dialog").waitFor({ state: "detached" });
  // Nothing is clicked before typing, so the form has to put the cursor into the title when it
  // opens.
  const make = async (kind: string, name: string) => {
    await button(`+ New ${kind}`).click();
    await keyboard.type(name);
    await keyboard.press("Enter");
    await closed();
  };
  const undo = () => keyboard.press("Control+z");
  // Waiting for the message also keeps two presses apart, since the next one comes only after the
  // first was carried out.
  const says = (text: string) =>
    page.getByRole("status").getByText(text, { exact: true }).waitFor();

  for (const [screen, kind, type] of [
    ["To-dos", "to-do", "todo"],
    ["Calendar", "event", "event"],
  ] as const) {
    await go(screen);
    await make(kind, "Birthday");
    await make(kind, "Blood test");
    // In a form, undo takes back its last change, whether that is a choice or a letter, and nothing
    // behind it.
    await button(`+ New ${kind}`).click();
    // Nothing has been entered yet. If this press reached behind the form, it would take back
    // "Blood test", and the count after "Cancel" would be 1.
    await undo();
    await keyboard.type("Milk");
    if (type === "todo") await page.getByRole("radio", { name: "High" }).click();
    else await page.getByRole("switch", { name: "All day" }).click();
    // The choice is newer than the letters, so it goes first and "Milk" stays whole.
    await undo();
    expect(await title.inputValue()).toBe("Milk");
    // Both cases give a text, so that one check fits them: the state of the "Medium" radio, or
    // whether the start time is visible again, turned into "true" or "false".
    const isBack =
      type === "todo"
        ? page.getByRole("radio", { name: "Medium" }).getAttribute("aria-checked")
        : page.getByLabel("Start time").isVisible().then(String);
    expect(await isBack).toBe("true");
    if (type === "todo") {
      const day = page.getByLabel("Due date");
      await day.focus();
      // Two digits don't make a whole date, so the field counts as badly filled until undo empties
      // it.
      await keyboard.type("12");
      await undo();
      expect(await day.evaluate((date: HTMLInputElement) => date.validity.badInput)).toBe(false);
    }
    // With the choices gone, the next press reaches the title and takes back one letter.
    await undo();
    expect(await title.inputValue()).toBe("Mil");
    await button("Cancel").click();
    await closed();
    expect(await titles(type)).toHaveLength(2);
    if (type === "event") {
      // An open event without any edits also shields what is behind it. The "Delete" button shows
      // that it is open before the key is pressed.
      await page.locator(".span-bar", { hasText: "Birthday" }).click();
      await button("Delete").waitFor();
      await undo();
      await keyboard.press("Escape");
      expect(await titles(type)).toHaveLength(2);
    }
    // With no form open, the newest action is taken back, and "Birthday" was made before "Blood
    // test".
    await undo();
    await says("Taken back: Created “Blood test”");
    expect(await titles(type)).toEqual(["Birthday"]);
  }

  // Under a menu or a form that nobody has typed in yet nothing is taken back, and what was typed
  // elsewhere stays.
  await go("To-dos");
  const message = page.getByLabel("Message the assistant");
  await message.click();
  await keyboard.type("Hello");
  await page.getByRole("checkbox", { name: "Birthday" }).click();
  await page.getByTitle("Family", { exact: true }).click();
  await page.getByRole("dialog", { name: "Workspaces" }).waitFor();
  // The menu lies over the completed to-do, so this press does nothing. After Escape the same key
  // takes the completion back, and not the message typed before it.
  await undo();
  await keyboard.press("Escape");
  await undo();
  await says("Taken back: Completed “Birthday”");
  await page.locator("[data-flip]", { hasText: "Birthday" }).getByText("Birthday").click();
  await title.waitFor();
  await undo();
  await button("Cancel").click();
  await closed();
  expect(await message.inputValue()).toBe("Hello");

  await go("Lists");
  await button("+ New").first().click();
  // The first text becomes the name of the list and the other two its items.
  for (const text of ["Trip", "Tent", "Map"]) {
    await keyboard.type(text);
    await keyboard.press("Enter");
  }
  await page.getByRole("checkbox", { name: "Map" }).waitFor();
  await undo();
  await says("Taken back: Added “Map”");
  await keyboard.type("Stove");
  const stove = page.getByLabel("Add item");
  // The letters of "Stove" are taken back until the field is empty. The loop must stop there,
  // because one more press would remove "Tent". That item is looked for in each round, to see that
  // it is still there.
  while (await stove.inputValue()) {
    await page.getByRole("checkbox", { name: "Tent" }).waitFor();
    await undo();
  }
  // While the key is held down, nothing more follows.
  await keyboard.down("Control");
  // Without a release in between, the second and third press count as repeats. Only the first may
  // act, which removes "Tent"; another would go on to the list itself.
  for (let time = 0; time < 3; time++) await keyboard.down("z");
  await keyboard.up("z");
  await keyboard.up("Control");
  await says("Taken back: Added “Tent”");
  expect(await titles("list")).toEqual(["Trip"]);

  await go("Alarm / Timer");
  await page.getByRole("radio", { name: "Alarm", exact: true }).click();
  await page.getByLabel("Hour").click();
  await keyboard.type("18");
  // An hour on the 24-hour clock is accepted and shown on the 12-hour one: 18 becomes 6 PM and is
  // stored as 18.
  await expect.poll(() => page.getByLabel("Hour").inputValue()).toBe("6");
  await keyboard.press("Enter");
  await button("Delete").click();
  await says("Deleted “Wake up”");
  await undo();
  await says("Taken back: Deleted “Wake up”");
  const [alarm] = await page.evaluate(() => assistant.docsList({ type: "alarm" }));
  expect(alarm!.data).toMatchObject({ hour: 18, status: "enabled" });
  // While it is edited, only the edit is taken back.
  await page.getByRole("button", { name: "Wake up" }).first().click();
  await button("Edit").click();
  await page.getByRole("radio", { name: "AM" }).click();
  await undo();
  // The first press has put PM back. This one finds nothing more in the edit, and must not go on
  // to the alarm behind it.
  await undo();
  expect(await page.getByRole("radio", { name: "PM" }).getAttribute("aria-checked")).toBe("true");
  expect(await titles("alarm")).toEqual(["Wake up"]);
  // What is deleted meanwhile comes back, and then the edit goes on.
  const nap = page.getByRole("button", { name: "Nap" }).first();
  await page.evaluate(() =>
    assistant.docsCreate({
      type: "alarm",
      title: "Nap",
      data: { hour: 14, minute: 0, second: 0, days: [], status: "disabled" },
    }),
  );
  // The edit is older than the deletion that follows. So the first undo brings "Nap" back, and
  // only the second one turns AM into PM again.
  await page.getByRole("radio", { name: "AM" }).click();
  await nap.click();
  await button("Delete").click();
  await nap.waitFor({ state: "detached" });
  await undo();
  await says("Taken back: Deleted “Nap”");
  await undo();
  expect(await page.getByRole("radio", { name: "PM" }).getAttribute("aria-checked")).toBe("true");

  // In a new timer, a choice and typing are taken back in turn, and nothing in the list.
  await page.getByRole("radio", { name: "Timer", exact: true }).click();
  await page.getByLabel("Label (optional)").fill("Eggs");
  await button("5 min").click();
  await button("10 min").click();
  // There are three changes: the label, 5 minutes and 10 minutes. One undo leads back to 5
  // minutes, and two more take back that choice and then the label.
  await undo();
  await page.getByText("Duration 0:05:00").waitFor();
  await undo();
  await undo();
  expect(await page.getByLabel("Label (optional)").inputValue()).toBe("Timer");
  expect(await titles("alarm")).toHaveLength(2);

  // Home doesn't show the alarm, so it isn't deleted there by a single press.
  await go("Home");
  // The key only names the last action here and leaves the alarm alone, so both alarms must still
  // exist.
  await undo();
  await says("Set “Wake up”");
  expect(await titles("alarm")).toHaveLength(2);

  await go("Notes");
  await button("+ New note").click();
  const text = page.locator(".note-body [contenteditable=true]").first();
  await text.click();
  await keyboard.type("Dear diary");
  await page.getByTitle("New folder").click();
  // The note was typed into just before, but the new folder's name is what is being edited now, so
  // the note must keep its text.
  await undo();
  expect(await text.textContent()).toBe("Dear diary");
  await keyboard.type("Attic");
  await keyboard.press("Enter");
  await page.getByRole("treeitem", { name: "Attic" }).waitFor();
  await undo();
  expect(await text.textContent()).toBe("Dear diary");
});

test("to-dos ticked in one go are the ones that were meant, and all can be taken back", async () => {
  const { app } = shared;
  const { page } = app;
  await page.evaluate(async () => {
    // The padded numbers make the order of the titles the same as the order of the to-dos.
    for (let number = 0; number < 12; number++) {
      const title = `To-do ${String(number).padStart(2, "0")}`;
      await assistant.docsCreate({ type: "todo", title, data: { status: "open", order: number } });
    }
  });
  const done = () =>
    page.evaluate(async () =>
      (await assistant.docsList({ type: "todo" }))
        .filter((todo) => todo.data.status === "done")
        .map((todo) => todo.title)
        .sort(),
    );
  for (const [screen, row, title] of [
    ["Home", ".todo-row", ".home-row-title"],
    ["To-dos", ".todo-line", ".todo-title"],
  ] as const) {
    await page.locator("nav").getByRole("button", { name: screen, exact: true }).click();
    const rows = page.locator(row);
    await expect.poll(() => rows.count()).toBeGreaterThan(5);
    const meant: string[] = [];
    // A screen may show fewer than ten rows, but the check above makes sure of at least six.
    const count = Math.min(10, await rows.count());
    for (let at = 0; at < count; at++) {
      // The place is measured and the title read before the pause, and the click then goes to that
      // place and not to the element. If the rows moved during the pause, as after an earlier
      // tick, another to-do would be completed and the titles wouldn't match.
      const box = await rows.nth(at).getByRole("checkbox").boundingBox();
      meant.push((await rows.nth(at).locator(title).textContent())!);
      await page.waitForTimeout(250);
      await page.mouse.click(box!.x + 9, box!.y + 9);
    }
    await expect.poll(done).toEqual(meant.toSorted());
    // Each press takes back one completion, the newest first, so the last message names the first
    // to-do that was ticked. The next screen then starts with none done.
    for (let at = 0; at < count; at++) await page.keyboard.press("Control+z");
    await expect.poll(done).toEqual([]);
    await page.getByText(`Taken back: Completed “${meant[0]}”`).waitFor();
  }
});
