import type { AlarmData } from "../../shared/alarms.ts";
import type { Document } from "../../shared/documents.ts";
import type { TimerData } from "../../shared/timers.ts";
import { localDateKey } from "../../shared/time.ts";
import { clockLabel, durationLabel, instant, shortDay } from "../lib/time-labels.ts";

export interface Ring {
  doc: Document;
  kind: "timer" | "alarm";
  /** When it began to ring, in epoch milliseconds; 0 if unknown. */
  rangAt: number;
  detail: string;
  /** The sound has ended, but the timer or alarm is still waiting to be dismissed. */
  quiet: boolean;
}

/** All timers and alarms that are ringing, the oldest first. */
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
  const clock = clockLabel(time.getHours(), time.getMinutes());
  return localDateKey(ms) === localDateKey() ? clock : `${shortDay(time)}, ${clock}`;
}
