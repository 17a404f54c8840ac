// The text of the open note, between its editor and the store. Nothing may be lost that is typed
// here, or written by the assistant, another window or another device at the same time:
// - Edits are saved after a pause, and when the user leaves the note, the screen or the window.
// - Each write contains the text it started from, so the host keeps what others changed since.
// - Reads and writes never overlap, so `stored` is always the version both sides started from.
// - Undo never takes back what came through sync, since somebody else may have typed it.
// - If a note is deleted elsewhere while somebody writes in it, it is restored.
// A picture in the text is millions of letters long. Here and in the editors it has a short name
// instead. Only the store, the clipboard and the pictures on the screen use the real letters.

import type {
  ChangedDocuments,
  ChangeOrigin,
  Document,
  DocumentEdit,
  DocumentInput,
} from "../../shared/documents.ts";
import { mergeKeepingAll } from "../../shared/text-merge.ts";
import { errorText } from "../lib/error-text.ts";
import { onLeaving } from "../lib/leaving.ts";
import { createStore, type Store } from "../lib/store.ts";
import { addressesOfNote } from "./addresses.ts";
import { isTooDeep } from "./nesting.ts";
import { placeAfter, type Place } from "./place.ts";
import type { FormatAction } from "./source-actions.ts";

export const UNTITLED = "Untitled note";

const SAVE_PAUSE_MS = 400;
/** Somebody who types without a pause loses at most this much, whatever happens. */
const SAVE_LIMIT_MS = 1500;
/** After saving a very long note, the pause lasts this many times as long as saving took. */
const PAUSES_PER_SAVE = 5;
const RETRY_MS = 5000;
const COMPOSING_PAUSE_MS = 500;

export interface NoteText {
  title: string;
  body: string;
}

export interface DraftState extends NoteText {
  /** The text can't be shown as a page, so only the source editor is available. */
  onlySource: boolean;
  /** There are unsaved edits. `body` may still lack them, and `readBody` brings them in. */
  dirty: boolean;
  saving: boolean;
  error: string | null;
}

export interface BodyEditor {
  /** Returns whether the text still has edits made here. Undo takes back only this device's. */
  applyExternal(incoming: string, base: string | undefined, origin: ChangeOrigin): boolean;
  /** Moves the focus to the end of the text and adds the words there. */
  typeAtEnd?(words: string): void;
  /** A word is being composed, as in Japanese, and must not be changed until it is complete. */
  isComposing?(): boolean;
  /** Only editors that don't store plain text have this. */
  getMarkdown?(): string;
  place?(): Place | undefined;
  /** Goes to a place. If the user was writing, the editor also gets the focus. */
  goTo?(place: Place, isWriting: boolean): void;
}

export interface EditorHandle extends Required<Omit<BodyEditor, "getMarkdown">> {
  focus(): void;
  applyAction(action: FormatAction): void;
  undo(): void;
  redo(): void;
}

export interface NoteAccess {
  /** Undefined if the note no longer exists. */
  read(id: string): Promise<Document | undefined>;
  /** Saves the note and returns it as it is then stored. */
  write(id: string, edit: DocumentEdit): Promise<Document>;
  restore(note: DocumentInput): Promise<Document>;
  delete(id: string): Promise<unknown>;
  /** Whether the window still shows the workspace. Another one can have a note of the same id. */
  isOpen(): boolean;
}

/** Saving can take long, and go on while another workspace opens. */
function accessHere(): NoteAccess {
  const [here, place] = [assistant.here(), assistant.place()];
  return {
    read: async (id) => (await here.docsList({ type: "note", ids: [id] }))[0],
    write: here.docsUpdate,
    restore: here.docsCreate,
    delete: here.docsDelete,
    isOpen: () => assistant.place() === place,
  };
}

/** Where the user left each note in this window, and the text it had then. */
const places = new Map<string, { place: Place; body: string }>();

/** All notes with unsaved edits, including those that are no longer open. */
const unsaved = new Set<NoteDraft>();

/** The notes that the host couldn't save. */
export const notStored: Store<readonly NoteDraft[]> = createStore<readonly NoteDraft[]>([]);

export async function saveDrafts(): Promise<void> {
  await Promise.all([...unsaved].map((draft) => draft.save()));
}

