/*
 * Mounts the notes view on a fake bridge, works it through clicks and typed text, and checks the
 * text on the page and the calls that reached the bridge. Each test sets the shared `page`, which
 * is unmounted afterwards; `callsOf` reads it and so needs a mounted view. Answers are often
 * replaced once the view stands, so that the first load succeeds and a later step is refused or
 * kept waiting.
 */
import { afterEach, expect, test } from "vitest";
import type { SharedCollection } from "../../shared/sharing.ts";
import { aDocument, createFakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import { held, mountPage, type Page } from "../../tests/stand-ins/page.tsx";
import { saveDrafts } from "./note-draft.ts";
import { NotesView } from "./NotesView.tsx";

let page: Page;
afterEach(() => page.unmount());

const folder = aDocument({ type: "folder", id: "F", title: "Travel" });
const note = aDocument({ type: "note", id: "n", title: "Lyon", data: { parentId: "F" } });

/**
 * Mounts without an `initialNoteId`, so the view itself opens "Lyon", the one note there is. The
 * bridge is returned for tests that change its answers or documents later.
 */
async function openNotebook() {
  const bridge = createFakeBridge([folder, note], {
    notesFolderDelete: () => ({ deleted: "F", reparentedTo: null }),
  });
  page = await mountPage(<NotesView />, bridge);
  return bridge;
}

/**
 * The arguments of the calls to one bridge function, in order. Comparing the whole list also
 * proves that there was no further call.
 */
const callsOf = (key: string) =>
  page.bridge.calls.filter((call) => call.key === key).map(({ args }) => args);

test("a folder gets its new name with Enter, and keeps the old one with Escape", async () => {
  await openNotebook();
  // Escape comes first: if it stored "Given up", the second round would no longer find "Options
  // for Travel".
  for (const [name, key] of [
    ["Given up", "Escape"],
    ["  Journeys ", "Enter"],
  ] as const) {
    await page.click("Options for Travel");
    await page.click("Rename");
    await page.type('input[aria-label="Folder name"]', name);
    await page.settle(() => {
      const field = page.root.querySelector('input[aria-label="Folder name"]');
      field?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
    });
  }
  // One call in two rounds: Escape sent nothing, and Enter sent the name without its outer spaces.
  expect(callsOf("docsUpdate")).toEqual([["F", { title: "Journeys" }]]);
  expect(page.root.querySelector('input[aria-label="Folder name"]')).toBeNull();
});

test("deleting asks first, and says what becomes of the notes inside", async () => {
  await openNotebook();
  await page.click("Options for Travel");
  await page.click("Delete folder…");
  expect(page.text()).toContain(
    'Delete folder "Travel"? Notes and subfolders inside will move up one level.',
  );
  await page.click("Cancel");
  expect(callsOf("notesFolderDelete")).toEqual([]);
});

test("the first words typed after making a note are its title", async () => {
  const bridge = await openNotebook();
  bridge.answer({ notesCreate: (input) => bridge.api.docsCreate(input) });
  await page.click("＋ Note");
  const field = document.activeElement as HTMLInputElement;
  // The whole default title is selected, so the next key replaces it.
  expect(field.value.slice(field.selectionStart!, field.selectionEnd!)).toBe("Untitled note");
});

test("new notes go to the root once the chosen folder has been deleted elsewhere", async () => {
  const bridge = await openNotebook();
  bridge.answer({ notesCreate: (input) => bridge.api.docsCreate(input) });
  await page.settle(() => page.root.querySelector<HTMLElement>('[role="treeitem"]')?.click());
  expect(page.text()).toContain("New items in: Travel");
  // Deletes the folder past the view. The view still remembers its choice but ignores it once the
  // notebook no longer lists the folder, hence the polling until the new list is in.
  await page.settle(() => bridge.api.docsDelete("F"));
  await expect.poll(() => page.text()).toContain("New items in: Root");
  await page.click("＋ Note");
  expect(callsOf("notesCreate").map(([, parentId]) => parentId)).toEqual([null]);
});

// `createNote` goes back to the earlier draft only if the refused one isn't dirty. With nothing
// typed, "Lyon" returns and nothing is stored; with "Rome" typed, the new draft stays.
test.each([
  { name: "the one before is back", typed: "", shown: "Lyon", stored: [] },
  { name: "what was typed meanwhile is kept", typed: "Rome", shown: "Rome", stored: ["Rome"] },
])("when a new note is refused, $name", async ({ typed, shown, stored }) => {
  const bridge = await openNotebook();
  const answer = held<never>();
  bridge.answer({
    notesCreate: () => answer.promise,
    docsUpdate: () => Promise.reject(new Error("document not found")),
  });
  await page.click("＋ Note");
  if (typed) await page.type('input[aria-label="Title"]', typed);
  await page.settle(() => answer.reject(new Error("The folder is gone.")));
  // Saves at once. As `docsUpdate` is refused too, the typed title can only arrive through
  // `docsCreate`.
  await page.settle(saveDrafts);
  expect(page.text()).toContain("The folder is gone.");
  expect(page.root.querySelector<HTMLInputElement>(".note-title")?.value).toBe(shown);
  expect(callsOf("docsCreate")).toMatchObject(stored.map((title) => [{ title }]));
});

test("another note opens at once while the first is being stored, and says when that fails", async () => {
  const bridge = await openNotebook();
  await page.settle(() => bridge.api.docsCreate({ type: "note", title: "Rome" }));
  // Replaced as soon as `docsUpdate` is called, because a promise runs its function immediately.
  // The save then stays unanswered until the test refuses it, after the title of the other note
  // has been checked.
  let refuse = (_reason: Error) => {};
  bridge.answer({ docsUpdate: () => new Promise((_, reject) => (refuse = reject)) });
  await page.type('input[aria-label="Title"]', "Lyon in spring");
  const row = [...page.root.querySelectorAll<HTMLElement>('[role="treeitem"]')].find((each) =>
    each.textContent.includes("Rome"),
  );
  await page.settle(() => row!.click());
  const title = () => page.root.querySelector<HTMLInputElement>('input[aria-label="Title"]')?.value;
  expect(title()).toBe("Rome");
  await page.settle(() => refuse(new Error("The disk is full.")));
  expect(page.text()).toContain('"Lyon in spring" isn\'t saved yet: The disk is full.');
});

test.each([
  { role: "editor", takesWords: true },
  { role: "viewer", takesWords: false },
] as const)("a note that is being opened takes words as $role: $takesWords", async (one) => {
  const shared = aDocument({ type: "note", id: "s", title: "Ben's" });
  const bridge = createFakeBridge([shared, note], {
    sharedWithMe: () => [{ collectionId: "of-ben", role: one.role, documents: { s: "in" } }],
  });
  page = await mountPage(<NotesView initialNoteId="n" />, bridge);
  // Set after mounting, so that the first note opens normally. From here on the list never
  // arrives, which keeps the second note in its opening state, with the textarea of `OpeningNote`
  // on the page.
  bridge.answer({ docsList: () => held<never>().promise });
  const rows = [...page.root.querySelectorAll<HTMLElement>('[role="treeitem"]')];
  await page.settle(() => rows.find((row) => row.textContent.includes("Ben's"))!.click());
  expect(page.root.querySelector("textarea")!.readOnly).toBe(!one.takesWords);
});

test("a link leads to the user's own note of that title, and a note that others read says so", async () => {
  // In a folder for reading only, an own note is shown as a page, whose links can be clicked here.
  const diary = { title: "Diary", body: "See [[Money]]", data: { parentId: "F" } };
  // The received note and the own one are both called "Money", and the received one comes first,
  // so simply taking the first match would open the wrong note. The spread comes last, so the
  // diary keeps its own title.
  const notes = [{ id: "theirs" }, { id: "own" }, { id: "diary", ...diary }].map((one) =>
    aDocument({ type: "note", title: "Money", ...one }),
  );
  const bridge = createFakeBridge([...notes, folder], {
    sharedWithMe: (): SharedCollection[] => [
      { collectionId: "f", role: "viewer", documents: { F: "in" } },
      { collectionId: "m", role: "editor", email: "ada@home.example", documents: { theirs: "in" } },
    ],
    shareReaders: (id) => (id === "own" ? ["cleo@home.example"] : []),
  });
  page = await mountPage(<NotesView initialNoteId="diary" />, bridge);
  expect(page.text()).not.toContain("Everybody who has it");
  await page.settle(() => page.root.querySelector<HTMLElement>(".note-preview .wikilink")!.click());
  // Of these notes, `own` alone has a reader, so this text proves which "Money" was opened.
  expect(page.text()).toContain("Shared with cleo@home.example. Everybody who has it");
  await page.settle(() =>
    page.root.querySelector<HTMLElement>('[aria-label="Shared with you"]')!.click(),
  );
  expect(page.text()).toContain("Shared with you by ada@home.example. Everybody who has it");
});

test("a note that no page can be made of opens as it is written", async () => {
  // The 2,000 signs make as many nested quotes, too deep for a page, so the raw text has to appear
  // in the editor.
  const deep = aDocument({ type: "note", id: "d", title: "Deep", body: `${">".repeat(2000)} x` });
  page = await mountPage(<NotesView />, createFakeBridge([deep, note]));
  expect(page.text()).toContain("This note can't be shown as a page");
  expect(page.root.querySelector(".cm-content")?.textContent).toContain(">>>>");
});

test("a title being typed shows in the notebook, and deleting warns of it", async () => {
  await openNotebook();
  await page.type('input[aria-label="Title"]', "Lyon in spring");
  expect(page.root.querySelector('[aria-selected="true"]')?.textContent).toContain(
    "Lyon in spring",
  );
  expect(page.root.querySelector('[aria-label="Unsaved changes"]')).toBeTruthy();
  // The tree already shows the typed title, but the question names the note by its stored one,
  // "Lyon", because nothing has been saved yet.
  await page.click("Delete");
  expect(page.text()).toContain(
    'Delete "Lyon"? Unsaved edits will also be deleted. This cannot be undone.',
  );
});
