import { createStore, useStore } from "./store.ts";
import { readStored, writeStored } from "./stored.ts";

const SEEN_KEY = "assistant-tour-seen";

interface Tour {
  open: boolean;
  /** The tips are shown on this device for the first time. */
  first: boolean;
}

const tour = createStore<Tour>({ open: false, first: false });

export function useTour(): Tour {
  return useStore(tour);
}

/** Call this when a signed-in user sees the application. New users get the tips once. */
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
