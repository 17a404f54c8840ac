/*
 * Mounts the whole view on a fake bridge and works it through clicks and keys. The tests cover a
 * change from elsewhere that arrives after one's own, and text left in the add field while
 * switching lists.
 */
import { expect, test } from "vitest";
import { aDocument, createFakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { mountPage } from "../../../tests/stand-ins/page.tsx";
import { ListsView } from "./ListsView.tsx";

test("what others wrote before one's own last edit is shown when it arrives after it", async () => {
  const items = [{ text: "Milk", done: false }];
  const shop = aDocument({ type: "list", id: "shop", data: { items } });
  const page = await mountPage(<ListsView />, createFakeBridge([shop]));
  await page.settle(() => document.querySelector<HTMLElement>("[role=checkbox]")!.click());
  expect(page.text()).toContain("1 of 1 done");

  const both = [{ text: "Milk", done: true }, { text: "Eggs" }];
  // The stored list now holds one's own tick as well as the foreign item. The view learns of it
  // only through the push that follows.
  page.bridge.docs.set("shop", { ...shop, data: { items: both } });
  await page.settle(() => page.bridge.push({ type: "docs-changed" }));
  expect(page.text()).toContain("Eggs");
});

test("half an item waits in its own list until it is added", async () => {
  // `order` puts Shop first and Trip second, which the indexes given to `choose` rely on.
  const list = (id: string, order: number) =>
    aDocument({ type: "list", id, data: { items: [], order } });
  const page = await mountPage(<ListsView />, createFakeBridge([list("Shop", 0), list("Trip", 1)]));
  const field = () => document.querySelector<HTMLTextAreaElement>("[aria-label='Add item']")!;
  const choose = (index: number) =>
    page.settle(() => document.querySelectorAll<HTMLElement>(".list-row")[index]!.click());
  await page.type("[aria-label='Add item']", "Mil");
  await choose(1);
  expect(field().value).toBe("");
  await choose(0);
  expect(field().value).toBe("Mil");

  // It must bubble, because React listens at the root and not at the field.
  const enter = new KeyboardEvent("keydown", { key: "Enter", bubbles: true });
  await page.settle(() => field().dispatchEvent(enter));
  // Going away and back shows that the draft was emptied too, not just the field.
  await choose(1);
  await choose(0);
  expect(page.text()).toContain("0 of 1 done");
  expect(field().value).toBe("");
});
