// Which note or list the user has in front of them, so that the assistant knows what
// "this" means, and the way to save its unsaved text before the assistant reads it.

import type { OpenDocRef } from "../../shared/chat.ts";
import { sendUnsaved } from "./leaving.ts";

interface ActiveViewState {
  active: string;
  /** Shown before `active`: the chat panel covers what the user was looking at. */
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

/** Told by the notes and lists screens whenever their selection changes. */
export function publishSelection(viewId: "notes" | "lists", documentId: string | null): void {
  state = { ...state, selected: { ...state.selected, [viewId]: documentId } };
}

export function currentOpenDoc(): OpenDocRef | null {
  const view = state.active === "chat" ? state.previous : state.active;
  const kind = view ? DOCUMENT_VIEWS[view] : undefined;
  const id = view ? state.selected[view] : null;
  return kind && id ? { kind, id } : null;
}

/** Only one screen saves drafts at a time. The answer unregisters, unless another took over. */
export function registerDraftSaver(save: () => Promise<unknown>): () => void {
  draftSaver = save;
  return () => {
    if (draftSaver === save) draftSaver = undefined;
  };
}

/** Never fails: the editor itself tells of a text that could not be saved. */
export async function saveOpenDraft(): Promise<void> {
  try {
    await draftSaver?.();
  } catch {
    // See above.
  }
}

/** Before a workspace closes: later there is no store left to save anything in. */
export async function saveBeforeLeaving(): Promise<void> {
  await saveOpenDraft();
  sendUnsaved();
}

export function clearOpenDoc(): void {
  state = START;
}
