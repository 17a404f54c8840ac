// Which connected calendars the user may write to and where new events go. Asking is
// slow, since the host asks every calendar server, so one store asks for all screens.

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
  /** Calendars of this user that only their other devices are connected to, by `sourceKey`. */
  elsewhere: readonly string[];
}

const NOTHING_YET: CalendarTargetsState = {
  targets: [],
  defaultHome: { kind: "local" },
  elsewhere: [],
};
const FRESH_MS = 60_000;

export interface CalendarTargetsStore {
  getSnapshot: () => CalendarTargetsState;
  subscribe: (listener: () => void) => () => void;
  refresh: () => void;
}

function createCalendarTargets(): CalendarTargetsStore {
  const store = createStore(NOTHING_YET);
  /** Includes servers that are only down for the moment. */
  let known: readonly CalendarTarget[] = [];
  let answeredAt = -Infinity;
  /** Answers asked for in an earlier workspace are dropped. */
  let workspace = 0;
  let reading = false;
  let askedAgain = false;
  let listening = false;

  // Screens draw the whole calendar again for a new state, so an equal one is no change.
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

  /** Any number of calls during one read cost one more read. */
  async function refresh(): Promise<void> {
    askedAgain = true;
    if (reading) return;
    reading = true;
    while (askedAgain) {
      askedAgain = false;
      // What could not be read stays as it was.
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
    subscribe(listener) {
      const unsubscribe = store.subscribe(listener);
      listen();
      if (!reading && Date.now() - answeredAt >= FRESH_MS) void refresh();
      // No server is asked for this, and another device may have connected one just now.
      else readElsewhere(workspace).catch(() => {});
      return unsubscribe;
    },
    refresh: () => void refresh(),
  };
}

const calendarTargets = createCalendarTargets();

/** Every event once, however many calendars show it. */
export const eventsOnce = keptWithList(
  (docs: readonly Document[], { targets, defaultHome }: CalendarTargetsState) =>
    dedupeCalendarDocs(docs, { defaultHome, writableTargets: targets }),
);

/** With `onDocChange`, asks again whenever documents change. */
export function useCalendarTargets({ onDocChange = false } = {}): CalendarTargetsState {
  const state = useStore(calendarTargets);
  useEffect(() => {
    if (onDocChange) return onBridgeEvent(["docs-changed"], calendarTargets.refresh);
  }, [onDocChange]);
  return state;
}
