// The text of the open note, between its editor and the store. No typed word may be lost,
// and none of those that the assistant, another window or another device write meanwhile:
//
// - Edits are saved on their own after a pause, and when the note, the panel or the window
//   is left.
// - A write names the text it started from. The host keeps what others have changed since,
//   and answers with the text that is then stored.
// - Reads and writes take turns, so `stored` is always what both sides started from.
// - Undo takes back nothing that sync has brought: somebody else may have typed it.
// - A note that is deleted elsewhere while somebody writes in it comes back.
//
// A picture in the text is millions of letters. Here and in the editors a short name stands for
// them: only the store, the clipboard and the pictures on screen get them.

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

export const UNTITLED = "Untitled note";

const SAVE_PAUSE_MS = 400;
/** Someone who never pauses loses no more than this, whatever happens. */
const SAVE_LIMIT_MS = 1500;
/** A very long note is not at it all the time. */
const PAUSES_PER_SAVE = 5;
const RETRY_MS = 5000;
const COMPOSING_PAUSE_MS = 500;

export interface NoteText {
  title: string;
  body: string;
}

export interface DraftState extends NoteText {
  /** No page can be made of the body: it is shown as it is written. */
  onlySource: boolean;
  /** The body may be behind the live editor; `readBody` brings it up to date. */
  dirty: boolean;
  saving: boolean;
  error: string | null;
}

export interface BodyEditor {
  /** True when edits made here were kept beside the change. Undo takes back one of this device. */
  applyExternal(incoming: string, base: string | undefined, origin: ChangeOrigin): boolean;
  /** Takes the focus, and goes on behind the words. */
  typeAtEnd?(words: string): void;
  /** An input method is at work on a word, which no change may touch until it is finished. */
  isComposing?(): boolean;
  /** Given by the editor that holds something else than text. */
  getMarkdown?(): string;
  place?(): Place | undefined;
  /** The keyboard goes along with whoever was writing. */
  goTo?(place: Place, isWriting: boolean): void;
}

export interface NoteAccess {
  /** Undefined when the note is gone. */
  read(id: string): Promise<Document | undefined>;
  /** Answers the note as it is then stored. */
  write(id: string, edit: DocumentEdit): Promise<Document>;
  restore(note: DocumentInput): Promise<Document>;
  delete(id: string): Promise<unknown>;
  /** The notebook that is open: a note must not come back in another one. */
  workspace(): Promise<string | null>;
}

const bridgeAccess: NoteAccess = {
  read: async (id) => (await assistant.docsList({ type: "note", ids: [id] }))[0],
  write: (id, edit) => assistant.docsUpdate(id, edit),
  restore: (note) => assistant.docsCreate(note),
  delete: (id) => assistant.docsDelete(id),
  workspace: async () => (await assistant.workspaceState()).activeId,
};

/** Where each note of this window was left, and in which text. */
const places = new Map<string, { place: Place; body: string }>();

/** The notes with edits that are not stored yet, also those that have been left. */
const unsaved = new Map<string, NoteDraft>();

/** Those of them that the host has refused. */
export const notStored: Store<readonly NoteDraft[]> = createStore<readonly NoteDraft[]>([]);

export async function saveDrafts(): Promise<void> {
  await Promise.all([...unsaved.values()].map((draft) => draft.save()));
}

onLeaving(() => {
  for (const draft of unsaved.values()) draft.sendNow();
});

// What the host could not store, on a full disk perhaps, would go with the window: the browser
// asks first.
globalThis.addEventListener?.("beforeunload", (event) => {
  if (notStored.getSnapshot().length) event.preventDefault();
});

export function openDraft(note: Document): NoteDraft {
  return unsaved.get(note.id) ?? new NoteDraft(note);
}

/**
 * A note to write in at once, while `create` has the host make it. If that fails, what was
 * written is stored as that of a note deleted elsewhere.
 */
export function newDraft(create: (note: DocumentInput) => Promise<unknown>): NoteDraft {
  const note = { id: crypto.randomUUID(), type: "note", title: UNTITLED, body: "" };
  const now = new Date().toISOString();
  const rest = { space: "personal", data: {}, tags: [], createdAt: now, updatedAt: now };
  return new NoteDraft({ ...note, ...rest }, bridgeAccess, create(note));
}

