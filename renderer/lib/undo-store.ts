// What can be brought back: one stack for each kind of thing that a screen deletes or
// changes. Entries belong to the workspace they were made in, so leaving it empties all.

import { useEffect, useEffectEvent } from "react";
import type { DocumentStep } from "../../shared/documents.ts";
import { createStore, type Store } from "./store.ts";

export interface UndoStore<Entry> extends Pick<
  Store<readonly Entry[]>,
  "getSnapshot" | "subscribe"
> {
  push(entry: Entry): void;
  /** Removes the entries that match. */
  remove(matches: (entry: Entry) => boolean): void;
  clear: () => void;
}

/** Each step holds documents as they were: a window that stays open for weeks collects many. */
const MOST_STEPS = 100;

const all = new Set<{ clear(): void }>();

/** The state is the stack, newest last. */
export function createUndoStore<Entry>(): UndoStore<Entry> {
  const store = createStore<readonly Entry[]>([]);
  const undo: UndoStore<Entry> = {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    push: (entry) => store.set((entries) => [...entries, entry].slice(-MOST_STEPS)),
    remove: (matches) =>
      store.set((entries) => {
        const kept = entries.filter((entry) => !matches(entry));
        return kept.length === entries.length ? entries : kept;
      }),
    clear: () => store.set((entries) => (entries.length ? [] : entries)),
  };
  all.add(undo);
  return undo;
}

export function clearUndoStores(): void {
  for (const store of all) store.clear();
}

export interface UndoEntry {
  id: string;
  /** Epoch milliseconds. */
  at: number;
  /** Names the action: "Deleted “Milk”". */
  label: string;
  revert: () => Promise<unknown>;
}

export interface UndoStack extends Omit<UndoStore<UndoEntry>, "push"> {
  /** The action as it may be called: undone before its writes have landed, it is reverted then. */
  action: <Args extends unknown[], Result>(
    act: (...args: Args) => Promise<Result>,
  ) => (...args: Args) => Promise<Result>;
  /** Call it when all writes of the action have landed. */
  push(action: Pick<UndoEntry, "label" | "revert">): void;
  /** The same for what the host takes back; nothing when it did nothing. */
  pushSteps(label: string, steps: readonly DocumentStep[]): void;
  /**
   * Reverts the newest action that is not being reverted already; false when there is none.
   * One whose revert fails stays, and can be tried again.
   */
  undo: (onError: (failure: unknown) => void) => boolean;
}

let pushed = 0;

/** A stack of actions, each of which knows how to revert itself. */
export function createUndoStack(): UndoStack {
  const store = createUndoStore<UndoEntry>();
  const reverting = new Set<string>();
  const underWay = new Set<Promise<unknown>>();
  // An action rests on those before it, so its revert has to land before theirs begin.
  let last: Promise<unknown> = Promise.resolve();

  function newest(isMeant = (_: UndoEntry) => true): UndoEntry | undefined {
    const entry = store.getSnapshot().findLast((one) => !reverting.has(one.id) && isMeant(one));
    if (entry) reverting.add(entry.id);
    return entry;
  }

  async function revert({ id, revert }: UndoEntry): Promise<void> {
    try {
      await revert();
      store.remove((entry) => entry.id === id);
    } finally {
      reverting.delete(id);
    }
  }

  const push: UndoStack["push"] = ({ label, revert }) =>
    store.push({ id: `u${pushed++}`, at: Date.now(), label, revert });
  return {
    ...store,
    push,
    action:
      (act) =>
      (...args) => {
        const acting = act(...args);
        underWay.add(acting);
        const land = () => void underWay.delete(acting);
        acting.then(land, land);
        return acting;
      },
    pushSteps(label, steps) {
      if (steps.length) push({ label, revert: () => assistant.docsTakeBack(steps) });
    },
    undo(onError) {
      const known = store.getSnapshot();
      const acting = [...underWay].at(-1);
      if (acting) underWay.delete(acting);
      let entry = acting ? undefined : newest();
      if (!acting && !entry) return false;
      last = Promise.allSettled([acting, last])
        .then(() => {
          // An action that has failed leaves nothing to take back, least of all an older one.
          if (acting) entry = newest((one) => !known.includes(one));
          return entry && revert(entry);
        })
        .catch(onError);
      return true;
    },
  };
}

/** Fields in which somebody has typed. */
const written = new WeakSet<EventTarget>();
const noteWriting = ({ target }: Event) => void (target && written.add(target));

/**
 * Whether the keyboard is writing text, where the undo key keeps its own meaning. An empty field
 * that has just come into sight, as with a list that is back, has nothing to take back itself.
 */
function isTextTarget(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false;
  if (!target.matches("input, textarea"))
    return target.matches("select") || target.isContentEditable;
  if (target.matches("[type=checkbox], [type=radio]")) return false;
  return written.has(target) || (target as HTMLInputElement).value !== "";
}

/** Cmd+Z or Ctrl+Z outside text fields; `undo` answers whether there was anything to undo. */
export function useUndoKey(undo: () => boolean): void {
  const onUndo = useEffectEvent(undo);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key.toLowerCase() !== "z" || !(event.metaKey || event.ctrlKey)) return;
      if (event.shiftKey || event.altKey || isTextTarget(document.activeElement)) return;
      // Behind an open form or question nobody sees what is taken back.
      if (document.querySelector(':not([data-closing]) > [role="dialog"]')) return;
      if (onUndo()) event.preventDefault();
    };
    window.addEventListener("keydown", onKeyDown);
    window.addEventListener("input", noteWriting, true);
    return () => {
      window.removeEventListener("keydown", onKeyDown);
      window.removeEventListener("input", noteWriting, true);
    };
  }, []);
}
