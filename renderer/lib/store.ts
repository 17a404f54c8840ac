// State that outlives the components that show it. It is replaced and never modified, so a
// different object means that something has changed.

import { useSyncExternalStore } from "react";
import { Listeners } from "../../shared/listeners.ts";

export interface Store<State> {
  getSnapshot: () => State;
  subscribe: (listener: () => void) => () => void;
  /** Does nothing if the new state is the same object. */
  set: (next: State | ((state: State) => State)) => void;
}

export function createStore<State>(initial: State): Store<State> {
  let state = initial;
  const listeners = new Listeners();
  return {
    getSnapshot: () => state,
    subscribe: listeners.add,
    set(next) {
      const value = typeof next === "function" ? (next as (state: State) => State)(state) : next;
      if (Object.is(value, state)) return;
      state = value;
      listeners.call();
    },
  };
}

export function useStore<State>(store: Pick<Store<State>, "getSnapshot" | "subscribe">): State {
  return useSyncExternalStore(store.subscribe, store.getSnapshot);
}
