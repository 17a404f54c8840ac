// What the undo key takes back: the last thing that one sees. While somebody types, that is a
// letter in the field. Else it belongs to what lies on top: an open form takes back its last
// change, a question nothing, and a screen its last deed, which a message then names. A deed is
// known by the kind of thing it was done to, so a to-do ticked on Home can be taken back there
// and on the to-do screen. Nothing can be done again, and what was done in one workspace ends
// with it.

import { useEffect, useEffectEvent } from "react";
import type { DocumentStep } from "../../shared/documents.ts";
import { errorText } from "./error-text.ts";
import { createStore } from "./store.ts";

export type DeedKind = "todo" | "list" | "event" | "ring" | "card" | "chat";

interface Deed {
  kind: DeedKind;
  /** Names it: "Deleted “Milk”". */
  label: string;
  revert: () => Promise<unknown>;
}

interface News extends Pick<Deed, "kind"> {
  text: string;
  canUndo: boolean;
}

/** Each deed holds documents as they were: a window that stays open for weeks collects many. */
const MOST_DEEDS = 200;

/** Newest last. */
const deeds = createStore<readonly Deed[]>([]);
/** What was done or taken back last. */
const news = createStore<News | null>(null);
export const undoNews: Pick<typeof news, "getSnapshot" | "subscribe"> = news;

/** Being taken back. */
const reverting = new Set<Deed>();
/** Called, and not known to have worked. */
const underWay = new Map<Promise<unknown>, DeedKind>();
// A deed rests on those before it, so its revert has to land before theirs begin.
let last: Promise<unknown> = Promise.resolve();

/** For one kind of thing: how its deeds are noted. */
export function undoFor(kind: DeedKind) {
  /** Call it when all writes of the deed have landed. */
  const push = ({ label, revert }: Omit<Deed, "kind">): void => {
    deeds.set((all) => [...all, { kind, label, revert }].slice(-MOST_DEEDS));
    news.set({ kind, text: label, canUndo: true });
  };
  return {
    push,
    /** The same for what the host takes back; nothing when it did nothing. */
    pushSteps(label: string, steps: readonly DocumentStep[]): void {
      if (steps.length) push({ label, revert: () => assistant.docsTakeBack(steps) });
    },
    /** The deed as it may be called: undone before its writes have landed, it is reverted then. */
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

/** The labels of what can be taken back, newest last. */
export function undoable(kind: DeedKind): string[] {
  return deeds.getSnapshot().flatMap((deed) => (deed.kind === kind ? deed.label : []));
}

export function clearUndo(): void {
  deeds.set([]);
  news.set(null);
}

/** Takes back the newest deed to these kinds of things. One that fails can be tried again. */
export function undo(kinds: readonly DeedKind[]): Promise<unknown> {
  const known = deeds.getSnapshot();
  const newest = (isMeant = (_: Deed) => true) => {
    const isFree = (deed: Deed) => kinds.includes(deed.kind) && !reverting.has(deed);
    const deed = deeds.getSnapshot().findLast((one) => isFree(one) && isMeant(one));
    if (deed) reverting.add(deed);
    return deed;
  };
  const [acting] = [...underWay].findLast(([, kind]) => kinds.includes(kind)) ?? [];
  if (acting) underWay.delete(acting);
  const deed = acting ? undefined : newest();
  last = Promise.allSettled([acting, last]).then(() =>
    // A deed that has failed leaves nothing to take back, least of all an older one.
    takeBack(acting ? newest((one) => !known.includes(one)) : deed),
  );
  return last;
}

async function takeBack(deed: Deed | undefined): Promise<void> {
  if (!deed) return;
  const { kind, label } = deed;
  try {
    await deed.revert();
    deeds.set((all) => all.filter((one) => one !== deed));
    news.set({ kind, text: `Taken back: ${label}`, canUndo: false });
  } catch (failure) {
    news.set({ kind, text: `Not taken back: ${errorText(failure)}`, canUndo: true });
  } finally {
    reverting.delete(deed);
  }
}

/** What lies on top, last. */
const layers: (() => void)[] = [];

/**
 * While it is open, the undo key calls this, unless somebody types or something else has come
 * to lie over it.
 */
export function useUndoKey(onUndo: () => void, isOpen = true): void {
  const layer = useEffectEvent(onUndo);
  useEffect(() => {
    if (!isOpen) return;
    const mine = () => layer();
    layers.push(mine);
    return () => void layers.splice(layers.indexOf(mine), 1);
  }, [isOpen]);
}

/** Fields that the hand has emptied: the browser can bring their text back. */
const emptied = new WeakSet<EventTarget>();

const NOT_WRITTEN = ["checkbox", "radio", "date", "time", "range", "color"];

function isWriting(field: Element | null): boolean {
  // A form that was saved keeps the keyboard while it slides out.
  if (!(field instanceof HTMLElement) || field.closest("[data-closing]")) return false;
  if (!field.matches("input, textarea")) return field.isContentEditable;
  const { type, value } = field as HTMLInputElement;
  return !NOT_WRITTEN.includes(type) && (value !== "" || emptied.has(field));
}

function onInput({ target }: Event): void {
  const field = target as HTMLInputElement;
  if (field.value === "") emptied.add(field);
  else emptied.delete(field);
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.key.toLowerCase() !== "z" || !(event.metaKey || event.ctrlKey)) return;
  if (event.shiftKey || event.altKey || isWriting(document.activeElement)) return;
  const top = layers.at(-1);
  if (!top) return;
  // The browser would take back what was typed last, in whichever field.
  event.preventDefault();
  top();
}

globalThis.addEventListener?.("input", onInput, true);
globalThis.addEventListener?.("keydown", onKeyDown);
