// What is typed into forms and not saved yet. It outlives the form and the window: a look at
// another screen, or a restart, costs nobody their words. Nothing is made of a draft by
// itself; the form offers it again.

import { useRef, useState, useSyncExternalStore } from "react";
import { onLeaving } from "./leaving.ts";
import { createStore } from "./store.ts";

type Drafts = Readonly<Record<string, unknown>>;

const store = createStore<Drafts>({});
/** What the host has of the open workspace; undefined until it has answered. */
let kept: Drafts | undefined;
let workspace = 0;
/** The id under which the host knows it. */
let workspaceId: string | null = null;
/** With its account: the first workspace of every account has the same id. */
let fullId = "";
/** By full id: what was typed while a workspace was closing, too late for the host. */
const unsent = new Map<string, Drafts>();
let timer: ReturnType<typeof setTimeout> | undefined;

const KEEP_PAUSE_MS = 2000;

/** For the frame of a workspace, when it opens. What was typed meanwhile counts. */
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

/** What was typed in one workspace must not turn up in the next. */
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
  // The next change, or the end, tries again.
  assistant.formDraftsKeep(drafts).catch(() => {
    if (kept === drafts) kept = before;
  });
}
onLeaving(keepNow);

// Also while somebody types: a page or a browser that crashes takes no leave.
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

/** Undefined forgets it. */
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

/** Only what was typed: the rest may be different by the time the form is shown again. */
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
 * The draft of this name; a caller that shows another one is mounted anew. The fields `beside`
 * are kept with whatever is typed: they were chosen before the form was opened.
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
  // A save can fail after another workspace has opened.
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
    /** As it is, also before it is drawn; undefined while it holds nothing typed. */
    typed: () => (draftOf(name) === undefined ? undefined : latest.current),
    /** It was typed earlier, and the form only offers it again. */
    wasBegun,
    change: (next: Draft | ((now: Draft) => Draft)) => {
      const changed = typeof next === "function" ? next(latest.current) : next;
      if (changed !== latest.current) earlier.current.push(latest.current);
      show(changed);
      keep();
    },
    /** Takes back the last change. */
    undo: () => {
      show(earlier.current.pop() ?? latest.current);
      keep();
    },
    /** It was not saved after all. */
    keep,
    /** It is saved or given up; what the form shows stays. */
    forget: () => put(undefined),
    /** Empties the form too, unless the user has typed on since `saved`. */
    clear: (saved: Draft = latest.current) => {
      if (latest.current !== saved) return;
      put(undefined);
      setBegun(false);
      show(initial);
    },
  };
}
