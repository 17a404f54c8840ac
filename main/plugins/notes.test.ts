/*
 * Calls the note and folder tools by name and checks both the answer and what the store holds
 * afterwards. Most tests open their own tools and store, go through `call` where the tool must
 * succeed and through `refusal` where it must decline, then read the documents back. The order of
 * calls carries meaning: note_get and the model's own writes settle what a later note_update is
 * merged with, and a call that was refused because it loses text goes through when it is repeated.
 * Some tests use the tree functions directly, to reach states or arguments that the tools would
 * not let through.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openDocLabel } from "../agent/chat-prompt.ts";
import { compareSiblings } from "../../shared/notes-order.ts";
import { openTools } from "../../tests/stand-ins/tools.ts";
import { deleteFolderPreservingChildren, moveNestedDocument } from "./notes-tree.ts";

/**
 * A folder Eng at the top level with Meetings inside it. Only Eng is given a space, so Meetings
 * must take "work" from its parent.
 */
async function notebook() {
  const tools = await openTools();
  const eng = await tools.call("folder_create", { title: " Eng ", space: "work" });
  const meetings = await tools.call("folder_create", { title: "Meetings", parent: eng.id });
  return { ...tools, eng, meetings };
}

test("a note is filed by path, in the folder's own space", async () => {
  const { call, eng, meetings } = await notebook();
  expect(eng).toMatchObject({ title: "Eng", space: "work" });
  expect(meetings).toMatchObject({ parentId: eng.id, space: "work" });

  // The path splits into "", "eng", "MEETINGS" and ""; the empty segments are dropped and the
  // others match whatever their case. The call names no space, so the note has to end up in the
  // folder's.
  const note = await call("note_create", { title: "Plan", folder: "/eng/MEETINGS/", tags: ["Q1"] });
  expect(note).toEqual({
    id: note.id,
    title: "Plan",
    space: "work",
    tags: ["q1"],
    folder: meetings.id,
  });
  // "Root" is compared in lower case, so it means the top level. The summary then has no folder
  // key at all, while note_get answers with an explicit null.
  const rootNote = await call("note_create", { title: "Loose", folder: "Root" });
  expect(rootNote).not.toHaveProperty("folder");
  expect(await call("note_get", { title: "loose" })).toMatchObject({
    folder: null,
    links: { outgoing: [], incoming: [] },
  });
  // Only what lies directly at the top level counts, so the note in Eng/Meetings is not in this
  // list.
  expect((await call("note_list", { folder: "root" })).notes).toEqual([rootNote]);
  expect((await call("note_list", { tag: "q1" })).notes).toEqual([note]);
});

test("a note is found by the path that a message gives for the open one", async () => {
  const { call, store, eng } = await notebook();
  // The slash belongs to the title, so a path cannot simply be split to find this note.
  const { id } = await call("note_create", { title: "Costs 24/25", folder: eng.id });
  // The same title at the top level is accepted, because note_create only compares notes within
  // one folder. It makes the bare title ambiguous, so that only the path tells the two apart.
  await call("note_create", { title: "Costs 24/25" });
  const label = openDocLabel(store, { kind: "note", id });
  expect(label).toContain('"Eng/Costs 24/25"');
  expect((await call("note_get", { title: "eng/Costs 24/25" })).id).toBe(id);
});

