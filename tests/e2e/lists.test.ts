// Uses checklists very quickly while others change them too.

import { expect, test } from "vitest";
import type { AssistantBridge } from "../../bridge/api.ts";
import type { ListItem } from "../../shared/lists.ts";
import { oneApplication } from "./one-application.ts";

declare const assistant: AssistantBridge;

const shared = oneApplication();

test("keep a list: add, tick, edit, move and undo, beside another writer", async () => {
  const { app } = shared;
  const { page } = app;
  // Reads what is stored, not what the screen shows. A ticked item gets an "x" in front, as in "x
  // tent", and a missing list counts as empty.
  const stored = async (title: string) => {
    const [list] = await page.evaluate(
      (title) => assistant.docsList({ type: "list", title }),
      title,
    );
    const items = (list?.data["items"] ?? []) as ListItem[];
    return items.map(({ text, done }) => (done ? `x ${text}` : text));
  };
  // Writes past the screen, as another computer would. `toSpliced` limits the position to the
  // length, so `Infinity` appends and 0 puts the item first. The whole array is replaced by a copy
  // read just before, so the page's own changes should be stored by then.
  const addElsewhere = (text: string, at = Infinity) =>
    page.evaluate(
      async ([text, at]) => {
        const [list] = await assistant.docsList({ type: "list", title: "Trip" });
        const items = (list!.data["items"] as ListItem[]).toSpliced(at, 0, { text, done: false });
        await assistant.docsUpdate(list!.id, { data: { ...list!.data, items } });
      },
      [text, at] as const,
    );

  await page.getByRole("button", { name: "Lists", exact: true }).click();
  await page.getByRole("button", { name: "+ New list" }).click();
  await page.keyboard.type("Trip\n");
  // The focus goes to the new list, so the items can be typed at once.
  for (const item of ["tent", "stove", "map", "rope", "lamp"])
    await page.keyboard.type(`${item}\n`);
  await page.keyboard.type("food");
  // Shift+Enter breaks the line within the item, while Enter finishes it. This makes one item of
  // two lines.
  await page.keyboard.press("Shift+Enter");
  await page.keyboard.type("for two days\n");
  const food = "food\nfor two days";
  await expect.poll(() => stored("Trip")).toEqual(["tent", "stove", "map", "rope", "lamp", food]);

  // As fast as a page can click. No tick may be lost.
  await page.evaluate(() => {
    // The clicks happen in one go, so later ones come before the earlier ones can have been
    // stored. "map" is left out to show that only clicked rows change.
    for (const box of document.querySelectorAll<HTMLElement>(".list-item [role=checkbox]")) {
      if (box.ariaLabel !== "map") box.click();
    }
  });
  await expect
    .poll(() => stored("Trip"))
    .toEqual(["x tent", "x stove", "map", "x rope", "x lamp", `x ${food}`]);

  await addElsewhere("soap");
  // The page has to know of the other writer's item before the undoing starts.
  await page.getByRole("checkbox", { name: "soap" }).waitFor();
  await page.getByRole("heading", { name: "Trip" }).click();
  // Takes back the last three ticks, those of "food", "lamp" and "rope". "soap" was added later by
  // somebody else and has to stay.
  for (let step = 0; step < 3; step++) await page.keyboard.press("Control+z");
  await expect
    .poll(() => stored("Trip"))
    .toEqual(["x tent", "x stove", "map", "rope", "lamp", food, "soap"]);

  // The name matches as a part of the item's text, in which the line break counts as a space. The
  // click opens the item, and the words are added at its end.
  await page.getByRole("button", { name: "food for two" }).click();
  await page.keyboard.type(" and wine\n");
  const row = (text: string) => page.locator(".list-item").filter({ hasText: text });
  await row("map").locator(".grip").hover();
  await page.mouse.down();
  // The dragged row may cover the one below it. `force` skips Playwright's check that the target
  // itself would receive the pointer.
  await row("stove").hover({ force: true });
  // An item that somebody else adds must not move another one under the pointer.
  await addElsewhere("cups", 0);
  await row("cups").waitFor();
  // Waits until the rows have moved to their new places.
  await page.evaluate(() => Promise.all(document.getAnimations().map(({ finished }) => finished)));
  // "map" was picked up below "stove" and is dropped on "tent", so it ends up between "cups" and
  // "tent".
  await row("tent").hover({ force: true });
  await page.mouse.up();
  await expect
    .poll(() => stored("Trip"))
    .toEqual(["cups", "map", "x tent", "x stove", "rope", "lamp", `${food} and wine`, "soap"]);

  await page.getByRole("button", { name: "List options" }).click();
  // The number in the name is checked as well: only "tent" and "stove" are still ticked, which
  // leaves six of the eight items.
  await page.getByRole("menuitem", { name: "Clear checked (2)" }).click();
  await expect.poll(() => stored("Trip")).toHaveLength(6);
  await page.getByRole("button", { name: "List options" }).click();
  await page.getByRole("menuitem", { name: "Delete list" }).click();
  await page.getByText("No lists yet.").waitFor();
  await page.getByText("Deleted “Trip”").waitFor();
  await page.keyboard.press("Control+z");
  // The list is back, and the field for the next item has the focus.
  await page.getByRole("heading", { name: "Trip" }).waitFor();
  // The first undo brought back the list as it was deleted, with six items. This one takes back
  // the clearing, so the two ticked items return to their old places.
  await page.keyboard.press("Control+z");
  await expect
    .poll(() => stored("Trip"))
    .toEqual(["cups", "map", "x tent", "x stove", "rope", "lamp", `${food} and wine`, "soap"]);
});

