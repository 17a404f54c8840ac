import { expect, test } from "vitest";
import { hasShareIndicator, ownerSharePeople } from "./shared-items.ts";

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