/** A stored note by its id, or the one edited last; undefined when there is none. */
export async function readDraft(id?: string | null): Promise<NoteDraft | undefined> {
  const known = id ? unsaved.get(id) : undefined;
  if (known) {
    // What it lacks would be a step to undo. But a long text may take its time to be stored.
    if (!known.isOnItsWay) await known.catchUp();
    return known;
  }
  const [note] = await assistant.docsList({ type: "note", ...(id ? { ids: [id] } : { limit: 1 }) });
  return note && openDraft(note);
}

export class NoteDraft {
  readonly id: string;
  readonly state: Store<DraftState>;
  readonly addresses = addressesOfNote();

  readonly #access: NoteAccess;
  #stored: Document;
  /** What the next write meets in the store: the text stored last, or on its way there. */
  #base: NoteText;
  #editor: BodyEditor | null = null;
  /** Where the changes come from that the next text from the store brings, as far as is known. */
  #origin: ChangeOrigin | undefined;
  /** The live editor has edits that `state.body` lacks. */
  #bodyInEditor = false;
  #deleted = false;
  /** Where it was opened. By the first edit the next one may be opening behind the screen. */
  readonly #workspace: Promise<string | null>;
  #edits = 0;
  #isOnItsWay = false;
  #turn: Promise<unknown>;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #unsavedSince: number | undefined;
  #lastSaveMs = 0;

  /** Nothing is read or written before `made` has settled. */
  constructor(note: Document, access: NoteAccess = bridgeAccess, made?: Promise<unknown>) {
    this.#turn = Promise.allSettled([made]);
    this.id = note.id;
    this.#access = access;
    this.#workspace = access.workspace().catch(() => null);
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

  /** Whether the host is storing it at this moment. */
  get isOnItsWay(): boolean {
    return this.#isOnItsWay;
  }

  /** For a component's `ref`. An editor can go at any moment, with what was typed in it last. */
  attach = (editor: BodyEditor | null): void => {
    if (!editor) this.readBody();
    this.#editor = editor;
  };

  /** Before the editor goes. */
  #keepPlace(): void {
    const body = this.readBody();
    try {
      const place = this.#editor?.place?.();
      if (place) places.set(this.id, { place, body });
    } catch {
      // The text is what counts, and is still to be saved.
    }
  }

  /** Where one was in this note, even if others have changed it since. */
  goBack(isWriting: boolean): void {
    const left = places.get(this.id);
    if (!left) return;
    const at = placeAfter(left.place.at, left.body, this.state.getSnapshot().body);
    try {
      this.#editor?.goTo?.({ ...left.place, at }, isWriting);
    } catch {
      // The note can be written in all the same.
    }
  }

  setTitle(title: string): void {
    this.#edited({ title, dirty: true });
  }

  /** From the source editor. */
  setBody(body: string): void {
    const text = cleaned({ ...this.state.getSnapshot(), body });
    const dirty = text.title !== this.#base.title || text.body !== this.#base.body;
    this.#edited({ body, dirty });
  }

  /** What was typed for this note before it was on screen. */
  typeAtEnd(typed: string): void {
    const words = this.addresses.shorten(typed);
    if (this.#editor?.typeAtEnd) return this.#editor.typeAtEnd(words);
    const body = this.readBody();
    if (words) this.setBody(body ? `${body}\n\n${words}` : words);
  }

  /** From the live editor, which writes its markdown only when asked. */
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

  /** For another editor. What could not be a page before may be one now. */
  changeEditor(): void {
    this.#keepPlace();
    this.#set({ onlySource: isTooDeep(this.readBody()) });
  }

  /** The live editor cannot go on with the note. */
  showSource(): void {
    this.#keepPlace();
    this.#editor = null;
    this.#set({ onlySource: true });
  }

  /** Of the store's changes, before any text that has them. */
  hear(changed: ChangedDocuments | undefined): boolean {
    if (changed?.ids && !changed.ids.includes(this.id)) return false;
    // Both may have changed it at once.
    const isOfDevice = changed?.ids && !changed.syncedIds?.includes(this.id);
    this.#origin = isOfDevice ? (this.#origin ?? "device") : "sync";
    return true;
  }

  /** Takes in what others have written. False when the note is gone, and nothing keeps it. */
  catchUp(): Promise<boolean> {
    return this.#inTurn(async () => {
      const note = await this.#access.read(this.id);
      const { dirty } = this.state.getSnapshot();
      // The host merges line by line, so that both sides may have changed several places.
      if (note && dirty && this.#textOf(note).body !== this.#base.body) await this.#write(note);
      else if (note) this.#takeIn(note, this.#base);
      return !!note || dirty;
      // A failed read is made up for by the next change, and by the answer to the next save.
    }).catch(() => true);
  }