test("a new text keeps what the user wrote since the conversation read the note, also after a restart", async () => {
  const folder = mkdtempSync(join(tmpdir(), "notes-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Both openings use the same database file, so what the conversation has read must be stored
  // there, and not just in memory.
  const open = () => openTools([], join(folder, "documents.db"));
  const before = await open();
  const { id } = before.store.create({ type: "note", title: "Trip", body: "Bag\n\nTickets" });
  await before.call("note_get", { id });
  before.store.close();

  const after = await open();
  after.store.update(id, { body: "Bag\n\nTickets\n\nPassport" });
  // The model still works from "Bag, Tickets". Its change of the first line and the user's new
  // last line touch different places, so both must survive.
  await after.call("note_update", { id, body: "Big bag\n\nTickets" });
  expect(after.store.get(id)!.body).toBe("Big bag\n\nTickets\n\nPassport");
  after.store.close();
});

test("an update appends, replaces when it insists, retags and moves", async () => {
  const { call, refusal, store, eng } = await notebook();
  const { id } = await call("note_create", { title: "Log", body: "one", space: "work" });
  await call("note_update", { id, append: "two" });
  expect(store.get(id)?.body).toBe("one\n\ntwo");
  // The new text would drop "one" and "two", so the first call changes nothing. The identical call
  // below counts as insisting and is carried out.
  await refusal("note_update", { id, body: " new", append: "end " });
  expect(store.get(id)?.body).toBe("one\n\ntwo");
  await call("note_update", { id, body: " new", append: "end " });
  expect(store.get(id)?.body).toBe("new\n\nend");
  // Neither body nor append is given here, so renaming and moving must leave the text alone.
  const moved = await call("note_update", { title: "log", new_title: "Diary", folder: "Eng" });
  expect(moved).toMatchObject({ title: "Diary", folder: eng.id });
  expect(store.get(id)?.body).toBe("new\n\nend");
});

/**
 * Two tables of different width: a row of this one splits at its bars into 4 pieces, a row of the
 * one below into 5. That number decides which table a new row joins.
 */
const plan = "| Time | What |\n|---|---|\n| 10:00 | Walk |";
const costs = "| Hotel | Food | Fun |\n|---|---|---|\n| 90 | 40 | 15 |";
/**
 * In order: a row for the first table although another stands below it, a row for the second, a
 * list item that continues the list without an empty line, and a whole table, which must not be
 * taken for a row of the equally wide one.
 */
const added = [
  { more: "\n\n| 12:00 | Lunch |", after: `${plan}\n| 12:00 | Lunch |\n\n${costs}\n\n- a map` },
  { more: "| 95 | 30 | 0 |", after: `${plan}\n\n${costs}\n| 95 | 30 | 0 |\n\n- a map` },
  { more: "- a hat", after: `${plan}\n\n${costs}\n\n- a map\n- a hat` },
  { more: `\n\n${plan}`, after: `${plan}\n\n${costs}\n\n- a map\n\n${plan}` },
];

test.for(added)("“$more” is added where it belongs", async ({ more, after }) => {
  const { call, store } = await openTools();
  const { id } = await call("note_create", { title: "T", body: `${plan}\n\n${costs}\n\n- a map` });
  await call("note_update", { id, append: more });
  expect(store.get(id)?.body).toBe(after);
});

test("a deleted folder leaves its contents, in order, behind what is there", async () => {
  const { call, store } = await openTools();
  const folder = await call("folder_create", { title: "Old" });
  const ids: string[] = [];
  for (const title of ["A", "B", "C"]) {
    ids.push((await call("note_create", { title, folder: folder.id })).id);
  }
  // Created after the folder, so it holds the last place at the top level. The folder's contents
  // must line up behind it.
  await call("note_create", { title: "Last at the root" });
  // Taken before the deletion, because being moved out of a folder must not count as an edit.
  const edited = ids.map((id) => store.get(id)?.updatedAt);

  expect(await call("folder_delete", { title: "old" })).toEqual({
    deleted: folder.id,
    title: "Old",
    reparentedTo: null,
  });
  const left = ids.map((id) => store.get(id));
  const atTheRoot = store.list({ type: "note" }).sort(compareSiblings);
  expect(atTheRoot.map(({ title }) => title)).toEqual(["Last at the root", "A", "B", "C"]);
  // At the top level the data has no parentId, rather than a null.
  expect(left.map((note) => note?.data.parentId)).toEqual([undefined, undefined, undefined]);
  expect(left.map((note) => note?.updatedAt)).toEqual(edited);
});

test("folders are listed in their order, whole or below a parent", async () => {
  const { call, store, eng, meetings } = await notebook();
  const second = await call("folder_create", { title: "Second", space: "work" });
  // Called directly because folder_move takes no sort key. The stored key is "Z0" and eight random
  // hex digits, which must sort before the key that Eng was given.
  moveNestedDocument(store, second.id, null, "Z");
  const titles = async (args: object) =>
    (await call("folder_list", args)).folders.map(({ title }: { title: string }) => title);
  expect(await titles({ parent: "root", space: "work" })).toEqual(["Second", "Eng"]);
  expect(await titles({ parent: "Eng" })).toEqual(["Meetings"]);
  expect(await titles({ space: "personal" })).toEqual([]);

  // An empty parent means the top level. Without a sort key the folder goes to the end, hence its
  // last place in the list below.
  await call("folder_move", { id: meetings.id, parent: "" });
  expect(await call("folder_rename", { id: eng.id, new_title: "R&D" })).toMatchObject({
    title: "R&D",
  });
  expect(await titles({ parent: "" })).toEqual(["Second", "R&D", "Meetings"]);
});

test("what would break the tree is refused, and nothing changes", async () => {
  const { call, refusal, store, eng, meetings } = await notebook();
  // A second folder of that name, differing only in case and lying elsewhere, makes the title
  // "Meetings" ambiguous for the refusal below.
  await call("folder_create", { title: "meetings" });
  const before = store.list();
  // Tool, arguments and a part of the message. The id of Eng with the space "personal" is refused
  // as an unknown title: the folder found by id lies in "work", so the search goes on by title and
  // finds none.
  const refusals: [string, object, string][] = [
    ["folder_move", { id: eng.id, parent: eng.id }, "cannot move a folder into itself"],
    [
      "folder_move",
      { id: eng.id, parent: meetings.id },
      "cannot move a folder into one of its descendants",
    ],
    ["folder_create", { title: "  " }, "folder title must be non-empty"],
    ["folder_rename", { id: eng.id, new_title: " " }, "folder title must be non-empty"],
    [
      "note_create",
      { title: "N", folder: eng.id, space: "personal" },
      `no folder titled "${eng.id}"`,
    ],
    [
      "note_create",
      { title: "N", folder: "Eng/Ideas" },
      'no folder path "Eng/Ideas" (missing "Ideas")',
    ],
    ["note_create", { title: "N", folder: "//" }, 'no folder "//"'],
    [
      "note_create",
      { title: "N", folder: "Meetings" },
      'multiple folders titled "Meetings" — use id or path: ',
    ],
    ["note_delete", { id: eng.id }, `no note with id ${eng.id}`],
    ["note_get", {}, "provide id or title of the note"],
  ];
  for (const [tool, args, message] of refusals) {
    expect(await refusal(tool, args)).toContain(message);
  }
  // The tools look the folder up first and would refuse earlier, so this check is only reached by
  // a direct call.
  expect(() => moveNestedDocument(store, eng.id, "gone")).toThrow(
    "destination folder no longer exists",
  );
  // Whole documents are compared, so even a changed time or sort key would show.
  expect(store.list()).toEqual(before);
});

/**
 * In the first case A points to a folder that does not exist; in the second, A and B each name the
 * other as parent. Both must show the same tree: A at the root and B in it.
 */
const strays = [
  { name: "a folder whose parent was deleted on another device", parents: { A: "gone", B: "A" } },
  { name: "a folder that two devices moved into each other's", parents: { A: "B", B: "A" } },
];
for (const { name, parents } of strays) {
  test(`${name} stands at the root, and can be moved into and deleted`, async () => {
    const { call, store } = await openTools();
    for (const [id, parentId] of Object.entries(parents)) {
      // Written straight to the store, because moveNestedDocument refuses a missing parent and a
      // loop.
      store.create({ id, type: "folder", title: id, space: "work", data: { parentId } });
    }
    const listed = async (parent: string) =>
      (await call("folder_list", { parent })).folders.map(({ id }: { id: string }) => id);
    expect([await listed("root"), await listed("A")]).toEqual([["A"], ["B"]]);

    const { id } = await call("folder_create", { title: "New", space: "work", parent: "A/B" });
    // Moving a folder walks up from its destination. Along the stored parents A and B would lead
    // to each other without end; the shown parents stop at A.
    moveNestedDocument(store, id, "A");
    deleteFolderPreservingChildren(store, "A");
    expect(await listed("root")).toEqual(expect.arrayContaining(["B", id]));
  });
}

test("arguments that the model fills with nothing wipe nothing", async () => {
  const { call, refusal, store } = await openTools();
  const { id } = await call("note_create", { title: "Log", body: "Monday", tags: [""] });
  expect(store.get(id)?.tags).toEqual([]);
  // The empty title and body stand beside an append, so they mean nothing and only "Tuesday" is
  // added.
  await call("note_update", { id, new_title: "", body: "", append: "Tuesday" });
  await call("note_update", { id, new_title: "", body: "", append: "", tags: ["diary"] });
  await call("note_update", { id, tags: [""] });
  expect(store.get(id)).toMatchObject({
    title: "Log",
    body: "Monday\n\nTuesday",
    tags: ["diary"],
  });
  // With no append beside it, an empty body really does ask for an empty note. That loses text, so
  // it takes a second call.
  await refusal("note_update", { id, body: "" });
  await call("note_update", { id, body: "" });
  expect(store.get(id)?.body).toBe("");
});

test("what the user writes while the model composes a new text stays in the note", async () => {
  const { call, refusal, store } = await openTools();
  const { id } = store.create({
    type: "note",
    title: "Trip",
    body: "# Trip\n\nto pack\n\nthe end",
  });
  await call("note_get", { id });
  store.update(id, { body: "# Trip\n\nto pack\n\n- my lamp\n\nthe end" });
  await call("note_update", { id, body: "# Trip to Lyon\n\nto pack\n\nthe end" });
  expect(store.get(id)?.body).toBe("# Trip to Lyon\n\nto pack\n\n- my lamp\n\nthe end");

  // The model only knows the text that it wrote itself.
  await call("note_update", { id, body: "# Trip to Lyon\n\nto buy\n\nthe end" });
  // The lamp was in neither of the model's texts, so its absence is no deletion. Had the merged
  // text been remembered as the model's, the lamp would look left out on purpose.
  expect(store.get(id)?.body).toBe("# Trip to Lyon\n\nto buy\n\n- my lamp\n\nthe end");
  // After this the model has seen the lamp, so leaving it out counts as a loss: refused once, then
  // done.
  await call("note_get", { id });
  await refusal("note_update", { id, body: "All new." });
  await call("note_update", { id, body: "All new." });
  expect(store.get(id)?.body).toBe("All new.");
});

test("a new text that drops a sentence is refused at first and names it; a corrected one is not", async () => {
  const { call, refusal, store } = await openTools();
  const body = "Size 128\nAllergic to nuts!\n\nCan swim\nLikes witches";
  const { id } = await call("note_create", { title: "Emma", body });
  const plays = { id, body: "Size 128\nPlays the flute\nLikes witches" };
  expect(await refusal("note_update", plays)).toContain("be lost:\nAllergic to nuts!\n");
  expect(store.get(id)!.body).toBe(body);
  // Changing a number within a line is a correction and not a dropped sentence, so it passes at
  // once. No note_get is needed, since note_create remembers the text it wrote.
  await call("note_update", { id, body: body.replace("128", "134") });
  expect(store.get(id)!.body).toContain("134\nAllergic");
});

test("no list is deleted for a note, and nothing is offered that only shares a small word", async () => {
  const { call, refusal, store } = await openTools();
  await call("note_create", { title: "Wifi para invitados" });
  await call("note_create", { title: "Equipaje para esquiar" });
  await call("list_create", { title: "Pan" });
  // "Equipaje" is a word worth matching; "para", which the Wifi note shares too, is not.
  expect(await refusal("note_delete", { title: "Equipaje para la playa" })).toContain(
    'Closest: "Equipaje para esquiar" (',
  );
  // Pan exists, but as a list, and note_delete must look among notes only.
  await refusal("note_delete", { title: "Pan" });
  expect(store.list({ type: "list" })).toHaveLength(1);
});

test("in a conversation a second note of the same name is refused, with the first one's id", async () => {
  const { call, refusal } = await openTools();
  const { id } = await call("note_create", { title: "Boiler" });
  expect(await refusal("note_create", { title: "boiler" })).toContain(id);
});

test("the model reads past a photo, and changes the words around it without losing it", async () => {
  const { call, refusal, store, toolSet } = await openTools();
  // 20,000 characters of image data, far more than the limit of 100 checked for the text that the
  // model gets.
  const photo = `![](data:image/png;base64,${"QUJD".repeat(5000)})`;
  const body = `Cake\n\n${photo}\n\nBake at 160`;
  const { id } = store.create({ type: "note", title: "Cake", body });
  const { body: read } = await call("note_get", { id });
  expect(read.length).toBeLessThan(100);
  await call("note_update", { id, body: read.replace("at 160", "at 180") });
  expect(store.get(id)?.body).toBe(body.replace("160", "180"));

  await refusal("note_update", { id, body: "Kuchen" });
  // The words are replaced on the second call, yet the picture stays at the end and the answer
  // says so.
  expect(await call("note_update", { id, body: "Kuchen" })).toHaveProperty("pictures");
  expect(store.get(id)?.body).toBe(`Kuchen\n\n${photo}`);
  // The text read earlier still names the picture, so it returns to its old place and is not added
  // a second time.
  await call("note_update", { id, body: read });
  expect(store.get(id)?.body).toBe(body);

  // The new note names a picture that stands in another note, and must receive the picture itself.
  const copy = await call("note_create", { title: "Copy", body: read });
  // Called without a place, as a script does it.
  const get = toolSet.tools.find(({ name }) => name === "note_get")!;
  const asScript = { taskId: "t", callId: "c" };
  expect(await get.execute({ id: copy.id }, asScript)).toMatchObject({ body });
});
