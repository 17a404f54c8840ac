// What background work may ask for when it fires. It only names these; the application
// shows the notification and plays the chime.

import type { Document } from "../../shared/documents.ts";
import { errorText } from "../lib/errors.ts";

export type Effect = "system-notification" | "sound";

/** A ring begins on a device that hears it. */
export const ALERT_EFFECTS: readonly Effect[] = ["system-notification", "sound"];
/** A ring goes on. */
export const RING_EFFECTS: readonly Effect[] = ["sound"];
/** A ring begins on a device that does not hear it. */
export const NOTIFY_EFFECTS: readonly Effect[] = ["system-notification"];

/** An alert that the operating system gives by itself at its time, for hosts that need that. */
export interface ScheduledEffects {
  /** One of the three names the document. */
  timerId?: string;
  alarmId?: string;
  jobId?: string;
  fireAt: number;
  effects: readonly Effect[];
  title: string;
  sound?: string;
  /** Of an alarm. */
  repeat?: { hour: number; minute: number; second: number; days: number[] };
}

/** Where failures go when the owner does not ask for them. */
export function logFailure(context: string, error: unknown): void {
  console.error(`[dispatch] ${context}: ${errorText(error)}`);
}

/** What a notification that comes late says under its title. */
export function withMissedTime(document: Document, atMs: number): Document {
  const day = new Date(atMs).toLocaleString([], { dateStyle: "full", timeStyle: "short" });
  return { ...document, body: `Missed on ${day}` };
}
