// Checklists under quick hands, while others write in them too.

import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import type { ListItem } from "../../shared/lists.ts";
import { openApplication, startServer } from "./application.ts";

declare const assistant: AssistantBridge;

test("keep a list: add, tick, edit, move and undo, beside another writer", async () => {
  await using server = await startServer();
  await using app = await openApplication({ environment: server.settings });
  await app.signIn();
  const { page } = app;
  page.setDefaultTimeout(30_000);
  const stored = async (title: string) => {
    const [list] = await page.evaluate(
      (title) => assistant.docsList({ type: "list", title }),
      title,
    );
    const items = (list?.data["items"] ?? []) as ListItem[];
    return items.map(({ text, done }) => (done ? `x ${text}` : text));
  };
  const addElsewhere = (text: string) =>
    page.evaluate(async (text) => {
      const [list] = await assistant.docsList({ type: "list", title: "Trip" });
      const items = [...(list!.data["items"] as ListItem[]), { text, done: false }];
      await assistant.docsUpdate(list!.id, { data: { ...list!.data, items } });
    }, text);

  await page.getByRole("button", { name: "Lists", exact: true }).click();
  await page.getByRole("button", { name: "+ New" }).first().click();
  await page.keyboard.type("Trip\n");
  await page.getByRole("heading", { name: "Trip" }).waitFor();
  await page.getByLabel("Add item").click();
  for (const item of ["tent", "stove", "map", "rope", "lamp"])
    await page.keyboard.type(`${item}\n`);
  await page.keyboard.type("food");
  await page.keyboard.press("Shift+Enter");
  await page.keyboard.type("for two days\n");
  const food = "food\nfor two days";
  await expect.poll(() => stored("Trip")).toEqual(["tent", "stove", "map", "rope", "lamp", food]);

  // As quickly as a page can: no tick may be lost.
  await page.evaluate(() => {
    for (const box of document.querySelectorAll<HTMLElement>(".list-item [role=checkbox]")) {
      if (box.ariaLabel !== "map") box.click();
    }
  });
  await expect
    .poll(() => stored("Trip"))
    .toEqual(["x tent", "x stove", "map", "x rope", "x lamp", `x ${food}`]);

  await addElsewhere("soap");
  await page.getByRole("checkbox", { name: "soap" }).waitFor();
  await page.locator("h1").click();
  for (let step = 0; step < 3; step++) await page.keyboard.press("Control+z");
  await expect
    .poll(() => stored("Trip"))
    .toEqual(["x tent", "x stove", "map", "rope", "lamp", food, "soap"]);

  await page.getByRole("button", { name: "food for two" }).click();
  await page.keyboard.type(" and wine\n");
  await page.locator('[data-flip="map"]').hover();
  await page.locator('[data-flip="map"] .grip').dragTo(page.locator('[data-flip="tent"]'));
  await expect
    .poll(() => stored("Trip"))
    .toEqual(["map", "x tent", "x stove", "rope", "lamp", `${food} and wine`, "soap"]);

  await page.getByRole("button", { name: "List options" }).click();
  await page.getByRole("menuitem", { name: "Clear checked (2)" }).click();
  await expect.poll(() => stored("Trip")).toHaveLength(5);
  await page.getByRole("button", { name: "List options" }).click();
  await page.getByRole("menuitem", { name: "Delete list" }).click();
  await page.getByText("No lists yet — create one").waitFor();
  await page.keyboard.press("Control+z");
  await page.keyboard.press("Control+z");
  await expect
    .poll(() => stored("Trip"))
    .toEqual(["map", "x tent", "x stove", "rope", "lamp", `${food} and wine`, "soap"]);
});
