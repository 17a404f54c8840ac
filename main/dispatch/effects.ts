// What background work can ask for when its time has come. It only names these effects; the
// application shows the notification and plays the chime.

import type { Document } from "../../shared/documents.ts";
import { errorText } from "../lib/errors.ts";

export type Effect = "system-notification" | "sound";

/** For the beginning of a ring on a device that hears it. */
export const ALERT_EFFECTS: readonly Effect[] = ["system-notification", "sound"];
/** For a ring that continues. */
export const RING_EFFECTS: readonly Effect[] = ["sound"];
/** For the beginning of a ring on a device that doesn't hear it. */
export const NOTIFY_EFFECTS: readonly Effect[] = ["system-notification"];

/** Logs failures when the caller doesn't handle them. */
export function logFailure(context: string, error: unknown): void {
  console.error(`[dispatch] ${context}: ${errorText(error)}`);
}

/** Adds to a late notification when it should have come. */
export function withMissedTime(document: Document, atMs: number): Document {
  const day = new Date(atMs).toLocaleString([], { dateStyle: "full", timeStyle: "short" });
  return { ...document, body: `Missed on ${day}` };
}
