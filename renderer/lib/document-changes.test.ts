/*
 * Runs changeData against a fake bridge that is made anew for each test and installed as the
 * global `assistant`. The tests make their changes through it, then read `bridge.docs` to see what
 * was stored. They cover overlapping changes to one document, an outside write in the middle of a
 * change, and a missing document.
 */
import { beforeEach, expect, test } from "vitest";
import { aDocument, createFakeBridge, type FakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { answerActions } from "../../tests/stand-ins/host-actions.ts";
import { changeData } from "./document-changes.ts";

let bridge: FakeBridge;
beforeEach(() => {
  const list = aDocument({ type: "list", id: "list", data: { items: ["milk"], color: "red" } });
  bridge = createFakeBridge([list, aDocument({ type: "todo", id: "todo", body: "its text" })]);
  answerActions(bridge);
  globalThis.assistant = bridge.api;
});

const add = (item: string) =>
  changeData<{ items: string[] }>("list", (data) => ({ ...data, items: [...data.items, item] }));

test("two quick changes of one document both land, and a revert spares what others wrote", async () => {
  // The second call waits its turn in inTurn, so it reads a list that already has bread.
  const [, eggs] = await Promise.all([add("bread"), add("eggs")]);
  expect(bridge.docs.get("list")!.data.items).toEqual(["milk", "bread", "eggs"]);

  await assistant.docsUpdate("list", { data: { items: ["milk", "bread", "eggs"], color: "blue" } });
  await assistant.docsTakeBack([eggs!.step]);
  expect(bridge.docs.get("list")!.data).toEqual({ items: ["milk", "bread"], color: "blue" });
});

test("what another device writes between reading and writing is kept", async () => {
  await changeData<{ items: string[] }>("list", (data) => {
    const list = bridge.docs.get("list")!;
    // This change arrives just after the document was read.
    if (data.items.length === 1) {
      // The write based on ["milk"] doesn't go through, so the callback runs again. It then gets
      // two items and skips this branch, which ends the retries.
      bridge.docs.set("list", { ...list, data: { ...list.data, items: ["milk", "tea"] } });
    }
    return { ...data, items: [...data.items, "bread"] };
  });
  expect(bridge.docs.get("list")!.data.items).toEqual(["milk", "tea", "bread"]);
});

test("a document that is gone fails its change, and holds up no later one", async () => {
  await expect(changeData("nothing", (data) => data)).rejects.toThrow("deleted");
  await expect(add("tea")).resolves.toBeDefined();
});