onLeaving(() => {
  for (const draft of unsaved) draft.sendNow();
});

// If something couldn't be saved, perhaps because the disk is full, it would be lost with the
// window. So the browser asks first.
globalThis.addEventListener?.("beforeunload", (event) => {
  if (notStored.getSnapshot().length) event.preventDefault();
});

/** If `create` fails, the text is saved as if the note had been deleted elsewhere. */
export function newDraft(create: (note: DocumentInput) => Promise<unknown>): NoteDraft {
  const note = { id: crypto.randomUUID(), type: "note", title: UNTITLED, body: "" };
  const now = new Date().toISOString();
  const rest = { space: "personal", data: {}, tags: [], createdAt: now, updatedAt: now };
  return new NoteDraft({ ...note, ...rest }, accessHere(), create(note));
}

/** Opens a stored note by its id, or the one that was edited last. Undefined if there is none. */
export async function readDraft(id?: string | null): Promise<NoteDraft | undefined> {
  const known = id ? unsavedDraft(id) : undefined;
  if (known) {
    // Updated first, because changes that arrive later would count as a step for undo. If a long
    // text is still being saved, this doesn't wait.
    if (!known.isOnItsWay) await known.catchUp();
    return known;
  }
  const [note] = await assistant.docsList({ type: "note", ...(id ? { ids: [id] } : { limit: 1 }) });
  return note && (unsavedDraft(note.id) ?? new NoteDraft(note));
}

function unsavedDraft(id: string): NoteDraft | undefined {
  return [...unsaved].find((draft) => draft.id === id && draft.isOpen());
}

export class NoteDraft {
  readonly id: string;
  readonly state: Store<DraftState>;
  readonly addresses = addressesOfNote();
  /** Whether the host is saving the note at this moment. */
  isOnItsWay = false;

  readonly #access: NoteAccess;
  #stored: Document;
  /** The text that the next write will find in the store. */
  #base: NoteText;
  #editor: BodyEditor | null = null;
  /** Where the changes in the next text from the store come from, as far as that is known. */
  #origin: ChangeOrigin | undefined;
  /** The live editor contains edits that `state.body` doesn't have. */
  #bodyInEditor = false;
  #deleted = false;
  #edits = 0;
  #turn: Promise<unknown>;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #unsavedSince: number | undefined;
  #lastSaveMs = 0;

  /** Nothing is read or written before `made` has resolved or failed. */
  constructor(note: Document, access = accessHere(), made?: Promise<unknown>) {
    this.#turn = Promise.allSettled([made]);
    this.id = note.id;
    this.#access = access;
    this.#stored = note;
    this.#base = this.#textOf(note);
    this.state = createStore<DraftState>({
      ...this.#base,
      onlySource: isTooDeep(this.#base.body),
      dirty: false,
      saving: false,
      error: null,
    });
  }

  /** The `ref` of the editor. When the editor is removed, its last text is still read. */
  attach = (editor: BodyEditor | null): void => {
    if (!editor) this.readBody();
    this.#editor = editor;
  };

  #keepPlace(): void {
    const body = this.readBody();
    try {
      const place = this.#editor?.place?.();
      if (place) places.set(this.id, { place, body });
    } catch {
      // The text matters more, and still has to be saved.
    }
  }

  /** Goes to where the user last was in this note, even if others have changed it since. */
  goBack(isWriting: boolean): void {
    const last = places.get(this.id);
    if (!last) return;
    const at = placeAfter(last.place.at, last.body, this.state.getSnapshot().body);
    try {
      this.#editor?.goTo?.({ ...last.place, at }, isWriting);
    } catch {
      // The note can be edited all the same.
    }
  }

  setTitle(title: string): void {
    this.#edited({ title, dirty: true });
  }

  /** The source editor calls this when the text has changed. */
  setBody(body: string): void {
    const text = cleaned({ ...this.state.getSnapshot(), body });
    const dirty = text.title !== this.#base.title || text.body !== this.#base.body;
    this.#edited({ body, dirty });
  }

