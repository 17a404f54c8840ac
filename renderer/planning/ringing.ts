import type { AlarmData } from "../../shared/alarms.ts";
import type { Document } from "../../shared/documents.ts";
import type { TimerData } from "../../shared/timers.ts";
import { timeMs } from "../../shared/time.ts";

export interface Ring {
  doc: Document;
  kind: "timer" | "alarm";
  /** Epoch milliseconds; 0 when unknown. */
  rangAt: number;
  detail: string;
  /** Its sound has stopped, and it still waits to be dismissed. */
  quiet: boolean;
}

/** What rings, the oldest first. */
export function ringingNow(docs: readonly Document[]): Ring[] {
  return docs
    .map(ringOf)
    .filter((ring) => ring !== null)
    .sort((a, b) => a.rangAt - b.rangAt || a.doc.id.localeCompare(b.doc.id));
}

function ringOf(doc: Document): Ring | null {
  if (doc.data.status !== "ringing") return null;

  if (doc.type === "timer") {
    const { completedAt, durationMs, quiet } = doc.data as TimerData;
    const rangAt = instant(completedAt);
    const ended = quiet && rangAt ? ` · ended ${clockTime(rangAt)}` : "";
    const detail = `Timer · ${durationLabel(durationMs)}${ended}`;
    return { doc, kind: "timer", rangAt, detail, quiet: quiet === true };
  }
  if (doc.type === "alarm") {
    const { hour, minute, nextFireAt } = doc.data as AlarmData;
    const detail = `Alarm · ${clockLabel(hour, minute)}`;
    return { doc, kind: "alarm", rangAt: instant(nextFireAt), detail, quiet: false };
  }
  return null;
}

function clockTime(ms: number): string {
  const time = new Date(ms);
  return clockLabel(time.getHours(), time.getMinutes());
}

/** "1 h 5 min"; seconds only under an hour. */
export function durationLabel(ms: number): string {
  const total = Math.max(0, Math.round((Number.isFinite(ms) ? ms : 0) / 1000));
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor((total % 3600) / 60);
  const seconds = total % 60;
  const parts = [
    hours > 0 && `${hours} h`,
    minutes > 0 && `${minutes} min`,
    hours === 0 && seconds > 0 && `${seconds} s`,
  ].filter(Boolean);
  return parts.join(" ") || "0 s";
}

/** "3:07 PM". */
export function clockLabel(hour: number, minute: number): string {
  return `${hour % 12 || 12}:${String(minute).padStart(2, "0")} ${hour < 12 ? "AM" : "PM"}`;
}

/** Epoch milliseconds, 0 for a missing or unreadable time. */
export function instant(text: string | undefined): number {
  return text ? timeMs(text) || 0 : 0;
}
