// What users have typed into forms but not saved survives a change of screen and a restart. A draft
// never becomes a document by itself; the form only offers it again.

import { useRef, useState, useSyncExternalStore } from "react";
import { onLeaving } from "./leaving.ts";
import { createStore } from "./store.ts";

type Drafts = Readonly<Record<string, unknown>>;

const store = createStore<Drafts>({});
/** The drafts that the host has stored for the open workspace; undefined until it has answered. */
let kept: Drafts | undefined;
let workspace = 0;
let workspaceId: string | null = null;
/** With the account's id, because the first workspace has the same id in every account. */
let fullId = "";
/** Drafts that were typed while a workspace was closing, too late for the host, by full id. */
const unsent = new Map<string, Drafts>();
let timer: ReturnType<typeof setTimeout> | undefined;

const KEEP_PAUSE_MS = 2000;

/** Call this when a workspace opens. What was typed in the meantime stays. */
export async function readFormDrafts(): Promise<void> {
  const opened = workspace;
  const [stored, { activeId }, { accountId }] = await Promise.all([
    assistant.formDraftsGet(),
    assistant.workspaceState(),
    assistant.accountStatus(),
  ]);
  if (opened !== workspace) return;
  kept = stored;
  workspaceId = activeId;
  fullId = `${accountId} ${activeId}`;
  const earlier = unsent.get(fullId) ?? stored;
  unsent.delete(fullId);
  store.set((typed) => (Object.keys(typed).length ? { ...earlier, ...typed } : earlier));
}

/** Call this when a workspace closes, so that its drafts don't appear in the next one. */
export function clearFormDrafts(): void {
  if (kept && kept !== store.getSnapshot()) unsent.set(fullId, store.getSnapshot());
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
    const isStillOpen = async () => (await assistant.workspaceState()).activeId === workspaceId;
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
  const latest = useRef(draft);
  const earlier = useRef<Draft[]>([]);
  // Saving may fail after another workspace has opened, and the draft must not be stored there.
  const [opened] = useState(workspace);
  const put = (typed: object | undefined) => {
    if (opened === workspace) putDraft(name, typed);
  };
  const show = (next: Draft) => {
    latest.current = next;
    setDraft(next);
  };
  const keep = () => put(typedInto(initial, latest.current, beside));
  return {
    initial,
    draft,
    /** The latest values, even if not drawn yet; undefined if the user has typed nothing. */
    typed: () => (draftOf(name) === undefined ? undefined : latest.current),
    /** Whether the draft is from an earlier time and the form only shows it again. */
    wasBegun,
    change: (next: Draft | ((now: Draft) => Draft)) => {
      const changed = typeof next === "function" ? next(latest.current) : next;
      if (changed !== latest.current) earlier.current.push(latest.current);
      show(changed);
      keep();
    },
    /** Starts with other values, and undo doesn't go back behind them. */
    begin: (next: Draft) => {
      earlier.current = [];
      show(next);
      keep();
    },
    /** Undoes the last change. Returns the draft from before it, or undefined if there was none. */
    undo: (): Draft | undefined => {
      const before = earlier.current.pop();
      if (before) {
        show(before);
        keep();
      }
      return before;
    },
    /** Keeps the draft after all, because saving has failed. */
    keep,
    /** Deletes the draft after it was saved or given up. The form still shows it. */
    forget: () => put(undefined),
    /** Deletes the draft and empties the form, unless the user has typed more since `saved`. */
    clear: (saved: Draft = latest.current) => {
      if (latest.current !== saved) return;
      put(undefined);
      setBegun(false);
      show(initial);
    },
  };
}
