// The computer's time zone can change while the application runs, as on a journey. Node.js reads it
// only once.

import { deviceTimeZone } from "../../shared/time.ts";
import { systemTimers, type Timers } from "./clock.ts";

const LOOK_AGAIN_MS = 30_000;

export interface TimeZoneSeams {
  timers?: Timers;
  /** Returns the computer's present time zone and makes the host use it. */
  readZone?: () => string;
}

/**
 * Calls `onChange` for each zone that differs from the last one, even if it changed while the
 * application was closed.
 */
export function followTimeZone(
  lastZone: string | undefined,
  onChange: (zone: string) => void,
  seams: TimeZoneSeams = {},
): () => void {
  const { timers = systemTimers, readZone = rereadTimeZone } = seams;
  let zone = lastZone;
  const look = () => {
    const current = readZone();
    if (current === zone) return;
    zone = current;
    onChange(zone);
  };
  look();
  return timers.every(LOOK_AGAIN_MS, look);
}

function rereadTimeZone(): string {
  // Touching this variable makes Node.js read the time zone again.
  if (process.env.TZ === undefined) delete process.env.TZ;
  return deviceTimeZone();
}
