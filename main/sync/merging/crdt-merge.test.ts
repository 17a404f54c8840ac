/*
 * Checks that the order in which changes arrive neither hides an edit nor turns a document into
 * something else. Both tests hand the saved bytes of one `mergeChanges` call to the next, so a
 * change that still waits for others travels along inside these bytes. The first follows the
 * content that a device would show, the second the type and the history that remain.
 */
import { expect, test } from "vitest";
import {
  applySnapshot,
  bringTo,
  changesOf,
  changesSince,
  headsOf,
  initCrdtDoc,
  loadCrdtDoc,
  saveCrdtDoc,
} from "./crdt-document.ts";
import { mergeChanges, type Writer } from "./crdt-merge.ts";
import { everyPast } from "./crdt-past.ts";
import { readSaved } from "./crdt-reading.ts";
import { EMPTY } from "./merged-versions.ts";

test("an edit that has overtaken the settled version it builds on is shown once that is there", () => {
  const edit = (saved: Uint8Array, actor: string, body: string) => {
    const state = loadCrdtDoc(saved, actor);
    const before = headsOf(state);
    const edited = applySnapshot(state, { ...EMPTY, type: "note", body });
    return { saved: saveCrdtDoc(edited), changes: changesSince(edited, before) };
  };
  const merge = (saved: Uint8Array, actorId: string, changes: Uint8Array[]) =>
    mergeChanges({ saved, changes, actorId }, (error) => expect.unreachable(String(error))).merged!;
  const first = saveCrdtDoc(initCrdtDoc({ ...EMPTY, type: "note", body: "- [ ] Milk" }, "aa"));
  // Both tick the same box apart from each other. The library's own merge of that must differ from
  // the merge by words, or there would be no settled version to build on.
  const [mine, theirs] = [edit(first, "aa", "- [x] Milk"), edit(first, "bb", "- [x] Milk")];
  const settled = merge(theirs.saved, "bb", changesOf(mine.saved)).settled!;
  const later = edit(settled.saved, "bb", "- [x] Milk\n- [ ] Eggs");

  let { saved } = mine;
  let shown = "";
  // `later` waits at first, then `theirs` leaves two versions beside each other. If this device
  // settled them now, it would make the very change that `later` waits for, and the shape just
  // read would lack the eggs.
  for (const { changes } of [later, theirs, settled]) {
    const merged = merge(saved, "aa", changes);
    ({ saved } = merged.settled ?? merged);
    if (merged.isChanged) shown = merged.shape.body;
    expect(readSaved(saved).body).toBe(merged.shape.body);
  }
  expect(shown).toBe("- [x] Milk\n- [ ] Eggs");
});

test("a document stays what it is, whatever comes first, and a change that waits for others holds none up", () => {
  const begin = (type: string) => initCrdtDoc({ ...EMPTY, type });
  const [note, plugin, memory] = ["note", "plugin", "memory"].map(begin);
  const next = bringTo(note!, { ...EMPTY, type: "note", title: "Tea" });
  const turned = bringTo(next, { ...EMPTY, type: "plugin", title: "Run" });
  const [begun, edit, turn] = changesSince(turned, []);
  const [other, secret] = [plugin!, memory!].flatMap((state) => changesSince(state, []));
  // In the first case, `turn` comes before `edit`, on which it depends. It waits in the saved
  // bytes and is only refused once the last page makes it usable.
  const cases: [writer: Writer | undefined, pages: Uint8Array[][]][] = [
    [undefined, [[begun!], [other!], [turn!], [edit!]]],
    ["member", [[secret!], [turn!], [begun!, other!, edit!]]],
    [
      "guest",
      [
        [other!, turn!, begun!],
        [secret!, edit!],
      ],
    ],
  ];
  for (const [writer, pages] of cases) {
    let saved: Uint8Array | undefined;
    for (const changes of pages) {
      // A page without any usable change gives no `merged`, so the bytes from before stay.
      saved = mergeChanges({ saved, changes, writer }, () => {}).merged?.saved ?? saved;
    }
    expect(readSaved(saved!)).toMatchObject({ type: "note", title: "Tea" });
    // Exactly `begun` and `edit` are left in the history.
    expect(everyPast(saved!, "type")).toEqual(["note", "note"]);
  }
});
