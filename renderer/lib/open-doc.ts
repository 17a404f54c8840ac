// The note or list that the user has open, so that the assistant understands "this".

import type { OpenDocRef } from "../../shared/chat.ts";
import { sendUnsaved } from "./leaving.ts";

interface ActiveViewState {
  active: string;
  /** The screen before `active`, as the chat panel covers what the user was looking at. */
  previous: string | null;
  selected: Readonly<Record<string, string | null>>;
}

const START: ActiveViewState = { active: "home", previous: null, selected: {} };
const DOCUMENT_VIEWS: Readonly<Record<string, string>> = { notes: "note", lists: "list" };

let state = START;
let draftSaver: (() => Promise<unknown>) | undefined;

export function setActiveView(panelId: string): void {
  if (panelId !== state.active) state = { ...state, active: panelId, previous: state.active };
}

/** The notes and lists screens call this when another document is selected. */
export function publishSelection(viewId: "notes" | "lists", documentId: string | null): void {
  state = { ...state, selected: { ...state.selected, [viewId]: documentId } };
}

export function currentOpenDoc(): OpenDocRef | null {
  const view = state.active === "chat" ? state.previous : state.active;
  const kind = view ? DOCUMENT_VIEWS[view] : undefined;
  const id = view ? state.selected[view] : null;
  return kind && id ? { kind, id } : null;
}

/** Only one screen does this at a time. The returned function doesn't remove a later one. */
export function registerDraftSaver(save: () => Promise<unknown>): () => void {
  draftSaver = save;
  return () => {
    if (draftSaver === save) draftSaver = undefined;
  };
}

/** Never throws. The editor itself reports a text that couldn't be saved. */
export async function saveOpenDraft(): Promise<void> {
  try {
    await draftSaver?.();
  } catch {
    // The editor reports this.
  }
}

/** Call this before a workspace closes, as nothing can be saved afterwards. */
export async function saveBeforeLeaving(): Promise<void> {
  await saveOpenDraft();
  sendUnsaved();
}

export function clearOpenDoc(): void {
  state = START;
}
