// State that outlives the components showing it. The state is replaced, never changed in
// place: whoever holds an old one can tell by identity that something happened.

import { useSyncExternalStore } from "react";

export interface Store<State> {
  getSnapshot: () => State;
  subscribe: (listener: () => void) => () => void;
  /** Does nothing when the state stays the same object. */
  set: (next: State | ((state: State) => State)) => void;
}

export function createStore<State>(initial: State): Store<State> {
  let state = initial;
  const listeners = new Set<() => void>();
  return {
    getSnapshot: () => state,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    set(next) {
      const value = typeof next === "function" ? (next as (state: State) => State)(state) : next;
      if (Object.is(value, state)) return;
      state = value;
      // A copy, because a listener may unsubscribe while it is told.
      for (const listener of [...listeners]) listener();
    },
  };
}

export function useStore<State>(store: Pick<Store<State>, "getSnapshot" | "subscribe">): State {
  return useSyncExternalStore(store.subscribe, store.getSnapshot);
}
