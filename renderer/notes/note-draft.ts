// The text of the open note, between its editor and the store. No typed word may be lost,
// and none of those that the assistant, another window or another device write meanwhile:
//
// - Edits are saved on their own after a pause, and when the note, the panel or the window
//   is left.
// - Writing replaces the whole body. So before each write the stored note is read, and what
//   is new in it is merged into the text.
// - Reads and writes take turns, so `stored` is always what both sides started from.

import type { Document } from "../../shared/documents.ts";
import { errorText } from "../lib/error-text.ts";
import { createStore, type Store } from "../lib/store.ts";
import { mergeText } from "./editor/merge.ts";

export const UNTITLED = "Untitled note";

const SAVE_PAUSE_MS = 1200;
/** Someone who never pauses loses no more than this, whatever happens. */
const SAVE_LIMIT_MS = 4000;
const RETRY_MS = 5000;

export interface NoteText {
  title: string;
  body: string;
}

export interface DraftState extends NoteText {
  /** The body may be behind the live editor; `readBody` brings it up to date. */
  dirty: boolean;
  saving: boolean;
  error: string | null;
}

export interface BodyEditor {
  /** True when edits made here were kept beside the change. */
  applyExternal(incoming: string, base?: string): boolean;
  /** Given by the editor that holds something else than text. */
  getMarkdown?(): string;
}

export interface NoteAccess {
  /** Undefined when the note is gone. The title known so far finds it quickly. */
  read(id: string, title: string): Promise<NoteText | undefined>;
  write(id: string, text: NoteText): Promise<unknown>;
}

const bridgeAccess: NoteAccess = {
  async read(id, title) {
    const find = (notes: Document[]) => notes.find((note) => note.id === id);
    return (
      find(await assistant.docsList({ type: "note", title })) ??
      find(await assistant.docsList({ type: "note" }))
    );
  },
  write: (id, text) => assistant.docsUpdate(id, { ...text }),
};

/** Texts that could not be saved when their note was left. They wait for its return. */
const unsaved = new Map<string, NoteDraft>();

export function openDraft(note: Document): NoteDraft {
  return unsaved.get(note.id) ?? new NoteDraft(note);
}

export class NoteDraft {
  readonly id: string;
  readonly state: Store<DraftState>;

  readonly #access: NoteAccess;
  #stored: NoteText;
  #editor: BodyEditor | null = null;
  /** The live editor has edits that `state.body` lacks. */
  #bodyInEditor = false;
  #edits = 0;
  #turn: Promise<unknown> = Promise.resolve();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #unsavedSince: number | undefined;

  constructor(note: Pick<Document, "id" | "title" | "body">, access: NoteAccess = bridgeAccess) {
    this.id = note.id;
    this.#access = access;
    this.#stored = textOf(note);
    this.state = createStore<DraftState>({
      ...this.#stored,
      dirty: false,
      saving: false,
      error: null,
    });
  }

  /** For a component's `ref`. */
  attach = (editor: BodyEditor | null): void => {
    this.#editor = editor;
  };

  setTitle(title: string): void {
    this.#edited({ title, dirty: true });
  }

  /** From the source editor. */
  setBody(body: string): void {
    const dirty = !isSame(cleaned({ ...this.state.getSnapshot(), body }), this.#stored);
    this.#edited({ body, dirty });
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

  /** Takes in what others have written. */
  async catchUp(): Promise<void> {
    // A failed read is made up for by the next change, and by the read before a save.
    await this.#inTurn(() => this.#takeLatest()).catch(() => {});
  }

  /** False when the text could not be stored; the state says why. */
  save({ quiet = false } = {}): Promise<boolean> {
    return this.#inTurn(async () => {
      this.#stopTimer();
      try {
        if (this.state.getSnapshot().dirty) {
          if (!quiet) this.#set({ saving: true, error: null });
          if (!(await this.#takeLatest())) {
            this.#set({ saving: false, error: "This note is no longer in the notebook." });
            return false;
          }
          await this.#write();
        }
        unsaved.delete(this.id);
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
    this.readBody();
    this.#editor = null;
    if (this.state.getSnapshot().dirty) unsaved.set(this.id, this);
    await this.save({ quiet: true });
  }

  /** The window is closing: there is time to send the text, none to wait for answers. */
  sendNow(): void {
    if (!this.state.getSnapshot().dirty) return;
    this.readBody();
    this.#access.write(this.id, cleaned(this.state.getSnapshot())).catch(() => {});
  }

  /** The note has been deleted. */
  drop(): void {
    this.#stopTimer();
    this.#set({ dirty: false });
    unsaved.delete(this.id);
  }

  async #write(): Promise<void> {
    this.readBody();
    const text = cleaned(this.state.getSnapshot());
    const edits = this.#edits;
    if (!isSame(text, this.#stored)) await this.#access.write(this.id, text);
    this.#stored = text;
    const typedMeanwhile = edits !== this.#edits;
    this.#set({ saving: false, error: null, dirty: typedMeanwhile });
    if (typedMeanwhile) this.#saveSoon();
  }

  /** False when the note is gone. */
  async #takeLatest(): Promise<boolean> {
    const note = await this.#access.read(this.id, this.#stored.title);
    if (!note) return false;
    const incoming = textOf(note);
    const base = this.#stored;
    this.#stored = incoming;
    // Titles are not merged: one that was changed here stays.
    const isChangedHere = cleaned(this.state.getSnapshot()).title !== base.title;
    if (incoming.title !== base.title && !isChangedHere) this.#set({ title: incoming.title });
    if (incoming.body !== base.body) this.#mergeBody(incoming.body, base.body);
    return true;
  }

  #mergeBody(incoming: string, base: string): void {
    if (!this.#editor) {
      const { body } = this.state.getSnapshot();
      this.#set({ body: mergeText(base, body, incoming)?.text ?? body });
      return;
    }
    if (this.#editor.applyExternal(incoming, base)) {
      if (this.#editor.getMarkdown) this.bodyChanged();
    } else {
      this.#bodyInEditor = false;
      this.#set({ body: incoming });
    }
  }

  #edited(change: Partial<DraftState>): void {
    this.#edits++;
    this.#set(change);
    this.#saveSoon();
  }

  #saveSoon(): void {
    this.#unsavedSince ??= Date.now();
    const left = this.#unsavedSince + SAVE_LIMIT_MS - Date.now();
    this.#saveIn(Math.max(0, Math.min(SAVE_PAUSE_MS, left)));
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
  }
}

function textOf(note: { title: string; body?: string }): NoteText {
  return { title: note.title, body: note.body ?? "" };
}

function cleaned({ title, body }: NoteText): NoteText {
  return { title: title.trim() || UNTITLED, body: cleanBody(body) };
}

/** Without the zero-width spaces that pasted text and editors leave behind. */
function cleanBody(body: string): string {
  return body.replaceAll("\u200b", "");
}

function isSame(a: NoteText, b: NoteText): boolean {
  return a.title === b.title && a.body === b.body;
}
