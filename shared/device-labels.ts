// When a device was last heard of, and when it will drop off the account.

import type { DeviceInfo } from "./account.ts";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "./time.ts";

export function lastActiveLabel(
  { lastSeenAt, enrolledAt }: Pick<DeviceInfo, "lastSeenAt" | "enrolledAt">,
  nowMs: number,
): string {
  return lastSeenAt
    ? `Last active ${agoLabel(lastSeenAt, nowMs)}`
    : `Added ${agoLabel(enrolledAt, nowMs)} · never synced`;
}

function agoLabel(instant: string, nowMs: number): string {
  const ms = nowMs - Date.parse(instant);
  if (Number.isNaN(ms)) return "at an unknown time";
  if (ms < MINUTE_MS) return "just now";
  return `${ms < HOUR_MS ? `${Math.floor(ms / MINUTE_MS)} min` : length(ms)} ago`;
}

/** The time in whole hours or days, at least one hour. */
function length(ms: number): string {
  const [unitMs, unit] = ms < DAY_MS ? [HOUR_MS, "hour"] : [DAY_MS, "day"];
  const count = Math.max(1, Math.floor(ms / unitMs));
  return `${count} ${unit}${count === 1 ? "" : "s"}`;
}

export function expiryLabel(expiresAt: string, nowMs: number): string {
  const leftMs = Date.parse(expiresAt) - nowMs;
  if (Number.isNaN(leftMs)) return "";
  if (leftMs <= 0) return "Expired — it will drop off the account";
  return `Expires in ${length(leftMs)} unless it connects`;
}
