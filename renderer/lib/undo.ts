// The undo key takes back the last visible change: in a field, in an open form, or on the screen.
// Actions belong to the kind of thing that was changed, so a to-do completed on Home can be
// reopened on the to-do screen too.

import { useEffect, useEffectEvent } from "react";
import type { Document, DocumentStep } from "../../shared/documents.ts";
import { errorText } from "./error-text.ts";
import { createStore } from "./store.ts";

export type ActionKind = "todo" | "list" | "event" | "ring" | "card" | "chat";

interface Action {
  kind: ActionKind;
  /** Describes the action: "Deleted “Milk”". */
  label: string;
  at: number;
  /** What was changed. When missing, every screen of this kind shows it. */
  steps?: readonly DocumentStep[];
  /**
   * Answers false if nothing is left to take back, for example because somebody has deleted it.
   * When missing, the action can't be taken back.
   */
  revert?: () => Promise<unknown>;
}

/** Says whether the screen shows a thing, given as it was before an action or as it became. */
export type Shows = (version: Document) => boolean;

/** A form that is a part of the screen, so that its changes are taken back in turn with actions. */
export interface FormChanges {
  changedAt: () => number;
  undo: () => unknown;
}

interface News extends Pick<Action, "kind"> {
  text: string;
  /** The action that the message names, while it can be taken back. */
  action?: Action;
}

/** Each action stores earlier versions of documents, and a window may stay open for weeks. */
const MAX_ACTIONS = 200;

/** All actions that can be taken back, the newest last. */
const actions = createStore<readonly Action[]>([]);
/** The message that the user sees: the last action, or the last one that was taken back. */
const news = createStore<News | null>(null);
export const undoNews: Pick<typeof news, "getSnapshot" | "subscribe"> = news;
export const hideUndoNews = (): void => news.set(null);

const reverting = new Set<Action>();
const underWay = new Map<Promise<unknown>, ActionKind>();
let last: Promise<unknown> = Promise.resolve();

/** Records the actions for one kind of thing. */
export function undoFor(kind: ActionKind) {
  /** Call this when everything that belongs to the action has been saved. */
  const push = (done: Omit<Action, "kind" | "at">): void => {
    const action = { ...done, kind, at: performance.now() };
    actions.set((all) => [...all, action].slice(-MAX_ACTIONS));
    announce(action);
  };
  return {
    push,
    /** Records an action that the host can take back, if it changed anything. */
    pushSteps(label: string, steps: readonly DocumentStep[]): void {
      if (steps.length) push({ label, steps, revert: () => assistant.docsTakeBack(steps) });
    },
    /** If the user presses undo before the action has finished, it is taken back afterwards. */
    action:
      <Args extends unknown[], Result>(act: (...args: Args) => Promise<Result>) =>
      (...args: Args): Promise<Result> => {
        const acting = act(...args);
        underWay.set(acting, kind);
        const land = () => void underWay.delete(acting);
        acting.then(land, land);
        return acting;
      },
  };
}

/** The descriptions of all actions that can be taken back, the newest last. */
export function undoable(kind: ActionKind): string[] {
  return actions.getSnapshot().flatMap((action) => (action.kind === kind ? action.label : []));
}

export function clearUndo(): void {
  actions.set([]);
  news.set(null);
}

function announce(action: Action): void {
  news.set({ kind: action.kind, text: action.label, ...(action.revert && { action }) });
}

/** Whether the user sees what would be taken back, in the message or on the screen. */
function isSeen(action: Action, shows: Shows): boolean {
  if (!action.steps || news.getSnapshot()?.action === action) return true;
  // Nothing is lost when something deleted comes back.
  return action.steps.some(
    ({ before, after }) => !after || shows(after) || (before !== undefined && shows(before)),
  );
}

/**
 * Takes back the newest action on these kinds of things. If this fails, it can be tried again. An
 * action that the user can't see is only named at first, and taken back when undo is pressed again.
 */
export function undo(kinds: readonly ActionKind[], shows: Shows = () => true): Promise<unknown> {
  const known = actions.getSnapshot();
  const newest = (isMeant = (_: Action) => true) => {
    const isFree = (action: Action) => kinds.includes(action.kind) && !reverting.has(action);
    const action = actions.getSnapshot().findLast((one) => isFree(one) && isMeant(one));
    if (action) reverting.add(action);
    return action;
  };
  const [acting] = [...underWay].findLast(([, kind]) => kinds.includes(kind)) ?? [];
  if (acting) underWay.delete(acting);
  const action = acting ? undefined : newest();
  if (action && !isSeen(action, shows)) {
    reverting.delete(action);
    last = last.then(() => announce(action));
    return last;
  }
  const place = assistant.place();
  last = Promise.allSettled([acting, last]).then(() => {
    // Another workspace may be open by now, which others read.
    if (assistant.place() !== place) return;
    // If the unfinished action fails, nothing is taken back, and certainly not an older one.
    return takeBack(acting ? newest((one) => !known.includes(one)) : action);
  });
  return last;
}

