// Questions at the top of the window can be dismissed without an answer, and Home offers to show
// them again. This is kept only in memory, so they come again after a restart.

import { useEffect } from "react";
import { createStore, useStore } from "./store.ts";

export type InterruptKind = "device-request" | "other-key" | "sync-bootstrap" | "vault-key-request";

export interface InterruptEntry {
  kind: InterruptKind;
  id: string;
  label: string;
}

type Described = Pick<InterruptEntry, "id" | "label">;

/** All questions that are shown or were dismissed, by key and in the order in which they came. */
const live = new Map<string, InterruptEntry>();
const dismissed = new Set<string>();
const hidden = createStore<readonly InterruptEntry[]>([]);

const keyOf = (kind: InterruptKind, id: string) => `${kind}:${id}`;

function setLiveInterrupts(kind: InterruptKind, entries: readonly Described[]): void {
  const keys = new Set(entries.map((entry) => keyOf(kind, entry.id)));
  for (const key of [...live.keys()]) {
    if (!key.startsWith(`${kind}:`) || keys.has(key)) continue;
    live.delete(key);
    // If the same question comes back later, it counts as new.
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

/** Notifies listeners only of a new list, so drawing a banner again costs nothing. */
function recompute(): void {
  const next = [...live].filter(([key]) => dismissed.has(key)).map(([, entry]) => entry);
  const current = hidden.getSnapshot();
  const same = next.length === current.length && next.every((entry, i) => entry === current[i]);
  if (!same) hidden.set(next);
}

export function useHiddenInterrupts(): readonly InterruptEntry[] {
  return useStore(hidden);
}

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
