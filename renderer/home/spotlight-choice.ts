import type { Document } from "../../shared/documents.ts";
import type { SpotlightData } from "../../shared/spotlight.ts";
import { excerpt } from "../../shared/text.ts";
import { remainingMs, type TimerData } from "../../shared/timers.ts";

/** The timer that is ringing, or else the running one that ends first, or else a paused one. */
export function timerToShow(
  timers: readonly Document<TimerData>[],
  nowMs: number,
): Document<TimerData> | undefined {
  const rank = (timer: Document<TimerData>) =>
    ({ ringing: 0, running: 1, paused: 2, done: 3 })[timer.data.status];
  return timers
    .filter((timer) => timer.data.status !== "done")
    .sort(
      (a, b) => rank(a) - rank(b) || remainingMs(a.data, nowMs) - remainingMs(b.data, nowMs),
    )[0];
}

/** Sorts cards by priority. Of equal ones, the one that was changed last comes first. */
export function bySpotlightPriority(
  a: Document<SpotlightData>,
  b: Document<SpotlightData>,
): number {
  const order = (b.data.priority ?? 0) - (a.data.priority ?? 0);
  return order || (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0);
}

/** The remaining time, such as "1:05" or "1:00:00". It is rounded up to full seconds. */
export function formatRemaining(ms: number): string {
  const total = Math.ceil(ms / 1000);
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor((total % 3600) / 60);
  const seconds = String(total % 60).padStart(2, "0");
  return hours
    ? `${hours}:${String(minutes).padStart(2, "0")}:${seconds}`
    : `${minutes}:${seconds}`;
}

/** The first line of a markdown text as plain text; empty if there is none. */
export function firstLine(body: string): string {
  const line = body.split("\n").find((each) => each.trim()) ?? "";
  const plain = line.replace(/(\*\*|__|~~|\*|`)(?=\S)(.+?)(?<=\S)\1/g, "$2");
  return excerpt(plain.trim(), 90, 89);
}

export function actionLabel({ actionLabel: label, action }: SpotlightData): string | undefined {
  // Another device or a script may have written anything here.
  if (label && typeof label === "string") return label;
  if (action?.type === "start-timer") return `Start ${action.minutes}-min timer`;
  return action?.type === "open-view" ? "Open" : undefined;
}
