// When a device was last heard of, and when it will drop off the account.

import type { DeviceInfo } from "../../../shared/account.ts";
import { DAY_MS, HOUR_MS, MINUTE_MS } from "../../../shared/time.ts";

/**
 * A device without lastSeenAt is described by the time it was added instead.
 */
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
  // Must come first: NaN fails each comparison below and would end as "NaN days ago". An instant
  // in the future gives a negative difference and reads "just now".
  if (Number.isNaN(ms)) return "at an unknown time";
  if (ms < MINUTE_MS) return "just now";
  if (ms < HOUR_MS) return ago(ms / MINUTE_MS, "minute");
  return ms < DAY_MS ? ago(ms / HOUR_MS, "hour") : ago(ms / DAY_MS, "day");
}

/**
 * Rounds down, so 119 minutes are "1 hour ago".
 */
function ago(exact: number, unit: string): string {
  const count = Math.floor(exact);
  return `${count} ${unit}${count === 1 ? "" : "s"} ago`;
}

export function expiryLabel(expiresAt: string, nowMs: number): string {
  const leftMs = Date.parse(expiresAt) - nowMs;
  if (Number.isNaN(leftMs)) return "";
  if (leftMs <= 0) return "Expired — it will drop off the account";
  // Whole days are rounded down, so 47 hours show as "1d". Under an hour still shows "1h", not
  // "0h".
  const left =
    leftMs >= DAY_MS
      ? `${Math.floor(leftMs / DAY_MS)}d`
      : `${Math.max(1, Math.floor(leftMs / HOUR_MS))}h`;
  return `Expires in ${left} unless it connects`;
}