  /** Adds what the user typed for this note before it was on the screen. */
  typeAtEnd(typed: string): void {
    const words = this.addresses.shorten(typed);
    if (this.#editor?.typeAtEnd) return this.#editor.typeAtEnd(words);
    const body = this.readBody();
    if (words) this.setBody(body ? `${body}\n\n${words}` : words);
  }

  /** The live editor calls this on changes, and creates its markdown only on request. */
  bodyChanged(): void {
    this.#bodyInEditor = true;
    this.#edited({ dirty: true });
  }

  readBody(): string {
    if (this.#bodyInEditor && this.#editor?.getMarkdown) {
      this.#set({ body: cleanBody(this.#editor.getMarkdown()) });
      this.#bodyInEditor = false;
    }
    return this.state.getSnapshot().body;
  }

  /** Call this before another editor is opened, which may now be able to show the text. */
  changeEditor(): void {
    this.#keepPlace();
    this.#set({ onlySource: isTooDeep(this.readBody()) });
  }

  /** The live editor can't show this text, so the source editor is used. */
  showSource(): void {
    this.#keepPlace();
    this.#editor = null;
    this.#set({ onlySource: true });
  }

  /** Tells the draft of changes in the store. Returns whether this note is affected. */
  handleChanges(changed: ChangedDocuments | undefined): boolean {
    if (changed?.ids && !changed.ids.includes(this.id)) return false;
    // The note may have been changed both here and through sync.
    const isOfDevice = changed?.ids && !changed.syncedIds?.includes(this.id);
    this.#origin = isOfDevice ? (this.#origin ?? "device") : "sync";
    return true;
  }

  /** Merges what others have written. False if the note was deleted and has no edits here. */
  catchUp(): Promise<boolean> {
    return this.#inTurn(async () => {
      const note = await this.#access.read(this.id);
      const { dirty } = this.state.getSnapshot();
      // The host merges line by line, so both sides may have changed several places.
      if (note && dirty && this.#textOf(note).body !== this.#base.body) await this.#write(note);
      else if (note) this.#takeIn(note, this.#base);
      return !!note || dirty;
      // If reading fails, the next change or the answer to the next save brings the text.
    }).catch(() => true);
  }

