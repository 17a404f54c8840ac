// What users have typed into forms but not saved survives a change of screen and a restart. A draft
// never becomes a document by itself; the form only offers it again.

import { useRef, useState, useSyncExternalStore } from "react";
import { flushSync } from "react-dom";
import { onLeaving } from "./leaving.ts";
import { createStore } from "./store.ts";

type Drafts = Readonly<Record<string, unknown>>;

const store = createStore<Drafts>({});
/** The drafts that the host has stored for the open workspace; undefined until it has answered. */
let kept: Drafts | undefined;
let workspace = 0;
/** Names the workspace (`WorkspaceState.place`). */
let place: string | undefined;
/** Drafts that were typed while a workspace was closing, too late for the host, by its place. */
const unsent = new Map<string | undefined, Drafts>();
let timer: ReturnType<typeof setTimeout> | undefined;

const KEEP_PAUSE_MS = 2000;

/** Call this when a workspace opens. What was typed in the meantime stays. */
export async function readFormDrafts(): Promise<void> {
  const opened = workspace;
  const [stored, state] = await Promise.all([
    assistant.formDraftsGet(),
    assistant.workspaceState(),
  ]);
  if (opened !== workspace) return;
  kept = stored;
  place = state.place;
  const earlier = unsent.get(place) ?? stored;
  unsent.delete(place);
  store.set((typed) => (Object.keys(typed).length ? { ...earlier, ...typed } : earlier));
}

/** Call this when a workspace closes, so that its drafts don't appear in the next one. */
export function clearFormDrafts(): void {
  if (kept && kept !== store.getSnapshot()) unsent.set(place, store.getSnapshot());
  workspace++;
  kept = undefined;
  store.set({});
}

function keepNow(): void {
  const drafts = store.getSnapshot();
  if (!kept || kept === drafts) return;
  const before = kept;
  kept = drafts;
  // The next change, or the closing window, tries again.
  assistant.formDraftsKeep(drafts).catch(() => {
    if (kept === drafts) kept = before;
  });
}
onLeaving(keepNow);

// A page or browser that crashes has no chance to save.
store.subscribe(() => {
  if (!kept) return;
  timer ??= setTimeout(() => {
    timer = undefined;
    const isStillOpen = async () => (await assistant.workspaceState()).place === place;
    isStillOpen()
      .then((isOpen) => isOpen && keepNow())
      .catch(() => {});
  }, KEEP_PAUSE_MS);
});

export function draftOf(name: string): unknown {
  return store.getSnapshot()[name];
}

export function putDraft(name: string, draft: unknown): void {
  store.set((drafts) => {
    if (drafts[name] === draft) return drafts;
    const { [name]: _, ...others } = drafts;
    return draft === undefined ? others : { ...others, [name]: draft };
  });
}

export function useHasDraft(name: string): boolean {
  return useSyncExternalStore(store.subscribe, () => draftOf(name) !== undefined);
}

/** The fields that the user hasn't changed may have new values when the form is shown again. */
function typedInto<Draft extends object>(
  initial: Draft,
  draft: Draft,
  beside: readonly (keyof Draft)[],
): object | undefined {
  const fields = Object.keys(draft) as (keyof Draft)[];
  const typed = fields.filter((field) => draft[field] !== initial[field]);
  if (typed.length === 0) return undefined;
  return Object.fromEntries([...typed, ...beside].map((field) => [field, draft[field]]));
}

export type FormDraft<Draft extends object> = ReturnType<typeof useFormDraft<Draft>>;

/**
 * To show another draft, the component has to be mounted anew. The fields in `beside` were chosen
 * before the form was opened, and are stored together with what the user types.
 */
export function useFormDraft<Draft extends object>(
  name: string,
  initial: Draft,
  beside: readonly (keyof Draft)[] = [],
) {
  const [wasBegun, setBegun] = useState(() => draftOf(name) !== undefined);
  const [draft, setDraft] = useState<Draft>(() => ({
    ...initial,
    ...(draftOf(name) as Draft | undefined),
  }));
  /** All versions of the draft with their times, the present one last. */
  const versions = useRef([{ draft, at: 0 }]);
  const latest = () => versions.current.at(-1)!.draft;
  // Saving may fail after another workspace has opened, and the draft must not be stored there.
  const [opened] = useState(workspace);
  const put = (typed: object | undefined) => {
    if (opened === workspace) putDraft(name, typed);
  };
  const show = (next: Draft, at = performance.now()) => {
    versions.current.push({ draft: next, at });
    setDraft(next);
  };
  const keep = () => put(typedInto(initial, latest(), beside));
  return {
    initial,
    draft,
    /** The latest values, even if not drawn yet; undefined if the user has typed nothing. */
    typed: () => (draftOf(name) === undefined ? undefined : latest()),
    /** Whether the draft is from an earlier time and the form only shows it again. */
    wasBegun,
    change: (next: Draft | ((now: Draft) => Draft)) => {
      const now = latest();
      const changed = typeof next === "function" ? next(now) : next;
      const fields = Object.keys(changed) as (keyof Draft)[];
      // A second click on the same choice changes nothing, and undo would seem to do nothing.
      if (fields.some((field) => changed[field] !== now[field])) show(changed);
      keep();
    },
    /** Starts with other values. Undo doesn't go back behind them, nor to actions before `at`. */
    begin: (next: Draft, at?: number) => {
      versions.current = [];
      show(next, at);
      keep();
    },
    changedAt: () => versions.current.at(-1)!.at,
    /** Undoes the last change. Returns the draft from before it, or undefined if there was none. */
    undo: (): Draft | undefined => {
      if (versions.current.length === 1) return undefined;
      versions.current.pop();
      keepCaret(() => setDraft(latest()));
      keep();
      return latest();
    },
    /** Keeps the draft after all, because saving has failed. */
    keep,
    /** Deletes the draft after it was saved or given up. The form still shows it. */
    forget: () => put(undefined),
    /** Deletes the draft and empties the form, unless the user has typed more since `saved`. */
    clear: (saved: Draft = latest()) => {
      if (latest() !== saved) return;
      put(undefined);
      setBegun(false);
      show(initial);
    },
  };
}

/** Puts the cursor where the change was. Otherwise the browser moves it to the end of the text. */
function keepCaret(change: () => void): void {
  const field = document.activeElement as HTMLInputElement;
  const before = field.value;
  flushSync(change);
  const after = field.value;
  // Date and number fields have no cursor.
  if (after === before || typeof field.selectionStart !== "number") return;
  let start = 0;
  while (after[start] === before[start]) start++;
  const most = Math.min(after.length, before.length) - start;
  let rest = 0;
  while (rest < most && after.at(-1 - rest) === before.at(-1 - rest)) rest++;
  field.setSelectionRange(after.length - rest, after.length - rest);
}
