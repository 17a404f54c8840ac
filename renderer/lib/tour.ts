import { createStore, useStore } from "./store.ts";
import { readStored, writeStored } from "./stored.ts";

const SEEN_KEY = "assistant-tour-seen";

interface Tour {
  open: boolean;
  /** Nobody has closed the tips on this device before. */
  first: boolean;
}

const tour = createStore<Tour>({ open: false, first: false });

export function useTour(): Tour {
  return useStore(tour);
}

/** The application shows for somebody who signed in: whoever is new here gets the tips once. */
export function greetWithTour(): void {
  if (readStored(SEEN_KEY) !== "1") openTour();
}

export function openTour(): void {
  tour.set({ open: true, first: readStored(SEEN_KEY) !== "1" });
}

export function closeTour(): void {
  writeStored(SEEN_KEY, "1");
  tour.set((state) => (state.open ? { open: false, first: false } : state));
}
