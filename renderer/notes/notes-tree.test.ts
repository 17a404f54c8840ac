/*
 * Checks the notebook's tree, sort keys, folder ancestry and drag data on small made-up documents,
 * without a screen or a store. Trees are compared as one-line outlines, so nesting, order and note
 * counts are checked together. Moves are checked by the order after sorting again, because the
 * exact keys matter less than where the items then stand.
 */
import { expect, test } from "vitest";
import { compareSiblings } from "../../shared/notes-order.ts";
import { aDocument } from "../../tests/stand-ins/fake-bridge.ts";
import {
  buildNotesTree,
  isUnderFolder,
  parseDrag,
  sortKeysBefore,
  type NotesTreeNode,
} from "./notes-tree.ts";

const note = (id: string, parentId?: string, sortKey?: string) =>
  aDocument({ type: "note", id, data: { parentId, sortKey } });
const folder = (id: string, parentId?: string, sortKey?: string) =>
  aDocument({ type: "folder", id, data: { parentId, sortKey } });

/**
 * Describes a tree: "a, F1(b)" is a note a and a folder F, which shows the number 1 and contains
 * the note b.
 */
function outline(nodes: NotesTreeNode[]): string {
  return nodes
    .map((node) =>
      node.kind === "note"
        ? node.doc.id
        : `${node.doc.id}${node.noteCount}(${outline(node.children)})`,
    )
    .join(", ");
}

/**
 * Counts include notes at any depth but no folders: F shows 2 for c and for a, which lies in G. An
 * item without a sort key comes after those that have one, so c follows G.
 */
const trees = [
  {
    name: "notes and folders share one order, and counts reach every level",
    notes: [note("b", undefined, "a2"), note("a", "G"), note("c", "F")],
    folders: [folder("F", undefined, "a1"), folder("G", "F", "a0")],
    outline: "F2(G1(a), c), b",
  },
  {
    name: "without its parent a folder stands at the root, and keeps what lies in it",
    notes: [note("a", "gone"), note("b", "F")],
    folders: [folder("F", "gone")],
    outline: "F1(b), a",
  },
  {
    name: "of folders inside each other one stands at the root",
    notes: [note("a", "F")],
    folders: [folder("F", "G"), folder("G", "F")],
    outline: "F1(G0(), a)",
  },
];

for (const { name, notes, folders, outline: expected } of trees) {
  test(name, () => expect(outline(buildNotesTree(notes, folders))).toBe(expected));
}

test("a moved item stands where it was put, also among some that got one key on two computers", () => {
  const keys = { a: "a1", b: "a2", c: "a2", d: "a2", e: "a3", f: undefined };
  const siblings = Object.entries(keys).map(([id, key]) => note(id, undefined, key));
  for (const before of ["a", "b", "c", "d", "e", undefined]) {
    // Before "c", the new key must lie above b's "a2", which c and d share. So x, c and d all get
    // new keys between "a2" and "a3", in that order.
    const moved = new Map(sortKeysBefore(siblings, "x", before));
    const now = [...siblings, note("x")].map((one) =>
      moved.has(one.id) ? note(one.id, undefined, moved.get(one.id)) : one,
    );
    // Without `before`, x gets a key after e's "a3" but still precedes f, which has none:
    // "abcdexf".
    const order = "abcdef".replace(before ?? "f", `x${before ?? "f"}`);
    expect(now.sort(compareSiblings).map(({ id }) => id)).toEqual([...order]);
  }
  // A sibling without a key sets no upper limit and keeps having none, so only x is returned.
  expect(sortKeysBefore([note("c")], "x", "c")).toEqual([["x", "a0"]]);
});

test("a folder is inside itself, its parents, and any cycle", () => {
  const folders = new Map(
    [folder("F"), folder("G", "F"), folder("X", "Y"), folder("Y", "X")].map((f) => [f.id, f]),
  );
  expect(isUnderFolder("G", "F", folders)).toBe(true);
  expect(isUnderFolder("F", "F", folders)).toBe(true);
  expect(isUnderFolder("F", "G", folders)).toBe(false);
  // The way up from X never meets F, but it comes back to X, which counts as inside.
  expect(isUnderFolder("X", "F", folders)).toBe(true);
  expect(isUnderFolder(undefined, "F", folders)).toBe(false);
});

test("drops from elsewhere are not taken for notes", () => {
  for (const data of ["", "x", "null", "7", '{"kind":"list","id":"a"}', '{"kind":"note","id":1}']) {
    expect(parseDrag({ getData: () => data })).toBeUndefined();
  }
});
