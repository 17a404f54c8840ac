// Other clients leave out fields that are 0 or empty, and a script or another person may write
// anything. One wrong value could break the screen, and the user couldn't even delete it.

import { useMemo } from "react";
import type { AlarmData } from "../../shared/alarms.ts";
import type { Document, DocumentData } from "../../shared/documents.ts";
import type { TimerData } from "../../shared/timers.ts";
import { useDocs } from "./use-docs.ts";

export const useTimers = () => useRings("timer", checkedTimer);
export const useAlarms = () => useRings("alarm", checkedAlarm);

function useRings<Data>(type: string, read: (data: DocumentData) => Data): Document<Data>[] {
  const { docs } = useDocs(type);
  return useMemo(() => docs.map((doc) => ({ ...doc, data: read(doc.data) })), [docs, read]);
}

function checkedTimer(data: DocumentData): TimerData {
  const { status, durationMs, remainingMs } = data;
  return {
    ...(data as TimerData),
    status: status === "running" || status === "paused" || status === "ringing" ? status : "done",
    durationMs: numberOf(durationMs),
    ...(remainingMs !== undefined && { remainingMs: numberOf(remainingMs) }),
  };
}

export function checkedAlarm(data: DocumentData): AlarmData {
  const { status, hour, minute, second, days } = data;
  return {
    ...data,
    status: status === "enabled" || status === "ringing" ? status : "disabled",
    hour: numberOf(hour),
    minute: numberOf(minute),
    second: numberOf(second),
    days: Array.isArray(days) ? days.filter((day) => typeof day === "number") : [],
  };
}

function numberOf(value: unknown): number {
  return typeof value === "object" ? 0 : Number(value) || 0;
}