test("words typed into an item are kept, whatever becomes of the item and the screen", async () => {
  const { app } = shared;
  const { page } = app;
  const id = await page.evaluate(async () => {
    const items = ["milk", "bread", "eggs"].map((text) => ({ text, done: false }));
    return (await assistant.docsCreate({ type: "list", title: "Shop", data: { items } })).id;
  });
  // Looks the list up by its id, so the result doesn't depend on titles.
  const stored = () =>
    page.evaluate(async (id) => {
      const [list] = await assistant.docsList({ ids: [id] });
      return (list!.data["items"] as ListItem[]).map(({ text, done }) =>
        done ? `x ${text}` : text,
      );
    }, id);
  // Replaces all the items at once and unticks them. An item that isn't named is thereby deleted,
  // even while it is being edited in the page.
  const writeElsewhere = (...texts: string[]) =>
    page.evaluate(
      ({ id, texts }) =>
        assistant.docsUpdate(id, { data: { items: texts.map((text) => ({ text, done: false })) } }),
      { id, texts },
    );
  // Leaves the item open, as no Enter is typed. What happens to the unfinished words is up to the
  // step that follows.
  const edit = async (item: string, more: string) => {
    await page.getByRole("button", { name: item, exact: true }).click();
    await page.keyboard.type(more);
  };

  await page.getByRole("button", { name: "Lists", exact: true }).click();
  await edit("bread", " from the");
  // "bread" is deleted elsewhere while it is being edited. Once "jam" is visible, the page has
  // taken in the new list, and the typing goes on. The item must come back with both halves of its
  // text, still behind "milk".
  await writeElsewhere("milk", "rolls", "eggs", "jam");
  await page.getByText("jam").waitFor();
  await page.keyboard.type(" baker\n");
  await expect.poll(stored).toEqual(["milk", "bread from the baker", "rolls", "eggs", "jam"]);

  await edit("jam", " of");
  // This time the edited item was the last one, and its neighbour "rolls" disappears with it. It
  // has to come back at the end.
  await writeElsewhere("milk", "eggs");
  await page.getByText("rolls").waitFor({ state: "detached" });
  await page.keyboard.type(" plums\n");
  await expect.poll(stored).toEqual(["milk", "eggs", "jam of plums"]);

  await edit("eggs", " for two");
  // The click that ends editing also ticks the row.
  await page.getByRole("checkbox", { name: "eggs" }).click();
  // One click has two effects, and neither may overwrite the other: the new words are kept and the
  // tick is set.
  await expect.poll(stored).toEqual(["milk", "x eggs for two", "jam of plums"]);

  await edit("milk", " and cream");
  // This is what happens when a notification opens another screen: the field still has the focus
  // when it is removed.
  await page.getByRole("button", { name: "Home", exact: true }).dispatchEvent("click");
  await expect.poll(stored).toEqual(["milk and cream", "x eggs for two", "jam of plums"]);

  await page.getByRole("button", { name: "Lists", exact: true }).click();
  await edit("jam of plums", " or figs");
  // The page goes away while the field is still open. The stored list is then read through the
  // reloaded page, so the words can't come from what the old one held in memory.
  await page.reload();
  await expect.poll(stored).toEqual(["milk and cream", "x eggs for two", "jam of plums or figs"]);
});
