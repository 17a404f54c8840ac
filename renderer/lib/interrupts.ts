// Questions at the top of the window that the user may put aside without answering. What
// is put aside is remembered here, and Home offers to bring it back. Only in memory: a new
// start asks again.

import { useEffect } from "react";
import { createStore, useStore } from "./store.ts";

export type InterruptKind = "device-request" | "other-key" | "sync-bootstrap" | "vault-key-request";

export interface InterruptEntry {
  kind: InterruptKind;
  id: string;
  label: string;
}

type Described = Pick<InterruptEntry, "id" | "label">;

/** What the banners show or would show, by key, in the order it came. */
const live = new Map<string, InterruptEntry>();
const dismissed = new Set<string>();
const hidden = createStore<readonly InterruptEntry[]>([]);

const keyOf = (kind: InterruptKind, id: string) => `${kind}:${id}`;

/** Makes these the whole live set of their kind. */
function setLiveInterrupts(kind: InterruptKind, entries: readonly Described[]): void {
  const keys = new Set(entries.map((entry) => keyOf(kind, entry.id)));
  for (const key of [...live.keys()]) {
    if (!key.startsWith(`${kind}:`) || keys.has(key)) continue;
    live.delete(key);
    // Should it come back, it is a new question.
    dismissed.delete(key);
  }
  for (const { id, label } of entries) {
    const key = keyOf(kind, id);
    if (live.get(key)?.label !== label) live.set(key, { kind, id, label });
  }
  recompute();
}

export function dismissInterrupt(kind: InterruptKind, id: string): void {
  dismissed.add(keyOf(kind, id));
  recompute();
}

export function restoreInterrupts(): void {
  dismissed.clear();
  recompute();
}

/** Notifies only when the hidden notices changed, so equal redraws of a banner cost nothing. */
function recompute(): void {
  const next = [...live].filter(([key]) => dismissed.has(key)).map(([, entry]) => entry);
  const current = hidden.getSnapshot();
  const same = next.length === current.length && next.every((entry, i) => entry === current[i]);
  if (!same) hidden.set(next);
}

export function useHiddenInterrupts(): readonly InterruptEntry[] {
  return useStore(hidden);
}

/** For a banner: which of its items the user has not put aside. */
export function useVisibleInterrupts<Item>(
  kind: InterruptKind,
  items: readonly Item[],
  describe: (item: Item) => Described,
): Item[] {
  const described = JSON.stringify(items.map(describe));
  useEffect(() => setLiveInterrupts(kind, JSON.parse(described) as Described[]), [kind, described]);
  useEffect(() => () => setLiveInterrupts(kind, []), [kind]);

  const all = useHiddenInterrupts();
  const ids = new Set(all.filter((entry) => entry.kind === kind).map((entry) => entry.id));
  return items.filter((item) => !ids.has(describe(item).id));
}
