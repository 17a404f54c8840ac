import { expect, test } from "vitest";
import { createFakeBridge } from "../../../tests/stand-ins/fake-bridge.ts";
import { undo } from "../../lib/undo.ts";
import { newList, storeNewList } from "./list-changes.ts";

test.each([
  { name: "goes", items: [], stays: false },
  { name: "stays once somebody else has filled it", items: ["Passport"], stays: true },
])("a new list that is taken back $name", async ({ items, stays }) => {
  const { api, docs } = createFakeBridge();
  globalThis.assistant = api;
  const list = newList([], "Packing")!;
  await storeNewList(list);
  await api.docsUpdate(list.id, { data: { items } });
  await undo(["list"]);
  expect(docs.has(list.id)).toBe(stays);
});
