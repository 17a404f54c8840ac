/*
 * Runs list actions against a fake bridge that is installed as `globalThis.assistant`, then calls
 * `undo` for lists and looks at the documents left in the bridge. The bridge has to be installed
 * before the action, because the actions reach the host through that global. A change by somebody
 * else is simulated by writing to the bridge directly, between the action and the undo.
 */
import { expect, test } from "vitest";
import { aDocument, createFakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { answerActions } from "../../../tests/stand-ins/host-actions.ts";
import { undo } from "../../lib/undo.ts";
import { deleteList, newList, renameList, storeNewList } from "./list-changes.ts";
import type { ListDoc } from "./lists.ts";

test.each([
  { name: "goes", items: [], stays: false },
  { name: "stays once somebody else has filled it", items: ["Passport"], stays: true },
])("a new list that is taken back $name", async ({ items, stays }) => {
  const { api, docs } = createFakeBridge();
  globalThis.assistant = api;
  const list = newList([], "Packing")!;
  await storeNewList(list);
  // With "Passport", a text that the new list did not have when it was stored, the undo finds it
  // filled and keeps it. The empty array lets the undo delete the list.
  await api.docsUpdate(list.id, { data: { items } });
  await undo(["list"]);
  expect(docs.has(list.id)).toBe(stays);
});

test("undoing a new name leaves the one that somebody else has given since", async () => {
  const bridge = createFakeBridge([aDocument({ type: "list", id: "l", title: "Shop" })]);
  answerActions(bridge);
  globalThis.assistant = bridge.api;
  await renameList(bridge.docs.get("l") as ListDoc, "Market");
  await bridge.api.docsUpdate("l", { title: "Bakery" });
  await undo(["list"]);
  expect(bridge.docs.get("l")?.title).toBe("Bakery");
});

test("a deleted list comes back to the place that it had among the others", async () => {
  const shop = aDocument({ type: "list", id: "l", createdAt: "2024-01-01T08:00:00.000Z" });
  const bridge = createFakeBridge([shop]);
  answerActions(bridge);
  globalThis.assistant = bridge.api;
  await deleteList(shop);
  expect(bridge.docs.size).toBe(0);
  await undo(["list"]);
  expect(bridge.docs.get("l")?.createdAt).toBe(shop.createdAt);
});