/** Takes back what was done last, in the form or outside it. */
export function undoInTurn(kinds: readonly ActionKind[], form: FormChanges, isHeld: boolean): void {
  const changedAt = form.changedAt();
  // In a text field, the key only undoes typing, even if none is left.
  const since = changedAt || (isWriting(document.activeElement) ? Infinity : 0);
  const isLater = (action: Action) =>
    kinds.includes(action.kind) && !reverting.has(action) && action.at > since;
  const isActing = [...underWay.values()].some((kind) => kinds.includes(kind));
  if (!isActing && !actions.getSnapshot().some(isLater)) form.undo();
  else if (!isHeld) void undo(kinds);
}

async function takeBack(action: Action | undefined): Promise<void> {
  if (!action) return;
  const { kind, label } = action;
  try {
    const isDone = action.revert !== undefined && (await action.revert()) !== false;
    actions.set((all) => all.filter((one) => one !== action));
    const why = action.revert ? " (changed or deleted since)" : "";
    news.set({ kind, text: isDone ? `Taken back: ${label}` : `Not taken back: ${label}${why}` });
  } catch (failure) {
    news.set({ kind, text: `Not taken back: ${errorText(failure)}`, action });
  } finally {
    reverting.delete(action);
  }
}

/**
 * A key that is held down may go on through typed text, but never takes back further actions: the
 * user couldn't read what they were.
 */
type OnUndo = (isHeld: boolean) => void;

/** What is open at the moment; the topmost is the last one. */
const layers: OnUndo[] = [];

/** Calls `onUndo` for the undo key, unless the user types or something else is open on top. */
export function useUndoKey(onUndo: OnUndo, isOpen = true): void {
  const layer = useEffectEvent(onUndo);
  useEffect(() => {
    if (!isOpen) return;
    const mine: OnUndo = (isHeld) => layer(isHeld);
    layers.push(mine);
    return () => void layers.splice(layers.indexOf(mine), 1);
  }, [isOpen]);
}

/** Fields that the user has emptied. Here the browser's own undo can restore the text. */
const emptied = new WeakSet<EventTarget>();

const NOT_WRITTEN = ["checkbox", "radio", "date", "time", "range", "color"];

/** These undo typing together with their other changes, also while they slide out after saving. */
const FORMS = ".side-panel, .ring-composer";

function isWriting(field: Element | null): boolean {
  if (!(field instanceof HTMLElement)) return false;
  if (!field.matches("input, textarea")) return field.isContentEditable;
  const { type, value } = field as HTMLInputElement;
  return !NOT_WRITTEN.includes(type) && (value !== "" || emptied.has(field));
}

function onInput(event: Event): void {
  const { value } = event.target as HTMLInputElement;
  const isUndo = (event as InputEvent).inputType === "historyUndo";
  if (value === "" && !isUndo) emptied.add(event.target!);
  else emptied.delete(event.target!);
}

/** Keeps the browser from undoing the last typing in another field and moving the focus there. */
function onBeforeInput(event: InputEvent): void {
  const { inputType, target } = event;
  if (!inputType.startsWith("history") || target === document.activeElement) return;
  event.preventDefault();
  event.stopPropagation();
  // From the title of a note its text can be undone, unless something lies over the note.
  if (inputType === "historyUndo" && (target as HTMLElement).isContentEditable)
    layers.at(-1)?.(false);
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.key.toLowerCase() !== "z" || !(event.metaKey || event.ctrlKey)) return;
  const { activeElement } = document;
  if (event.shiftKey || event.altKey) return;
  if (isWriting(activeElement) && !activeElement?.closest(FORMS)) return;
  const top = layers.at(-1);
  if (!top) return;
  event.preventDefault();
  top(event.repeat);
}

// In the capture phase, because dialogs and menus stop keys from getting any further.
globalThis.addEventListener?.("input", onInput, true);
globalThis.addEventListener?.("beforeinput", onBeforeInput, true);
globalThis.addEventListener?.("keydown", onKeyDown, true);
