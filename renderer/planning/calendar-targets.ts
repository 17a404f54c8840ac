// The calendars to which the user may write. Asking their servers is slow, so screens share this.

import { useEffect } from "react";
import {
  answeredInFull,
  dedupeCalendarDocs,
  mergeWriteTargets,
  rememberedWriteTargets,
} from "../../shared/calendar-identity.ts";
import type { CalendarHome, CalendarTarget } from "../../shared/calendar.ts";
import type { Document } from "../../shared/documents.ts";
import { onBridgeEvent } from "../lib/bridge.ts";
import { keptWithList } from "../lib/kept-work.ts";
import { createStore, useStore } from "../lib/store.ts";

export interface CalendarTargetsState {
  targets: readonly CalendarTarget[];
  defaultHome: CalendarHome;
  /** Calendars that this user has connected only on other devices, by `sourceKey`. */
  elsewhere: readonly string[];
}

const NOTHING_YET: CalendarTargetsState = {
  targets: [],
  defaultHome: { kind: "local" },
  elsewhere: [],
};
const FRESH_MS = 60_000;

function createCalendarTargets() {
  const store = createStore(NOTHING_YET);
  /** Includes servers that can't be reached at the moment. */
  let known: readonly CalendarTarget[] = [];
  let answeredAt = -Infinity;
  /** Changes with each workspace. Answers for an earlier one are ignored. */
  let workspace = 0;
  let reading = false;
  let askedAgain = false;
  let listening = false;

  // A new state makes the screens draw the whole calendar again, so nothing happens if it is equal.
  const publish = (patch: Partial<CalendarTargetsState>) =>
    store.set((state) => {
      const next = { ...state, ...patch };
      return JSON.stringify(next) === JSON.stringify(state) ? state : next;
    });

  async function readTargets(asked: number): Promise<void> {
    const [answer, connections] = await Promise.all([
      assistant.calendarTargets(),
      assistant.mcpList(),
    ]);
    if (asked !== workspace) return;
    const targets = mergeWriteTargets(known, answer);
    const listed = connections.map((connection) => connection.id);
    known = rememberedWriteTargets(known, targets, listed);
    if (answeredInFull(answer)) answeredAt = Date.now();
    publish({ targets });
  }

  async function readElsewhere(asked: number): Promise<void> {
    const pending = await assistant.mcpPendingCalendars();
    if (asked === workspace) publish({ elsewhere: pending.map(({ sourceKey }) => sourceKey) });
  }

  async function readDefaultHome(asked: number): Promise<void> {
    const { defaultCalendarHome } = await assistant.settingsGet();
    if (asked === workspace) publish({ defaultHome: defaultCalendarHome });
  }

  /** Reads everything again. Calls during a reading cause only one more. */
  async function refresh(): Promise<void> {
    askedAgain = true;
    if (reading) return;
    reading = true;
    while (askedAgain) {
      askedAgain = false;
      // If something can't be read, the old value stays.
      await Promise.allSettled([
        readTargets(workspace),
        readDefaultHome(workspace),
        readElsewhere(workspace),
      ]);
    }
    reading = false;
  }

  function listen(): void {
    if (listening) return;
    listening = true;
    onBridgeEvent(["mcp-changed", "settings-changed", "workspace-switched"], ({ type }) => {
      if (type === "settings-changed") {
        readDefaultHome(workspace).catch(() => {});
        return;
      }
      answeredAt = -Infinity;
      if (type === "workspace-switched") {
        workspace++;
        known = [];
        publish(NOTHING_YET);
      }
      void refresh();
    });
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe(listener: () => void) {
      const unsubscribe = store.subscribe(listener);
      listen();
      if (!reading && Date.now() - answeredAt >= FRESH_MS) void refresh();
      // This needs no server, and another device may have just connected a calendar.
      else readElsewhere(workspace).catch(() => {});
      return unsubscribe;
    },
    refresh: () => void refresh(),
  };
}

const calendarTargets = createCalendarTargets();

/** Each event only once, even if several calendars contain it. */
export const withoutDuplicates = keptWithList(
  (docs: readonly Document[], { targets, defaultHome }: CalendarTargetsState) =>
    dedupeCalendarDocs(docs, { defaultHome, writableTargets: targets }),
);

/** The state of the calendars. With `onDocChange`, it is read again whenever documents change. */
export function useCalendarTargets({ onDocChange = false } = {}): CalendarTargetsState {
  const state = useStore(calendarTargets);
  useEffect(() => {
    if (onDocChange) return onBridgeEvent(["docs-changed"], calendarTargets.refresh);
  }, [onDocChange]);
  return state;
}
