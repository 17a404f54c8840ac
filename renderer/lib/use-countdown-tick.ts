/*
 * Gives a component the present time, renewed whenever a whole number of seconds is left until
 * `endsAt`.
 */
import { useLayoutEffect, useState } from "react";
import { timeMs } from "../../shared/time.ts";

export function useCountdownTick(endsAt: string | undefined, running: boolean): number {
  const [nowMs, setNowMs] = useState(Date.now);
  // Updated before drawing, because the last known time may be minutes old.
  useLayoutEffect(() => {
    if (!running || !endsAt) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const tick = () => {
      const now = Date.now();
      setNowMs(now);
      const leftMs = timeMs(endsAt) - now;
      // With 4,300 ms left it waits 300 ms, then full seconds. At zero no further timer is set.
      if (leftMs > 0) timer = setTimeout(tick, leftMs % 1000 || 1000);
    };
    tick();
    return () => clearTimeout(timer);
  }, [endsAt, running]);
  return nowMs;
}
