// The computer's time zone can change under a running application: a laptop travels. The
// platform reads the zone once and would keep to it for as long as the host runs.

import { deviceTimeZone } from "../../shared/time.ts";
import { systemTimers, type Timers } from "./clock.ts";

const LOOK_AGAIN_MS = 30_000;

export interface TimeZoneSeams {
  timers?: Timers;
  /** The zone of the computer as it is now; the host's local times follow it from then on. */
  readZone?: () => string;
}

/**
 * Keeps the host's local times those of the computer, and tells of each zone other than the
 * last one, also when it was reached while nothing ran.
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
  // Touching the variable makes the platform look again. A zone that it names is to stay.
  if (process.env.TZ === undefined) delete process.env.TZ;
  return deviceTimeZone();
}
