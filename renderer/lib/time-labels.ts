import { useEffect, useState } from "react";
import { daysBetweenKeys } from "../../shared/day-keys.ts";
import { isDateOnly, localDateKey, MINUTE_MS, timeMs } from "../../shared/time.ts";

const REFRESH_MS = 30_000;

/** The time from now: "in 2 hours", "3 days ago", "now". Empty if the text contains no time. */
export function relative(time: string | number, nowMs: number = Date.now()): string {
  const ms = typeof time === "number" ? time : timeMs(time);
  if (Number.isNaN(ms)) return "";
  const minutes = Math.round(Math.abs(ms - nowMs) / MINUTE_MS);
  if (minutes < 1) return "now";

  const length =
    minutes < 60
      ? `${minutes} min`
      : minutes < 1440
        ? count(Math.round(minutes / 60), "hour")
        : count(Math.round(minutes / 1440), "day");
  return ms > nowMs ? `in ${length}` : `${length} ago`;
}

/** A due date means the whole day. What is due today isn't "15 hours ago". */
export function dueLabel(due: string, nowMs: number = Date.now()): string {
  if (!isDateOnly(due)) return relative(due, nowMs);
  const days = daysBetweenKeys(localDateKey(nowMs), due);
  if (days === 0) return "today";
  if (days === 1) return "tomorrow";
  return days > 0 ? `in ${count(days, "day")}` : `${count(-days, "day")} ago`;
}

/** Texts by minute of the day. Formatting a time takes long, and there are only 1,440 of them. */
const minuteLabels = new Map<number, string>();

export function timeOfDay(ms: number): string {
  const date = new Date(ms);
  const minute = date.getHours() * 60 + date.getMinutes();
  const label =
    minuteLabels.get(minute) ?? date.toLocaleTimeString([], { hour: "numeric", minute: "2-digit" });
  if (!Number.isNaN(minute)) minuteLabels.set(minute, label);
  return label;
}

/** A day such as "Sat, Dec 26". */
export function shortDay(time: Date | number): string {
  return new Date(time).toLocaleDateString(undefined, {
    weekday: "short",
    month: "short",
    day: "numeric",
  });
}

/** A date such as "Dec 26, 2026". */
export function dateLabel(time: string | number): string {
  return new Date(time).toLocaleDateString(undefined, { dateStyle: "medium" });
}

/** Date and time, such as "Dec 26, 2026, 9:37 PM". */
export function momentLabel(time: string | number): string {
  return new Date(time).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
}

/** A duration such as "1 h 5 min". Seconds are shown only below an hour. */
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

/** A time such as "3:07 PM", also where `timeOfDay` follows another custom. */
export function clockLabel(hour: number, minute: number): string {
  return `${hour % 12 || 12}:${String(minute).padStart(2, "0")} ${hour < 12 ? "AM" : "PM"}`;
}

/** The time in epoch milliseconds; 0 if it is missing or can't be read. */
export function instant(text: string | undefined): number {
  return text ? timeMs(text) || 0 : 0;
}

/** The present time. The component is drawn again twice a minute. */
export function useMinuteTick(): number {
  const [nowMs, setNowMs] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNowMs(Date.now()), REFRESH_MS);
    return () => clearInterval(timer);
  }, []);
  return nowMs;
}

function count(n: number, unit: string): string {
  return `${n} ${unit}${n === 1 ? "" : "s"}`;
}
