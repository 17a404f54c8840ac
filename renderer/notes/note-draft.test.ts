/*
 * Checks how a NoteDraft carries text between an editor and a store, both simulated here. Typing
 * calls bodyChanged without the text, which the draft fetches through getMarkdown and sends to the
 * store's write. A change from elsewhere is played by replacing store.note, and it reaches the
 * editor through applyExternal when the draft saves or catches up. The timers are fake, so nothing
 * is saved on a delay until a test moves the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { aDocument } from "../../tests/stand-ins/fake-bridge.ts";
import type { Document, DocumentEdit, DocumentInput } from "../../shared/documents.ts";
import { mergeKeepingAll } from "../../shared/text-merge.ts";
import { mergeText } from "../../shared/text-merge.ts";
import { NoteDraft, readDraft, type BodyEditor } from "./note-draft.ts";

/** A stored note. The test can delay or refuse writes. */
function aStore(body = "one two three", title = "Plan") {
  const store = {
    note: aDocument({ id: "n", type: "note", title, body }) as Document | undefined,
    writes: 0,
    refuse: false,
    hold: Promise.resolve(),
    isShown: true,
    read: async () => store.note,
    async write(_id: string, { baseBody, ...edit }: DocumentEdit) {
      // A test that puts its own promise in hold keeps a save under way until it resolves it.
      // Refusal and deletion are looked at only afterwards, so they may also happen during the
      // wait.
      await store.hold;
      if (store.refuse) throw new Error("The disk is full.");
      if (!store.note) throw new Error("document not found: n");
      // The stored body is taken before the note is replaced, as the merge below needs it beside
      // the base and the new text.
      const { body } = store.note;
      store.writes++;
      store.note = { ...store.note, ...edit };
      if (edit.body !== undefined) store.note.body = mergeKeepingAll(baseBody!, edit.body, body);
      return store.note;
    },
    // An id in the given note wins over "new", so a test can see whether a note came back as
    // itself.
    restore: async (note: DocumentInput) => (store.note = aDocument({ id: "new", ...note })),
    delete: async () => (store.note = undefined),
    isOpen: () => store.isShown,
  };
  return store;
}

/** Behaves like the live editor: it manages the text itself and returns it on request. */
class LiveEditor implements BodyEditor {
  text: string;
  draft: NoteDraft;
  constructor(draft: NoteDraft) {
    this.draft = draft;
    this.text = draft.state.getSnapshot().body;
    draft.attach(this);
  }
  getMarkdown = () => this.text;
  type(text: string) {
    this.text = text;
    this.draft.bodyChanged();
  }
  /**
   * If the merge gives no result, the editor keeps its own text. The answer is true when the
   * editor's text still differs from the incoming one.
   */
  applyExternal(incoming: string, base?: string) {
    this.text = mergeText(base, this.text, incoming)?.text ?? this.text;
    return this.text !== incoming;
  }
}

