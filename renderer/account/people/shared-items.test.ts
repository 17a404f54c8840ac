/*
 * Checks how an item's own share data and the shares reported by the host together decide who sees
 * a share mark and who may only read. Items and shares are plain objects, so nothing needs a
 * bridge or a page. The folder map matters only where an item has to look to its parent for a
 * share.
 */
import { expect, test } from "vitest";
import { hasShareIndicator, isViewOnly, ownerSharePeople, receivedAs } from "./shared-items.ts";

test("what a guest keeps after a fresh start is theirs alone, whoever else still has it", () => {
  const people = ["ben@home.example", "carla@home.example"].map((email) => ({
    email,
    inviteId: email,
    role: "editor",
    status: "accepted",
  }));
  const share = { collectionId: "recipes", people };
  const folder = { id: "folder", type: "folder", data: { share } };
  // Marks the same folder for different accounts. `received` lists the shares that the host still
  // reports for that account.
  const isMarked = (email: string, received: string[]) => {
    const documents = { folder: "in" } as const;
    const shares = received.map((collectionId) => {
      return { collectionId, role: "editor", documents } as const;
    });
    return hasShareIndicator(folder, new Map(), shares, email);
  };
  // Ada isn't among the people, so she counts as the owner, and the two accepted guests are enough
  // for the mark.
  expect(isMarked("ada@home.example", [])).toBe(true);
  // Ben is found in the list despite his capital B. That makes him a guest, so the list is ignored
  // and only a received share can mark the folder.
  expect(isMarked("Ben@home.example", ["recipes"])).toBe(true);
  expect(isMarked("Ben@home.example", [])).toBe(false);
  expect(ownerSharePeople(folder, "Ben@home.example")).toEqual([]);
});

test("a reader stays one in a part that its owner shares with others as well", () => {
  const share = { collectionId: "for-cleo" };
  const cakes = { id: "cakes", type: "folder", data: { parentId: "recipes", share } };
  const documents = { recipes: "in", cakes: "in" } as const;
  const asReader = { collectionId: "for-ben", role: "viewer", documents } as const;
  const folders = new Map([["cakes", cakes]]);
  // No share lists this note, so its answer comes from `cakes`, the folder around it.
  const own = { id: "own", type: "note", data: { parentId: "cakes" } };
  expect([cakes, own].map((item) => isViewOnly(item, folders, [asReader]))).toEqual([true, true]);
  const asEditor = { ...asReader, collectionId: "for-both", role: "editor" } as const;
  // One editor share outweighs the reader share, because view-only requires that each matching
  // share has the role of viewer.
  expect(isViewOnly(cakes, folders, [asReader, asEditor])).toBe(false);
  // A place marked "out" doesn't match, which leaves the reader share alone.
  const takenOut = { ...asEditor, documents: { cakes: "out" } } as const;
  expect(isViewOnly(cakes, folders, [asReader, takenOut])).toBe(true);
});

test("an owner can't hide that a folder is shared", () => {
  const share = { collectionId: "x", people: [] };
  const folder = { id: "folder", type: "folder", data: { share } };
  const documents = { folder: "in" } as const;
  const received = [{ collectionId: "money", role: "editor", documents } as const];
  expect(hasShareIndicator(folder, new Map(), received, "ben@home.example")).toBe(true);
  // The id comes from the host's list, not from the "x" in the folder's own data.
  expect(receivedAs(folder, received)).toBe("money");
});
