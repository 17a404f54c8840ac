import { expect, test } from "vitest";
import { hasShareIndicator, isViewOnly, ownerSharePeople } from "./shared-items.ts";

test("what a guest keeps after a fresh start is theirs alone, whoever else still has it", () => {
  const people = ["ben@home.example", "carla@home.example"].map((email) => ({
    email,
    inviteId: email,
    role: "editor",
    status: "accepted",
  }));
  const folder = { data: { share: { collectionId: "recipes", people } } };
  const isMarked = (email: string, received: string[]) => {
    const collections = received.map((collectionId) => ({ collectionId, role: "editor" as const }));
    return hasShareIndicator(folder, new Map(), collections, email);
  };
  expect(isMarked("ada@home.example", [])).toBe(true);
  expect(isMarked("Ben@home.example", ["recipes"])).toBe(true);
  expect(isMarked("Ben@home.example", [])).toBe(false);
  expect(ownerSharePeople(folder, "Ben@home.example")).toEqual([]);
});

test("a reader stays one in a part that its owner shares with others as well", () => {
  const inside = { data: { parentId: "cakes" } };
  const folders = new Map([
    ["cakes", { data: { parentId: "recipes", share: { collectionId: "for-cleo", people: [] } } }],
    ["recipes", { data: { share: { collectionId: "for-ben", people: [] } } }],
  ]);
  expect(isViewOnly(inside, folders, [{ collectionId: "for-ben", role: "viewer" }])).toBe(true);
  expect(isViewOnly(inside, folders, [{ collectionId: "for-cleo", role: "editor" }])).toBe(false);
});