function open(store = aStore()) {
  const draft = new NoteDraft(store.note!, store);
  return { store, draft, editor: new LiveEditor(draft) };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("someone who never pauses loses at most the last second or two", async () => {
  const { store, editor } = open();
  for (let i = 1; i <= 50; i++) {
    editor.type(`typed ${i}`);
    await vi.advanceTimersByTimeAsync(100);
  }
  // Edit 45 is typed at 4400 ms and edit 46 at 4500 ms. So a write has to happen between edits,
  // although the pauses are only 100 ms long.
  expect(store.note?.body).toBe("typed 45");
  await vi.advanceTimersByTimeAsync(2000);
  expect(store.note?.body).toBe("typed 50");
  expect(store.writes).toBe(4);
});

test("no change from elsewhere touches a word that an input method is still composing", async () => {
  const { store, editor } = open();
  let composing = true;
  const taken: string[] = [];
  // Taken off the object before it is replaced below, and therefore called with the editor as its
  // this.
  const { applyExternal } = editor;
  Object.assign(editor, {
    isComposing: () => composing,
    applyExternal: (incoming: string, base?: string) => {
      taken.push(incoming);
      return applyExternal.call(editor, incoming, base);
    },
  });
  editor.type("one two three にほ");
  store.note!.body = "zero one two three";
  await vi.advanceTimersByTimeAsync(5000);
  // The store already has both changes, while the editor has not been told of the other one.
  expect(store.note!.body).toBe("zero one two three にほ");
  expect(taken).toEqual([]);

  composing = false;
  editor.type("one two three 日本");
  await vi.advanceTimersByTimeAsync(5000);
  // The editor's text never had "zero" in it. That must not count as deleting the word, so the
  // draft has to merge from the text that the editor last knew.
  expect(editor.text).toBe("zero one two three 日本");
  expect(store.note!.body).toBe("zero one two three 日本");
});

test("what is typed during a save is saved too", async () => {
  const { store, draft, editor } = open();
  let release = () => {};
  store.hold = new Promise((resolve) => (release = resolve));
  editor.type("first");
  const saved = draft.save();
  // Moving the clock by nothing lets the waiting promises run, so the write has started with
  // "first" before more is typed.
  await vi.advanceTimersByTimeAsync(0);
  editor.type("first and second");
  release();
  // The save succeeded for the text it took along, but the draft stays dirty because of the words
  // typed since.
  expect(await saved).toBe(true);
  expect(draft.state.getSnapshot().dirty).toBe(true);
  await draft.leave();
  expect(store.note?.body).toBe("first and second");
});

test("words typed just before the note may only be read are stored, though their editor is gone", async () => {
  const { store, draft, editor } = open();
  editor.type("one two three four");
  // The typed words are still only in the editor here, because bodyChanged doesn't pass them on.
  // They must not be lost when it is detached.
  draft.attach(null);
  await vi.advanceTimersByTimeAsync(5000);
  expect(store.note?.body).toBe("one two three four");
});

test("what is taken back during a save is taken back in the store too", async () => {
  const { store, draft } = open();
  draft.attach(null);
  let release = () => {};
  store.hold = new Promise((resolve) => (release = resolve));
  draft.setBody("one two");
  const saved = draft.save();
  await vi.advanceTimersByTimeAsync(0);
  // This is the text that the draft began with. Compared with that it looks unchanged, but the
  // write under way is about to store "one two", so another write is needed.
  draft.setBody("one two three");
  release();
  await saved;
  await vi.advanceTimersByTimeAsync(5000);
  expect(store.note?.body).toBe("one two three");
});

test("a note deleted elsewhere while it is written in comes back, but in no other notebook", async () => {
  const { store, draft, editor } = open();
  store.note = undefined;
  editor.type("one two three four");
  store.isShown = false;
  // The note is gone and its notebook isn't open, so the save fails and nothing is restored. The
  // text has to stay in the draft for the next attempt.
  expect(await draft.save()).toBe(false);
  expect(store.note).toBeUndefined();
  store.isShown = true;
  expect(await draft.save()).toBe(true);
  expect(store.note).toMatchObject({ id: "n", title: "Plan", body: "one two three four" });

  editor.type("more");
  await draft.delete();
  // Leaving usually stores what is unsaved. After a deletion it must not, or "more" would bring
  // the note back.
  await draft.leave();
  expect(store.note).toBeUndefined();
});

test("a first letter typed while another workspace opens does not take the note there", async () => {
  const { store, draft, editor } = open();
  store.note = undefined;
  store.isShown = false;
  editor.type("one two three!");
  expect(await draft.save()).toBe(false);
  expect(store.note).toBeUndefined();
  await draft.delete();
});

test("a change made elsewhere since the last read is not written over", async () => {
  const { store, draft, editor } = open();
  editor.type("one two three four");
  store.note = { ...store.note!, title: "Plan B", body: "zero one two three" };
  await draft.save();
  // Only the body was edited here, so the title from elsewhere stays. In the body, "zero" and
  // "four" are both additions to the common base and both survive.
  expect(store.note).toMatchObject({ title: "Plan B", body: "zero one two three four" });
  expect(editor.text).toBe("zero one two three four");
  expect(draft.state.getSnapshot()).toMatchObject({ dirty: false, title: "Plan B" });
});

test("edits in two places stay beside one made elsewhere between them", async () => {
  const { store, draft, editor } = open(aStore("- [ ] a\n- [ ] b\n- [ ] c"));
  editor.type("- [x] a\n- [ ] b\n- [x] c");
  store.note = { ...store.note!, body: "- [ ] a\n- [x] b\n- [ ] c" };
  // Catching up works both ways: it brings in the middle tick and also stores the two made here.
  await draft.catchUp();
  expect(store.note?.body).toBe("- [x] a\n- [x] b\n- [x] c");
  expect(editor.text).toBe(store.note?.body);
});

test("a change made elsewhere is shown also right after an edit that leaves the text as it is", async () => {
  const { store, draft, editor } = open();
  editor.type("one two three");
  store.note = { ...store.note!, body: "zero one two three" };
  await draft.catchUp();
  expect(editor.text).toBe("zero one two three");
  // The editor reported a change, but its text equals the stored one, so there is nothing to
  // write.
  expect(store.writes).toBe(0);
});

test("undo is offered for what was changed here, and never for what sync may have brought", async () => {
  const { store, draft, editor } = open();
  const origins: string[] = [];
  // The spread copies only the object's own properties. getMarkdown is one, being an arrow
  // function in a field, while applyExternal is a method of the class and is given anew.
  draft.attach({
    ...editor,
    applyExternal(_incoming, _base, origin) {
      origins.push(origin);
      return false;
    },
  });
  const here = { types: ["note"], ids: ["n"] };
  // The same announcement, but it also names the note among those that came by sync.
  const synced = { ...here, syncedIds: ["n"] };
  // In the last case nobody has said where the change comes from.
  for (const heard of [[here], [here, synced], [synced, here], [{ types: ["note"] }], [here], []]) {
    for (const changed of heard) draft.handleChanges(changed);
    store.note = { ...store.note!, body: `${store.note!.body} more` };
    await draft.catchUp();
  }
  // One announcement with syncedIds or without ids is enough for "sync", in whatever order they
  // come, and so is none at all. The fifth round is "device" again, so a doubt lasts only until
  // the next catch-up.
  expect(origins).toEqual(["device", "sync", "sync", "sync", "device", "sync"]);
  expect(draft.handleChanges({ types: ["note"], ids: ["another"] })).toBe(false);
});

test("another device may bring back the text that was saved here before", async () => {
  const { store, draft, editor } = open();
  editor.type("one");
  await draft.save();
  // The second text equals the one saved here. It must not be taken for an echo of that save and
  // skipped.
  for (const body of ["one, changed", "one"]) {
    store.note = { ...store.note!, body };
    await draft.catchUp();
    expect(editor.text).toBe(body);
  }
});

test("a note that was only looked at keeps its text to the letter", async () => {
  const { store, draft, editor } = open(aStore("* one\r\n* two"));
  // Set without type(), so the draft hears of no change. An editor may write the same list with
  // other signs and line ends, and that alone is no edit.
  editor.text = "- one\n- two";
  expect(draft.readBody()).toBe("* one\r\n* two");
  await draft.leave();
  expect(store.writes).toBe(0);
});

test("a text that cannot be stored waits for its note to be opened again, and holds up the closing window", async () => {
  const { store, draft, editor } = open();
  store.refuse = true;
  editor.type("precious");
  expect(await draft.save()).toBe(false);
  expect(draft.state.getSnapshot()).toMatchObject({ dirty: true, error: "The disk is full." });
  await draft.leave();
  // The draft that was left unsaved is found again under the id of its note, with its text.
  const again = await readDraft("n");
  expect(again?.state.getSnapshot().body).toBe("precious");
  // dispatchEvent returns false when a listener has called preventDefault, which is how a page
  // asks before it closes.
  const asksBeforeClosing = () => !dispatchEvent(new Event("beforeunload", { cancelable: true }));
  expect(asksBeforeClosing()).toBe(true);

  store.refuse = false;
  // Nobody calls save here, so the draft has to try again by itself.
  await vi.advanceTimersByTimeAsync(5000);
  expect(store.note?.body).toBe("precious");
  expect(asksBeforeClosing()).toBe(false);
});

test("the closing window sends its text at once, also behind a save under way", async () => {
  const { store, draft, editor } = open();
  let release = () => {};
  store.hold = new Promise((resolve) => (release = resolve));
  editor.type("one two three four");
  void draft.save();
  await vi.advanceTimersByTimeAsync(0);
  // The invisible zero-width space at the end is expected to be missing from the stored text.
  editor.type("one two three four, last word\u200b");
  window.dispatchEvent(new Event("pagehide"));
  release();
  // The clock stands still, so the last words can't come from a later timed save. They must have
  // been sent on pagehide, although the first write was still held.
  await vi.advanceTimersByTimeAsync(0);
  expect(store.note?.body).toBe("one two three four, last word");
});

test("a change from elsewhere that no page can show turns the editor into source, with all words", async () => {
  const { store, draft, editor } = open();
  editor.applyExternal = () => {
    throw new Error("too deep");
  };
  editor.type("one two three mine");
  store.note = { ...store.note!, body: "theirs one two three" };
  await draft.catchUp();
  // The editor took nothing over, so the merged text has to come from the draft itself, with
  // "theirs" and "mine" both in it.
  expect(draft.state.getSnapshot()).toMatchObject({
    onlySource: true,
    body: "theirs one two three mine",
  });
});

test("a note without a title is stored as untitled", async () => {
  const { store, draft } = open();
  draft.setTitle("  ");
  await draft.save();
  expect(store.note?.title).toBe("Untitled note");
});

test("the letters of a picture are the store's alone, and merging never mixes two of them", async () => {
  const picture = (letter: string) => `![a](data:image/png;base64,${letter.repeat(2000)})`;
  const { store, draft, editor } = open(aStore(picture("a")));
  // The address with its 2000 letters is shortened for the editor. What surrounds the letters
  // takes 28 characters, which leaves fewer than 22 for what replaces them.
  expect(editor.text.length).toBeLessThan(50);
  store.note = { ...store.note!, body: `${picture("b")}\n\n${store.note!.body}` };
  await draft.catchUp();
  editor.type(`${editor.text}!`);
  await draft.save();
  expect(store.note.body).toBe(`${picture("b")}\n\n${picture("a")}!`);

  const [first] = editor.text.split("\n");
  store.note = { ...store.note, body: store.note.body.replace(picture("a"), picture("c")) };
  // The second picture now becomes a copy of the first here, while the store has just given it
  // other letters. Both sides have changed the same place.
  editor.type(editor.text.replace(/!\[a\]\([^)]*\)!/, first!));
  await draft.save();
  for (const body of [store.note.body, draft.addresses.restore(editor.text)]) {
    // Each picture was made of one repeated letter, so a set larger than 1 would mean that two
    // were mixed. Three pictures remain, because both versions of the disputed one are kept.
    expect(body.match(/(?<=base64,)[^)]*/g)!.map((letters) => new Set(letters).size)).toEqual([
      1, 1, 1,
    ]);
  }
});