  /** False when the text could not be stored; the state says why. */
  save({ quiet = false } = {}): Promise<boolean> {
    return this.#inTurn(async () => {
      this.#stopTimer();
      if (!this.state.getSnapshot().dirty) {
        this.#settle();
        return true;
      }
      if (!quiet) this.#set({ saving: true, error: null });
      try {
        await this.#write();
        return true;
      } catch (failure) {
        this.#set({ saving: false, error: errorText(failure) });
        this.#saveIn(RETRY_MS);
        return false;
      }
    });
  }

  /** The editor is about to go. */
  async leave(): Promise<void> {
    this.#keepPlace();
    this.#editor = null;
    await this.save({ quiet: true });
  }

  sendNow(): void {
    this.readBody();
    const edit = this.#edit();
    if (Object.keys(edit).length) this.#access.write(this.id, edit).catch(() => {});
  }

  delete(): Promise<void> {
    return this.#inTurn(async () => {
      await this.#access.delete(this.id);
      this.#deleted = true;
      this.#stopTimer();
      this.#settle();
    });
  }

  /** An empty line just typed is nothing to write: `stored` is then taken for the answer. */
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
        this.#isOnItsWay = true;
        stored = await this.#access.write(this.id, edit);
        this.#lastSaveMs = Date.now() - startedAt;
      } catch (failure) {
        this.#base = this.#textOf(this.#stored);
        if (!(await this.#isGone())) throw failure;
        const body = this.addresses.restore(written.body);
        stored = await this.#access.restore({ ...this.#stored, ...written, body });
      } finally {
        this.#isOnItsWay = false;
      }
    }
    this.#set({ saving: false, error: null });
    if (edits === this.#edits) this.#settle();
    else {
      // Even when it now reads as it did before this save.
      this.#set({ dirty: true });
      this.#saveSoon();
    }
    this.#takeIn(stored, written);
  }

  /** What differs from the note as it was. */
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

  async #isGone(): Promise<boolean> {
    if ((await this.#access.workspace()) !== (await this.#workspace)) return false;
    return !(await this.#access.read(this.id));
  }

  /** Brings in what is stored now; `base` is what it and the text here both began with. */
  #takeIn(note: Document, base: NoteText): void {
    const incoming = this.#textOf(note);
    // A pasted picture may come back under another name. As a change it would outlast undo.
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
    // Titles are not merged: one that was changed here stays.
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

  /** Nothing is left to save. */
  #settle(): void {
    unsaved.delete(this.id);
    this.#set({ dirty: false, error: null });
  }

  #edited(change: Partial<DraftState>): void {
    if (this.#deleted) return;
    this.#edits++;
    this.#set(change);
    unsaved.set(this.id, this);
    this.#saveSoon();
  }

  #saveSoon(): void {
    this.#unsavedSince ??= Date.now();
    const leastMs = PAUSES_PER_SAVE * this.#lastSaveMs;
    const left = this.#unsavedSince + Math.max(SAVE_LIMIT_MS, leastMs) - Date.now();
    this.#saveIn(Math.max(0, Math.min(Math.max(SAVE_PAUSE_MS, leastMs), left)));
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

/** Without the zero-width spaces that pasted text and editors leave behind. */
function cleanBody(body: string): string {
  return body.replaceAll("\u200b", "");
}
