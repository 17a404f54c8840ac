/*
 * Leaves forms half filled in various ways, by reload, by change of screen and by restart, and
 * checks what becomes of them. Edits to an existing to-do are saved, while something new stays a
 * draft that is offered again and becomes a document only when the user creates it. The second
 * test holds back the code of a screen, to see that letters typed before its form appears aren't
 * lost.
 */
import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import { oneApplication } from "./one-application.ts";

declare const assistant: AssistantBridge;

const shared = oneApplication();

test("what is half written survives the window, and nothing is made of it unasked", async () => {
  // The restart replaces the page. The helpers read this variable when they are called, so they
  // work with the new page too.
  let { page } = shared.app;
  const go = (name: string) =>
    page.locator("nav").getByRole("button", { name, exact: true }).first().click();
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const title = () => page.getByLabel("Title", { exact: true });
  const titlesOf = (type: string) =>
    page.evaluate(
      async (wanted) => (await assistant.docsList({ type: wanted })).map((doc) => doc.title),
      type,
    );
  const id = await page.evaluate(
    async () =>
      (await assistant.docsCreate({ type: "todo", title: "Call Ann", data: { status: "open" } }))
        .id,
  );

  // Changes to something that exists are saved, together with a change from elsewhere.
  await go("To-dos");
  await button("Call Ann").click();
  await title().fill("Call Ann and Ben");
  await page.getByRole("radio", { name: "High" }).click();
  // "Save" was never pressed, so the reload alone must not lose the new title and priority.
  await page.reload();
  const edited = () =>
    page.evaluate(async (id) => (await assistant.docsList({ ids: [id] }))[0], id);
  await expect.poll(edited).toMatchObject({
    title: "Call Ann and Ben",
    data: { status: "open", priority: "high" },
  });

  // This also works if the form disappears because another screen is opened.
  await go("To-dos");
  await button("Call Ann and Ben").click();
  await title().fill("Call Ben");
  // The event goes straight to the button, without a check that the open form leaves it within
  // reach of a click.
  await button("Home").dispatchEvent("click");
  await expect.poll(edited).toMatchObject({ title: "Call Ben" });

  // If the user cancels, the draft is deleted on purpose.
  await go("To-dos");
  await button("Call Ben").click();
  await title().fill("Call nobody");
  await button("Cancel").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });

  await button("+ New to-do").click();
  await title().fill("Renew pass");
  await page.getByRole("textbox", { name: "Notes" }).fill("Two photos");
  await page.reload();
  await go("Calendar");
  // The day is chosen in the month and not in the form.
  await button("Next").click();
  // This is the fifth day of the next month, so it can't be today. If the form offered today after
  // the restart, the comparison with the chosen day would fail.
  await page.locator(".month-day:not(.blank)").nth(4).click();
  await button("+ New event").click();
  const startDay = () => page.getByLabel("Start date").inputValue();
  const chosenDay = await startDay();
  await title().fill("Concert wi");
  await button("Home").dispatchEvent("click");
  await go("Alarm / Timer");
  await page.getByRole("radio", { name: "Alarm", exact: true }).click();
  await page.getByLabel("Alarm name").fill("Early tr");
  await page.getByRole("textbox", { name: "Message the assistant" }).fill("What about the");

  // At this point a to-do, an event, an alarm and a message are unfinished. After the restart the
  // message is back in its field, and the other three haven't become documents. The only to-do is
  // "Call Ben", so the cancelled title wasn't saved either.
  const app = await shared.restart();
  page = app.page;
  await expect
    .poll(() => page.getByRole("textbox", { name: "Message the assistant" }).inputValue())
    .toBe("What about the");
  expect(await titlesOf("todo")).toEqual(["Call Ben"]);
  expect(await titlesOf("event")).toEqual([]);
  expect(await titlesOf("alarm")).toEqual([]);

  await go("Alarm / Timer");
  await expect.poll(() => page.getByLabel("Alarm name").inputValue()).toBe("Early tr");
  await go("Calendar");
  await button("Continue new event").click();
  await expect.poll(() => title().inputValue()).toBe("Concert wi");
  await expect.poll(startDay).toBe(chosenDay);
  await button("Start over").click();
  await expect.poll(() => title().inputValue()).toBe("");
  await button("Cancel").click();
  // The button says "New" again instead of "Continue", so the draft is gone.
  await button("+ New event").waitFor();

  await go("To-dos");
  await app.screenshot("unfinished-offered");
  await button("Continue new to-do").click();
  await page.getByText("You began this earlier.").waitFor();
  await app.screenshot("unfinished-todo");
  await title().fill("Renew passport");
  // Even if the window closes before the answer comes, there is one to-do and no draft.
  await button("Create").click();
  await page.reload();
  await go("To-dos");
  await button("+ New to-do").waitFor();
  const made = await page.evaluate(() => assistant.docsList({ type: "todo" }));
  // The body was typed before the restart and the end of the title after it, so the draft was
  // continued and not begun anew. Sorting makes the order of the documents irrelevant.
  expect(made.map((todo) => [todo.title, todo.body]).sort()).toEqual([
    ["Call Ben", ""],
    ["Renew passport", "Two photos"],
  ]);
});

test("what is begun on Home has its first letters, however late its screen comes", async () => {
  const { app } = shared;
  const { page } = app;
  const title = page.getByLabel("Title", { exact: true });
  let code = Promise.withResolvers<void>();
  // The scripts of these three screens are held back until the test lets them through. The
  // variable is read at each request, so the promise of the current round counts.
  await page.route(/(Notes|Todos|Calendar)View.*\.js$/, async (route) => {
    await code.promise;
    // The page may have been reloaded in the meantime.
    await route.continue().catch(() => {});
  });

  for (const name of ["+ New note", "+ New to-do", "+ New event"]) {
    // The new promise must be there before the reload. The one from the round before is already
    // fulfilled and would let the script through at once.
    code = Promise.withResolvers();
    await page.reload();
    await page.getByRole("button", { name, exact: true }).click();
    await page.keyboard.type("Trip to");
    // The form isn't there yet, so the letters were typed before any title field could take them.
    expect(await title.count()).toBe(0);
    code.resolve();
    await expect.poll(() => title.inputValue()).toBe("Trip to");
    // Typing goes on without a click, so the cursor has to stand behind the letters that were
    // carried over.
    await page.keyboard.type(" Rome");
    await expect.poll(() => title.inputValue()).toBe("Trip to Rome");
  }
});