test("letters typed right beside a long address stay where they are, and so does the address", async () => {
  const letters = "x1Y/".repeat(500);
  const { store, draft, editor } = open(aStore(`data:image/png;base64,${letters}`));
  editor.type(`${editor.text}s`);
  const saved = draft.save();
  // Typed while the save with "s" is under way, so the address grows at its end twice, once during
  // a write.
  editor.type(`${editor.text}t`);
  await saved;
  // Puts a letter at the other end, between the comma and the shortened part, which must still be
  // recognised there.
  editor.type(editor.text.replace(",", ",A"));
  await draft.save();
  await draft.catchUp();
  expect(store.note?.body).toBe(`data:image/png;base64,A${letters}st`);
  expect(draft.addresses.restore(editor.text)).toBe(store.note!.body);
});

test("what is left of an address that is being deleted stays as short as it stands on the screen", async () => {
  const { store, draft, editor } = open(aStore(`![a](data:image/png;base64,${"a".repeat(2000)})`));
  const whole = editor.text;
  // Cuts off "![a](da", so what remains no longer begins as an address. It is stored just as the
  // editor shows it, without the 2000 letters.
  editor.type(whole.slice(7));
  await draft.save();
  expect(store.note?.body).toBe(whole.slice(7));
  // Bringing back the beginning, as undo would, makes the address whole, so its letters must still
  // be known after the save without them.
  editor.type(whole);
  await draft.save();
  expect(store.note?.body).toHaveLength(2000 + "![a](data:image/png;base64,)".length);
});
