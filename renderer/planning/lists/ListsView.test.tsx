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
  page.bridge.docs.set("shop", { ...shop, data: { items: both } });
  await page.settle(() => page.bridge.push({ type: "docs-changed" }));
  expect(page.text()).toContain("Eggs");
});
