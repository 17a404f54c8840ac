/*
 * Puts wrappers for two accounts over one in-memory store and checks which memories each can read,
 * first with sharing on and then with it off.
 */
import { expect, test } from "vitest";
import { DocumentStore } from "./document-store.ts";
import { withOwnMemories } from "./own-memories.ts";

test("in a shared workspace each has the memories that they told, and alone all that name nobody", () => {
  const store = new DocumentStore(":memory:");
  let isShared = true;
  const of = (account: string) =>
    withOwnMemories(store, { currentAccount: () => account, isShared: () => isShared });
  const [ada, ben] = [of("ada"), of("ben")];
  // This goes past the wrappers, so it is stored without an account.
  store.create({ type: "memory", title: "Likes tea" });
  const { id } = ada.create({ type: "memory", title: "Plans a party for Ben" });
  // This data has no account, so the wrapper must add it again, or `ada` would no longer see the
  // memory.
  ada.update(id, { title: "Plans a surprise party for Ben", data: { claim: "A party" } });

  const party = "Plans a surprise party for Ben";
  expect(ada.list({ type: "memory" }).map(({ title }) => title)).toEqual([party]);
  expect([ben.get(id), ben.list(), ben.search("party")]).toEqual([undefined, [], []]);
  expect(ada.search("party")).toHaveLength(1);
  isShared = false;
  expect(ben.list().map(({ title }) => title)).toEqual(["Likes tea"]);
});