  /** Saves the note. Returns false if that failed; the state then says why. */
  save({ quiet = false } = {}): Promise<boolean> {
    return this.#inTurn(async () => {
      this.#stopTimer();
      if (!this.state.getSnapshot().dirty) {
        this.#markSaved();
        return true;
      }
      if (!quiet) this.#set({ saving: true, error: null });
      try {
        await this.#write();
        return true;
      } catch (failure) {
        // Somebody else may have signed in since. They shouldn't read of this note.
        const error = this.isOpen() ? errorText(failure) : null;
        this.#set({ saving: false, error });
        this.#saveIn(RETRY_MS);
        return false;
      }
    });
  }

  /** Call this when the editor is about to be removed. */
  async leave(): Promise<void> {
    this.#keepPlace();
    this.#editor = null;
    await this.save({ quiet: true });
  }

  sendNow(): void {
    this.readBody();
    const edit = this.#edit();
    if (Object.keys(edit).length === 0) return;
    this.#access.write(this.id, edit).catch(() => {});
  }

  delete(): Promise<void> {
    return this.#inTurn(async () => {
      await this.#access.delete(this.id);
      this.#deleted = true;
      this.#stopTimer();
      this.#markSaved();
    });
  }

  /** If there is nothing to write, as after an empty line, `stored` counts as the answer. */
  async #write(stored = this.#stored): Promise<void> {
    while (this.addresses.awaited) await this.addresses.awaited;
    const startedAt = Date.now();
    this.readBody();
    const written = cleaned(this.state.getSnapshot());
    const edit = this.#edit();
    const edits = this.#edits;
    if (Object.keys(edit).length) {
      try {
        this.#base = written;
        this.isOnItsWay = true;
        stored = await this.#access.write(this.id, edit);
        this.#lastSaveMs = Date.now() - startedAt;
      } catch (failure) {
        this.#base = this.#textOf(this.#stored);
        if (!(await this.#isGone())) throw failure;
        const body = this.addresses.restore(written.body);
        stored = await this.#access.restore({ ...this.#stored, ...written, body });
      } finally {
        this.isOnItsWay = false;
      }
    }
    this.#set({ saving: false, error: null });
    if (edits === this.#edits) this.#markSaved();
    else {
      // The text counts as changed, even if it is now the same as before this save.
      this.#set({ dirty: true });
      this.#saveSoon();
    }
    this.#takeIn(stored, written);
  }

  #edit(): DocumentEdit {
    const { title, body } = cleaned(this.state.getSnapshot());
    const base = this.#base;
    const whole = (text: string) => this.addresses.restore(text);
    return {
      ...(title !== base.title && { title }),
      ...(body !== base.body && { body: whole(body), baseBody: whole(base.body) }),
    };
  }

  #textOf({ title, body = "" }: Document): NoteText {
    return { title, body: this.addresses.shorten(body) };
  }

  isOpen(): boolean {
    return this.#access.isOpen();
  }

  async #isGone(): Promise<boolean> {
    return this.isOpen() && !(await this.#access.read(this.id));
  }

  /** `base` is the version from which the stored text and the one here have started. */
  #takeIn(note: Document, base: NoteText): void {
    const incoming = this.#textOf(note);
    // A pasted picture may get another name, which isn't a real change.
    if (incoming.body !== base.body && note.body === this.addresses.restore(base.body)) {
      incoming.body = base.body;
    }
    if (this.#editor?.isComposing?.() && incoming.body !== base.body) {
      this.#stored = { ...note, ...base, body: this.addresses.restore(base.body) };
      this.#base = base;
      setTimeout(() => void this.catchUp(), COMPOSING_PAUSE_MS);
      return;
    }
    this.#stored = note;
    this.#base = incoming;
    // Titles aren't merged. If the title was changed here, it stays.
    const isChangedHere = cleaned(this.state.getSnapshot()).title !== base.title;
    if (incoming.title !== base.title && !isChangedHere) this.#set({ title: incoming.title });
    const origin = this.#origin ?? "sync";
    this.#origin = undefined;
    if (incoming.body !== base.body) this.#mergeBody(incoming.body, base.body, origin);
  }

  #mergeBody(incoming: string, base: string, origin: ChangeOrigin): void {
    if (!this.#editor) {
      const { body } = this.state.getSnapshot();
      this.#set({ body: mergeKeepingAll(base, body, incoming) });
      return;
    }
    let isKept: boolean;
    try {
      isKept = this.#editor.applyExternal(incoming, base, origin);
    } catch {
      this.showSource();
      this.#mergeBody(incoming, base, origin);
      return;
    }
    if (!isKept) {
      this.#bodyInEditor = false;
      this.#set({ body: incoming });
    } else if (this.#editor.getMarkdown) this.bodyChanged();
  }

  #markSaved(): void {
    unsaved.delete(this);
    this.#set({ dirty: false, error: null });
  }

  #edited(change: Partial<DraftState>): void {
    if (this.#deleted) return;
    this.#edits++;
    this.#set(change);
    unsaved.add(this);
    this.#saveSoon();
  }

  #saveSoon(): void {
    this.#unsavedSince ??= Date.now();
    const leastMs = PAUSES_PER_SAVE * this.#lastSaveMs;
    const leftMs = this.#unsavedSince + Math.max(SAVE_LIMIT_MS, leastMs) - Date.now();
    this.#saveIn(Math.max(0, Math.min(Math.max(SAVE_PAUSE_MS, leastMs), leftMs)));
  }

  #saveIn(delayMs: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.save({ quiet: true }), delayMs);
  }

  #stopTimer(): void {
    clearTimeout(this.#timer);
    this.#unsavedSince = undefined;
  }

  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#turn.then(work);
    this.#turn = result.catch(() => {});
    return result;
  }

  #set(change: Partial<DraftState>): void {
    this.state.set((state) => ({ ...state, ...change }));
    const hasFailed = !!this.state.getSnapshot().error;
    if (hasFailed === notStored.getSnapshot().includes(this)) return;
    notStored.set((drafts) =>
      hasFailed ? [...drafts, this] : drafts.filter((draft) => draft !== this),
    );
  }
}

function cleaned({ title, body }: NoteText): NoteText {
  return { title: title.trim() || UNTITLED, body: cleanBody(body) };
}

/** Removes zero-width spaces, which come from pasted text and editors. */
function cleanBody(body: string): string {
  return body.replaceAll("\u200b", "");
}
