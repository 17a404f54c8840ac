// Timers and alarms ring at the same moment on every device, even if the clocks differ. So their
// times are stored as the server's clock has them, and converted to this computer's clock here.
// Only sync uses the stored times.

import {
  AFTER_RING_MS,
  computeNextFireAt,
  isAlarmTime,
  type AlarmData,
} from "../../shared/alarms.ts";
import type { Document, DocumentData } from "../../shared/documents.ts";
import { readMs, timeMs } from "../../shared/time.ts";
import type { DocumentStore } from "./document-store.ts";
import { withMethods } from "./with-methods.ts";

const INSTANTS: Record<string, readonly string[]> = {
  timer: ["startedAt", "endsAt", "completedAt"],
  alarm: ["nextFireAt"],
  spotlight: ["expiresAt"],
};

/** `aheadMs` says how far this computer's clock is ahead of the server's. */
export function onOwnClock(store: DocumentStore, aheadMs: () => number): DocumentStore {
  const read = (document: Document): Document => {
    const ms = aheadMs();
    if (ms === 0 || !INSTANTS[document.type]) return document;
    return { ...document, data: shifted(document.type, document.data, ms) };
  };
  const stored = (type: string, data: DocumentData, before?: DocumentData): DocumentData => {
    if (!INSTANTS[type]) return data;
    if (type === "alarm") return storedAlarm(data as AlarmData, before as AlarmData, aheadMs());
    return shifted(type, data, -aheadMs());
  };

  const own: Partial<DocumentStore> = {
    get(id) {
      const document = store.get(id);
      return document && read(document);
    },
    list: (query) => (aheadMs() === 0 ? store.list(query) : store.list(query).map(read)),
    create: ({ data, ...input }) =>
      read(store.create({ ...input, ...(data && { data: stored(input.type, data) }) })),
    update(id, { data, ...patch }) {
      const before = data && store.get(id);
      const next = before ? stored(before.type, data, before.data) : data;
      return read(store.update(id, { ...patch, ...(next && { data: next }) }));
    },
  };
  return withMethods(store, own);
}

/** For a new `aheadMs`. Alarms that were set on this computer would still ring by the old one. */
export function moveAlarmsWithClock(stored: DocumentStore, lastMs: number, aheadMs: number): void {
  for (const { id, data } of stored.list({ type: "alarm" })) {
    const { clockAheadMs, ...rest } = data;
    // The difference has milliseconds, so it only fits alarms that were set here.
    if (clockAheadMs !== lastMs) continue;
    // Another device may have stored the next time already.
    const isOver = timeMs(rest.nextFireAt) + Math.max(lastMs, aheadMs) <= Date.now();
    const moves = rest.status === "enabled" && !isOver;
    const moved = moves ? shifted("alarm", rest, lastMs - aheadMs) : rest;
    stored.update(id, { data: { ...moved, ...(aheadMs && { clockAheadMs: aheadMs }) } });
  }
}

function shifted(type: string, data: DocumentData, byMs: number): DocumentData {
  if (byMs === 0) return data;
  const next = { ...data };
  for (const field of INSTANTS[type] ?? []) {
    const ms = readMs(data[field]);
    if (ms !== undefined) next[field] = new Date(ms + byMs).toISOString();
  }
  return next;
}

/**
 * "Seven o'clock" means the clock of the computer where the alarm was set or switched on, and also
 * on later days. If the clock of another device is two hours ahead, nobody must be woken at five.
 */
function storedAlarm(
  data: AlarmData & { clockAheadMs?: number },
  before: (AlarmData & { clockAheadMs?: number }) | undefined,
  ownMs: number,
): DocumentData {
  const { hour, minute, second, days, nextFireAt } = data;
  const isSet = before?.hour !== hour || before?.minute !== minute || before?.second !== second;
  const isSwitchedOn = before?.status === "disabled" && data.status === "enabled";
  const setMs = isSet || isSwitchedOn ? ownMs : (before?.clockAheadMs ?? 0);
  const { clockAheadMs: _, ...rest } = data;
  const kept: DocumentData = {
    ...shifted("alarm", rest, -ownMs),
    ...(setMs && { clockAheadMs: setMs }),
  };

  const isNextByOwnClock =
    setMs !== ownMs &&
    nextFireAt !== undefined &&
    data.status === "enabled" &&
    isAlarmTime(nextFireAt, data);
  if (!isNextByOwnClock) return kept;
  const fromMs = Date.now() - ownMs + setMs + AFTER_RING_MS;
  const nextMs = timeMs(computeNextFireAt(hour, minute, second, days, fromMs)) - setMs;
  return { ...kept, nextFireAt: new Date(nextMs).toISOString() };
}
