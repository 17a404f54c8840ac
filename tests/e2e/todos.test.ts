/*
 * Works through the to-do screen as a user would: creating, ordering by drag and key, completing a
 * repeating to-do, deleting, and dragging on the board. It is one long test, and each part starts
 * from what the part before it left. Actions go through the window, while the documents are read
 * through the bridge where the screen alone wouldn't prove the result. The results are polled,
 * because the screen and the documents follow an action with a delay.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { oneApplication } from "./one-application.ts";

declare const assistant: AssistantBridge;

const shared = oneApplication();

const todos = (page: Page) => page.evaluate(() => assistant.docsList({ type: "todo" }));

test("a repeating to-do is completed, taken back, and deleted once; to-dos are ordered by drag and key", async () => {
  const { app } = shared;
  const { page } = app;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const titles = () => page.locator(".todo-title").allTextContents();
  await button("To-dos").first().click();

  for (const title of ["One", "Two", "Three"]) {
    await button("+ New to-do").click();
    await page.getByLabel("Title").fill(title);
    await page.keyboard.press("Enter");
    await page.getByRole("dialog").waitFor({ state: "detached" });
  }
  await expect.poll(titles).toEqual(["One", "Two", "Three"]);
  // Without a year the date isn't complete, and the to-do would have no due date.
  await button("+ New to-do").click();
  await page.getByLabel("Title").fill("Four");
  await page.getByLabel("Due date").focus();
  await page.keyboard.type("0131");
  await button("Create").click();
  await page.getByText("only half typed").waitFor();
  await button("Cancel").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await page.getByLabel("Move “Three”").dragTo(page.locator(".todo-line", { hasText: "One" }));
  await expect.poll(titles).toEqual(["Three", "One", "Two"]);
  await page.getByLabel("Move “Three”").press("ArrowDown");
  await expect.poll(titles).toEqual(["One", "Three", "Two"]);
  await page.locator(".todos h2").first().click();
  // The first press takes back the arrow key, which gives Three, One, Two. The second takes back
  // the drag, which gives One, Two, Three.
  await page.keyboard.press("ControlOrMeta+z");
  await page.keyboard.press("ControlOrMeta+z");
  await expect.poll(titles).toEqual(["One", "Two", "Three"]);

  await button("Two").click();
  await page.getByRole("radio", { name: "Daily" }).click();
  await button("Save").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // Completed to-dos count as well. Starting from 3, completing "Two" twice gives 4 and then 5,
  // and taking both back gives 4 and then 3. Each number is awaited before the next action, so
  // that no step is mistaken for another.
  const before = (await todos(page)).length;
  await page.getByLabel("Two: mark done").click();
  // The next to-do is created, and disappears again when the action is taken back.
  await expect.poll(async () => (await todos(page)).length).toBe(before + 1);
  // Its row comes as soon as the pointer has left the list.
  await button("+ New to-do").hover();
  await page.getByLabel("Two: mark done").click();
  await expect.poll(async () => (await todos(page)).length).toBe(before + 2);
  await page.keyboard.press("ControlOrMeta+z");
  await expect.poll(async () => (await todos(page)).length).toBe(before + 1);
  await page.keyboard.press("ControlOrMeta+z");
  await expect.poll(async () => (await todos(page)).length).toBe(before);

  await page.getByLabel("Delete “Two”").click();
  // If something begins to ring while a question is open, it can be silenced, and the question
  // stays.
  await page.evaluate(() => {
    // The timer ends at the moment it starts, so it is due as soon as it is created.
    const now = new Date().toISOString();
    const data = { status: "running", durationMs: 1000, startedAt: now, endsAt: now };
    return assistant.docsCreate({ type: "timer", title: "Tea", data });
  });
  await button("Dismiss").click();
  // This button belongs to the question opened before the timer rang, so finding it shows that the
  // question is still there.
  await page.getByRole("button", { name: "Delete this to-do" }).click();
  // Only the one to-do is deleted and the series goes on: exactly one "Two" is left, and it is the
  // next in the series.
  await expect
    .poll(async () => (await todos(page)).filter(({ title }) => title === "Two"))
    .toMatchObject([{ data: { seriesIndex: 1 } }]);
  await app.screenshot("todos");

  // A card that is dropped outside the columns goes back to its place.
  await page.getByRole("radio", { name: "Board", exact: true }).click();
  await page.evaluate(() =>
    assistant.docsCreate({
      type: "todo",
      title: "Urgent",
      data: { status: "open", priority: "high" },
    }),
  );
  const high = page.getByRole("region", { name: "High" });
  await high.getByText("Urgent").waitFor();
  await page.getByLabel("Move “Urgent”").hover();
  // The drag is made from single mouse steps, because the pointer has to pass over another column
  // and then let go outside them all.
  await page.mouse.down();
  await high.hover({ position: { x: 60, y: 200 }, force: true });
  await page.getByRole("region", { name: "Low" }).waitFor();
  // Hovering is repeated until the card has left its column, which shows that the drag really
  // moved it. Without this, finding it there at the end would prove nothing.
  await expect
    .poll(async () => {
      await page.locator(".todo-card", { hasText: "One" }).hover({ force: true });
      return high.getByText("Urgent").count();
    })
    .toBe(0);
  await page.mouse.move(600, 5);
  await page.mouse.up();
  await page.mouse.move(610, 15);
  await high.getByText("Urgent").waitFor();
});
